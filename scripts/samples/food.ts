/*
 * Paints four food pictures in code and exports the functions that make them. Three are built from
 * hand-placed outlines and strokes on a stack of layers, back to front, with random variation
 * drawn from one generator per picture; the fourth models a scene in three dimensions and has
 * brushwork laid from what is seen of it. Drawing calls go to the layer opened last, so the order
 * of statements decides both what covers what and what a clip layer is confined to. Nothing is
 * painted until an exported function is called.
 */
import { Chance, fractalNoise, noise } from './studio/chance.ts';
import { clamp, lerp, mix, ramp, smoothstep, tone, type Paint } from './studio/color.ts';
import { Painting, pressures } from './studio/painting.ts';
import { drawFromNature } from './studio/pencil.ts';
import { repaint } from './studio/repaint.ts';
import { dots, blob, box, curve, ellipse, put, type Point, trace } from './studio/shapes.ts';
import { ball, smoothMin, observe, lathe, type Vector } from './studio/solid.ts';

const pen = '硬笔 钢笔';

/**
 * Builds the bowl from the background up: table, bowl, broth, noodles, toppings, chopsticks,
 * steam. The random draws share one generator, so adding, removing or reordering a draw changes
 * the values that later parts receive.
 */
function ramen(): Painting {
  const painting = new Painting(1080, 1080, '#2f4858');
  const chance = new Chance(3);
  painting.layer().fill((x, y) => mix('#33525f', '#24404e', fractalNoise(x / 420, y / 26, 3)));
  // The streaks start at x -20 and end at 1100, outside the 1080 canvas, so their ends stay out of
  // sight.
  for (let i = 0; i < 160; i += 1) {
    const y = chance.between(0, 1080);
    painting.stroke(trace(-20, y, 540, y + chance.near(18), 1100, y + chance.near(12)), {
      brush: '软笔 毛笔',
      color: chance.pick(['#1d3540', '#47707a']),
      size: 14,
      opacity: 0.16,
    });
  }
  const [cx, cy] = [540, 520];
  // The shadow has radius 456 against the bowl's 448 and is shifted right and down, so it shows
  // mainly along the lower right edge. It has to be painted before the bowl.
  painting.layer({ blend: 'multiply', opacity: 0.6 }).shape(ellipse(cx + 34, cy + 46, 456), '#0d1e2a', 1, 40);
  painting
    .layer()
    .shape(ellipse(cx, cy, 448), (x, y) =>
      ramp(['#ffffff', '#efe6d8', '#bfae9e'], (x - cx + (y - cy)) / 1300 + 0.42),
    );
  painting.layer({ clip: true });
  // Thirty-six rim motifs stand 10 degrees apart. In corner, u moves along the rim in steps of
  // 0.06 radians and v moves outwards from radius 423. A motif from u -1 to 1 is therefore about
  // 51 pixels wide with about 74 from one to the next, and v from -10 to 10 keeps it between the
  // broth at 394 and the bowl's edge at 448.
  for (let i = 0; i < 36; i += 1) {
    const at = (i / 36) * 2 * Math.PI;
    const corner = (u: number, v: number): Point => [
      cx + Math.cos(at + u * 0.06) * (423 + v),
      cy + Math.sin(at + u * 0.06) * (423 + v),
    ];
    painting.stroke(
      [corner(-1, -10), corner(-1, 10), corner(1, 10), corner(1, -4), corner(-0.2, -4), corner(-0.2, 4)],
      { color: '#c8392f', size: 4.5, isStraight: true },
    );
  }
  painting.layer().shape(ellipse(cx, cy, 394), '#b8612f');
  painting
    .layer({ clip: true })
    .fill((x, y) =>
      ramp(
        ['#7c3a1c', '#c3702f', '#e6a04c'],
        fractalNoise(x / 170, y / 170, 8) * 1.1 +
          0.2 * smoothstep(394, 250, Math.hypot(x - cx, y - cy)) -
          0.1,
      ),
    );
  // Noodles lie in skeins
  for (let skein = 0; skein < 15; skein += 1) {
    // A skein gets one place, turn, bend and base colour, shared by its strands, so they run side
    // by side and read as one bundle.
    const [x, y, turn] = [cx + chance.near(340), cy + chance.near(340), chance.between(0, 3.1)];
    const bend = chance.between(-160, 160);
    const base = chance.pick(['#f5d283', '#f9dd98', '#eec36c']);
    // Fifteen strands lie 12 apart, from -84 to 84 across the skein. The brown stroke is 13 wide
    // and just meets its neighbours; the lighter one on top is 9 wide, which leaves about 3 pixels
    // of brown as the line between noodles.
    for (let strand = -7; strand <= 7; strand += 1) {
      const off = strand * 12;
      const way = put(
        trace(-230, off, -90, off + bend * 0.5, 80, off + bend * 0.4, 240, off - bend * 0.4),
        x,
        y,
        1,
        turn,
      );
      painting.stroke(way, { color: mix(base, '#9c5a24', 0.65), size: 13 }).stroke(
        way.map(([u, v]): Point => [u - 1.5, v - 2]),
        { color: tone(base, chance.near(0.03)), size: 9 },
      );
    }
  }
  painting.layer({ clip: true, blend: 'multiply', opacity: 0.65 });
  // Repeating the point at the right end closes the outline into a full ring. The wide soft stroke
  // darkens the broth and noodles near the bowl wall, so it comes after both.
  painting.stroke(ellipse(cx, cy, 398).concat([[cx + 398, cy]]), {
    brush: '软笔 基础',
    color: '#7a3a1e',
    size: 90,
  });
  painting.layer({ clip: true });
  for (let i = 0; i < 46; i += 1) {
    // Angles up to 7 go a little past a full turn of about 6.28, so the whole circle is covered. A
    // drop centred 385 out with size 22 would reach 407, beyond the broth's 394, which is why the
    // drops sit on a clip layer.
    const [angle, away] = [chance.between(0, 7), chance.between(280, 385)];
    const [x, y, size] = [cx + Math.cos(angle) * away, cy + Math.sin(angle) * away, chance.between(6, 22)];
    painting
      .shape(ellipse(x, y, size, size * 0.9), '#f3b45c', 0.55)
      .stroke(trace(x - size * 0.5, y - size * 0.4, x, y - size * 0.6), {
        color: '#fff0cc',
        size: 3,
        opacity: 0.8,
      });
  }
  // Paints a shifted, softened copy of the shape on a multiply layer, then opens a plain layer and
  // returns the painting. Callers chain the topping itself onto that result, and later painting
  // calls land on the same plain layer, so call this before drawing the object.
  const shadow = (shape: Point[], x = 9, y = 14) =>
    painting
      .layer({ blend: 'multiply', opacity: 0.55 })
      .shape(
        shape.map(([u, v]): Point => [u + x, v + y]),
        '#5c2a18',
        1,
        9,
      )
      .layer();
  // Seaweed
  for (const [x, y, turn] of [
    [700, 236, 0.42],
    [772, 290, 0.62],
  ] as const) {
    // The sheet is described around its own centre and then moved and turned into place, so
    // turning it does not shift it.
    const sheet = put(box(-95, -120, 190, 240), x, y, 1, turn);
    shadow(sheet).shape(sheet, (u, v) =>
      mix('#12261f', '#2f5340', smoothstep(0.5, 0.8, noise(u / 5, v / 5, 7)) * 0.7),
    );
  }
  // Slices of pork
  for (const [x, y, turn] of [
    [330, 330, 0.3],
    [420, 250, 0.9],
  ] as const) {
    const slice = put(
      blob(dots('-125,-20 -90,-86 10,-98 100,-74 130,10 84,80 -20,92 -106,60')),
      x,
      y,
      1,
      turn,
    );
    // The meat is the same outline shrunk to 93 percent about its centre, which leaves a dark
    // rind: a point 125 from the centre moves in by about 9 pixels. The second put passes no turn
    // because the slice points are already turned.
    shadow(slice)
      .shape(slice, '#8c4a30')
      .shape(
        put(
          slice.map(([u, v]): Point => [(u - x) * 0.93, (v - y) * 0.93]),
          x,
          y,
        ),
        (u, v) => mix('#e7a88c', '#c77a60', fractalNoise(u / 34, v / 20, 5)),
      );
    // The streaks of fat follow the outline at three smaller scales. Taking one point in nine
    // smooths the path, and dropping the first two of those leaves the curve open, so it does not
    // read as a closed ring.
    for (const size of [0.74, 0.46, 0.2]) {
      painting.stroke(
        curve(
          slice
            .filter((_, i) => i % 9 === 0)
            .slice(2)
            .map(([u, v]): Point => [x + (u - x) * size + 8, y + (v - y) * size]),
        ),
        {
          brush: '软笔 毛笔',
          color: '#fbe3d0',
          size: 19,
          // The squared sine keeps the pressure between 0.5 and 1. As part goes from 0 to 1 the
          // angle reaches 9 radians, which passes three peaks, so the streak swells three times.
          pressure: (part) => 0.5 + 0.5 * Math.sin(part * 9) ** 2,
        },
      );
    }
  }
  // Halves of an egg
  for (const [x, y, turn] of [
    [640, 660, 0.5],
    [512, 742, 0.2],
  ] as const) {
    const egg = put(blob(dots('0,-98 56,-60 74,16 42,78 0,90 -42,78 -74,16 -56,-60')), x, y, 1, turn);
    shadow(egg)
      .shape(egg, '#d9a06a')
      .shape(
        put(
          egg.map(([u, v]): Point => [(u - x) * 0.94, (v - y) * 0.94]),
          x,
          y,
        ),
        '#fdf6ea',
      );
    // The darker yolk ellipse is larger and sits 2 pixels further right and down, so its edge
    // shows about 6 pixels on the right and bottom but 2 on the left and top. The gradient is
    // centred 12 pixels up and left of the yolk's middle, which makes it look domed.
    painting
      .shape(ellipse(x + 2, y + 12, 46, 44), '#d9701c')
      .shape(ellipse(x, y + 10, 42, 40), (u, v) =>
        ramp(['#ffb636', '#f58a1c', '#e56a12'], Math.hypot(u - x + 12, v - y + 2) / 52),
      );
    painting.stroke(dots('-22,-8 -8,-18 8,-18', x, y), { brush: pen, color: '#fff3cf', size: 8 });
  }
  // Fish cake with its pink swirl
  for (const [x, y] of [
    [300, 610],
    [392, 668],
  ] as const) {
    // The step 0.2618 is a twenty-fourth of a turn. Radii alternate between 64 and 72, so the 24
    // points give twelve rounded bumps.
    const cake = blob(
      Array.from({ length: 24 }, (_, i): Point => [
        x + Math.cos(i * 0.2618) * (i % 2 ? 72 : 64),
        y + Math.sin(i * 0.2618) * (i % 2 ? 72 : 64),
      ]),
    );
    shadow(cake).shape(cake, (u, v) => mix('#fffdf8', '#e8dcd2', (u - x + v - y) / 260 + 0.3));
    // The spiral's radius grows from 4 to about 47.6 over 33 steps, nearly two turns, and so stays
    // inside the cake's smallest radius of 64.
    painting.stroke(
      Array.from({ length: 34 }, (_, i): Point => [
        x + Math.cos(i * 0.36) * (4 + i * 1.32),
        y + Math.sin(i * 0.36) * (4 + i * 1.32),
      ]),
      { color: '#ec6f8e', size: 10 },
    );
  }
  // Bamboo shoots, and spring onions on top
  for (let i = 0; i < 6; i += 1) {
    // Later sticks lie 27 lower and 5 further right, overlapping the earlier ones. Each stick's
    // shadow is painted just before the stick, so it falls on the one above it.
    const stick = put(
      blob(dots('-70,-15 70,-11 72,12 -70,16')),
      762 + i * 5,
      470 + i * 27,
      1,
      0.2 + chance.near(0.24),
    );
    shadow(stick, 5, 7).shape(stick, (u, v) => mix('#dfae62', '#b57a3a', noise(u / 40, v / 4, i)));
  }
  painting.layer({ blend: 'multiply', opacity: 0.4 });
  // Positions and sizes are drawn once and kept, because two passes need the same values: first
  // the shadows together on a multiply layer, then the rings on a plain one. No onion's shadow can
  // therefore darken another onion.
  const rings = Array.from({ length: 72 }, (): [number, number, number] => [
    560 + chance.near(190),
    470 + chance.near(170),
    chance.between(9, 19),
  ]);
  for (const [x, y, size] of rings)
    painting.stroke(dots('4,7 4.5,7', x, y), { brush: '软笔 基础', color: '#5c2a18', size: size * 2.8 });
  painting.layer();
  for (const [x, y, size] of rings) {
    const green = ramp(['#3f8f3e', '#86bf4a', '#cfe594'], chance.part());
    painting.stroke(
      ellipse(x, y, size, size * chance.between(0.6, 1), chance.between(0, 3)).concat([[x + size, y]]),
      { color: green, size: size * 0.55 },
    );
  }
  for (let i = 0; i < 60; i += 1) {
    const [x, y, turn] = [540 + chance.near(400), 500 + chance.near(360), chance.between(0, 3)];
    painting.stroke(trace(x, y, x + Math.cos(turn) * 6, y + Math.sin(turn) * 6), {
      color: chance.pick(['#fdf0cc', '#f3ddab', '#3a2a22']),
      size: 7,
    });
  }
  // Chopsticks lie across the rim
  for (const [x, y, u, v] of [
    [1100, 640, 640, 1010],
    [1110, 712, 690, 1050],
  ] as const) {
    // Both sticks start beyond the right edge of the canvas, so their ends are not seen. The
    // pressure falls from 1 to 0.5 towards the tip, and the highlight's offset shrinks from 6 to 3
    // pixels to stay on the narrowing stick.
    painting
      .layer({ blend: 'multiply', opacity: 0.5 })
      .stroke(trace(x + 14, y + 26, u + 14, v + 26), { brush: '软笔 基础', color: '#0d1e2a', size: 46 });
    painting
      .layer()
      .stroke(trace(x, y, u, v), { color: '#7c2420', size: 27, pressure: (part) => 1 - 0.5 * part })
      .stroke(trace(x, y - 6, u, v - 3), { color: '#d5604a', size: 6, opacity: 0.8 });
  }
  // Steam
  painting.layer({ blend: 'screen', opacity: 0.5 });
  // The steam comes last, on a screen layer, so it lightens the food and chopsticks beneath. Each
  // plume climbs 320 pixels from its starting point.
  for (const [x, y] of [
    [420, 470],
    [600, 400],
    [500, 300],
  ] as const)
    painting.stroke(dots('0,0 -50,-100 34,-200 -20,-320', x, y), {
      brush: '软笔 喷枪',
      color: '#fff3e0',
      size: 110,
      pressure: pressures.swell,
    });
  return painting;
}

/**
 * Sets a slice of cake on a plate, painted from the wall forwards to the fork. The edges left,
 * right, top and bottom anchor the cut face, its filling and the cream, so those parts move
 * together when the edges change.
 */
function strawberryCake(): Painting {
  const painting = new Painting(1080, 1080, '#f7cfd0');
  const chance = new Chance(5);
  painting
    .layer()
    .fill((x, y) =>
      y > 760 ? mix('#f3b9bf', '#eba7b2', (y - 760) / 320) : mix('#fbe0dc', '#f7cdd0', y / 760),
    );
  // Odd rows shift by 54, half the spacing of 108, which staggers the dots. The last row is at 40
  // + 7 * 94 = 698, above the table edge at 760. A stroke half a pixel long leaves a round dab.
  for (let i = 0; i < 11; i += 1)
    for (let j = 0; j < 8; j += 1)
      painting.stroke(trace(i * 108 + (j % 2) * 54, 40 + j * 94, i * 108 + (j % 2) * 54 + 0.5, 40 + j * 94), {
        color: '#fff4ee',
        size: 17,
        opacity: 0.75,
      });
  painting.layer({ blend: 'multiply', opacity: 0.5 }).shape(ellipse(560, 900, 430, 84), '#b56a7c', 1, 26);
  painting
    .layer()
    .shape(ellipse(540, 866, 432, 96), '#e8e4ec')
    .shape(ellipse(540, 852, 432, 94), '#ffffff')
    .shape(ellipse(540, 852, 352, 68), '#efe9f2')
    .shape(ellipse(540, 856, 346, 64), '#faf7fb');
  // The slice, with its cut side in front
  const [left, right, top, bottom] = [236, 812, 470, 850];
  // Gives the rise of the cake's top edge: 0 at the left and -36 at the right, matching the face
  // corners at top + 26 and top - 10. Keep the two in step, since the layers and the strawberries
  // follow this line.
  const slope = (x: number) => ((x - left) / (right - left)) * -36;
  const side = [
    [left, top + 26],
    [right, top - 10],
    [right, bottom - 40],
    [left, bottom],
  ] as const;
  const face = curve([side[0], side[1]]).concat([side[2], side[3]]);
  // Bounds are fractions of the cake's height, from the top down. Each band begins where the one
  // before ends, and a band includes its start but not its end, so a fraction matches one band at
  // most.
  const layers: readonly (readonly [from: number, to: number, kind: 'cream' | 'sponge' | 'jam'])[] = [
    [0, 0.13, 'cream'],
    [0.13, 0.42, 'sponge'],
    [0.42, 0.58, 'cream'],
    [0.58, 0.9, 'sponge'],
    [0.9, 1, 'cream'],
  ];
  painting.layer({ blend: 'multiply', opacity: 0.45 }).shape(
    [
      [left + 20, bottom + 4],
      [right + 60, bottom - 26],
      [right + 30, bottom + 24],
      [left + 60, bottom + 26],
    ],
    '#8f6a92',
    1,
    12,
  );
  painting.layer().shape(face, '#fffaf2');
  painting.layer({ clip: true });
  painting.fill((x, y) => {
    // Turns a pixel into its depth in the cake, measured from the sloping top edge. At the left
    // edge y 496 gives 0 and y 850 gives 1; y 673 gives 177 / 354 = 0.5, in the middle cream. The
    // divisor grows slightly to the right, where the face is a little less tall than that, so the
    // bottom there gives about 0.97, still in the last band.
    const part = (y - top - 26 - slope(x)) / (bottom - top - 26 + slope(x) * -0.2);
    // A slow sine and some noise make the borders between bands uneven. Near the top and bottom
    // this can push the value outside 0 to 1, where no band matches and the fallback is cream.
    const wobble = part + 0.012 * Math.sin(x / 34) + 0.02 * (noise(x / 40, y / 90, 3) - 0.5);
    const kind = layers.find(([from, to]) => wobble >= from && wobble < to)?.[2] ?? 'cream';
    if (kind === 'cream') return mix('#fffaf0', '#f4e2d4', fractalNoise(x / 40, y / 12, 6) * 0.8);
    const hole = noise(x / 8, y / 7, 9) * 0.6 + noise(x / 17, y / 15, 4) * 0.4;
    return mix('#f9d88e', '#dfa858', smoothstep(0.52, 0.72, hole) * 0.8);
  });
  // Paints onto the current layer without opening one, so the face's clip layer must still be
  // current when this is called. The three nested outlines are the same points scaled by 1, 0.8
  // and 0.42 about the centre.
  const strawberryCut = (x: number, y: number, size: number) => {
    const shape = put(
      blob(dots('-50,-20 -30,-44 0,-38 30,-44 50,-20 36,24 0,54 -36,24')),
      x,
      y,
      size,
      chance.near(0.6),
    );
    painting
      .shape(shape, '#d5263a')
      .shape(
        shape.map(([u, v]): Point => [x + (u - x) * 0.8, y + (v - y) * 0.8]),
        '#f4776f',
      )
      .shape(
        shape.map(([u, v]): Point => [x + (u - x) * 0.42, y + (v - y) * 0.42]),
        '#fde0d2',
        1,
        4,
      );
  };
  // The centres run from x 292 to 772 and rise with the slope. The first, at y about 686, has a
  // depth near 0.54 and the last near 0.56, so both lie in the middle cream band between 0.42 and
  // 0.58.
  for (let i = 0; i < 6; i += 1)
    strawberryCut(left + 56 + i * 96, top + 218 + slope(left + 56 + i * 96) * 0.7, 0.62);
  painting
    .layer({ clip: true, blend: 'multiply', opacity: 0.5 })
    .fill('#e8b4b0', (x) => smoothstep(520, 840, x) * 0.8);
  // Cream on top runs down a little
  const cream = blob([
    [left - 18, top + 34],
    [left + 150, top - 64],
    [left + 380, top - 108],
    [right + 10, top - 70],
    [right + 22, top + 6],
    [right - 50, top + 34],
    [right - 92, top + 20],
    [right - 140, top + 56],
    [right - 190, top + 22],
    [right - 270, top + 30],
    [right - 310, top + 72],
    [right - 360, top + 30],
    [right - 430, top + 36],
    [right - 470, top + 64],
    [left + 40, top + 42],
  ]);
  // The cream's shadow is its own outline moved 14 down, painted over the sponge before the cream
  // itself, so the drips appear to stand out from the face.
  painting.layer({ blend: 'multiply', opacity: 0.35 }).shape(
    cream.map(([x, y]): Point => [x + 2, y + 14]),
    '#c98a7a',
    1,
    7,
  );
  painting.layer().shape(cream, (x, y) => mix('#ffffff', '#f7e6e0', smoothstep(top - 60, top + 70, y)));
  // Whipped roses and whole strawberries
  const rose = (x: number, y: number, size: number) => {
    // Rings are stacked from the bottom up, so an upper ring covers the back of the one below. The
    // width drops by 19 percent of size each time and the level rises by 24 percent: with size 56
    // the top ring is about 13 wide and 54 higher. A pinkish stroke goes under each pale one,
    // which is thinner and 4 pixels higher, leaving a shaded lower edge.
    for (let ring = 0; ring < 5; ring += 1) {
      const wide = size * (1 - ring * 0.19);
      const level = y - ring * size * 0.24;
      painting.stroke(ellipse(x, level, wide, wide * 0.42).concat([[x + wide, level]]), {
        color: '#ead3cf',
        size: size * 0.46,
      });
      painting.stroke(ellipse(x - 2, level - 4, wide, wide * 0.42).concat([[x + wide, level]]), {
        color: mix('#fff8f4', '#ffffff', ring / 4),
        size: size * 0.4,
      });
    }
    painting.stroke(trace(x, y - size * 1.1, x + 5, y - size * 1.45), {
      brush: pen,
      color: '#ffffff',
      size: size * 0.4,
      pressure: pressures.flick,
    });
  };
  const strawberry = (x: number, y: number, size: number, turn: number) => {
    const shape = put(blob(dots('-62,-14 -50,-48 0,-56 50,-48 62,-14 38,44 0,80 -38,44')), x, y, size, turn);
    // Opens layers of its own in a fixed order: shadow, body, clipped seeds and shine, then
    // leaves. The leaf layer is still current on return, so a caller wanting a fresh one must open
    // it.
    painting.layer({ blend: 'multiply', opacity: 0.4 }).shape(
      shape.map(([u, v]): Point => [u + 12, v + 18]),
      '#b5585c',
      1,
      12,
    );
    // Dividing by size gives small and large berries the same range of colour. The offset is taken
    // in picture directions and not turned with the fruit, so the light comes from the upper left
    // even on the berry lying on its side.
    painting
      .layer()
      .shape(shape, (u, v) =>
        ramp(['#ff7a5e', '#ef3b3c', '#cf1f35', '#8f1230'], ((u - x) * 0.8 + (v - y)) / size / 210 + 0.42),
      );
    painting.layer({ clip: true });
    // The grid covers more than the berry, and the clip layer cuts off what falls outside. A
    // remainder keeps its sign here, so row -3 shifts by -11 and row 3 by 11; either way odd rows
    // sit half a column from even ones.
    for (let row = -3; row < 5; row += 1)
      for (let column = -3; column < 4; column += 1) {
        const [seed] = put([[column * 22 + (row % 2) * 11, row * 18]], x, y, size, turn);
        painting
          .stroke([seed!, [seed![0] + 2 * size, seed![1] + 5 * size]], { color: '#7f0f28', size: 8 * size })
          .stroke(trace(seed![0], seed![1] + 1, seed![0] + 1, seed![1] + 5 * size), {
            color: '#ffd676',
            size: 5 * size,
          });
      }
    painting.stroke(put(dots('-42,-20 -34,-36 -14,-44'), x, y, size, turn), {
      brush: pen,
      color: '#fff0ea',
      size: 13 * size,
      opacity: 0.85,
      pressure: pressures.swell,
    });
    painting.layer();
    for (let i = 0; i < 7; i += 1) {
      // Angles run from -180 degrees to 0, and negative y is up, so the leaves fan from left over
      // the top to right. Passing them through put with the berry's own turn keeps them on its
      // crown.
      const angle = -Math.PI + (i / 6) * Math.PI;
      painting.stroke(
        put(
          [
            [0, -54],
            [Math.cos(angle) * 30, -54 + Math.sin(angle) * 18],
            [Math.cos(angle) * 56, -46 + Math.sin(angle) * 14],
          ],
          x,
          y,
          size,
          turn,
        ),
        {
          brush: pen,
          color: chance.pick(['#4f9e45', '#6fb84f', '#3a8342']),
          size: 22 * size,
          // The leaf starts at full pressure and falls to 0.05 at the end, slowly at first, giving
          // a broad blade with a pointed tip.
          pressure: (part) => 1 - part ** 2 * 0.95,
        },
      );
    }
  };
  painting.layer();
  rose(388, 432, 56);
  rose(742, 392, 60);
  strawberry(560, 342, 1.28, -0.1);
  painting.layer();
  // These two roses follow the big strawberry so that they overlap its lower sides and seat it in
  // the cream; the earlier pair stands behind it.
  rose(478, 452, 46);
  rose(652, 436, 46);
  strawberry(190, 846, 0.8, 1.9);
  // A fork
  painting
    .layer({ blend: 'multiply', opacity: 0.3 })
    .stroke(dots('930,990 700,950'), { brush: '软笔 基础', color: '#a45a70', size: 34 });
  painting.layer().stroke(dots('1090,1000 860,968 800,958'), { color: '#c9a24e', size: 19 });
  // The four tines start at x 806, inside the handle that ends at 800, so the joint has no gap,
  // and then spread to heights 15 apart.
  for (const v of [-22, -7, 8, 23])
    painting.stroke(trace(806, 958, 780, 956 + v, 690, 944 + v), { color: '#dcb968', size: 9 });
  painting.stroke(dots('1080,994 850,962'), { color: '#fff0bf', size: 4 });
  return painting;
}

/**
 * Paints a tapering glass of orange drink. The contents of the drink share a clip layer over its
 * body, while the rim slice, mint and glass highlights come later on plain layers and can extend
 * beyond it.
 */
function orangeSoda(): Painting {
  const painting = new Painting(1080, 1440, '#ffd9a0');
  const chance = new Chance(8);
  painting
    .layer()
    .fill((x, y) =>
      y > 1120 ? mix('#f79a5c', '#ee7d4c', (y - 1120) / 320) : ramp(['#ffe9bd', '#ffd08a'], y / 1120),
    );
  painting.shape(ellipse(560, 560, 420), '#ffb561', 0.85);
  const [cx, top, bottom, wide, low] = [540, 380, 1230, 236, 186];
  // Half the width of the glass at a given height, narrowing from 236 at the top to 186 at the
  // bottom. At the drink's level of 500 it gives about 229. The drink, the shading and the water
  // drops use it to follow the taper.
  const half = (y: number) => lerp(wide, low, (y - top) / (bottom - top));
  const glass = [
    [cx - wide, top],
    [cx + wide, top],
    [cx + low, bottom - 24],
    [cx + low - 30, bottom],
    [cx - low + 30, bottom],
    [cx - low, bottom - 24],
  ] as Point[];
  painting
    .layer({ blend: 'multiply', opacity: 0.6 })
    .shape(
      trace(cx - 150, bottom - 10, cx + 190, bottom - 20, 1060, bottom - 190, 1010, bottom - 90),
      '#c2503a',
      1,
      18,
    );
  painting
    .layer({ blend: 'screen', opacity: 0.7 })
    .shape(ellipse(820, bottom - 88, 150, 26, -0.25), '#ffb14a', 1, 18);
  painting.layer().shape(glass, '#ffffff', 0.34);
  const level = 500;
  painting.layer().shape(
    [
      [cx - half(level) + 14, level],
      [cx + half(level) - 14, level],
      [cx + low - 16, bottom - 46],
      [cx + low - 44, bottom - 28],
      [cx - low + 44, bottom - 28],
      [cx - low + 16, bottom - 46],
    ],
    (x, y) =>
      ramp(
        ['#ffc03c', '#ff9a1f', '#f8741a', '#e2531d'],
        (y - level) / (bottom - level) + 0.1 * Math.sin(x / 50),
      ),
  );
  // Ice, bubbles and the two sunken slices are painted while this layer is current. Opening a
  // plain layer among them would let the later ones spill past the drink.
  painting.layer({ clip: true });
  // Ice
  for (const [x, y, turn, size] of [
    [440, 560, 0.3, 76],
    [600, 590, -0.35, 84],
    [512, 706, 0.7, 70],
    [650, 740, 0.15, 66],
    [420, 800, -0.2, 62],
  ] as const) {
    const cube = put(box(-size, -size, size * 2, size * 2), x, y, 1, turn);
    painting.shape(cube, '#fff3d6', 0.4, 3).shape(
      cube.map(([u, v]): Point => [x + (u - x) * 0.78, y + (v - y) * 0.78]),
      '#ffd68c',
      0.45,
      8,
    );
    painting
      .stroke([cube[0]!, cube[1]!, cube[2]!], { color: '#fffdf4', size: 6, opacity: 0.85, isStraight: true })
      .stroke(put(trace(-size * 0.6, -size * 0.2, -size * 0.5, -size * 0.6), x, y, 1, turn), {
        color: '#ffffff',
        size: 12,
        opacity: 0.9,
      });
  }
  for (let i = 0; i < 150; i += 1) {
    const [x, y, size] = [cx + chance.near(330), chance.between(level, bottom - 40), chance.between(3, 12)];
    painting.stroke(dots('0,0 0.5,0', x, y), { color: '#fff0c0', size, opacity: 0.75 });
    // Bubbles over size 8 get a darker centre, so the larger ones look like hollow rings; smaller
    // ones stay plain dots.
    if (size > 8) painting.stroke(dots('1,1 1.5,1', x, y), { color: '#ffa733', size: size * 0.6 });
  }
  // Draws on whichever layer is current, which lets one helper serve both the slices in the drink
  // and the one on the rim.
  const slice = (x: number, y: number, radius: number, turn: number) => {
    painting.shape(ellipse(x, y, radius), '#f77f1e').shape(ellipse(x, y, radius * 0.91), '#fff1cf');
    for (let i = 0; i < 9; i += 1) {
      const angle = turn + (i / 9) * 2 * Math.PI;
      // Here u is an angle away from the segment's middle and v a fraction of the radius. Segments
      // are 40 degrees apart, about 0.70 radians, while the outline points reach 0.29 to either
      // side, so a strip of pale pith remains between neighbours.
      const part = (u: number, v: number): Point => [
        x + Math.cos(angle + u) * radius * v,
        y + Math.sin(angle + u) * radius * v,
      ];
      painting.shape(
        blob([
          part(0, 0.14),
          part(-0.29, 0.56),
          part(-0.28, 0.79),
          part(0, 0.84),
          part(0.28, 0.79),
          part(0.29, 0.56),
        ]),
        (u, v) => mix('#ffab2e', '#fb8318', noise(u / 9, v / 9, i)),
      );
      for (let j = 0; j < 3; j += 1)
        painting.stroke([part(-0.14 + j * 0.14, 0.4), part(-0.16 + j * 0.16, 0.7)], {
          brush: pen,
          color: '#ffd27a',
          size: 5,
          pressure: pressures.swell,
        });
    }
  };
  slice(470, 960, 128, 0.2);
  slice(630, 1090, 112, 0.5);
  painting
    .layer({ clip: true, blend: 'multiply', opacity: 0.4 })
    .fill('#e0602a', (x, y) => smoothstep(0.45, 1, Math.abs(x - cx - 30) / half(y)));
  painting
    .layer()
    .shape(ellipse(cx, level, half(level) - 14, 26), '#ffd164')
    .shape(ellipse(cx, level, half(level) - 34, 17), '#ffc03c');
  // A straw, a slice on the rim, mint
  painting.stroke(dots('600,520 700,150 820,96'), { color: '#ffffff', size: 33, isStraight: true });
  painting.layer({ clip: true });
  for (let i = 0; i < 17; i += 1)
    painting.stroke(trace(566 + i * 12, 560 - i * 34, 660 + i * 13, 520 - i * 34), {
      color: '#e8503a',
      size: 15,
    });
  painting.layer();
  slice(324, 366, 138, 0.35);
  // This bright line runs over the rim slice along the left wall, so part of the slice appears to
  // sit behind the glass. It must come after the slice.
  painting.stroke(trace(cx - wide, top + 6, cx - wide + 10, top + 150), {
    color: '#fff6e4',
    size: 9,
    opacity: 0.9,
  });
  painting.layer();
  for (const [x, y, turn, size] of [
    [470, 452, -2.5, 1],
    [540, 430, -1.2, 1.2],
    [598, 462, -0.4, 0.9],
    [500, 486, 2.9, 0.8],
  ] as const) {
    // A leaf is drawn with its stem at the origin and its tip at x 124, so turn sets the direction
    // it points from the stem. The veins pass the same place, size and turn to put and so stay
    // aligned with the blade.
    const leaf = put(blob(dots('0,0 34,-36 84,-34 124,0 84,32 34,34')), x, y, size, turn);
    painting.shape(leaf, (u, v) => mix('#2f8a4c', '#8fce6a', fractalNoise(u / 34, v / 34, 3)));
    painting.stroke(put(dots('4,0 112,0'), x, y, size, turn), { brush: pen, color: '#1f6a3c', size: 5 });
    for (const u of [30, 55, 80])
      for (const v of [-1, 1])
        painting.stroke(put(trace(u, 0, u + 16, v * 22), x, y, size, turn), {
          brush: pen,
          color: '#1f6a3c',
          size: 3,
        });
  }
  // Highlights on the glass
  painting.layer().stroke(ellipse(cx, top, wide, 30).concat([[cx + wide, top]]), {
    color: '#ffffff',
    size: 7,
    opacity: 0.9,
  });
  // The path goes down one side, along the base and up the other, leaving the top open because the
  // rim ellipse is already drawn there.
  painting.stroke(
    [
      [cx - wide, top],
      [cx - low, bottom - 24],
      [cx - low + 30, bottom],
      [cx + low - 30, bottom],
      [cx + low, bottom - 24],
      [cx + wide, top],
    ],
    { color: '#ffffff', size: 6, opacity: 0.8, isStraight: true },
  );
  painting
    .stroke(trace(cx - wide + 40, top + 90, cx - low + 26, bottom - 130), {
      color: '#ffffff',
      size: 24,
      opacity: 0.6,
    })
    .stroke(trace(cx + wide - 46, top + 130, cx + wide - 66, top + 420), {
      color: '#ffffff',
      size: 12,
      opacity: 0.6,
    });
  for (let i = 0; i < 70; i += 1) {
    const y = chance.between(560, bottom - 60);
    // Picks a side, then a place between 0.5 and 0.96 of the half width, so the drops stay within
    // the glass and leave its middle clear.
    const x = cx + chance.pick([-1, 1]) * half(y) * chance.between(0.5, 0.96);
    const size = chance.between(5, 17);
    painting
      .stroke(trace(x, y, x, y + size * 0.5), { color: '#ffe2ae', size, opacity: 0.8 })
      .stroke(trace(x - size * 0.16, y - size * 0.1, x - size * 0.1, y), {
        color: '#ffffff',
        size: size * 0.4,
      });
  }
  return painting;
}

/** A still life: lemons and a blue jug. */
async function lemonsAndJug(): Promise<Painting> {
  // The width and height are shared by the final painting, the observed scene and the sketch, so
  // places in one match places in the others.
  const [width, height] = [1080, 1350];
  const painting = new Painting(width, height, '#c9a37c');
  // Returns a signed distance to a lemon centred at the origin: negative inside, zero on the skin.
  // The point is turned about the vertical axis, then tilted, which puts the lemon's long axis
  // along a. The body reaches 0.42 * 1.28, about 0.54, that way and 0.42 across; the factor 0.85
  // makes distances smaller without moving the surface.
  const lemon = (x: number, y: number, z: number, turn: number, tilt = 0) => {
    const [cos, sin] = [Math.cos(turn), Math.sin(turn)];
    const [u, w] = [x * cos - z * sin, x * sin + z * cos];
    const [a, b] = [u * Math.cos(tilt) - y * Math.sin(tilt), u * Math.sin(tilt) + y * Math.cos(tilt)];
    const body = (Math.hypot(a / 1.28, b, w) - 0.42) * 0.85;
    // Taking the absolute value of a mirrors the point, so one small ball at 0.55 forms the nub at
    // both ends. The smooth minimum blends it into the body without a crease.
    return smoothMin(body, ball(Math.abs(a) - 0.55, b, w, 0.07), 0.12);
  };
  // The jug's outline as radius over height: about 0.58 at the base, 0.84 at the belly near y 1.1,
  // narrowing to about 0.57 near y 2.05 and widening to 0.62 at the lip.
  const jugRadius = (y: number) =>
    0.5 +
    0.34 * Math.sin(clamp(y / 2.2) * 2.6 + 0.25) -
    0.1 * smoothstep(1.5, 2.2, y) +
    0.12 * smoothstep(2.05, 2.5, y);
  const jug = (x: number, y: number, z: number) => {
    const body = lathe(x, y, z, 0, 2.5, jugRadius);
    // Taking the maximum with the negated hollow carves it out of the body. The hollow is 0.07
    // narrower than the jug and runs on past the top at 2.5, so the mouth is open; below 1.9 the
    // jug stays solid, which matters if the view ever looks deeper in.
    const hollow = lathe(x, y, z, 1.9, 3, (h) => jugRadius(h) - 0.07);
    // The handle is a ring of tube radius 0.075, slightly narrowed in x. The limit 0.62 - x
    // removes the part of the ring left of 0.62, leaving a C shape on the jug's right side.
    const handle = Math.hypot(Math.hypot((x - 0.72) / 0.8, y - 1.5) - 0.56, z) - 0.075;
    return Math.min(Math.max(body, -hollow), Math.max(handle, 0.62 - x));
  };
  const plate = (x: number, y: number, z: number) => lathe(x, y, z, 0, 0.16, (h) => 0.7 + h * 3.4);
  // Subtracting a centre from the point places a lemon there. The first two lie over the plate and
  // so sit higher, at about 0.55; the third rests on the table at 0.4.
  const fruits = (x: number, y: number, z: number) =>
    Math.min(
      lemon(x + 0.95, y - 0.56, z - 0.95, 0.4, 0.1),
      lemon(x + 0.25, y - 0.55, z - 1.25, -0.9, -0.1),
      lemon(x - 1.25, y - 0.4, z - 1.2, 0.5),
    );
  // Intersects a lemon with a half space, keeping the part behind a plane whose normal points
  // mostly towards positive z. The cut face is therefore turned towards the eye.
  const half = (x: number, y: number, z: number) =>
    Math.max(lemon(x - 0.48, y - 0.38, z - 1.95, 1.9), (x - 0.48) * -0.36 + (z - 1.95) * 0.93 - 0.02);
  const seen = observe(
    {
      // The minimum joins the objects into one scene. The offsets for the plate are repeated in
      // the colour function below, so moving the plate means changing both places.
      distance: (x, y, z) =>
        Math.min(jug(x - 0.35, y, z + 0.35), plate(x + 0.6, y, z - 1.05), fruits(x, y, z), half(x, y, z)),
      // Finds which object a point belongs to by measuring the distances again and accepting
      // anything under 0.02. The order is part of the logic: the cut lemon, lemon skin and plate
      // are tested first, and what remains is coloured as the jug.
      color: (place: Vector, thing): Paint => {
        const [x, y, z] = place;
        if (thing === 'wall') return mix('#d8b48e', '#b98d74', fractalNoise(x / 1.4 + 5, y / 1.4, 4));
        if (thing === 'table')
          return Math.abs(((x * 0.9 + z * 0.4 + 20) % 1.1) - 0.5) < 0.06 ||
            Math.abs(((z * 0.9 - x * 0.4 + 20) % 1.1) - 0.5) < 0.06
            ? '#b9605a'
            : '#f3e9dc';
        if (half(x, y, z) < 0.02) {
          // Here u runs along the cut plane and v upwards, both from the lemon's centre, so away
          // is the distance from the middle of the face. Beyond 0.37 is peel, beyond 0.32 pith.
          // Inside that, the sine of four times the angle is zero in eight directions, giving
          // eight pale dividers. Points off the cut face fall through to the skin colour.
          const [u, v] = [(x - 0.48) * 0.93 + (z - 1.95) * 0.36, y - 0.38];
          const isCut = (x - 0.48) * -0.36 + (z - 1.95) * 0.93 > -0.01;
          const away = Math.hypot(u, v);
          if (isCut)
            return away > 0.37
              ? '#f7cf2a'
              : away > 0.32 || Math.abs(Math.sin(Math.atan2(v, u) * 4)) < 0.14
                ? '#fff6d6'
                : '#f9e27c';
        }
        if (Math.min(fruits(x, y, z), half(x, y, z)) < 0.02)
          return mix('#f8cf2c', '#c7b32e', 0.7 * smoothstep(0.55, 0.75, fractalNoise(x * 2, y * 2 + z, 9)));
        if (plate(x + 0.6, y, z - 1.05) < 0.02) return '#e6e4dc';
        return (y > 1.15 && y < 1.3) || y > 2.38 ? '#f0ead8' : '#2f6fa6';
      },
      eye: [0.15, 3.3, 8.2],
      target: [0.12, 1.02, 0.2],
      zoom: 1.86,
      light: [-0.75, 0.95, 0.55],
      wall: -1.9,
      shine: () => 0.75,
    },
    width,
    height,
  );
  // The pencil drawing is a separate painting, and its finished file is put in the stages list
  // before the first coat is kept, so the stages run from drawing to paint.
  const sketch = new Painting(width, height, '#e9dcc6');
  drawFromNature(sketch, seen, { color: '#5a4038', shading: 0.42, seed: 2 });
  painting.stages.push(await sketch.file());
  // A first coat with one broad brush size blocks in the masses. The stage must be kept, and
  // awaited, before the next coat adds its layer, or it would not show this state alone. The
  // second coat goes from size 80 down to 10 for the detail.
  repaint(painting.layer(), seen.look, { brush: '软笔 水粉', sizes: [92], length: 3, vivid: 0.03 });
  await painting.keepStage();
  repaint(painting.layer(), seen.look, {
    brush: '软笔 水粉',
    sizes: [80, 38, 18, 10],
    length: 3.4,
    care: 0.1,
    vivid: 0.028,
  });
  return painting;
}

/**
 * These are functions, not finished paintings. The last one returns a promise while the others
 * return a painting directly; awaiting the result handles both.
 */
export const pictures = { ramen, strawberryCake, orangeSoda, lemonsAndJug };
