/*
 * Paints four abstract posters: strokes that follow a swirling field, a grid of ringed suns, a
 * mandala and stacked sheets of cut paper. Each function creates its own Painting and Chance, adds
 * to the painting from back to front and returns it, so the pictures share no state. Order matters
 * twice: later shapes hide earlier ones, and the random values of a picture come from one
 * sequence, so an added or moved draw changes what follows it. Coordinates are page pixels, with y
 * growing downwards.
 */
import { Chance, fractalNoise, noise } from './studio/chance.ts';
import { clamp, mix, ramp, smoothstep, tone, type Paint } from './studio/color.ts';
import { Painting, pressures } from './studio/painting.ts';
import { dots, blob, box, ellipse, put, type Point } from './studio/shapes.ts';
import { wash } from './studio/touches.ts';

/** Brush strokes along a wind field. */
function windLines(): Painting {
  const painting = new Painting(1080, 1440, '#f3ead9');
  const chance = new Chance(15);
  const [cx, cy] = [430, 560];
  // The heading is a quarter turn plus 0.5 radians from the line away from the centre, so a stroke
  // circles the centre and drifts inwards. Within 200 pixels smoothstep gives 0 and the swirl
  // stays regular; the noise bends it more and more up to a distance of 900.
  const wind = (x: number, y: number) => {
    const away = Math.hypot(x - cx, y - cy);
    return (
      Math.atan2(y - cy, x - cx) +
      Math.PI / 2 +
      0.5 +
      1.5 * smoothstep(200, 900, away) * (fractalNoise(x / 500, y / 500, 3, 2) - 0.35) * 4
    );
  };
  const colors: readonly Paint[] = [
    '#12355b',
    '#1f6f8b',
    '#2a9d8f',
    '#e9c46a',
    '#f4a261',
    '#e76f51',
    '#b23a48',
  ];
  painting.layer();
  const starts = Array.from({ length: 2300 }, (): Point => [
    chance.between(-60, 1140),
    chance.between(-60, 1500),
  ]);
  for (const [index, start] of starts.entries()) {
    const way: Point[] = [start];
    let [x, y] = start;
    const steps = chance.whole(12, 46);
    // Each step moves 12 pixels along the heading at the point just reached, so the way bends with
    // the field instead of keeping its first direction.
    for (let i = 0; i < steps; i += 1) {
      const angle = wind(x, y);
      [x, y] = [x + Math.cos(angle) * 12, y + Math.sin(angle) * 12];
      way.push([x, y]);
    }
    const far = Math.hypot(start[0] - cx, start[1] - cy) / 980;
    const color = ramp(colors, clamp(1 - far + chance.near(0.22)));
    // Strokes shrink with their index: the first are 30 to 36 pixels wide, the last about 8 to 14,
    // so the broad ones form a ground on which the fine ones stay visible.
    const part = index / starts.length;
    painting.stroke(way, {
      brush: chance.part() < 0.7 ? '硬笔 钢笔' : '软笔 毛笔',
      color: tone(color, chance.near(0.05)),
      size: 30 - 22 * part + chance.between(0, 6),
      pressure: pressures.swell,
    });
  }
  painting.shape(ellipse(cx, cy, 66), '#f3ead9').shape(ellipse(cx, cy, 50), '#e76f51');
  return painting;
}

/** Twelve suns, each made of coloured rings. */
function twelveSuns(): Painting {
  const painting = new Painting(1080, 1440, '#fbf6ea');
  const chance = new Chance(27);
  const palettes: readonly (readonly Paint[])[] = [
    ['#f4a52e', '#e4572e', '#2e4a7d', '#f7d9a0', '#76a5af'],
    ['#28536b', '#c2948a', '#f6c28b', '#7ea8be', '#bb4430'],
    ['#ea8c55', '#c75146', '#81171b', '#f2d0a4', '#4c6b8a'],
    ['#3a7d6c', '#f2b84b', '#ef6f6c', '#465775', '#a8d0c0'],
  ];
  for (let row = 0; row < 4; row += 1) {
    for (let column = 0; column < 3; column += 1) {
      const [left, top, side] = [42 + column * 336, 52 + row * 336, 322];
      // shuffle works in place, so it gets a copy; otherwise it would reorder the palette for
      // later tiles.
      const palette = [...chance.pick(palettes)];
      chance.shuffle(palette);
      const [x, y] = [left + side / 2 + chance.near(10), top + side / 2 + chance.near(10)];
      painting.layer({ blend: 'multiply' });
      const corner = () => chance.near(10);
      wash(
        painting,
        [
          [left + corner(), top + corner()],
          [left + side + corner(), top + corner()],
          [left + side + corner(), top + side + corner()],
          [left + corner(), top + side + corner()],
        ].flatMap(([u, v], index, all): Point[] => {
          // Each side is split into 12 points that stop just short of the next corner, and % 4
          // joins the last corner to the first: 48 points in all.
          const [w, z] = all[(index + 1) % 4]!;
          return Array.from({ length: 12 }, (_, i) => [u! + ((w! - u!) * i) / 12, v! + ((z! - v!) * i) / 12]);
        }),
        mix(palette[0]!, '#ffffff', 0.25),
        { size: 96, opacity: 0.95 },
      );
      for (let ring = 0; ring < 4; ring += 1) {
        const radius = 138 - ring * 33 + chance.near(7);
        const shape = blob(
          Array.from({ length: 12 }, (_, i): Point => [
            x + Math.cos(i * 0.5236) * radius * chance.between(0.95, 1.05),
            y + Math.sin(i * 0.5236) * radius * chance.between(0.95, 1.05),
          ]),
        );
        // The nearly opaque shape in the page colour hides what lies below; without it the
        // multiplied wash would mix with the colour of the larger ring.
        painting.layer().shape(shape, '#fbf6ea', 0.97, 2).layer({ blend: 'multiply' });
        // Drawing the shape in to 97% leaves a thin pale rim. The colour index runs from 1 to 4,
        // since colour 0 already fills the tile.
        wash(
          painting,
          shape.map(([u, v]): Point => [x + (u - x) * 0.97, y + (v - y) * 0.97]),
          palette[(ring + 1) % 5]!,
          { size: Math.max(30, radius * 0.6), opacity: 0.98 },
        );
      }
    }
  }
  return painting;
}

/** A mandala: each line is repeated twelve times around the centre. */
function nightMandala(): Painting {
  const painting = new Painting(1080, 1080, '#14213d');
  const chance = new Chance(4);
  const [c, folds] = [540, 16];
  painting.layer().fill((x, y) => mix('#24386b', '#0d1630', Math.hypot(x - c, y - c) / 700));
  // Calls paint for 16 folds of 22.5 degrees each, and twice per fold, with flip 1 and -1, when
  // mirrored: 32 copies of a line, 16 of a petal.
  const every = (paint: (turn: number, flip: number) => void, mirrored = true) => {
    for (let i = 0; i < folds; i += 1)
      for (const flip of mirrored ? [1, -1] : [1]) paint((i / folds) * 2 * Math.PI, flip);
  };
  const shape = (points: Point[], color: Paint, line: Paint, isHalf = false, offset = 0) => {
    every((turn) => {
      const own = put(points, c, c, 1, turn + offset);
      painting.shape(own, (x, y) => mix(color, tone(color, -0.16), noise(x / 14, y / 14, 3) * 0.6));
      painting.stroke([...own, own[0]!], {
        brush: '硬笔 钢笔',
        color: line,
        size: 4,
        settings: { taperHS: 0, taperTS: 0 },
      });
    }, isHalf);
  };
  const petal = (from: number, to: number, wide: number) =>
    blob([
      [from, 0],
      [from + (to - from) * 0.35, -wide],
      [from + (to - from) * 0.72, -wide * 0.8],
      [to, 0],
      [from + (to - from) * 0.72, wide * 0.8],
      [from + (to - from) * 0.35, wide],
    ]);
  const gold = '#f6d186';
  painting.layer();
  const half = Math.PI / folds;
  // half is 11.25 degrees, so the petals that get it sit between the unshifted ones. The calls go
  // from back to front.
  shape(petal(300, 500, 50), '#2f6690', gold, false, half);
  shape(petal(290, 476, 52), '#e4572e', gold);
  shape(petal(310, 430, 26), '#f7b267', gold);
  shape(petal(190, 350, 46), '#3a7ca5', gold, false, half);
  shape(petal(210, 320, 24), '#a8dadc', gold, false, half);
  shape(petal(150, 300, 36), '#c8553d', gold);
  shape(petal(170, 260, 17), '#ffd6a5', gold);
  shape(petal(80, 200, 26), '#f4a259', gold, false, half);
  shape(petal(50, 150, 19), '#5b8e7d', gold);
  painting
    .shape(ellipse(c, c, 62), '#f6d186')
    .shape(ellipse(c, c, 50), '#c8553d')
    .shape(ellipse(c, c, 30), '#14213d');
  // put has already turned the points, so the mirrored copy moves the centre to 0,0, undoes the
  // turn, negates the sideways part and turns the result back into place.
  const line = (points: Point[], size = 4, color: Paint = gold) =>
    every((turn, flip) =>
      painting.stroke(
        put(points, c, c, 1, turn, 1).map(([x, y]): Point =>
          flip > 0
            ? [x, y]
            : put(
                [put([[x - c, y - c]], 0, 0, 1, -turn)[0]!].map(([u, v]): Point => [u, -v]),
                c,
                c,
                1,
                turn,
              )[0]!,
        ),
        { brush: '硬笔 钢笔', color, size, pressure: pressures.swell },
      ),
    );
  line(dots('500,0 518,22 508,44 488,42 490,26'));
  line(dots('440,62 470,78 500,74'), 3);
  line(dots('330,4 350,14 392,12 416,2'), 3, '#8c2f1f');
  line(dots('232,3 250,10 290,8'), 3, '#1f4a66');
  // Two points half a pixel apart make a stroke so short that it shows as a dot.
  const dot = (radius: number, angle: number, size: number, color: Paint) =>
    every((turn, flip) =>
      painting.stroke(
        [
          [c + Math.cos(turn + flip * angle) * radius, c + Math.sin(turn + flip * angle) * radius],
          [c + Math.cos(turn + flip * angle) * radius + 0.5, c + Math.sin(turn + flip * angle) * radius],
        ],
        { color, size },
      ),
    );
  dot(510, half * 0.6, 9, '#ffffff');
  dot(478, half * 0.62, 13, '#a8dadc');
  dot(446, half * 0.64, 7, gold);
  // At half a fold the mirrored dot lands on the plain dot of the neighbouring fold, so this gives
  // 16 places rather than 32. The angle 0 below does the same within one fold.
  dot(365, half, 12, '#ffffff');
  dot(282, half * 0.52, 8, '#ffffff');
  dot(20, 0.1, 5, gold);
  dot(215, 0, 7, '#ffffff');
  for (const [radius, count, size] of [
    [528, 128, 5],
    [56, 40, 5],
  ] as const)
    for (let i = 0; i < count; i += 1)
      painting.stroke(
        [
          [c + Math.cos((i / count) * 6.2832) * radius, c + Math.sin((i / count) * 6.2832) * radius],
          [c + Math.cos((i / count) * 6.2832) * radius + 0.5, c + Math.sin((i / count) * 6.2832) * radius],
        ],
        { color: '#ffffff', size },
      );
  for (let i = 0; i < 90; i += 1) {
    const [x, y] = [chance.between(0, 1080), chance.between(0, 1080)];
    // Beyond 550 from the centre, only the corners of the page remain.
    if (Math.hypot(x - c, y - c) > 550)
      painting.stroke(dots('0,0 0.5,0', x, y), { color: gold, size: chance.between(2, 6) });
  }
  return painting;
}

/** A canyon of cut paper: the holes get smaller from sheet to sheet. */
function paperCanyon(): Painting {
  const painting = new Painting(1080, 1440, '#ffd9a8');
  const chance = new Chance(11);
  const colors: readonly Paint[] = [
    '#ffcf9e',
    '#f9a875',
    '#ee7f62',
    '#cf5a62',
    '#9c4468',
    '#67366a',
    '#3c2c60',
    '#221f4a',
  ];
  painting.layer().fill((x, y) => mix('#fff1cf', '#ffc88e', Math.hypot(x - 560, y - 560) / 700));
  painting.shape(ellipse(590, 480, 96), '#fffaf0', 0.96, 2);
  for (let i = 0; i < 5; i += 1)
    painting.stroke(
      [
        [500 + i * 40, 640 + (i % 2) * 26],
        [512 + i * 40, 632 + (i % 2) * 26],
        [524 + i * 40, 640 + (i % 2) * 26],
        [536 + i * 40, 631 + (i % 2) * 26],
        [548 + i * 40, 640 + (i % 2) * 26],
      ],
      { brush: '硬笔 钢笔', color: '#c8684a', size: 5, pressure: pressures.swell },
    );
  for (const [sheet, color] of colors.entries()) {
    // grow runs from 0.42 to 1.295, so the first sheet has the smallest hole and each later one,
    // lying on top, leaves a strip of those below in view.
    const grow = 0.42 + sheet * 0.125;
    const hole = blob(
      Array.from({ length: 34 }, (_, i): Point => {
        const angle = (i / 34) * 2 * Math.PI;
        // The noise is read along a circle, so the outline meets itself without a jump after a
        // full turn. The small shift per sheet keeps neighbouring outlines alike.
        const wave =
          0.66 +
          0.62 * fractalNoise(2 + Math.cos(angle) * 1.35 + sheet * 0.16, 2 + Math.sin(angle) * 1.35, 7, 3);
        return [
          560 + Math.cos(angle) * 500 * grow * wave * 1.02 + chance.near(7),
          610 + sheet * 13 + Math.sin(angle) * 690 * grow * wave + chance.near(7),
        ];
      }),
    );
    // The shadow comes before its sheet, which then covers it except inside the hole. Moving the
    // hole of the shadow 16 right and 26 down leaves the dark edge at the upper left.
    painting
      .layer({ blend: 'multiply', opacity: 0.62 })
      .within([box(-9, -9, 1100, 1460)], () => painting.fill('#5a2348'), 26, [
        hole.map(([x, y]): Point => [x + 16, y + 26]),
      ]);
    painting
      .layer()
      .within(
        [box(-9, -9, 1100, 1460)],
        () =>
          painting.fill((x, y) =>
            tone(
              color,
              0.035 * (noise(x / 2.4, y / 2.4, sheet) - 0.5) +
                0.05 * (fractalNoise(x / 300, y / 300, sheet) - 0.5),
            ),
          ),
        0,
        [hole],
      );
    painting.stroke([...hole, hole[0]!], {
      brush: '硬笔 基础',
      color: tone(color, 0.09),
      size: 3.5,
      opacity: 0.8,
    });
  }
  // A person looking in from the edge
  painting.layer();
  const [x, y] = [318, 1128];
  painting
    .stroke(dots('-6,0 -4,-34', x, y), { color: '#fff1d8', size: 9 })
    .stroke(dots('7,0 5,-34', x, y), { color: '#fff1d8', size: 9 });
  painting
    .shape(blob(dots('-14,-30 -12,-74 0,-84 13,-74 15,-30', x, y)), '#fff1d8')
    .shape(ellipse(x, y - 96, 12), '#fff1d8');
  painting.stroke(dots('8,-80 40,-92 66,-82', x, y), {
    brush: '软笔 毛笔',
    color: '#f4a53c',
    size: 13,
    pressure: pressures.flick,
  });
  return painting;
}

/**
 * Holds the functions themselves, so a picture is painted when its entry is called, not on import.
 */
export const pictures = { windLines, twelveSuns, nightMandala, paperCanyon };
