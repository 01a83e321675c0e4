/*
 * Paints three cat pictures: one asleep on a cushion, one on a roof before the moon, and a sheet
 * of six sketches. The sleeping cat is built from short hairs whose colour and direction are
 * computed from their place on the body; the others rely on filled outlines and pen lines. Each
 * function works from back to front on its own Painting and Chance. A clipped layer confines
 * strokes to what was painted just before it, so a new plain layer must follow before anything may
 * reach past that outline. Small helpers convert offsets from a head or a cell to page positions.
 */
import { Chance, fractalNoise, noise } from './studio/chance.ts';
import { clamp, mix, ramp, smoothstep, tone, type Paint } from './studio/color.ts';
import { Painting, pressures } from './studio/painting.ts';
import { dots, blob, curve, ellipse, put, type Point, trace } from './studio/shapes.ts';
import { fur } from './studio/touches.ts';

const pen = '硬笔 钢笔';

/** A ginger cat, curled up on a blue cushion in the afternoon sun. */
function sleepingCat(): Painting {
  const painting = new Painting(1080, 1080, '#e7d3b5');
  const chance = new Chance(9);
  // Floorboards, and the sun through a window
  painting.layer().fill((x, y) => {
    // Boards lean slightly: across grows by 1 for every 10 pixels down, and each stretch of 180 is
    // one board.
    const across = x + y * 0.1;
    const board = Math.floor(across / 180);
    // Noise changes quickly across a board and slowly along it, which gives long streaks. The
    // offsets by board keep the grain from running on over a seam.
    const grain = fractalNoise(across / 13 + board * 31, y / 460 + board * 7, 3, 3);
    const wood = mix(
      tone('#dcb384', 0.07 * (noise(board * 3.7, 2) - 0.5)),
      '#b98a5c',
      smoothstep(0.35, 0.75, grain) * 0.6,
    );
    // Seams are 3 pixels wide. The end joints are staggered by 370 per board: board 0 has one
    // around y = 4, board 1 around y = 734.
    return across % 180 < 3 || Math.abs(((y + board * 370) % 1100) - 4) < 2
      ? mix(wood, '#7d573a', 0.7)
      : wood;
  });
  for (let i = 0; i < 260; i += 1) {
    const [x, y] = [chance.between(-40, 1100), chance.between(-40, 1100)];
    painting.stroke(dots('0,-70 -8,0 -12,90', x, y), {
      brush: '软笔 毛笔',
      color: chance.pick(['#a87848', '#f0cfa0', '#b98655']),
      size: 12,
      opacity: 0.22,
      pressure: pressures.swell,
    });
  }
  const cushion = blob(dots('120,640 170,330 420,190 720,200 950,370 990,660 880,900 600,985 300,940'));
  // The shadow is the cushion's outline moved right and down; its layer must come first so that
  // the cushion covers the rest.
  painting.layer({ blend: 'multiply', opacity: 0.5 }).shape(
    cushion.map(([x, y]): Point => [x + 36, y + 34]),
    '#6a4c5c',
    1,
    30,
  );
  painting
    .layer()
    .shape(cushion, (x, y) =>
      ramp(
        ['#9fc3cf', '#6b9bb4', '#3f6d93'],
        (x + y * 1.2 - 300) / 1700 + 0.12 * (fractalNoise(x / 90, y / 90, 4) - 0.5),
      ),
    );
  painting.layer({ clip: true });
  // Thirteen rings shrink from 440 by 400 to 56 by 52. The unit ellipse gives nothing but its
  // number of points; its coordinates are ignored.
  for (let i = 0; i < 13; i += 1)
    painting.stroke(
      put(ellipse(0, 0, 1), 555, 590).map((_, index, all): Point => [
        555 + Math.cos((index / all.length) * 6.3) * (440 - i * 32),
        590 + Math.sin((index / all.length) * 6.3) * (400 - i * 29),
      ]),
      { brush: '铅笔 6B铅笔', color: '#dcebea', size: 9, opacity: 0.4 },
    );
  const [cx, cy, rx, ry] = [560, 560, 345, 290];
  painting
    .layer({ blend: 'multiply', opacity: 0.55 })
    .shape(ellipse(cx + 30, cy + 52, rx + 16, ry + 6), '#2f4468', 1, 34);

  // The fur follows the curled-up body, from head to tail
  const around = (x: number, y: number) => Math.atan2((y - cy) / ry, (x - cx) / rx);
  // Distance in units of the body's radii: 0 in the middle, 1 on the outline in any direction.
  const away = (x: number, y: number) => Math.hypot((x - cx) / rx, (y - cy) / ry);
  // light runs from dark brown at 0 to cream at 1, and stripe mixes in the red-brown of the
  // markings. Body, tail, paw, ears and head share it, so their fur matches.
  const coat = (light: number, stripe: number): Paint =>
    mix(ramp(['#8e4a26', '#cf7a34', '#ee9f4f', '#ffc983', '#ffe2b0'], light), '#a4501f', stripe);
  const bodyColor = (x: number, y: number) => {
    const far = away(x, y);
    // Light falls from the upper left and fades towards the rim. Before the random nudge it is
    // 0.66 in the middle, 0.64 at the left edge and 0.04 at the right; at the bottom it comes to
    // -0.02, which clamp raises to 0.
    const light = clamp(
      0.66 - 0.3 * ((x - cx) / rx) - 0.36 * ((y - cy) / ry) - 0.32 * far * far + chance.near(0.1),
    );
    const bands = Math.sin(around(x, y) * 11 + 1.4 * Math.sin(far * 5));
    // The second smoothstep removes the stripes in the middle, where all 11 bands would run
    // together in one point.
    return coat(light, smoothstep(0.35, 0.9, bands) * smoothstep(0.25, 0.5, far) * 0.62);
  };
  const body = painting.layer();
  // A plain ground under the hairs, so gaps between them do not show the cushion. It is 8 pixels
  // smaller, which leaves the outline to the hairs.
  body.shape(ellipse(cx, cy, rx - 8, ry - 8), '#d98a45');
  fur(body, (x, y) => away(x, y) < 0.985, [cx - rx, cy - ry, cx + rx, cy + ry], {
    color: bodyColor,
    // A quarter turn from the outward direction runs along the body; the extra 0.22 radians tilts
    // the hairs inwards.
    direction: (x, y) => around(x, y) + Math.PI / 2 + 0.22,
    length: 44,
    size: 8,
    gap: 10,
    chance,
  });
  // A fold between back and belly
  const fold = curve(dots('820,640 730,560 600,540 500,590'));
  for (const [index, [x, y]] of fold.entries())
    if (index % 2)
      painting.stroke(dots('0,-6 -16,12 -34,22', x, y), {
        brush: pen,
        color: mix('#7d3f22', '#b7682f', chance.part()),
        size: 7,
        opacity: 0.7,
        pressure: pressures.flick,
      });
  // Paints a furry limb along a way in three passes: shadow, solid core, hairs. width gives half
  // the thickness at a part of the length from 0 to 1. It opens layers of its own and leaves the
  // last one active, so what is drawn next lands on the hairs.
  const strand = (way: Point[], width: (part: number) => number, striped: boolean, seed: number) => {
    painting.layer({ blend: 'multiply', opacity: 0.5 }).stroke(
      way.map(([x, y]): Point => [x + 6, y + 16]),
      { brush: '软笔 基础', color: '#7a4630', size: width(0.5) * 2.3 },
    );
    painting.layer().stroke(way, { color: '#cf7f3c', size: width(0.5) * 1.9, pressure: 1 });
    const dense = curve(way, false, 3);
    const hairs = dense.flatMap((point, index) =>
      Array.from({ length: 7 }, () => ({ point, index, side: chance.between(-1, 1) })),
    );
    for (const { point, index, side } of hairs) {
      const part = index / dense.length;
      // The heading is taken from the points 4 before and 4 after; at the ends the index is held
      // inside the list, so there the span is shorter.
      const next = dense[Math.min(dense.length - 1, index + 4)]!;
      const before = dense[Math.max(0, index - 4)]!;
      const angle = Math.atan2(next[1] - before[1], next[0] - before[0]);
      const half = width(part);
      // Moves the root sideways at a right angle to the heading: side 0 is the middle line, -1 and
      // 1 are the two edges.
      const [x, y] = [point[0] - Math.sin(angle) * side * half, point[1] + Math.cos(angle) * side * half];
      // Brightest where the surface faces up and left, as on the body; the side * side term
      // darkens both edges so the limb looks round.
      const light = clamp(
        0.66 +
          0.34 * (Math.sin(angle) * side - Math.cos(angle) * side) * 0.7 -
          0.25 * side * side +
          chance.near(0.12),
      );
      // Over the whole length 34 radians make a little over five bands, and seed shifts them. A
      // striped limb also gets a dark tip in its last 7%.
      const stripe = striped ? smoothstep(0.2, 0.8, Math.sin(part * 34 + seed)) * 0.6 : 0;
      // Hairs in the middle follow the limb; those at the edges lean outwards by up to 0.35
      // radians.
      const out = angle + side * 0.35;
      painting.stroke(
        [
          [x, y],
          [x + Math.cos(out) * 15, y + Math.sin(out) * 15],
          [x + Math.cos(out + 0.2) * 32, y + Math.sin(out + 0.2) * 32],
        ],
        {
          brush: pen,
          color: part > 0.93 && striped ? coat(light * 0.6, 0.5) : coat(light, stripe),
          size: 7,
          pressure: pressures.flick,
        },
      );
    }
  };
  // The half width shrinks from 48 to 36. The tail has to be painted before the head, which lies
  // on it.
  strand(dots('880,690 800,810 650,868 480,860 350,800'), (part) => 48 * (1 - 0.25 * part), true, 2);
  // The head rests on the tail
  const [hx, hy, turn] = [345, 690, -0.22];
  const place = (u: number, v: number): Point => put([[u, v]], hx, hy, 1, turn)[0]!;
  const shape = (points: Point[]) => put(points, hx, hy, 1, turn);
  painting
    .layer({ blend: 'multiply', opacity: 0.5 })
    .shape(ellipse(hx + 16, hy + 22, 158, 132), '#7a4630', 1, 20);
  painting.layer();
  for (const side of [-1, 1]) {
    painting.shape(
      shape(
        blob(trace(side * 62, -90, side * 112, -178, side * 134, -176, side * 150, -40, side * 110, -40)),
      ),
      (x, y) => coat(0.5 + 0.2 * noise(x / 9, y / 9), 0.2),
    );
    painting.shape(shape(blob(trace(side * 86, -90, side * 116, -150, side * 130, -60))), '#f1b7a4', 0.9, 4);
    for (let i = 0; i < 16; i += 1)
      painting.stroke(
        [
          place(side * (78 + i * 3), -70),
          place(side * (92 + i * 2), -104),
          place(side * (104 + i), -126 + chance.near(20)),
        ],
        { brush: pen, color: '#ffe6c4', size: 4, pressure: pressures.flick },
      );
  }
  painting.shape(ellipse(hx, hy, 148, 122, turn), '#e59a52');
  // Undoes place: page position back to head coordinates, where the face is upright and centred on
  // 0,0. The test, colour and direction of the fur below all rely on it.
  const local = (x: number, y: number): Point => put([[x - hx, y - hy]], 0, 0, 1, -turn)[0]!;
  fur(
    painting,
    (x, y) => Math.hypot(local(x, y)[0] / 150, local(x, y)[1] / 124) < 1,
    [hx - 170, hy - 150, hx + 170, hy + 150],
    {
      color: (x, y) => {
        const [u, v] = local(x, y);
        const light = clamp(
          0.74 - 0.0018 * u - 0.0026 * v - 0.3 * Math.hypot(u / 150, v / 124) ** 3 + chance.near(0.1),
        );
        // The pale muzzle is a bell around 0,52. Multiplying by 1.6 and capping at 1 gives it a
        // solid middle before it fades.
        const muzzle = Math.min(1, Math.exp(-((u / 62) ** 2 + ((v - 52) / 42) ** 2)) * 1.6);
        // Above v = -28 come upright forehead stripes about 60 pixels apart, fading out between 30
        // and 70 from the middle. Below it, bands appear from 88 outwards, on the cheeks.
        const marks =
          v < -28
            ? smoothstep(0.5, 0.9, Math.cos(u / 9.5)) * smoothstep(70, 30, Math.abs(u)) * 0.7
            : smoothstep(0.3, 0.8, Math.sin(v / 9 + Math.abs(u) / 30)) *
              smoothstep(88, 120, Math.abs(u)) *
              0.6;
        return mix(coat(light, marks), '#fff3e0', muzzle);
      },
      direction: (x, y) => {
        const [u, v] = local(x, y);
        // Hairs radiate from a point just below the middle of the face. That angle is in head
        // coordinates, so turn is added to get the page direction.
        return Math.atan2(v - 26, u) + turn;
      },
      length: 27,
      size: 6,
      gap: 7,
      chance,
    },
  );
  painting.layer();
  for (const side of [-1, 1]) {
    painting.stroke([place(side * 92, -2), place(side * 66, 17), place(side * 34, 8)], {
      brush: pen,
      color: '#4a2418',
      size: 8,
      pressure: pressures.swell,
    });
    // The whiskers start 7 pixels apart and end 24 apart, so they fan out.
    for (let i = 0; i < 4; i += 1)
      painting.stroke(
        [place(side * 40, 44 + i * 7), place(side * 110, 36 + i * 15), place(side * 178, 46 + i * 24)],
        { brush: pen, color: '#fffaf0', size: 3, pressure: pressures.flick },
      );
    painting.stroke([place(0, 44), place(side * 8, 58), place(side * 26, 58)], {
      brush: pen,
      color: '#6b3324',
      size: 5,
      pressure: pressures.flick,
    });
  }
  painting.shape(shape(blob(dots('-13,24 13,24 5,38 -5,38'))), '#e0807a');
  // The paw comes after the head so that it lies in front.
  strand(dots('560,900 470,880 395,838'), () => 34, false, 0);
  for (const v of [0, 1, 2])
    painting.stroke(trace(382 + v * 4, 822 + v * 15, 398 + v * 4, 826 + v * 15), {
      brush: pen,
      color: '#8e4a26',
      size: 4,
    });
  // Painted last, so the bands of sunlight fall over cat, cushion and floor alike.
  painting
    .layer({ blend: 'softLight', opacity: 0.55 })
    .shape(dots('300,0 760,0 330,1080 -200,1080'), '#ffe9b0', 1, 40)
    .shape(dots('860,0 1080,0 1080,240 760,1080 430,1080'), '#ffe9b0', 1, 40);
  return painting;
}

/** A black cat on the roof looks at the moon. */
function moonCat(): Painting {
  const painting = new Painting(1080, 1920, '#14204a');
  const chance = new Chance(14);
  const [mx, my, radius] = [610, 720, 330];
  painting.layer().fill((x, y) => {
    const base = ramp(['#0c1536', '#16265a', '#2b4284', '#5a6bab', '#a58fbb'], y / 1700);
    // max holds the glow at its full 0.5 inside the disc; outside, it drops to about 0.18 at 130
    // pixels from the rim.
    return mix(base, '#f6e2b0', 0.5 * Math.exp(-Math.max(0, Math.hypot(x - mx, y - my) - radius) / 130));
  });
  for (let i = 0; i < 260; i += 1) {
    const [x, y] = [chance.between(0, 1080), chance.part() ** 1.4 * 1300];
    // The sixth power keeps large stars rare: a draw of 0.5 gives a size of 2.14. Sizes above 7,
    // which get a cross of rays, need a draw above about 0.9.
    const size = chance.part() ** 6 * 9 + 2;
    painting.stroke(dots('0,0 0.5,0', x, y), {
      color: chance.pick(['#ffffff', '#ffe9c0', '#cfdcff']),
      size,
      opacity: chance.between(0.4, 1),
    });
    if (size > 7)
      for (const [u, v] of [
        [size * 2, 0],
        [0, size * 2.4],
      ] as const)
        painting.stroke(trace(x - u, y - v, x + u, y + v), {
          brush: pen,
          color: '#ffffff',
          size: 2.5,
          pressure: pressures.swell,
        });
  }
  painting.layer().shape(ellipse(mx, my, radius), '#fbe7ae');
  painting.layer({ clip: true });
  for (let i = 0; i < 120; i += 1) {
    const [x, y] = [mx + chance.near(radius * 1.6), my + chance.near(radius * 1.6)];
    const dark = fractalNoise(x / 170, y / 170, 33);
    if (dark > 0.5)
      painting.stroke(trace(x - 40, y, x, y + chance.near(20), x + 40, y), {
        brush: '软笔 基础',
        color: mix('#f0cf8a', '#d9ab74', dark),
        size: chance.between(40, 110),
        opacity: 0.5,
      });
  }
  for (let i = 0; i < 16; i += 1) {
    const [x, y, size] = [
      mx + chance.near(radius * 1.3),
      my + chance.near(radius * 1.3),
      chance.between(10, 36),
    ];
    // The lighter disc is moved right and down over the darker one, leaving a dark crescent at the
    // upper left.
    painting
      .shape(ellipse(x, y, size), '#e3ba7c', 0.6, 2)
      .shape(ellipse(x + size * 0.14, y + size * 0.16, size * 0.84), '#f7dea0', 0.8, 2);
  }
  // 0.6 and 0.8 form a direction of length 1, so the value runs from -1 to 1 across the moon and
  // the shade deepens to the lower right.
  painting
    .layer({ clip: true, blend: 'multiply', opacity: 0.45 })
    .fill('#8c7fb4', (x, y) => smoothstep(0.1, 1.3, ((x - mx) * 0.6 + (y - my) * 0.8) / radius));
  painting.layer();
  for (const [x, y, wide] of [
    [160, 880, 300],
    [930, 590, 250],
    [760, 1060, 380],
    [180, 470, 180],
  ] as const) {
    for (let i = 0; i < 26; i += 1) {
      const off = chance.near(1.2);
      painting.stroke(
        [
          [x + off * wide - 90, y + chance.near(26) * (1 - Math.abs(off))],
          [x + off * wide + 90, y + chance.near(26)],
        ],
        {
          brush: '软笔 基础',
          color: mix('#c7b6d8', '#f1d9c6', chance.part()),
          size: 44 * (1.1 - Math.abs(off)),
          opacity: 0.34,
          pressure: pressures.swell,
        },
      );
    }
  }
  // Roofs: rows of round tiles
  const roof = (top: number, slope: number, dark: Paint, light: Paint, seed: number) => {
    // Height of the ridge at x. With both seeds positive the bend lowers the roof by about 64
    // pixels at the page edges. The function is returned so that the cat can be stood on the
    // ridge.
    const line = (x: number) => top + slope * (x - 540) + 0.00022 * (x - 540) ** 2 * Math.sign(seed);
    painting
      .layer()
      .shape(
        [...Array.from({ length: 28 }, (_, i): Point => [i * 40, line(i * 40)]), [1080, 1920], [0, 1920]],
        dark,
      );
    painting.layer({ clip: true });
    for (let row = 0; row < 15; row += 1) {
      // Odd rows start 27 further right, half the spacing of 54, so the tiles interlock.
      for (let x = -30 + (row % 2) * 27; x < 1120; x += 54) {
        const y = line(x) + 34 + row * 46;
        const lit = Math.exp(-row / 3.5) * (0.55 + 0.45 * noise(x / 60, row, seed));
        painting.stroke(dots('-25,-14 -18,8 0,17 18,8 25,-14', x, y), {
          brush: pen,
          color: mix(dark, light, lit),
          size: 9,
          pressure: pressures.swell,
        });
      }
    }
    painting.layer();
    painting.stroke(
      Array.from({ length: 14 }, (_, i): Point => [i * 90 - 30, line(i * 90 - 30)]),
      { color: mix(dark, '#000010', 0.3), size: 42 },
    );
    painting.stroke(
      Array.from({ length: 14 }, (_, i): Point => [i * 90 - 30, line(i * 90 - 30) - 15]),
      { color: light, size: 6, opacity: 0.8 },
    );
    return line;
  };
  roof(1330, -0.18, '#2a3566', '#7c83bd', 1);
  // The lights of the town
  const line = roof(1480, 0.09, '#141b40', '#6a78bd', 2);
  // At x = 500 the near ridge is at about 1477, so the feet rest at about 1463; the outlines of
  // the cat are offsets from there.
  const [x, foot] = [500, line(500) - 14];
  painting.layer();
  const body = blob(
    dots('-30,-330 34,-330 62,-270 86,-170 112,-60 98,4 0,12 -98,4 -110,-60 -82,-170 -58,-270', x, foot),
  );
  const head = blob(
    dots('0,-446 58,-436 90,-388 76,-330 30,-304 -30,-304 -76,-330 -90,-388 -58,-436', x, foot),
  );
  const ears = [-1, 1].map((side): Point[] =>
    trace(x + side * 22, foot - 430, x + side * 68, foot - 512, x + side * 90, foot - 390),
  );
  const cat = '#0a0d20';
  painting.within([body, head, ...ears], () => painting.fill(cat));
  painting.stroke(dots('74,-14 190,6 262,70 236,150 170,160', x, foot), {
    color: cat,
    size: 36,
    pressure: (part) => 1 - 0.35 * part,
  });
  // Moonlight along its outline
  painting.layer({ clip: true });
  // The strokes trace the outline itself, and the clip cuts off the part that falls outside, so
  // the light stays a thin line within the silhouette.
  const rim = (points: Point[]) =>
    painting.stroke(points, {
      brush: '软笔 基础',
      color: '#f2dfc0',
      size: 13,
      opacity: 0.9,
      pressure: pressures.swell,
    });
  rim(dots('58,-300 90,-190 118,-60 104,0', x, foot));
  rim(dots('34,-446 92,-400 82,-330', x, foot));
  rim(dots('66,-512 92,-392', x, foot));
  rim(dots('-68,-512 -24,-434', x, foot));
  rim(dots('-20,-448 22,-448', x, foot));
  painting.layer();
  for (const side of [-1, 1])
    for (let i = 0; i < 3; i += 1)
      painting.stroke(trace(x + side * 70, foot - 362 + i * 8, x + side * 124, foot - 372 + i * 18), {
        brush: pen,
        color: '#dfd3c8',
        size: 2.5,
        opacity: 0.7,
        pressure: pressures.flick,
      });
  // Branches with blossoms in the foreground
  const twig = curve(dots('-30,1010 110,1030 230,1110 330,1120'));
  painting.stroke(twig, {
    brush: '软笔 毛笔',
    color: '#0f1530',
    size: 26,
    pressure: (part) => 1 - 0.75 * part,
  });
  for (let i = 0; i < 24; i += 1) {
    const [u, v] = chance.pick(twig);
    const [px, py, size] = [u + chance.near(46), v + chance.near(46), chance.between(9, 17)];
    for (let petal = 0; petal < 5; petal += 1)
      painting.stroke(
        [
          [px, py],
          [px + Math.cos(petal * 1.257 + i) * size, py + Math.sin(petal * 1.257 + i) * size],
        ],
        { color: mix('#f7c9d8', '#ffffff', chance.part() * 0.7), size: size * 1.1 },
      );
    painting.stroke(dots('0,0 0.5,0', px, py), { color: '#d56a8a', size: size * 0.6 });
  }
  return painting;
}

/** Six sketched cats, with loose patches of colour. */
function catDoodles(): Painting {
  const painting = new Painting(1080, 1440, '#fbf7ef');
  const chance = new Chance(6);
  const dark = '#2b2730';
  const colors = ['#f6b26b', '#a9b8c9', '#f3d9b1', '#b9a3cf', '#f2a6a0', '#a8cdb4'];
  // Two columns, three rows: cell 3 has its centre at 795,740.
  const cell = (index: number): Point => [285 + (index % 2) * 510, 300 + Math.floor(index / 2) * 440];
  // Paints one cat from offsets to the centre of its cell: colour patch, then pen lines, then the
  // face if one is given.
  const draw = (
    index: number,
    patch: Point[],
    lines: readonly (readonly Point[])[],
    face?: readonly [x: number, y: number, mood: 'calm' | 'open' | 'cross' | 'happy'],
  ) => {
    const [x, y] = cell(index);
    const at = (points: readonly Point[]) => points.map(([u, v]): Point => [x + u, y + v]);
    painting.layer({ blend: 'multiply' });
    // The patch is moved 16 right and 12 down, so the colour sits loosely beside the lines.
    const area = blob(at(patch)).map(([u, v]): Point => [u + 16, v + 12]);
    painting.within([area], () => {
      for (let row = -240; row < 240; row += 17)
        painting.stroke(
          [
            [x - 260, y + row + chance.near(8)],
            [x, y + row + chance.near(14)],
            [x + 270, y + row - 20],
          ],
          { brush: '铅笔 炭笔', color: colors[index]!, size: 44, pressure: 0.95 },
        );
    });
    painting.layer();
    for (const line of lines)
      painting.stroke(at(line), {
        brush: pen,
        color: dark,
        size: 8,
        pressure: (part) => 0.55 + 0.45 * Math.sin(part * Math.PI),
        settings: { taperHS: 10, taperTS: 10, taperHSP: 0.5, taperTSP: 0.5 },
      });
    // The cat on its back and the one seen from behind pass no face; the first gets a sideways one
    // below.
    if (!face) return;
    const [fx, fy, mood] = face;
    const line = (...points: Point[]) =>
      painting.stroke(at(points.map(([u, v]): Point => [u + fx, v + fy])), {
        brush: pen,
        color: dark,
        size: 6,
        settings: { taperHS: 0, taperTS: 0 },
      });
    // calm and happy have closed eyes, bent down or up. cross adds slanted brows to the dots that
    // open uses alone.
    for (const side of [-1, 1]) {
      if (mood === 'calm') line([side * 36, -2], [side * 26, 5], [side * 16, -2]);
      if (mood === 'happy') line([side * 36, 3], [side * 26, -6], [side * 16, 3]);
      if (mood === 'cross') line([side * 38, -10], [side * 17, -2]);
      if (mood !== 'calm' && mood !== 'happy')
        painting.stroke(at(trace(fx + side * 26, fy + 2, fx + side * 26 + 0.5, fy + 3)), {
          color: dark,
          size: 13,
        });
      line([0, 14], [side * 6, 22], [side * 15, 19]);
      for (const v of [0, 10])
        painting.stroke(at(trace(fx + side * 44, fy + 12 + v, fx + side * 78, fy + 8 + v * 1.7)), {
          brush: pen,
          color: dark,
          size: 4,
        });
      painting.stroke(at(trace(fx + side * 42, fy + 13, fx + side * 42 + 6, fy + 13)), {
        brush: '软笔 基础',
        color: '#f08a7c',
        size: 22,
        opacity: 0.55,
      });
    }
    painting.stroke(at(dots('-3,11 3,11', fx, fy)), { color: '#d9686a', size: 8 });
  };
  // A list with a single line, to be spread among the others. It stays open between 62,34 and
  // -62,34, where the head meets the body.
  const headAt = (u: number, v: number): Point[][] => [
    dots('-62,34 -78,-4 -66,-44 -60,-82 -28,-56 0,-60 28,-56 60,-82 66,-44 78,-4 62,34', u, v),
  ];
  // Sitting like a loaf of bread
  draw(
    0,
    dots('-190,110 -196,0 -120,-70 20,-120 130,-130 180,0 180,110 0,132'),
    [
      ...headAt(92, -24),
      dots('30,-36 -60,-44 -150,-10 -192,60 -168,112 0,122 140,118 176,80 160,14'),
      dots('-192,70 -206,96 -160,118 -90,116'),
      dots('-110,-32 -116,-4'),
      dots('-80,-40 -84,-10'),
      dots('-50,-42 -52,-16'),
    ],
    [92, -20, 'calm'],
  );
  // Sitting upright, annoyed
  draw(
    1,
    dots('-80,-190 80,-190 90,-60 110,120 0,150 -110,120 -90,-60'),
    [
      ...headAt(0, -104),
      dots('-60,-68 -86,20 -98,100 -76,136 0,140 76,136 98,100 86,20 60,-68'),
      dots('-24,30 -26,138'),
      dots('24,30 26,138'),
      dots('-48,138 -48,124'),
      dots('48,138 48,124'),
      dots('92,128 160,140 186,90 160,60'),
    ],
    [0, -98, 'cross'],
  );
  // In a box that is too small
  draw(
    2,
    dots('-150,0 -100,-120 0,-160 110,-110 150,0 140,130 -140,130'),
    [
      ...headAt(-20, -66),
      dots('52,-30 110,-60 146,-16 142,4'),
      dots('-170,4 170,4 152,140 -152,140 -170,4'),
      dots('-170,4 -214,50 -196,62'),
      dots('170,4 212,46 192,60'),
      dots('-30,70 30,70'),
      dots('-92,4 -92,24 -58,24 -58,4'),
      dots('12,4 12,24 46,24 46,4'),
    ],
    [-20, -62, 'open'],
  );
  // Stretching
  draw(
    3,
    dots('-200,120 -130,30 0,30 90,-90 170,-60 190,110 60,120'),
    [
      ...headAt(-104, 42),
      dots('-46,20 30,16 90,-70 150,-92 186,-40 178,60 184,122 136,122 130,54 88,60 30,96 -36,110'),
      dots('-140,92 -206,112 -210,126 -130,126 -30,122'),
      dots('150,-92 190,-150 160,-206 124,-190'),
    ],
    [-104, 48, 'happy'],
  );
  // On its back
  draw(
    4,
    dots('-190,60 -120,-60 40,-90 170,-30 200,80 60,130 -120,130'),
    [
      dots('-66,-10 -130,-64 -172,-40 -222,-50 -206,-4 -212,50 -180,92 -196,136 -146,118 -90,108 -58,70'),
      dots('-66,-10 20,-64 120,-50 186,10 196,80 140,122 0,128 -96,108'),
      dots('-20,-44 -34,-104 0,-112 16,-62'),
      dots('60,-62 70,-128 104,-126 98,-56'),
      dots('190,50 236,20 246,-34'),
      dots('40,20 46,28 54,20'),
    ],
    undefined,
  );
  const [lx, ly] = cell(4);
  // This head lies on its side, so side mirrors the features in y instead of x.
  for (const side of [-1, 1]) {
    painting.stroke(
      [
        [lx - 150, ly + 36 + side * 34],
        [lx - 142, ly + 36 + side * 25],
        [lx - 150, ly + 36 + side * 16],
      ],
      { brush: pen, color: dark, size: 6 },
    );
    painting.stroke(trace(lx - 122, ly + 36, lx - 114, ly + 36 + side * 7, lx - 118, ly + 36 + side * 16), {
      brush: pen,
      color: dark,
      size: 5,
    });
    painting.stroke(trace(lx - 130, ly + 36 + side * 46, lx - 124, ly + 36 + side * 46), {
      brush: '软笔 基础',
      color: '#f08a7c',
      size: 22,
      opacity: 0.55,
    });
  }
  painting.stroke(dots('-127,33 -127,39', lx, ly), { color: '#d9686a', size: 9 });
  // From behind, watching a butterfly
  draw(5, dots('-90,-130 60,-140 110,20 110,130 -110,130 -100,20'), [
    dots(
      '-52,-56 -76,-98 -62,-138 -56,-176 -24,-150 4,-154 32,-150 60,-178 68,-138 78,-98 56,-56 100,30 112,100 84,134 -84,134 -110,100 -98,30 -52,-56',
    ),
    dots('84,130 160,126 190,70 150,40 130,70'),
    dots('-2,-152 -2,-128'),
    dots('-20,-150 -20,-134'),
    dots('16,-150 16,-134'),
  ]);
  const [bx, by] = [cell(5)[0] + 150, cell(5)[1] - 190];
  for (const side of [-1, 1])
    painting
      .shape(
        blob([
          [bx, by],
          [bx + side * 34, by - 34],
          [bx + side * 44, by - 6],
          [bx + side * 14, by + 8],
          [bx + side * 28, by + 26],
          [bx + side * 6, by + 22],
        ]),
        '#6f9ed6',
        0.9,
      )
      .stroke(
        [
          [bx, by],
          [bx + side * 34, by - 34],
          [bx + side * 44, by - 6],
          [bx + side * 14, by + 8],
          [bx + side * 28, by + 26],
          [bx, by + 16],
        ],
        { brush: pen, color: dark, size: 4 },
      );
  return painting;
}

export const pictures = { sleepingCat, moonCat, catDoodles };
