/*
 * Builds four pictures of people in code, each from a function that sets up its own canvas and
 * Chance, paints from the background forward, and returns the Painting. Since later shapes cover
 * earlier ones, the order of statements decides what is hidden, and many shapes rely on that to
 * lose their rough ends. Outlines are mostly typed as coordinates around an anchor point and moved
 * into place, while flowers and leaves come from shared helpers. Colours given as functions
 * receive canvas coordinates, so their gradients have to subtract the anchor themselves.
 */
import { Chance, fractalNoise, noise } from './studio/chance.ts';
import { clamp, lerp, mix, ramp, smoothstep, tone, type Color, type Paint } from './studio/color.ts';
import { Painting, pressures } from './studio/painting.ts';
import { repaint } from './studio/repaint.ts';
import { dots, blob, box, curve, ellipse, put, type Point, trace } from './studio/shapes.ts';
import { glow } from './studio/touches.ts';

const pen = '硬笔 钢笔';

/** A flower seen from the front. */
function bloom(
  painting: Painting,
  x: number,
  y: number,
  size: number,
  color: Paint,
  heart: Paint,
  petals: number,
  chance: Chance,
): void {
  // The shade is the darker root colour of the petals and also draws their middle veins.
  const shade = tone(color, -0.14, 1.05);
  painting.stroke(dots('4,8 5,8', x, y), {
    brush: '软笔 基础',
    color: '#4a2a4a',
    size: size * 2.5,
    opacity: 0.3,
  });
  // The larger ring is painted first and the 0.72 ring lies on top of it.
  for (let ring = 0; ring < 2; ring += 1) {
    for (let i = 0; i < petals; i += 1) {
      // The second ring is shifted by half a petal so that it fills the gaps of the first. With 8
      // petals the step is 45 degrees and the shift 22.5, before the random wobble.
      const turn = ((i + ring / 2) / petals) * 2 * Math.PI + chance.near(0.16);
      const long = size * (ring ? 0.72 : 1) * chance.between(0.92, 1.08);
      // This is half the width of a petal, and it shrinks as the number of petals grows. A petal
      // 100 long in a flower of 7 gets 30 + 6 = 36, so it is about 72 wide where its share of the
      // circle is only 45, and neighbours overlap without gaps.
      const wide = (long * 2.1) / petals + long * 0.06;
      const petal = put(
        blob([
          [long * 0.1, 0],
          [long * 0.5, -wide],
          [long * 0.94, -wide * 0.62],
          [long, 0],
          [long * 0.94, wide * 0.62],
          [long * 0.5, wide],
        ]),
        x,
        y,
        1,
        turn,
      );
      // The blend follows the distance from the flower's centre, divided by this petal's own
      // length, so the short inner petals run through the same range from shade to full colour as
      // the long ones.
      painting.shape(petal, (u, v) =>
        mix(shade, ring ? tone(color, 0.05) : color, smoothstep(0.1, 0.85, Math.hypot(u - x, v - y) / long)),
      );
      painting.stroke(put(trace(long * 0.24, 0, long * 0.74, 0), x, y, 1, turn), {
        brush: pen,
        color: shade,
        size: Math.max(2, size / 24),
        opacity: 0.6,
        pressure: pressures.flick,
      });
    }
  }
  // Painted after both rings, because the petals start at a tenth of their length and their open
  // roots have to disappear under the heart.
  painting.shape(ellipse(x, y, size * 0.22), heart);
  // Twelve steps of 0.524 radians make one full turn. Each stroke is only half a pixel long, which
  // leaves a round dot just outside the edge of the heart, at 0.23 against 0.22 of the size.
  for (let i = 0; i < 12; i += 1)
    painting.stroke(
      [
        [x + Math.cos(i * 0.524) * size * 0.23, y + Math.sin(i * 0.524) * size * 0.23],
        [x + Math.cos(i * 0.524) * size * 0.23 + 0.5, y + Math.sin(i * 0.524) * size * 0.23],
      ],
      { color: tone(heart, -0.16), size: size / 12 },
    );
}

/**
 * The stem end sits at the origin and the tip on the positive x axis, so a turn swings the leaf
 * around its stem. The second argument is half the width, not the whole.
 */
const leafOf = (long: number, wide: number) =>
  blob([
    [0, 0],
    [long * 0.35, -wide],
    [long * 0.75, -wide * 0.7],
    [long, 0],
    [long * 0.75, wide * 0.7],
    [long * 0.35, wide],
  ]);

function leaf(painting: Painting, x: number, y: number, turn: number, long: number, color: Paint): void {
  painting.shape(put(leafOf(long, long * 0.24), x, y, 1, turn), (u, v) =>
    mix(color, tone(color, -0.12), fractalNoise(u / 30, v / 30, 4)),
  );
  // Uses the same position and turn as the leaf itself, and stops at 0.92 of the length so that
  // the vein ends before the tip.
  painting.stroke(put(trace(0, 0, long * 0.92, 0), x, y, 1, turn), {
    brush: pen,
    color: tone(color, -0.2),
    size: long / 26,
  });
}

/** A woman with flowers in her hair. Published in three steps: lines, flat colours, light. */
async function flowerGirl(): Promise<Painting> {
  const [width, height] = [1080, 1350];
  const chance = new Chance(51);
  // Head parts are written relative to the middle of the face and all pass through here, which
  // tilts them together by 0.07 radians, about 4 degrees. A part added without it would sit
  // straight on a tilted head. The coat is typed in canvas coordinates and stays level.
  const at = (points: Point[]) => put(points, 540, 640, 1, -0.07);
  const hairBack = at(
    blob(
      dots(
        '-262,-120 -230,-300 -90,-402 90,-402 232,-300 266,-110 290,120 262,330 150,366 -150,366 -262,330 -292,120',
      ),
    ),
  );
  // The left side runs downwards and the right side upwards, so the joined points go once around
  // the neck. With both in the same direction the outline would cross itself.
  const neck = at([...curve(dots('-82,200 -88,330 -150,400')), ...curve(dots('150,400 88,330 82,200'))]);
  const coat = blob(dots('110,1400 150,1160 300,1060 440,1010 540,1050 650,1006 790,1056 936,1160 980,1400'));
  const face = at(
    blob(
      dots('-196,-90 -168,-250 0,-306 168,-250 196,-90 190,40 150,158 74,246 0,272 -74,246 -150,158 -190,40'),
    ),
  );
  const fringe = at(
    blob(
      dots(
        '-214,30 -232,-130 -190,-300 -60,-376 90,-372 206,-286 236,-120 214,50 192,-40 168,-84 110,-98 40,-106 -40,-106 -116,-98 -166,-82 -188,-36',
      ),
    ),
  );
  const ears = [-1, 1].map((side) => at(ellipse(side * 200, 14, 30, 46)));
  // Side is -1 or 1 and mirrors the eye. The points run from the outer corner to the inner one on
  // both sides, and the small lashes further down count on that order.
  const lashes = (side: number) =>
    at(trace(side * 128, 8, side * 108, 30, side * 80, 38, side * 52, 32, side * 36, 16));
  const lips = at(blob(dots('-42,168 -16,156 0,162 16,156 42,168 18,188 0,192 -18,188')));

  const sketch = new Painting(width, height, '#fbf6ec');
  for (const [shape, size] of [
    [hairBack, 8],
    [neck, 7],
    [coat, 8],
    [face, 8],
    [fringe, 8],
    [ears[0]!, 6],
    [lips, 5],
  ] as const) {
    // Each outline is drawn twice with fresh offsets, first in pale blue and then in dark grey, so
    // the two lines miss each other slightly. Only every ninth point is kept, since shifting all
    // of them would give a jagged line instead of a loose one.
    for (let pass = 0; pass < 2; pass += 1)
      sketch.stroke(
        [...shape, shape[0]!]
          .filter((_, i) => i % 9 === 0)
          .map(([x, y]): Point => [x + chance.near(6), y + chance.near(6)]),
        {
          brush: pass ? '铅笔 2B铅笔' : '铅笔 HB铅笔',
          color: pass ? '#3a3440' : '#7a86a8',
          size,
          // Pressure swings between 0.25 and 0.95, a bit under three waves along the line.
          pressure: (part) => 0.6 + 0.35 * Math.sin(part * 17),
        },
      );
  }
  sketch
    .stroke(at(dots('0,-330 4,0 0,290')), { brush: '铅笔 HB铅笔', color: '#7a86a8', size: 5 })
    .stroke(at(dots('-200,20 0,34 200,20')), { brush: '铅笔 HB铅笔', color: '#7a86a8', size: 5 });
  for (const side of [-1, 1])
    sketch.stroke(lashes(side), { brush: '铅笔 6B铅笔', color: '#3a3440', size: 12 });
  // Flowers are only hinted at in the sketch, as three loose circles each. A size of 100 gives
  // radii of 100, 68 and 36.
  for (const [x, y, size] of [
    [330, 330, 100],
    [490, 250, 80],
    [640, 270, 96],
    [770, 380, 78],
  ] as const)
    for (let ring = 0; ring < 3; ring += 1)
      sketch.stroke(
        [...ellipse(x, y, size * (1 - ring * 0.32)), [x + size * (1 - ring * 0.32), y]]
          .filter((_, i) => i % 9 === 0)
          .map(([u, v]): Point => [u! + chance.near(12), v! + chance.near(12)]),
        { brush: '铅笔 2B铅笔', color: '#b0506a', size: 6, pressure: 0.7 },
      );

  const painting = new Painting(width, height, '#f3c9b4');
  // The sketch lives on a canvas of its own and has to be the first entry, because main.ts numbers
  // the stages by position and saves this one as flowerGirl-1.
  painting.stages.push(await sketch.file());
  const [skin, hair, wool] = ['#fbd9bf', '#2c3050', '#3f8c86'];
  painting
    .layer()
    .fill((x, y) =>
      mix('#f9d8c0', '#eeb09c', clamp(y / height + 0.2 * (fractalNoise(x / 300, y / 300, 4) - 0.5))),
    );
  // A warm disc behind the head, painted before the hair so that it shows only around it.
  painting.shape(ellipse(540, 560, 430), '#f7a98c', 0.75);
  painting.layer().shape(hairBack, hair);
  painting.layer().shape(neck, tone(skin, -0.05)).shape(coat, wool);
  // Ears go in before the face. They reach from 170 to 230 beside its middle, and the face, about
  // 190 wide there, covers their inner part.
  for (const ear of ears) painting.shape(ear, tone(skin, -0.03));
  // The shadow under the chin is the face outline itself, moved down and slightly right. It is
  // confined to the neck and painted before the face, which then covers all but the strip below
  // the jaw.
  const chin = face.map(([x, y]): Point => [x + 14, y + 52]);
  painting.within([neck], () => painting.shape(chin, '#d98574', 0.6, 9));
  painting.layer().shape(face, skin);
  // The flat colours have to be kept here, before any light or shadow is added, or the second step
  // would already show part of the third.
  await painting.keepStage();
  // Light comes from the upper left
  painting.layer({ clip: true });
  // Opacity grows with the distance from a point at 505, left of the face's middle at 540, so the
  // right side darkens more. At height 640 a point 190 to the right gets about 0.40, and one 190
  // to the left only about 0.04.
  painting.fill(
    '#e8937c',
    (x, y) => 0.55 * smoothstep(0.55, 1.1, Math.hypot((x - 505) / 250, (y - 590) / 330)),
  );
  // The shadow of the fringe is its own outline moved down by 30. It belongs on the face layer and
  // must come before the fringe, which hides its upper part.
  painting.shape(
    fringe.map(([x, y]): Point => [x + 7, y + 30]),
    '#d98574',
    0.5,
    12,
  );
  for (const side of [-1, 1]) {
    // The cheek's centre goes through the tilt as a single point, and the strokes around it are
    // then placed on the canvas directly.
    const [[x, y]] = at([[side * 112, 96]]) as [Point];
    painting.stroke(dots('-14,0 14,0', x, y), {
      brush: '软笔 基础',
      color: '#f0776c',
      size: 104,
      opacity: 0.5,
    });
    // Freckles: the slice keeps only the scattered first point, which is then stretched to half a
    // pixel so that the stroke leaves one dot.
    for (let i = 0; i < 12; i += 1)
      painting.stroke(
        [
          [x + chance.near(60), y - 14 + chance.near(30)],
          [x, y],
        ]
          .slice(0, 1)
          .flatMap(([u, v]): Point[] => trace(u!, v!, u! + 0.5, v!)),
        { color: '#c9695a', size: chance.between(3, 6), opacity: 0.7 },
      );
  }
  painting.layer();
  for (const side of [-1, 1]) {
    painting.stroke(lashes(side), { brush: pen, color: '#33243a', size: 13, pressure: pressures.swell });
    const way = curve(lashes(side));
    // Seven small lashes start along the first two thirds of the lid, counted from the outer
    // corner. The outermost reaches 25 pixels sideways, the sixth none, and the last leans 5
    // pixels inwards, so they fan out. The index stays below the length of the curve.
    for (let i = 0; i < 7; i += 1) {
      const [x, y] = way[Math.floor((i / 9) * way.length)]!;
      painting.stroke(trace(x, y, x + side * (15 - i * 3), y + 14, x + side * (25 - i * 5), y + 19), {
        brush: pen,
        color: '#33243a',
        size: 6,
        pressure: pressures.flick,
      });
    }
    painting.stroke(at(trace(side * 142, -46, side * 100, -70, side * 46, -56)), {
      brush: pen,
      color: '#4a3446',
      size: 13,
      opacity: 0.9,
      pressure: pressures.swell,
    });
    painting.stroke(at(trace(side * 122, -6, side * 84, -18, side * 44, -8)), {
      brush: pen,
      color: '#d98574',
      size: 5,
      pressure: pressures.swell,
    });
  }
  painting.stroke(at(dots('10,66 18,100 2,112 -12,108')), {
    brush: pen,
    color: '#d07a68',
    size: 7,
    pressure: pressures.swell,
  });
  painting.stroke(at(dots('-10,46 -8,88')), { brush: '软笔 基础', color: '#fff2e2', size: 22, opacity: 0.8 });
  // The lips come first, then the dark line between them and the light spot on the lower lip,
  // which would both vanish under the shape.
  painting
    .shape(lips, '#d9545c')
    .stroke(at(dots('-40,169 -14,170 0,174 14,170 40,169')), {
      brush: pen,
      color: '#8c2c40',
      size: 5,
      pressure: pressures.swell,
    })
    .stroke(at(dots('-14,182 10,183')), { brush: pen, color: '#ffb8ac', size: 6 });
  // Hair in strands, from the parting
  painting.layer().shape(fringe, hair);
  // Strands are clipped to the fringe, so their loose ends don't run over the face.
  painting.layer({ clip: true });
  for (let i = 0; i < 130; i += 1) {
    // Runs evenly from -1 at the left to 1 at the right. Strands start close together near the
    // parting, within 50 pixels of it, and spread to about 236.
    const to = -1 + (i / 129) * 2;
    const way = at([
      [to * 50 + 14, -372],
      [to * 150, -290 + 40 * Math.abs(to)],
      [to * 226 + chance.near(16), -130 + 100 * Math.abs(to)],
      [to * 236 + chance.near(20), 60],
    ]);
    painting.stroke(way, {
      brush: pen,
      color: mix('#363c64', '#7482b4', chance.part() * (to < 0.2 ? 0.9 : 0.15)),
      size: chance.between(3, 8),
      opacity: 0.65,
      pressure: pressures.swell,
    });
  }
  // A new layer without clipping, because these long strands hang beside the face and over the
  // shoulders, outside the fringe.
  painting.layer();
  for (const side of [-1, 1])
    for (let i = 0; i < 26; i += 1) {
      // Strands start between 206 and about 284 from the middle, so they frame the face on both
      // sides and hide the edge of the ears.
      const u = side * (206 + i * 3.1);
      painting.stroke(
        at(trace(u, -60, u + side * 10, 120, u - side * 2 + chance.near(14), 250, u - side * 40, 340)),
        {
          brush: pen,
          color: mix(hair, '#7c8cc0', chance.part() * (side < 0 ? 0.75 : 0.3)),
          size: chance.between(5, 12),
          opacity: 0.8,
          pressure: pressures.swell,
        },
      );
    }
  // A knitted collar
  painting.layer();
  // Each stitch is a V of two short strokes, the right one darker. Columns are 23 apart and rows
  // 27, and the loops run past the coat on purpose, since the stitches are confined to it.
  for (let row = 0; row < 12; row += 1)
    for (let i = -1; i < 41; i += 1) {
      const x = 90 + i * 23;
      // The square term bends the rows down towards the shoulders. At x 540 it adds nothing, and
      // at x 67, the first column, about 157 pixels.
      const y = 1064 + row * 27 + 0.0007 * (x - 540) ** 2;
      painting.within([coat], () =>
        painting
          .stroke(dots('0,0 9,19', x, y), { color: tone(wool, 0.03 + chance.near(0.05)), size: 9 })
          .stroke(dots('18,0 10,19', x, y), { color: tone(wool, -0.05 + chance.near(0.04)), size: 9 }),
      );
    }
  painting.stroke(dots('392,1040 470,1086 560,1096 640,1076 700,1030'), {
    color: tone(wool, -0.04),
    size: 62,
  });
  // The ribs follow the thick collar stroke beneath them, from x 392 to 700 with the lowest point
  // at 1096 in the middle. Moving the collar means changing both.
  for (let i = 0; i < 34; i += 1) {
    const part = i / 33;
    const [x, y] = [392 + part * 308, 1040 + 56 * Math.sin(part * Math.PI)];
    painting.stroke(dots('0,-24 2,24', x, y), { color: tone(wool, 0.07), size: 5 });
  }
  // The wreath
  painting.layer();
  for (let i = 0; i < 30; i += 1) {
    // Goes from 1.03 to 1.97 times pi. The sine is negative there, so with y growing downwards the
    // leaves lie on the upper half of the ellipse, from about 278, 533 over the head to 812, 533.
    const turn = Math.PI * (1.03 + (i / 29) * 0.94);
    const [x, y] = [545 + Math.cos(turn) * 268, 560 + Math.sin(turn) * 288];
    leaf(
      painting,
      x,
      y,
      turn + chance.near(1.5),
      chance.between(66, 118),
      chance.pick(['#5f9c6a', '#3f7f68', '#8db86c', '#2f6a62']),
    );
  }
  // Painted over the leaves, in list order, so a later flower overlaps an earlier one. The columns
  // are position, size, petal colour, heart colour and number of petals.
  for (const [x, y, size, color, heart, petals] of [
    [288, 470, 62, '#fff3dc', '#f2b63c', 9],
    [792, 470, 58, '#f4b8c4', '#f2d06c', 8],
    [340, 352, 96, '#f0625c', '#ffd76a', 7],
    [742, 350, 92, '#f7a63e', '#8c3f2c', 10],
    [462, 268, 74, '#fff3dc', '#f2b63c', 11],
    [632, 262, 100, '#ea7fa0', '#ffe29c', 8],
    [548, 240, 46, '#8fb0e6', '#fff0b8', 5],
    [408, 300, 34, '#8fb0e6', '#fff0b8', 5],
    [706, 282, 32, '#fff3dc', '#f2b63c', 6],
    [264, 540, 34, '#8fb0e6', '#fff0b8', 5],
    [826, 536, 36, '#f0625c', '#ffd76a', 6],
  ] as const)
    bloom(painting, x, y, size, color, heart, petals, chance);
  // Loose petals drift over the whole picture, and come last so that they also pass in front of
  // the figure.
  for (let i = 0; i < 16; i += 1)
    painting.shape(
      put(leafOf(26, 8), chance.between(60, 1020), chance.between(60, 1250), 1, chance.between(0, 6)),
      chance.pick(['#f4d0c8', '#f0857c', '#fff3dc']),
      0.9,
    );
  return painting;
}

/** An astronaut overgrown with flowers. */
function gardenAstronaut(): Painting {
  const painting = new Painting(1080, 1350, '#1d2350');
  const chance = new Chance(64);
  painting
    .layer()
    .fill((x, y) =>
      ramp(
        ['#1a1d4a', '#3b3276', '#8a4f94', '#e98a92'],
        y / 1350 + 0.24 * (fractalNoise(x / 260, y / 260, 6) - 0.5),
      ),
    );
  for (let i = 0; i < 240; i += 1) {
    const [x, y] = [chance.between(0, 1080), chance.part() * 1200];
    painting.stroke(dots('0,0 0.5,0', x, y), {
      color: '#fff4e0',
      size: chance.part() ** 5 * 8 + 2,
      opacity: chance.between(0.4, 1),
    });
  }
  // The planet's colour runs diagonally. The ramp stands at 0.42 in the centre, near 0 at the
  // upper left edge and near 0.87 at the lower right.
  painting
    .shape(ellipse(880, 230, 96), (x, y) =>
      ramp(['#ffd9a0', '#f39a70', '#b8506c'], ((x - 880) * 0.7 + (y - 230)) / 260 + 0.42),
    )
    .stroke(dots('724,290 800,296 930,240 1024,170 1030,150'), {
      brush: pen,
      color: '#ffe9c4',
      size: 12,
      pressure: pressures.swell,
    });
  const [x, y] = [540, 590];
  // Suit and helmet share this shading, and it depends on the place on the canvas alone, so the
  // light runs on from one to the other. It gives about 0.16 at 310, 370 on the helmet and 0.97 at
  // 840, 900.
  const white = (u: number, v: number): Color =>
    ramp(['#ffffff', '#eceaf4', '#bdb8dc', '#7f78b4'], (u - 240) / 1000 + (v - 300) / 1900 + 0.05);
  // Pack, shoulders, helmet
  painting.layer().shape(blob(dots('210,800 240,640 840,640 870,800 880,1100 200,1100')), '#6a64a0');
  painting.shape(blob(dots('60,1400 120,1080 280,930 420,880 660,880 800,930 960,1080 1020,1400')), white);
  // The folds are clipped to the shapes just painted, and the chest panel starts another layer so
  // that it stays free of them.
  painting.layer({ clip: true, blend: 'multiply', opacity: 0.6 });
  for (const way of [
    dots('230,1350 270,1180 250,1060'),
    dots('850,1350 812,1180 836,1060'),
    dots('330,960 420,1010 540,1024 660,1010 750,960'),
    dots('150,1180 210,1150 262,1160'),
    dots('930,1180 872,1150 818,1160'),
  ] as const)
    painting.stroke(way, { brush: '软笔 基础', color: '#8c84bc', size: 34, pressure: pressures.swell });
  painting
    .layer()
    .shape(box(430, 1110, 220, 140), '#d5d0ea')
    .shape(box(442, 1122, 196, 116), '#5f5a94');
  // Three buttons 56 apart, each a half-pixel stroke that leaves a disc, with a small highlight 6
  // pixels up and to the left.
  for (const [index, color] of ['#ff6b6b', '#ffd166', '#5fd0b4'].entries())
    painting
      .stroke(trace(480 + index * 56, 1158, 480.5 + index * 56, 1158), { color, size: 32 })
      .stroke(trace(474 + index * 56, 1152, 476 + index * 56, 1152), { color: '#ffffff', size: 8 });
  painting.stroke(dots('468,1206 612,1206'), { color: '#a9a4d4', size: 12 });
  // The collar ring is a dark ellipse with a lighter, smaller one 14 pixels higher, which leaves a
  // rim below. The helmet reaches down to 910 and covers the upper part, so it has to follow.
  painting.shape(ellipse(x, 876, 236, 62), '#8f88c0').shape(ellipse(x, 862, 222, 52), '#d8d4ee');
  painting.layer().shape(ellipse(x, y, 326, 320), white);
  // The gradient runs from left to right on both ear pieces instead of being mirrored, because the
  // light comes from one side.
  for (const side of [-1, 1])
    painting
      .shape(ellipse(x + side * 318, y + 26, 44, 84), (u) =>
        mix('#f4f2fb', '#9a92c8', (u - x - side * 318 + 44) / 90),
      )
      .shape(ellipse(x + side * 326, y + 26, 22, 48), '#ef7d74');
  const visor = blob(
    dots('-254,-10 -210,-150 -80,-214 80,-214 210,-150 254,-10 214,150 90,216 -90,216 -214,150', x, y),
  );
  // The gold rim is a stroke along the visor's edge, closed by repeating the first point. The
  // visor is painted afterwards and covers the inner half, so about 15 of the 30 pixels remain
  // visible.
  painting.stroke([...visor, visor[0]!], { color: '#c8a050', size: 30 }).stroke(
    [...visor, visor[0]!].map(([u, v]): Point => [u! - 2, v! - 4]),
    { color: '#f7d88c', size: 13 },
  );
  // The sky in the glass goes from top to bottom, with noise bending its bands. At the centre the
  // ramp stands at 0.47 before the noise moves it.
  painting.layer().shape(visor, (u, v) => {
    const cloud = fractalNoise(u / 150, v / 150, 16);
    const base = ramp(
      ['#0f1c4c', '#243c8c', '#3a7fb0', '#f0987c'],
      (v - y + 220) / 470 + (cloud - 0.5) * 0.5,
    );
    return mix(base, '#f7b8d0', smoothstep(0.56, 0.76, fractalNoise(u / 90 + 4, v / 110, 29)) * 0.7);
  });
  // Stars, planet and hills reach beyond the glass, and clipping trims them to it. The stars, for
  // one, scatter up to 320 sideways where the visor ends at 254.
  painting.layer({ clip: true });
  for (let i = 0; i < 120; i += 1) {
    const [u, v] = [x + chance.near(320), y + chance.near(300)];
    painting.stroke(dots('0,0 0.5,0', u, v), { color: '#ffffff', size: chance.part() ** 4 * 9 + 2 });
  }
  painting.shape(ellipse(x + 96, y - 66, 62), (u, v) =>
    mix('#7fd0e8', '#1f4c9c', (u + v - x - y - 30) / 150 + 0.55),
  );
  for (const [u, v, wide] of [
    [74, -92, 50],
    [112, -58, 62],
    [84, -36, 34],
  ] as const)
    painting.stroke(trace(x + u - wide / 3, y + v, x + u, y + v - 8, x + u + wide / 3, y + v), {
      brush: pen,
      color: '#e8f7dc',
      size: 14,
      opacity: 0.85,
      pressure: pressures.swell,
    });
  // The ridge has 31 points at steps of 20, from 300 left of the centre to 300 right of it. The
  // two corners close it at 230 below the centre, under the visor's lower edge at 216.
  painting.shape(
    [
      [x - 300, y + 230],
      ...Array.from({ length: 31 }, (_, i): Point => [
        x - 300 + i * 20,
        y + 118 + 26 * Math.sin(i / 3) + 20 * noise(i, 2, 4),
      ]),
      [x + 300, y + 230],
    ],
    '#232056',
  );
  painting
    .stroke(dots('-196,-70 -150,-138 -70,-178', x, y), {
      brush: pen,
      color: '#ffffff',
      size: 34,
      opacity: 0.85,
      pressure: pressures.swell,
    })
    .stroke(dots('-212,-10 -210,22', x, y), { color: '#ffffff', size: 17, opacity: 0.7 });
  // The flowers
  painting.layer();
  // The sine is positive over this range, so the leaves hang in a bow below 850, lowest in the
  // middle, and cover the collar where helmet and suit meet.
  const places = Array.from({ length: 58 }, (): [number, number] => {
    const turn = chance.between(0.06, 0.94) * Math.PI;
    return [x + Math.cos(turn) * chance.between(300, 430), 850 + Math.sin(turn) * chance.between(20, 110)];
  });
  for (const [u, v] of places)
    leaf(
      painting,
      u,
      v,
      chance.between(-3.6, 0.5),
      chance.between(70, 150),
      chance.pick(['#3f8c74', '#67b07c', '#2c6a68', '#9cc878']),
    );
  const flowers = [
    [196, 872, 82, '#ff8a7a', 8],
    [318, 920, 104, '#ffe0a0', 11],
    [456, 962, 74, '#f49ac0', 7],
    [560, 948, 96, '#ff6f6a', 9],
    [690, 950, 78, '#fff4e4', 10],
    [796, 900, 108, '#f7a83c', 8],
    [906, 850, 72, '#b79cf0', 6],
    [248, 800, 52, '#b79cf0', 6],
    [860, 786, 54, '#fff4e4', 8],
    [392, 890, 46, '#8fc0f4', 5],
    [630, 880, 42, '#8fc0f4', 5],
    [130, 960, 58, '#fff4e4', 8],
    [964, 940, 60, '#ff8a7a', 7],
  ] as const;
  for (const [u, v, size, color, petals] of flowers)
    bloom(painting, u, v, size, color, color === '#ffe0a0' ? '#c8683c' : '#f9c84c', petals, chance);
  for (const [u, v, tint] of [
    [280, 330, '#ffb45c'],
    [846, 470, '#7fd8e8'],
  ] as const)
    for (const side of [-1, 1]) {
      // Each butterfly is one wing painted twice, with side mirroring the second around the body.
      // Wing and line need the same position, turn and side to stay together.
      painting
        .shape(put(blob(dots('0,0 40,-50 76,-48 70,-8 34,8 52,36 26,46 4,20')), u, v, 1, -0.2, side), tint)
        .stroke(put(dots('0,0 60,-40'), u, v, 1, -0.2, side), { brush: pen, color: '#4a2a5c', size: 4 });
    }
  return painting;
}

/** A girl with a straw hat in the wind. */
function seaBreeze(): Painting {
  const [width, height] = [1080, 1440];
  const painting = new Painting(width, height, '#8fd0e4');
  const chance = new Chance(70);
  const horizon = 560;
  // The line's height also serves as the phase of the sine and as a noise coordinate, so the shore
  // and the two rollers each get a different shape instead of running in parallel.
  const wave = (x: number, line: number) =>
    line + 34 * Math.sin(x / 170 + line) + 24 * (fractalNoise(x / 90, line / 50, 6) - 0.5);
  // Gives the colour wanted at any point of the background: sky above the horizon, then water down
  // to the wavy shore, then sand. It is only a target, which repaint turns into brush strokes.
  const look = (x: number, y: number): Color => {
    if (y < horizon) {
      // The second factor lets clouds fade out towards the top, with none above 60.
      const cloud = smoothstep(0.5, 0.62, fractalNoise(x / 280 + 3, y / 130, 41)) * smoothstep(60, 300, y);
      return mix(
        ramp(['#2f8fd4', '#6dbce6', '#c6ebf0'], y / horizon),
        ramp(['#ffffff', '#f0f4f6', '#b9d4e6'], fractalNoise(x / 120, y / 60, 5)),
        cloud,
      );
    }
    const shore = wave(x, 1020);
    if (y < shore) {
      const depth = (y - horizon) / (1020 - horizon);
      const water = ramp(['#1c6fb4', '#1f95c0', '#43c0c4', '#a4e6d4'], depth);
      // Wave patterns grow towards the viewer. The noise is stretched to 50 by 6 at the horizon,
      // 125 by 19 halfway down and 200 by 32 at the shore, which makes the water look flat and
      // deep.
      const crest = noise(x / lerp(50, 200, depth), y / lerp(6, 32, depth), 3);
      // The edges are given in reverse, so each value is 1 on the roller's line and falls to 0 at
      // 16 or 22 pixels from it. Where both rollers meet the sum can pass 1, hence the clamp
      // below.
      const roller =
        smoothstep(16, 0, Math.abs(y - wave(x, 850))) + smoothstep(22, 0, Math.abs(y - wave(x + 200, 950)));
      return mix(mix(water, '#f2fffa', smoothstep(0.74, 0.9, crest) * 0.8), '#ffffff', clamp(roller) * 0.95);
    }
    // The sand is darkest up to 30 pixels from the water and dry from 150, so at 90 the wet colour
    // counts for 0.35. The foam is mixed in last and is gone after 34 pixels.
    const wet = smoothstep(150, 30, y - shore);
    const foam = smoothstep(34, 8, y - shore);
    return mix(
      mix(ramp(['#f7dfb0', '#efcf98'], fractalNoise(x / 60, y / 24, 3)), '#c9a880', wet * 0.7),
      '#ffffff',
      foam,
    );
  };
  repaint(painting.layer(), look, {
    brush: '软笔 水粉',
    sizes: [84, 38, 17],
    length: 4,
    care: 0.11,
    vivid: 0.022,
    // Strokes on sea and sand lie almost level. For the sky no direction is given.
    direction: (_, y) => (y > horizon ? 0.03 : undefined),
  });
  // The whole figure is placed from the point between her feet, so heights are negative: the
  // neckline at -532 ends up at 698.
  const [x, foot] = [600, 1230];
  painting
    .layer({ blend: 'multiply', opacity: 0.55 })
    .shape(blob(dots('-20,-8 120,20 420,110 390,142 60,40', x, foot)), '#a87c74', 1, 8);
  // The legs start at 190 above the feet, higher than the hem, so the dress painted next hides
  // their upper ends.
  painting.layer();
  for (const u of [-26, 24])
    painting
      .stroke(trace(x + u, foot - 190, x + u * 0.9, foot - 90, x + u, foot), {
        color: '#e9b38e',
        size: 27,
        pressure: (part) => 1 - 0.35 * part,
      })
      .stroke(trace(x + u - 5, foot + 2, x + u + 7, foot + 3), { color: '#d99c78', size: 18 });
  const dress = blob(
    dots(
      '-52,-520 0,-532 50,-520 46,-410 110,-280 236,-170 150,-150 60,-130 -40,-140 -104,-160 -72,-290 -44,-410',
      x,
      foot,
    ),
  );
  // Shading goes from left to right, with ripples of up to 0.12 for the folds. These are absent at
  // the waist, 420 above the feet, and reach full strength at 180, so the skirt seems to swing
  // out.
  painting.shape(dress, (u, v) =>
    ramp(
      ['#ffffff', '#fdf6ec', '#d4d8ea', '#9fb0d4'],
      (u - x + 90) / 330 +
        0.12 * Math.sin((u - x) / 17 + (v - foot) / 90) * smoothstep(foot - 420, foot - 180, v),
    ),
  );
  // The fold lines start 8 apart at the waist and end 34 apart near the hem, following the skirt
  // as it widens.
  for (let i = 0; i < 9; i += 1)
    painting.stroke(
      trace(x - 26 + i * 8, foot - 400, x - 46 + i * 20, foot - 270, x - 84 + i * 34, foot - 160),
      { brush: pen, color: '#8c9cc4', size: 6, opacity: 0.55, pressure: pressures.press },
    );
  painting
    .stroke(dots('-44,-412 0,-404 46,-412', x, foot), { color: '#e4684c', size: 15 })
    .stroke(dots('8,-406 60,-370 140,-372', x, foot), {
      brush: '软笔 毛笔',
      color: '#e4684c',
      size: 24,
      pressure: (part) => 0.5 + 0.5 * part,
    });
  // One hand holds the hat
  painting
    .stroke(dots('-48,-508 -116,-560 -84,-650', x, foot), {
      color: '#e9b38e',
      size: 23,
      pressure: (part) => 1 - 0.25 * part,
    })
    .stroke(dots('48,-508 84,-430 96,-340', x, foot), {
      color: '#dda07c',
      size: 23,
      pressure: (part) => 1 - 0.3 * part,
    });
  // All strands leave from under the hat and are blown to the right. The scatter grows along the
  // way, from none at the first two points to 60 and 80 at the last, so the hair stays together at
  // the head and frays at the tips.
  for (let i = 0; i < 60; i += 1) {
    const u = chance.between(-46, 46);
    painting.stroke(
      [
        [x + u, foot - 616],
        [x + u + 30, foot - 530],
        [x + u + 96 + chance.near(46), foot - 470 + chance.near(46)],
        [x + u + 190 + chance.near(60), foot - 490 + chance.near(80)],
      ],
      {
        brush: pen,
        color: ramp(['#3a2430', '#6b3f38', '#a8694a'], chance.part()),
        size: chance.between(8, 18),
        pressure: pressures.flick,
      },
    );
  }
  // The hat comes after arm and hair because its brim has to cover the raised hand at 650 above
  // the feet and the start of the strands at 616.
  painting
    .shape(ellipse(x, foot - 634, 138, 40, -0.08), (u) => mix('#ffe6a4', '#d99c4c', (u - x + 130) / 270))
    .shape(blob(dots('-66,-640 -58,-704 0,-728 58,-710 66,-648 0,-632', x, foot)), (u) =>
      mix('#ffe9b0', '#d9a050', (u - x + 60) / 130),
    );
  painting
    .stroke(dots('-66,-650 0,-640 66,-656', x, foot), { color: '#e4684c', size: 17 })
    .stroke(dots('60,-654 130,-640 220,-664', x, foot), {
      brush: '软笔 毛笔',
      color: '#e4684c',
      size: 22,
      pressure: (part) => 0.5 + 0.5 * part,
    });
  for (let i = 0; i < 20; i += 1)
    painting.stroke(
      [
        [x - 128 + i * 13, foot - 632 + chance.near(16)],
        [x - 112 + i * 13, foot - 630 + chance.near(16)],
      ],
      { brush: pen, color: '#b87c34', size: 3, opacity: 0.6 },
    );
  // Each gull is one stroke of five points with the body as the low point in the middle. Its
  // thickness is a quarter of the size, so distant birds also get thinner lines.
  for (const [u, v, size] of [
    [250, 250, 40],
    [350, 200, 30],
    [176, 320, 24],
    [820, 330, 26],
  ] as const)
    painting.stroke(
      [
        [u - size, v - size * 0.2],
        [u - size * 0.4, v - size * 0.5],
        [u, v],
        [u + size * 0.4, v - size * 0.56],
        [u + size, v - size * 0.3],
      ],
      { brush: pen, color: '#ffffff', size: size / 4, pressure: pressures.swell },
    );
  for (const [u, v, turn] of [
    [180, 1270, 0.3],
    [330, 1370, -0.6],
    [880, 1400, 0.9],
  ] as const) {
    painting.shape(put(blob(dots('0,26 -30,8 -28,-20 0,-34 28,-20 30,8')), u, v, 1, turn), '#f6a08c');
    // The ribs spread from one point at the bottom of the shell, and share its position and turn.
    for (const k of [-16, -6, 6, 16])
      painting.stroke(put(trace(0, 24, k * 1.4, -22), u, v, 1, turn), {
        brush: pen,
        color: '#fff0e4',
        size: 4,
      });
  }
  // The glow goes on last so that it also lightens what is already painted in the upper left
  // corner.
  glow(painting, [60, 60], 460, '#fffbe0', 0.3);
  return painting;
}

/** A portrait in very few colours. */
function profile(): Painting {
  const painting = new Painting(1080, 1350, '#f4e7d0');
  const chance = new Chance(88);
  const [cream, coral, teal, navy, ochre] = ['#f4e7d0', '#e8674f', '#2c7a7b', '#1f2747', '#eeb04c'];
  // Returns a colour function that varies the tone by about 0.025 either way, which gives the flat
  // areas a printed look. Thin strokes use the plain colours.
  const grain = (color: Paint) => (x: number, y: number) =>
    tone(color, 0.05 * (fractalNoise(x / 7, y / 7, 3, 2) - 0.5));
  painting.layer().fill(grain(teal));
  painting.shape(ellipse(600, 520, 400), grain(ochre));
  // The 26 rays begin at 430, leaving a gap of 30 around the disc, and end at 520 or 480 in turn.
  for (let i = 0; i < 26; i += 1) {
    const turn = (i / 26) * 2 * Math.PI;
    painting.stroke(
      [
        [600 + Math.cos(turn) * 430, 520 + Math.sin(turn) * 430],
        [600 + Math.cos(turn) * (i % 2 ? 520 : 480), 520 + Math.sin(turn) * (i % 2 ? 520 : 480)],
      ],
      { color: ochre, size: 11 },
    );
  }
  // The face in profile, from the forehead down over nose, lips and chin to the shoulder. Only
  // this side is smoothed; the back of the head is added in straight pieces, which the hair covers
  // later.
  const line = curve(
    dots(
      '520,250 640,300 706,400 716,468 708,500 742,556 776,606 762,632 728,640 742,668 748,686 726,702 742,722 732,752 712,768 720,806 698,850 640,868 580,858 560,900 566,980 640,1060 820,1130 960,1230 1000,1400',
    ),
  );
  const figure: Point[] = [
    ...line,
    [80, 1400],
    [120, 1230],
    [250, 1110],
    [330, 1010],
    [330, 800],
    [300, 500],
    [380, 290],
  ];
  painting.layer().shape(figure, grain('#f2b99a'));
  // Neck shadow, jacket, stripes and blush are cut to the figure's outline. The jacket is drawn
  // across the full width and gets its shoulders from that.
  painting.layer({ clip: true });
  painting.shape(
    blob(dots('560,858 640,868 700,850 650,900 590,960 600,1060 480,1050 440,900')),
    grain(coral),
    0.75,
  );
  painting.shape(
    blob(dots('0,1400 60,1240 250,1120 380,1110 520,1180 680,1120 860,1160 1010,1280 1080,1400')),
    grain(navy),
  );
  // The stripes are 74 apart at the bottom and 58 at the top, so they lean together towards the
  // neck.
  for (let i = 0; i < 15; i += 1)
    painting.stroke(trace(30 + i * 74, 1400, 110 + i * 66, 1270, 180 + i * 58, 1130), {
      color: cream,
      size: 7,
    });
  painting.stroke(dots('610,700 646,700'), { brush: '软笔 基础', color: coral, size: 150, opacity: 0.55 });
  painting.layer();
  painting.stroke(dots('614,536 646,552 690,542'), {
    brush: pen,
    color: navy,
    size: 14,
    pressure: pressures.swell,
  });
  for (let i = 0; i < 6; i += 1)
    painting.stroke(trace(650 + i * 8, 551 - i, 664 + i * 10, 568 - i * 1.5, 680 + i * 10, 572 - i * 3), {
      brush: pen,
      color: navy,
      size: 7,
      pressure: pressures.flick,
    });
  painting.stroke(dots('590,470 640,446 694,462'), {
    brush: pen,
    color: navy,
    size: 18,
    pressure: pressures.swell,
  });
  // Three of these points, from 748,686 to 742,722, are also points of the profile line, so the
  // colour reaches its edge. If the mouth moves, both lists have to change.
  painting.shape(blob(dots('698,702 732,672 748,686 726,702 742,722 724,736')), coral);
  painting.stroke(dots('728,632 738,622 732,610'), { brush: pen, color: coral, size: 6 });
  // Hair, pinned up with a paintbrush
  const hair = blob(
    dots(
      '520,236 640,276 700,372 650,380 580,430 540,520 530,610 486,650 470,740 500,850 430,940 320,920 240,780 220,560 270,370 380,254',
    ),
  );
  painting
    .layer()
    .shape(hair, grain(navy))
    .shape(ellipse(312, 248, 150, 138), grain(navy));
  painting.layer({ clip: true });
  // Two sets of strands, one from the forehead and one from the nape, run together near x 330 at
  // the lower edge of the bun. Every fourth strand takes the accent colour, which makes 6 of 24 in
  // each set.
  for (let i = 0; i < 24; i += 1) {
    const part = i / 23;
    painting.stroke(
      [
        [690 - part * 60, 340 + part * 40],
        [560 - part * 130, 300 + part * 130],
        [400 - part * 110, 330 + part * 180],
        [330, 330 + part * 60],
      ],
      { brush: pen, color: i % 4 ? teal : ochre, size: 7, pressure: pressures.swell },
    );
    painting.stroke(
      [
        [480 - part * 210, 900 - part * 100],
        [420 - part * 150, 700],
        [330 - part * 60, 480],
        [330, 350],
      ],
      { brush: pen, color: i % 4 ? teal : coral, size: 6, pressure: pressures.swell },
    );
  }
  // Seven open rings in the bun, with radii from 130 down to 22. Twelve points at steps of 0.5
  // radians cover about 315 degrees, and each ring starts one radian further on, so the gaps don't
  // line up.
  for (let i = 0; i < 7; i += 1)
    painting.stroke(
      Array.from({ length: 12 }, (_, step): Point => [
        312 + Math.cos(step * 0.5 + i) * (130 - i * 18),
        248 + Math.sin(step * 0.5 + i) * (120 - i * 17),
      ]),
      { brush: pen, color: i % 3 ? teal : ochre, size: 7, pressure: pressures.swell },
    );
  // Ear, earring and paintbrush need a fresh layer, as they lie on top of the hair and must not be
  // clipped to it.
  painting.layer();
  painting
    .shape(blob(dots('480,596 520,580 546,610 536,660 504,690 484,660')), grain('#f2b99a'))
    .stroke(dots('496,616 522,614 522,646 506,664'), { brush: pen, color: coral, size: 8 });
  painting.shape(ellipse(506, 740, 26), coral).stroke(dots('505,694 506,714'), { color: ochre, size: 6 });
  // Handle, ferrule and bristles overlap slightly, in that order. The handle passes almost through
  // the middle of the bun, and the falling pressure brings the bristles to a point.
  painting
    .stroke(dots('130,372 470,150'), { color: coral, size: 23 })
    .stroke(dots('450,163 496,133'), { color: ochre, size: 29 })
    .stroke(dots('494,134 540,112 574,74'), {
      brush: '软笔 毛笔',
      color: cream,
      size: 54,
      pressure: (part) => 1 - 0.8 * part,
    });
  // Leaves frame the figure in two groups of three, at the lower right and lower left. The
  // negative turns point them upwards, and a size of 1.2 makes a leaf 252 long.
  for (const [x, y, turn, size] of [
    [900, 1000, -1.9, 1.2],
    [980, 960, -1.4, 1],
    [840, 1030, -2.5, 0.9],
    [130, 1000, -1.2, 1.2],
    [60, 960, -1.7, 1],
    [200, 1050, -0.7, 0.8],
  ] as const) {
    painting
      .shape(put(leafOf(210, 46), x, y + 90, size, turn), grain(chance.part() < 0.5 ? coral : cream))
      .stroke(put(dots('0,0 190,0'), x, y + 90, size, turn), { brush: pen, color: navy, size: 6 });
  }
  return painting;
}

/**
 * The keys are also the file names and the names accepted on the command line, so renaming a
 * function here renames its pictures.
 */
export const pictures = { flowerGirl, gardenAstronaut, seaBreeze, profile };
