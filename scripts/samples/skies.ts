/*
 * Paints two scenes, each in one function that creates a painting, works from the background to
 * the foreground and returns it. Large areas take their colour from functions of the pixel
 * position, while scattered details take their places from a seeded generator. That generator
 * yields one sequence per picture, so adding, removing or reordering a draw shifts the random
 * details that come after it. The order of the layer calls matters as much, because later parts
 * are meant to cover earlier ones.
 */
import { Chance, fractalNoise, noise } from './studio/chance.ts';
import { clamp, mix, ramp, smoothstep, tone, type Color, type Paint } from './studio/color.ts';
import { Painting, pressures } from './studio/painting.ts';
import { blob, curve, dots, ellipse, put, type Point, trace } from './studio/shapes.ts';
import { glow } from './studio/touches.ts';

const pen = '硬笔 钢笔';

/** A whale flying over a sleeping town. */
function whaleSky(): Painting {
  const [width, height] = [1440, 1080];
  const painting = new Painting(width, height, '#16204e');
  const chance = new Chance(90);
  // The gradient ends at y = 1000, and ramp clamps, so the lowest 80 rows keep the last colour.
  // The second smoothstep has its edges reversed to fade the clouds downwards: full strength at y
  // = 200, half at 500, none from 800.
  painting.layer().fill((x, y) => {
    const base = ramp(['#111a46', '#263a80', '#5561a8', '#b488b4', '#f2b49c'], y / 1000);
    return mix(
      base,
      '#8fa6e0',
      0.3 * smoothstep(0.5, 0.75, fractalNoise(x / 420, y / 260, 6)) * smoothstep(800, 200, y),
    );
  });
  // The powers skew the even random numbers. A draw of 0.5 lands at y = 0.354 * 760, about 269, so
  // stars crowd towards the top. The seventh power keeps nearly all sizes close to 2, with a rare
  // star near 11. Two points half a pixel apart make a stroke that is just a dot.
  for (let i = 0; i < 420; i += 1) {
    const at: Point = [chance.between(0, width), chance.part() ** 1.5 * 760];
    painting.stroke([at, [at[0] + 0.5, at[1]]], {
      color: chance.pick(['#ffffff', '#ffe9c4', '#cfdcff']),
      size: chance.part() ** 7 * 9 + 2,
      opacity: chance.between(0.4, 1),
    });
  }
  painting.shape(ellipse(1180, 210, 84), '#fff0c8', 1, 1);
  glow(painting, [1180, 210], 260, '#ffe6b0', 0.4);
  // Paints a row of 60 overlapping puffs on its own layer, from 100 pixels left of the picture to
  // 100 right of it, so that jitter leaves no gap at the sides. Each puff runs from a lighter tone
  // at 0.6 sizes above its centre to the plain colour at 0.4 below. It draws from the shared
  // generator, so moving a call changes other details too.
  const bank = (line: number, color: Paint, seed: number) => {
    painting.layer();
    for (let i = 0; i < 60; i += 1) {
      const x = (i / 59) * (width + 200) - 100 + chance.near(30);
      const size = chance.between(60, 180) * (0.7 + 0.6 * noise(i / 6, 1, seed));
      const y = line + size * 0.34;
      painting.shape(
        ellipse(x, y, size, size * 0.72),
        (u, v) => mix(tone(color, 0.09), color, clamp((v - y + size * 0.6) / size + (0.1 * (u - x)) / size)),
        0.96,
      );
    }
  };
  bank(820, '#a58cc4', 1);
  // The whale, filled with a starry sky
  const whale = blob(
    dots(
      '250,520 300,430 420,350 600,312 780,330 930,400 1040,470 1130,470 1190,400 1250,330 1330,300 1318,366 1270,430 1340,470 1390,540 1310,552 1210,530 1130,560 1000,610 820,668 620,690 430,660 300,600',
    ),
  );
  // The whale's own outline, moved down by 46 pixels, serves as its shadow. It has to come before
  // the whale's layer to stay behind it.
  painting.layer({ opacity: 0.5 }).shape(
    whale.map(([x, y]): Point => [x + 6, y + 46]),
    '#241c54',
    1,
    40,
  );
  painting
    .layer()
    .shape(whale, (x, y) =>
      mix(
        ramp(['#5c8fd0', '#33579c', '#23346f'], (y - 300) / 260),
        '#7a5cb0',
        smoothstep(0.5, 0.75, fractalNoise(x / 190, y / 120, 9)) * 0.7,
      ),
    );
  // The stars are scattered over a plain rectangle that is larger than the whale, so they need the
  // clip to stay inside its outline. The belly, its grooves and the light along the back share
  // this layer.
  painting.layer({ clip: true });
  for (let i = 0; i < 260; i += 1) {
    const at: Point = [chance.between(250, 1390), chance.between(300, 620)];
    painting.stroke([at, [at[0] + 0.5, at[1]]], {
      color: '#e6f0ff',
      size: chance.part() ** 5 * 10 + 2,
      opacity: 0.85,
    });
  }
  const belly = blob(dots('240,540 330,548 480,560 640,556 820,560 960,590 820,690 620,720 420,690 270,620'));
  painting.shape(belly, (_, y) => ramp(['#f6e9ec', '#d8c4e0', '#9f8cc8'], (y - 540) / 170));
  // Both ends of the grooves move down at nearly the same rate, so the lines stay roughly
  // parallel: the first runs from (262, 556) to (800, 572), the last from (322, 676) to (848,
  // 680).
  for (let i = 0; i < 13; i += 1)
    painting.stroke(trace(262 + i * 5, 556 + i * 10, 470 + i * 14, 574 + i * 11, 800 + i * 4, 572 + i * 9), {
      brush: pen,
      color: '#8c7cba',
      size: 4.5,
      opacity: 0.8,
      pressure: pressures.swell,
    });
  painting.stroke(dots('300,430 420,352 600,314 780,332 930,402'), {
    brush: '软笔 基础',
    color: '#b4dcff',
    size: 26,
    opacity: 0.75,
    pressure: pressures.swell,
  });
  // A new layer without the clip, because the fin hangs down to y = 830, well below the body.
  painting.layer();
  const fin = blob(dots('560,600 640,620 700,720 700,830 640,800 570,710 520,630'));
  painting.shape(fin, (_, y) => ramp(['#33579c', '#2a3f80', '#6a5cae'], (y - 600) / 230));
  for (let i = 0; i < 5; i += 1)
    painting.stroke(trace(560 + i * 24, 620, 610 + i * 18, 710, 652 + i * 10, 800), {
      brush: pen,
      color: '#7fa4dc',
      size: 4,
      opacity: 0.6,
      pressure: pressures.swell,
    });
  painting
    .shape(ellipse(392, 520, 15, 14), '#141a3c')
    .stroke(dots('388,515 388.5,515'), { color: '#ffffff', size: 8 });
  painting
    .stroke(dots('366,500 392,494 420,506'), {
      brush: pen,
      color: '#182450',
      size: 5,
      pressure: pressures.swell,
    })
    .stroke(dots('246,540 330,552 410,566 450,556'), {
      brush: pen,
      color: '#182450',
      size: 6,
      pressure: pressures.swell,
    });
  // A garden on its back, with a house and a light
  const [hx, hy] = [640, 322];
  // The garden, house, trees and smoke are all placed relative to hx and hy, so changing that pair
  // moves them together.
  painting.shape(blob(dots('-190,26 -120,-6 0,-18 130,-4 210,40 100,20 0,12 -110,18', hx, hy)), '#5c9c86');
  painting
    .shape(dots('-40,-14 -40,-84 44,-84 44,-14', hx, hy), '#fbeedc')
    .shape(dots('-56,-80 2,-136 60,-80', hx, hy), '#e2665a')
    .shape(dots('-8,-14 -8,-54 20,-54 20,-14', hx, hy), '#ffcf6c');
  painting.stroke(trace(hx + 28, hy - 118, hx + 28, hy - 96), { color: '#b84c4c', size: 12 });
  for (const [x, size] of [
    [-110, 46],
    [-76, 32],
    [96, 54],
    [140, 34],
  ] as const) {
    painting.stroke(trace(hx + x, hy + 6, hx + x, hy - size), { color: '#5a4458', size: 6 });
    // The shading runs from 30 pixels left of the trunk to 40 right of it, whatever the size of
    // the tree.
    painting.shape(ellipse(hx + x, hy - size * 1.5, size * 0.62, size * 0.8), (u) =>
      mix('#8fd0a0', '#2f7a78', (u - hx - x + 30) / 70),
    );
  }
  // Each puff is 13 pixels higher and 9 further right than the one before, while it grows from 14
  // to 44 and fades from 0.6 to 0.24.
  for (let i = 0; i < 7; i += 1)
    painting.stroke(trace(hx + 28 + i * 9, hy - 130 - i * 13, hx + 29 + i * 9, hy - 130 - i * 13), {
      brush: '软笔 基础',
      color: '#ffffff',
      size: 14 + i * 5,
      opacity: 0.6 - i * 0.06,
    });
  // These two banks come after the whale and so lie in front of it, unlike the one at 820.
  bank(900, '#d8a4bc', 4);
  bank(1000, '#f6d2c4', 8);
  // Birds around it
  painting.layer();
  for (const [x, y, size] of [
    [190, 330, 26],
    [140, 380, 20],
    [236, 290, 17],
    [96, 300, 15],
  ] as const)
    painting.stroke(
      [
        [x - size, y - size * 0.3],
        [x - size * 0.4, y - size * 0.5],
        [x, y],
        [x + size * 0.45, y - size * 0.56],
        [x + size, y - size * 0.25],
      ],
      { brush: pen, color: '#ffffff', size: size / 4.5, pressure: pressures.swell },
    );
  return painting;
}

/** Hot-air balloons over a valley in the morning. */
function balloonMorning(): Painting {
  const [width, height] = [1440, 1000];
  const painting = new Painting(width, height, '#ffe0b8');
  const chance = new Chance(55);
  painting
    .layer()
    .fill((x, y) =>
      mix(
        ramp(['#7fb4d8', '#b8d4de', '#ffe3bc', '#ffc794'], y / 640),
        '#fff6dc',
        0.8 * Math.exp(-Math.hypot(x - 1010, y - 520) / 190),
      ),
    );
  painting.shape(ellipse(1010, 520, 58), '#fffbe8');
  // Ranges go from far to near, each on a new layer over the last. The seed shapes the ridge, but
  // it also decides below whether trees grow there and how tall they are.
  for (const [line, high, color, seed] of [
    [590, 150, '#c9a9b4', 3],
    [660, 170, '#a9839f', 7],
    [750, 170, '#7c6490', 12],
    [850, 150, '#4f4a7c', 21],
    [960, 130, '#2b2f5c', 33],
  ] as const) {
    // 146 points at steps of 10 reach x = 1450, just past the right edge. The squared term lifts
    // the sides by about 31 pixels against the middle at x = 720, which forms the valley.
    const ridge = Array.from({ length: 146 }, (_, i): Point => [
      i * 10,
      line - high * fractalNoise(i / 30, 2, seed, 5) + 0.00006 * (i * 10 - 720) ** 2 * -1,
    ]);
    // The two extra points close the outline below the picture's bottom edge. The colour turns up
    // to 62% pale towards the foot of the range, like mist.
    painting
      .layer()
      .shape([...ridge, [1450, 1010], [0, 1010]], (_, y) =>
        mix(color, mix(color, '#ffe3c4', 0.62), smoothstep(line - high * 0.6, line + 60, y)),
      );
    // Only the two nearest ranges, with seeds 21 and 33, get trees. Their sizes are scaled by 1
    // and about 1.57.
    if (seed > 12)
      for (let i = 0; i < 90; i += 1) {
        // Both bounds of whole are included, so 145 is the last index of the ridge. A change in
        // the number of points must be matched here.
        const [x, y] = ridge[chance.whole(0, 145)]!;
        const size = chance.between(12, 30) * (seed / 21);
        painting.shape(trace(x - size * 0.3, y + 6, x, y - size, x + size * 0.3, y + 6), color);
      }
  }
  // Paints one balloon from coordinates centred on its envelope, which put places and scales. Haze
  // mixes the balloon's solid colours towards a pale sky tone; 0 leaves them as they are.
  const balloon = (x: number, y: number, size: number, colors: readonly Paint[], haze: number) => {
    const far = (color: Paint): Color => mix(color, '#ffdcbc', haze);
    const at = (points: Point[]) => put(points, x, y, size);
    const shape = at(
      blob(dots('0,-130 74,-112 116,-54 112,14 70,86 26,136 -26,136 -70,86 -112,14 -116,-54 -74,-112')),
    );
    painting.layer().shape(shape, far(colors[0]!));
    painting.layer({ clip: true });
    // Cosines of evenly spaced angles give the eight stripes the look of a round body: at the
    // widest part an outer one spans about 9 units and a middle one about 45. Colours repeat in
    // turn when there are fewer than eight.
    for (let i = 0; i < 8; i += 1) {
      const [from, to] = [Math.cos((i / 8) * Math.PI), Math.cos(((i + 1) / 8) * Math.PI)];
      const edge = (part: number) =>
        curve(at(trace(0, -130, part * 84, -106, part * 117, -30, part * 74, 84, part * 26, 138)));
      // The second edge is reversed so that the outline runs down one side and back up the other
      // instead of crossing itself.
      painting.shape([...edge(from), ...edge(to).toReversed()], far(colors[i % colors.length]!));
    }
    painting.shape(at(dots('-130,-8 130,-8 130,14 -130,14')), far('#fff4de'));
    for (let i = -6; i <= 6; i += 1)
      painting.shape(at(trace(i * 20 - 9, 14, i * 20 + 9, 14, i * 20, -7)), far(colors[0]!));
    // Dividing by size keeps the shadow on the left and the highlight at (58, -60) in the same
    // place on every balloon. Both fills rely on the clipped layer to stay on the envelope.
    painting.fill(
      '#3a2458',
      (u, v) => 0.46 * smoothstep(-0.1, 1.1, (x - u) / size / 120 + 0.25 * ((v - y) / size / 120)),
    );
    painting.fill(
      '#fff2cc',
      (u, v) => 0.6 * Math.exp(-(((u - x) / size - 58) ** 2 + ((v - y) / size + 60) ** 2) / 1600),
    );
    // Leaves the clip, since ropes and basket hang below the envelope.
    painting.layer();
    // The ropes draw together towards the basket, from 24 to about 17 units off centre. The
    // minimum width of 1.5 applies to balloons smaller than 0.5, whose ropes would otherwise be
    // too thin.
    for (const u of [-24, -9, 9, 24])
      painting.stroke(at(trace(u, 134, u * 0.72, 178)), {
        color: far('#5a4058'),
        size: Math.max(1.5, 3 * size),
      });
    painting
      .shape(at(dots('-22,176 22,176 18,208 -18,208')), far('#a8683c'))
      .stroke(at(dots('-23,177 23,177')), { color: far('#e0a868'), size: 7 * size });
    for (const u of [-8, 8])
      painting
        .shape(at(ellipse(u, 164, 6, 7)), far('#3a2c44'))
        .shape(at(dots('-6,178 -5,168 5,168 6,178', u, 0)), far(u < 0 ? '#e4604c' : '#3f8c86'));
    painting.stroke(at(dots('0,142 0,158')), { brush: '软笔 基础', color: '#ffdf8c', size: 17 * size });
  };
  // Distant, hazy balloons come first so that the nearer ones can overlap them.
  balloon(720, 300, 0.34, ['#d8707c', '#f6d8a8'], 0.52);
  balloon(1230, 250, 0.4, ['#5f8fb0', '#f0dcb8'], 0.46);
  balloon(900, 190, 0.56, ['#e8a04c', '#c4584c', '#f8e4b8'], 0.26);
  balloon(160, 240, 0.74, ['#2f7f8c', '#f4d8a0', '#e4784c'], 0.16);
  balloon(480, 420, 1.38, ['#d8434c', '#f7b24c', '#fff0d0', '#2f6f8c'], 0);
  balloon(1130, 520, 0.98, ['#5a4a9c', '#f49a7c', '#ffe2b0'], 0.04);
  for (const [x, y, size] of [
    [760, 470, 16],
    [800, 452, 12],
    [832, 474, 10],
  ] as const)
    painting.stroke(trace(x - size, y - size * 0.3, x, y, x + size, y - size * 0.4), {
      brush: pen,
      color: '#5a4468',
      size: 3.5,
      pressure: pressures.swell,
    });
  return painting;
}

/**
 * The keys are the functions' names, so renaming a function also renames its picture.
 */
export const pictures = { whaleSky, balloonMorning };
