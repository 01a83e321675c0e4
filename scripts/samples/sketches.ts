import { Chance, noise } from './studio/chance.ts';
import { clamp, mix, ramp, smoothstep, type Paint } from './studio/color.ts';
import { Painting, pressures } from './studio/painting.ts';
import { drawFromNature } from './studio/pencil.ts';
import { dots, blob, curve, ellipse, put, type Point, trace } from './studio/shapes.ts';
import { ball, block, observe, lathe } from './studio/solid.ts';
import { hatch } from './studio/touches.ts';

/** A drawing exercise: plaster solids. */
function plasterSolids(): Painting {
  const painting = new Painting(1080, 1350, '#f4f1ea');
  const cone = (x: number, y: number, z: number) =>
    lathe(x, y, z, 0, 2.5, (h) => 0.86 * (1 - h / 2.5) + 0.01);
  const rod = (x: number, y: number, z: number) => Math.max(Math.hypot(x, y) - 0.34, Math.abs(z) - 0.85);
  const seen = observe(
    {
      distance: (x, y, z) => {
        const [u, w] = [(x + 0.95) * 0.86 - (z - 0.5) * 0.5, (x + 0.95) * 0.5 + (z - 0.5) * 0.86];
        const [a, b] = [(x - 0.1) * 0.35 - (z - 2.0) * 0.94, (x - 0.1) * 0.94 + (z - 2.0) * 0.35];
        return Math.min(
          block(u, y - 0.68, w, 0.68, 0.68, 0.68, 0.015),
          cone(x - 0.55, y, z + 0.55),
          ball(x - 1.35, y - 0.62, z - 0.95, 0.62),
          rod(a, y - 0.34, b),
        );
      },
      color: (_, thing) => (thing === 'wall' ? '#c9c6c0' : '#ffffff'),
      eye: [0.2, 3.2, 9],
      target: [0.2, 1.42, 0.4],
      zoom: 1.62,
      light: [-0.85, 1.05, 0.55],
      wall: -2,
      shine: () => 0,
    },
    1080,
    1350,
  );
  drawFromNature(painting, seen, { seed: 4 });
  // Construction lines
  painting.layer();
  for (const line of [dots('90,1120 1000,1096'), dots('622,250 632,1200')] as const)
    painting.stroke(line, { brush: '铅笔 HB铅笔', color: '#5a5862', size: 4, pressure: 0.35 });
  return painting;
}

/** An eye, in coloured pencils. */
function greenEye(): Painting {
  const painting = new Painting(1080, 1080, '#f7efe6');
  const chance = new Chance(12);
  const [cx, cy, radius] = [530, 560, 172];
  const upper: Point[] = dots('170,640 250,520 380,420 540,382 700,410 840,500 930,590');
  const lower: Point[] = dots('930,590 820,680 680,728 520,738 370,716 250,672 170,640');
  const opening = [...curve(upper), ...curve(lower)];
  const skin = (x: number, y: number) => {
    const lid = Math.exp(-(((y - 350 + 0.0006 * (x - 560) ** 2 * -1 - 40) / 60) ** 2));
    const socket = smoothstep(640, 80, Math.hypot(x - 150, (y - 520) * 0.9)) * 0.55;
    const under = Math.exp(-(((y - 800 - 0.0003 * (x - 540) ** 2 * -1) / 46) ** 2)) * 0.35;
    return clamp(
      0.2 + 0.4 * lid + socket + under - 0.25 * Math.exp(-(((x - 620) / 260) ** 2 + ((y - 250) / 60) ** 2)),
    );
  };
  painting.layer();
  for (const [color, angle, weight] of [
    ['#e9a487', -0.6, 0.95],
    ['#d98a78', -0.1, 0.75],
    ['#a96a72', -1, 0.5],
    ['#8d6a92', 0.5, 0.3],
  ] as const) {
    hatch(
      painting,
      [0, 0, 1080, 1080],
      (x, y) =>
        skin(x, y) *
        weight *
        smoothstep(0, 190, Math.min(x, y, 1080 - x, 1080 - y) + 120 * noise(x / 110, y / 110, 3) - 30),
      { angle, gap: 9, chance, color, brush: '铅笔 6B铅笔', size: 15, length: 160 },
    );
  }
  painting.layer().shape(opening, '#fbf8f4');
  painting.layer({ clip: true });
  hatch(
    painting,
    [150, 370, 950, 750],
    (x, y) =>
      0.2 + 0.7 * smoothstep(230, 400, Math.hypot(x - 540, (y - 600) * 1.7)) + 0.7 * smoothstep(500, 400, y),
    { angle: -0.4, gap: 7, chance, color: '#9aa3bd', size: 10, length: 90 },
  );
  painting.shape(ellipse(cx, cy, radius), '#2d5a50');
  for (let ring = 0; ring < 3; ring += 1) {
    for (let i = 0; i < 330; i += 1) {
      const angle = (i / 330) * 2 * Math.PI + chance.near(0.02);
      const [from, to] = dots('0.38,0.98 0.4,0.8 0.36,0.62')[ring] as [number, number];
      const color =
        ring === 0
          ? ramp(['#1f4a48', '#3f8a72', '#7ebc8c'], chance.part())
          : ring === 1
            ? ramp(['#6fb489', '#bfe0a0', '#e8e8a0'], chance.part())
            : ramp(['#d8a448', '#a86a2c', '#f0cf7c'], chance.part());
      const light = Math.sin(angle) > -0.2 ? 0.95 : 0.5;
      const at = (part: number): Point => [
        cx + Math.cos(angle) * radius * part,
        cy + Math.sin(angle) * radius * part,
      ];
      painting.stroke([at(from * chance.between(0.95, 1.1)), at(to * chance.between(0.8, 1))], {
        brush: '铅笔 2B铅笔',
        color,
        size: 7,
        pressure: light,
      });
    }
  }
  painting.stroke(ellipse(cx, cy, radius * 0.98).concat([[cx + radius, cy]]), {
    brush: '软笔 基础',
    color: '#142e34',
    size: 24,
    opacity: 0.8,
  });
  painting.shape(ellipse(cx, cy, 66), '#0c1016', 1, 3);
  painting.stroke(dots('300,500 420,420 560,396 720,430 850,520'), {
    brush: '软笔 基础',
    color: '#20303c',
    size: 96,
    opacity: 0.55,
  });
  painting
    .shape(blob(dots('452,470 520,454 536,500 524,540 464,548')), '#ffffff', 0.96, 2)
    .shape(ellipse(606, 640, 22, 14, 0.5), '#dff2ec', 0.7, 5);
  painting
    .stroke(dots('486,460 488,546'), { color: '#8fb4bc', size: 6 })
    .stroke(dots('454,506 534,500'), { color: '#8fb4bc', size: 6 });
  painting.layer();
  const edge = curve(upper);
  for (let pass = 0; pass < 3; pass += 1)
    painting.stroke(
      upper.map(([x, y]): Point => [x, y + pass * 4]),
      { brush: '铅笔 6B铅笔', color: '#2a1c22', size: 22, pressure: (part) => 0.5 + 0.5 * part },
    );
  painting.stroke(lower, { brush: '铅笔 2B铅笔', color: '#8a4a4a', size: 9, pressure: 0.8 });
  painting.stroke(dots('180,540 300,402 450,322 600,306 760,346 900,450'), {
    brush: '铅笔 6B铅笔',
    color: '#6b3a3c',
    size: 16,
    pressure: pressures.swell,
  });
  painting.stroke(dots('150,650 176,672 214,660'), { brush: '铅笔 6B铅笔', color: '#c26a66', size: 20 });
  for (let i = 0; i < 150; i += 1) {
    const part = (i + chance.part()) / 150;
    const [x, y] = edge[Math.floor((0.06 + part * 0.93) * (edge.length - 1))]!;
    const lean = (part - 0.42) * 1.9 + chance.near(0.18);
    const length = 62 + 72 * part + chance.near(26);
    painting.stroke(
      [
        [x, y + 4],
        [x + Math.sin(lean) * length * 0.42, y - Math.cos(lean) * length * 0.32],
        [x + Math.sin(lean + 0.5) * length, y - Math.cos(lean + 0.34) * length * 0.86],
      ],
      { brush: '硬笔 钢笔', color: '#1c1418', size: 8, pressure: pressures.flick, settings: { taperHS: 0 } },
    );
  }
  const under = curve(lower);
  for (let i = 0; i < 60; i += 1) {
    const [x, y] = under[Math.floor((0.08 + (i / 60) * 0.72) * (under.length - 1))]!;
    const lean = (x - 500) / 420 + chance.near(0.2);
    const length = chance.between(20, 46);
    painting.stroke(
      [
        [x, y],
        [x + Math.sin(lean) * length * 0.6, y + length * 0.5],
        [x + Math.sin(lean + 0.4) * length, y + length * 0.8],
      ],
      { brush: '硬笔 钢笔', color: '#4a2c2c', size: 4.5, pressure: pressures.flick },
    );
  }
  for (let i = 0; i < 260; i += 1) {
    const part = chance.part();
    const [x, y] = [
      170 + part * 790,
      236 - 130 * Math.sin(part * 2.4 + 0.35) + chance.near(30 * (1 - part * 0.7)),
    ];
    const angle = -0.95 + part * 1.25 + chance.near(0.3);
    const length = chance.between(50, 96);
    painting.stroke(
      [
        [x, y],
        [x + Math.cos(angle) * length * 0.5, y + Math.sin(angle) * length * 0.5],
        [x + Math.cos(angle + 0.3) * length, y + Math.sin(angle + 0.3) * length],
      ],
      {
        brush: '铅笔 2B铅笔',
        color: chance.pick(['#3a2426', '#573634', '#2a1a1e']),
        size: 8,
        pressure: pressures.flick,
      },
    );
  }
  return painting;
}

/** Potted plants on a shelf, in ink and green. */
function windowPlants(): Painting {
  const painting = new Painting(1080, 1440, '#fdfbf5');
  const chance = new Chance(19);
  const dark = '#26302f';
  const pen = '硬笔 圆珠笔';
  const green = painting.layer({ blend: 'multiply' });
  const patches: (() => void)[] = [];
  const tint = (shape: Point[], color: Paint) =>
    patches.push(() =>
      green.within([shape.map(([x, y]): Point => [x + 9, y + 7])], () =>
        green.fill((x, y) => mix(color, '#ffffff', 0.35 * noise(x / 26, y / 26, 4))),
      ),
    );
  const lines: (() => void)[] = [];
  const line = (
    points: Point[],
    size = 5,
    pressure: (part: number) => number = (part) => 0.6 + 0.4 * Math.sin(part * 5),
  ) => lines.push(() => void painting.stroke(points, { brush: pen, color: dark, size, pressure }));
  const pot = (x: number, foot: number, wide: number, high: number, color: Paint, pattern: number) => {
    const rim = high * 0.2;
    const body: Point[] = [
      [x - wide * 0.9, foot - high + rim],
      [x - wide * 0.68, foot],
      [x + wide * 0.68, foot],
      [x + wide * 0.9, foot - high + rim],
    ];
    tint(
      [
        [x - wide, foot - high],
        [x - wide, foot - high + rim],
        ...body,
        [x + wide, foot - high + rim],
        [x + wide, foot - high],
      ],
      color,
    );
    for (let i = 0; i < 3; i += 1) line([body[i]!, body[i + 1]!]);
    line(trace(x - wide, foot - high, x + wide, foot - high));
    line([
      [x + wide, foot - high],
      [x + wide, foot - high + rim],
      [x - wide, foot - high + rim],
      [x - wide, foot - high],
    ]);
    for (let i = 0; i < 15; i += 1)
      line(
        [
          [x + wide * (0.32 + i * 0.035), foot - high + rim + 8],
          [x + wide * (0.2 + i * 0.032), foot - 8 - chance.part() * 20],
        ],
        2.5,
      );
    if (pattern === 1)
      for (let u = -0.6; u < 0.7; u += 0.3)
        line(
          [
            [x + u * wide - 16, foot - high * 0.42],
            [x + u * wide, foot - high * 0.56],
            [x + u * wide + 16, foot - high * 0.42],
          ],
          4,
        );
    if (pattern === 2)
      for (const v of [0.3, 0.42])
        line(trace(x - wide * 0.78, foot - high * v, x + wide * 0.78, foot - high * v), 4);
  };
  const leafShape = (x: number, y: number, turn: number, length: number, wide: number) =>
    put(
      blob([
        [0, 0],
        [length * 0.3, -wide],
        [length * 0.72, -wide * 0.8],
        [length, 0],
        [length * 0.72, wide * 0.8],
        [length * 0.3, wide],
      ]),
      x,
      y,
      1,
      turn,
    );
  const leaf = (
    x: number,
    y: number,
    turn: number,
    length: number,
    wide: number,
    color: Paint,
    veins = 4,
  ) => {
    const shape = leafShape(x, y, turn, length, wide);
    tint(shape, color);
    line([...shape, shape[0]!], 4.5);
    line(put(trace(0, 0, length * 0.96, 0), x, y, 1, turn), 3);
    for (let i = 1; i <= veins; i += 1)
      for (const side of [-1, 1])
        line(
          put(
            [
              [(i / (veins + 1)) * length, 0],
              [(i / (veins + 1)) * length + length * 0.12, side * wide * 0.74],
            ],
            x,
            y,
            1,
            turn,
          ),
          2.5,
        );
  };
  const shelf = (y: number) => {
    line(trace(60, y, 540, y + 3, 1020, y), 7);
    line(trace(60, y + 24, 1020, y + 26), 5);
    for (let i = 0; i < 44; i += 1)
      line(trace(70 + i * 22, y + 28, 60 + i * 22, y + 40 + chance.part() * 8), 2.5);
  };
  shelf(500);
  shelf(940);
  shelf(1340);
  // A cactus with a flower, a pot of hanging pearls, a snake plant
  pot(230, 500, 80, 116, '#e9a07c', 1);
  const cactus = blob(dots('180,396 166,300 190,210 230,186 270,210 294,300 280,396'));
  tint(cactus, '#8cc29a');
  line([...cactus, cactus[0]!], 5);
  for (const u of [-34, -12, 12, 34])
    line(trace(230 + u * 1.1, 392, 230 + u * 1.4, 290, 230 + u * 0.7, 200), 3);
  for (let i = 0; i < 70; i += 1) {
    const [x, y] = [230 + chance.near(54), 290 + chance.near(110)];
    line(dots('-5,-4 4,4', x, y), 2.5);
  }
  for (let i = 0; i < 7; i += 1) {
    const petal = leafShape(232, 182, -2.9 + i * 0.42, 44, 11);
    tint(petal, '#f58f9d');
    line([...petal, petal[0]!], 3.5);
  }
  pot(540, 500, 104, 96, '#8fb4c9', 2);
  for (let i = 0; i < 17; i += 1) {
    const x = 446 + i * 11.8;
    const long = chance.between(60, 330) * (1 - (0.4 * Math.abs(i - 8)) / 8);
    const way = curve(
      trace(x, 404, x + (i - 8) * 3.4, 386, x + (i - 8) * 7, 430, x + (i - 8) * 7.4, 430 + long),
    );
    line(way, 2.5);
    for (let at = 10; at < way.length; at += 5) {
      const [u, v] = [way[at]![0] + chance.near(12), way[at]![1]];
      const bead = ellipse(u, v, 7.5);
      tint(bead, '#a8cf86');
      line([...bead, bead[0]!], 3);
    }
  }
  pot(860, 500, 86, 130, '#f1cf86', 0);
  for (const [turn, length] of [
    [-1.95, 215],
    [-1.74, 270],
    [-1.56, 310],
    [-1.38, 255],
    [-1.2, 200],
  ] as const) {
    const [x, y] = [860 + (turn + 1.57) * 110, 374];
    const shape = put(
      blob(trace(0, -18, length * 0.5, -26, length, 0, length * 0.5, 26, 0, 18)),
      x,
      y,
      1,
      turn,
    );
    tint(shape, '#7fb28a');
    line([...shape, shape[0]!], 4.5);
    for (let at = 0.1; at < 0.9; at += 0.07)
      line(
        put(
          trace(length * at, -20, length * (at + 0.02), -6, length * (at - 0.01), 8, length * at, 20),
          x,
          y,
          1,
          turn,
        ),
        2.5,
      );
  }
  // A monstera, a fern, books and a watering can
  pot(300, 940, 110, 130, '#c9b6dd', 1);
  for (const [turn, length, size] of [
    [-2.5, 130, 90],
    [-2.0, 190, 110],
    [-1.5, 210, 116],
    [-1.0, 180, 104],
    [-0.55, 140, 92],
  ] as const) {
    const [x, y] = [300 + Math.cos(turn) * length, 800 + Math.sin(turn) * length * 0.8];
    line(
      [
        [300, 812],
        [300 + Math.cos(turn) * length * 0.4, 800 + Math.sin(turn) * length * 0.55],
        [x, y],
      ],
      5,
    );
    const outline: Point[] = [];
    for (let i = 0; i <= 14; i += 1)
      for (const notch of [0, 1]) {
        const angle = -2.6 + (i / 14) * 5.2;
        const reach = size * (0.74 + 0.26 * Math.cos(angle * 0.5)) * (notch ? (i % 2 ? 0.56 : 0.94) : 1);
        outline.push(
          put(
            [[Math.cos(angle + notch * 0.14) * reach, Math.sin(angle + notch * 0.14) * reach]],
            x,
            y,
            1,
            turn + 0.5,
          )[0]!,
        );
      }
    const shape = blob(outline);
    tint(shape, '#7bb58e');
    line([...shape, shape[0]!], 4.5);
    line(put(trace(-size * 0.4, 0, size * 0.86, 0), x, y, 1, turn + 0.5), 3.5);
  }
  for (const [index, [wide, color]] of (
    [
      [38, '#e58f7a'],
      [30, '#8fb4c9'],
      [46, '#f1cf86'],
      [32, '#a8cdb4'],
    ] as const
  ).entries()) {
    const x = 520 + index * 42;
    const high = 180 - index * 14;
    tint(trace(x, 940 - high, x + wide, 940 - high, x + wide, 940, x, 940), color);
    line(trace(x, 940, x, 940 - high));
    line(trace(x, 940 - high, x + wide, 940 - high));
    line(trace(x + wide, 940 - high, x + wide, 940));
    line(trace(x + 4, 940 - high + 24, x + wide - 4, 940 - high + 24), 3);
    line(trace(x + 4, 912, x + wide - 4, 912), 3);
  }
  pot(850, 940, 92, 104, '#f5b8a8', 2);
  for (let i = 0; i < 15; i += 1) {
    const turn = -2.75 + i * 0.17;
    const long = chance.between(140, 215);
    const way = curve([
      [850, 836],
      [850 + Math.cos(turn) * long * 0.6, 836 + Math.sin(turn) * long * 0.9],
      [850 + Math.cos(turn) * long * 1.15, 836 + Math.sin(turn) * long * 0.62 + 20],
    ]);
    line(way, 3);
    for (let at = 6; at < way.length; at += 3) {
      const [x, y] = way[at]!;
      const size = 26 * (1 - at / way.length) + 7;
      for (const side of [-1, 1]) {
        const own = leafShape(x, y, turn + side * 1.2, size, size * 0.22);
        tint(own, '#93c47d');
        line([own[0]!, own[Math.floor(own.length / 2)]!], 3.5);
      }
    }
  }
  // A cat sleeps on the lowest board
  const cat = blob(dots('420,1338 430,1250 540,1200 680,1214 760,1280 770,1338'));
  tint(cat, '#f4c08a');
  line(dots('420,1338 430,1250 540,1200 680,1214 760,1280 770,1338'), 6);
  const face = blob(dots('350,1336 336,1290 346,1232 376,1256 430,1256 462,1232 472,1290 456,1336'));
  patches.push(() => void painting.shape(face, '#fdfbf5'));
  tint(face, '#f4c08a');
  line([...face, face[0]!], 6);
  for (const x of [376, 432]) line(trace(x - 11, 1296, x, 1303, x + 11, 1296), 5);
  line(dots('398,1310 404,1316 410,1310'), 5);
  for (const x of [570, 610, 650]) line(trace(x, 1206, x + 6, 1238), 5);
  line(dots('770,1336 840,1330 880,1370 862,1410'), 7);
  leaf(160, 1336, -1.9, 150, 34, '#8cc29a');
  leaf(170, 1336, -1.2, 170, 36, '#7bb58e');
  leaf(164, 1336, -1.55, 210, 38, '#a8cf86');
  pot(166, 1340, 74, 70, '#8fb4c9', 0);
  for (const patch of patches) patch();
  painting.layer();
  for (const draw of lines) draw();
  return painting;
}

export const pictures = { plasterSolids, greenEye, windowPlants };
