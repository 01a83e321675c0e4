/*
 * Paints five pictures in code, stroke by stroke. A picture function creates one Painting and one
 * Chance with a fixed number, then works from back to front: ground, blurred colour, plants or
 * animals, small details. The helpers inside these functions draw straight onto that shared
 * painting, so their marks land on whichever layer was opened last. Multiply layers darken what
 * lies below and screen layers lighten it, which is why plain light shapes are laid down first
 * wherever a colour must stay clear. Random values come from successive calls on the Chance, so an
 * added or moved call can change the details after it.
 */
import { Chance, fractalNoise, noise } from './studio/chance.ts';
import { clamp, mix, ramp, smoothstep, tone, type Paint } from './studio/color.ts';
import { Painting, pressures } from './studio/painting.ts';
import { dots, blob, curve, ellipse, put, type Point, trace } from './studio/shapes.ts';
import { fur, glow, wash } from './studio/touches.ts';

/**
 * The brush name shared by the drawn lines such as veins, hairs, gills and tentacles. Strokes of
 * another character name their own brush or leave it out.
 */
const pen = '硬笔 钢笔';

/** Slightly rough white paper. */
function sheet(width: number, height: number, color: Paint = '#fdfbf6'): Painting {
  // The grain sits on a layer of its own. Dividing the position by 2.6 keeps its specks a few
  // pixels wide, and the factor 0.13 keeps them faint.
  return new Painting(width, height, color)
    .layer()
    .fill('#cfc6b4', (x, y) => 0.13 * noise(x / 2.6, y / 2.6, 3));
}

/**
 * This opens a layer at reduced opacity and leaves it on top. Callers have to open another layer
 * before they go on, or their own strokes would be weakened too.
 */
const spatter = (painting: Painting, colors: readonly Paint[], chance: Chance, places: readonly Point[]) => {
  painting.layer({ blend: 'multiply', opacity: 0.6 });
  for (const [x, y] of places)
    painting.stroke(trace(x, y, x + 60, y + chance.near(40)), {
      brush: '软笔 溅墨',
      color: chance.pick(colors),
      size: 130,
    });
};

/**
 * The leaves are painted before the flower head, and a pale patch between them keeps the leaf
 * green from showing through the petals.
 */
function hydrangea(): Painting {
  const painting = sheet(1080, 1350);
  const chance = new Chance(23);
  spatter(painting, ['#8fb0dc', '#c3a6dc', '#a8cdb4'], chance, dots('150,260 900,200 860,1150 180,1080'));
  painting.layer({ blend: 'multiply', opacity: 0.5 });
  for (const [x, y, color] of [
    [300, 420, '#c8d8f0'],
    [760, 360, '#e2d2ee'],
    [560, 700, '#d4e4ee'],
    [820, 860, '#dcebd8'],
    [260, 860, '#dcebd8'],
  ] as const)
    glow(painting, [x, y], 300, color, 0.8);
  painting.layer({ blend: 'multiply' });
  // The outline is given with the base of the leaf at 0,0 and its tip at 320,0. The same x, y,
  // size and turn must go to every put call here, or the veins would slide off the leaf.
  const leaf = (x: number, y: number, turn: number, size: number) => {
    const shape = put(blob(dots('0,0 60,-62 150,-84 240,-54 320,0 240,58 150,84 60,60')), x, y, size, turn);
    wash(painting, shape, chance.pick(['#6fa878', '#5a9a80', '#86b068']), { size: 60, opacity: 0.9 });
    // The second, darker wash uses the outline shrunk towards the base point, which itself stays
    // in place. At size 1 the tip moves from 320 to about 275 units away, so a paler border
    // remains.
    wash(
      painting,
      shape.map(([u, v]): Point => [u * 0.86 + x * 0.14, v * 0.86 + y * 0.14]),
      '#4c8f88',
      { size: 70, opacity: 0.5 },
    );
    painting.stroke(put(dots('6,0 150,-6 310,0'), x, y, size, turn), {
      brush: pen,
      color: '#2f6458',
      size: 5,
      opacity: 0.7,
    });
    // Six pairs of side veins start 42 units apart along the middle line. Their spread follows the
    // width of the leaf: 48 for i = 1, 66 for i = 3 and 39 for i = 6.
    for (let i = 1; i < 7; i += 1)
      for (const side of [-1, 1])
        painting.stroke(
          put(
            trace(i * 42, 0, i * 42 + 34, side * 30, i * 42 + 50, side * (66 - Math.abs(i - 3) * 9)),
            x,
            y,
            size,
            turn,
          ),
          { brush: pen, color: '#2f6458', size: 3, opacity: 0.55 },
        );
  };
  // The stem ends at y 1380, below the 1350 high sheet, so its end is not seen.
  painting.stroke(dots('540,760 560,1000 520,1380'), { brush: '软笔 水彩', color: '#7fa870', size: 30 });
  for (const [x, y, turn, size] of [
    [500, 900, 2.75, 1.25],
    [580, 930, 0.3, 1.3],
    [480, 620, 3.5, 1.05],
    [640, 640, -0.35, 1.05],
    [545, 1060, 2.2, 0.85],
  ] as const)
    leaf(x, y, turn, size);
  // The blossoms, each with four petals on white paper
  const [cx, cy, radius] = [540, 520, 320];
  // Petals on a multiply layer would turn dark and green over the leaves, so this almost white
  // patch covers them first. Fourteen steps of 0.449 add up to about 6.29, one full turn. The
  // patch is a little smaller than the area of the flowers, which lets outer petals overlap its
  // edge.
  painting
    .layer()
    .shape(
      blob(
        Array.from({ length: 14 }, (_, i): Point => [
          cx + Math.cos(i * 0.449) * radius * chance.between(0.88, 0.98),
          cy + Math.sin(i * 0.449) * radius * 0.86,
        ]),
      ),
      '#fbfaf8',
      1,
      8,
    );
  painting.layer({ blend: 'multiply' });
  const flowers: { x: number; y: number; deep: number }[] = [];
  // Random places are tried, and one is kept if it is far enough from the flowers already there.
  // The loop ends at 94 flowers or after 2600 tries, so there may be fewer than 94.
  for (let tries = 0; tries < 2600 && flowers.length < 94; tries += 1) {
    // An angle up to 7 is slightly more than a full turn, so no direction is left out. The power
    // 0.55 moves flowers outwards, since plain values would crowd the centre: 0.5 becomes about
    // 0.68.
    const [angle, away] = [chance.between(0, 7), chance.part() ** 0.55];
    const [x, y] = [cx + Math.cos(angle) * away * radius, cy + Math.sin(angle) * away * radius * 0.88];
    // The required distance shrinks from 54 at the centre to 42 at the rim, in step with the
    // smaller flowers there.
    if (flowers.every((other) => Math.hypot(other.x - x, other.y - y) > 54 - away * 12))
      flowers.push({ x, y, deep: away });
  }
  glow(painting, [cx + 60, cy + 130], 300, '#a9a4da', 0.6);
  for (const { x, y, deep } of flowers) {
    // The light comes from the upper left. Without the random part, a flower 180 left of and 180
    // above the centre gets 0.5 + 0.2 + 0.3 = 1 and the pink end of the ramp, while one as far to
    // the lower right gets 0 and the deep blue.
    const light = clamp(0.5 - (x - cx) / 900 - (y - cy) / 600 + chance.near(0.3));
    const color = ramp(['#4a55b4', '#6c7ed0', '#8fb2e6', '#c4a8e2', '#eab6d4'], light);
    // Flowers shrink from 1.06 at the centre to 0.78 at the rim before the random tenth. A quarter
    // turn is enough variation, because four petals look the same again after that.
    const [size, turn] = [(1.06 - deep * 0.28) * chance.between(0.9, 1.1), chance.between(0, 1.57)];
    for (let i = 0; i < 4; i += 1) {
      const petal = put(
        blob(dots('3,0 14,-20 38,-22 50,0 38,22 14,20')),
        x,
        y,
        size,
        turn + i * 1.571 + chance.near(0.14),
      );
      wash(painting, petal, mix(color, '#ffffff', chance.part() * 0.25), { size: 20, opacity: 0.88 });
      painting.stroke(put(dots('8,0 38,0'), x, y, size, turn + i * 1.571), {
        brush: pen,
        color: mix(color, '#2c2f78', 0.5),
        size: 2.5,
        opacity: 0.5,
        pressure: pressures.flick,
      });
    }
    // Strokes this short come out as spots, so the size alone sets how large the flower's centre
    // is.
    painting
      .stroke(dots('0,0 0.5,0', x, y), { color: '#f0dc8c', size: 13 })
      .stroke(dots('2,2 2.5,2', x, y), { color: '#56589c', size: 6 });
  }
  return painting;
}

/**
 * The four stems begin where the two flowers and the two buds are placed further down. Whoever
 * moves a flower or bud has to move the start of its stem as well.
 */
function poppies(): Painting {
  const painting = sheet(1080, 1440);
  const chance = new Chance(41);
  spatter(painting, ['#ea5a3c', '#f3a45c', '#8fb08c'], chance, dots('820,180 180,640 900,900'));
  painting.layer({ blend: 'multiply', opacity: 0.6 });
  for (const [x, y, color] of [
    [300, 340, '#fbe3c8'],
    [780, 560, '#fbd8cc'],
    [500, 1250, '#d8e6cc'],
    [200, 1150, '#e4ecd0'],
  ] as const)
    glow(painting, [x, y], 330, color, 0.9);
  painting.layer({ blend: 'multiply' });
  const stem = (points: Point[]) => {
    painting.stroke(points, { brush: '软笔 水彩', color: '#5e8f5c', size: 17, opacity: 0.95 });
    // The hairs need points along the bent line, not just the few given ones. They go straight
    // sideways and 7 up instead of square to the stem, which works because the stems are nearly
    // upright.
    const way = curve(points);
    for (let at = 6; at < way.length; at += 5)
      for (const side of [-1, 1])
        painting.stroke([way[at]!, [way[at]![0] + side * chance.between(12, 22), way[at]![1] - 7]], {
          brush: pen,
          color: '#4b7a4e',
          size: 2,
          opacity: 0.7,
        });
  };
  stem(dots('360,470 390,800 470,1460'));
  stem(dots('760,700 700,1000 560,1460'));
  stem(dots('180,820 230,1080 400,1460'));
  stem(dots('880,330 930,480 840,900 640,1460'));
  for (let i = 0; i < 44; i += 1) {
    const [x, y] = [chance.between(180, 860), chance.between(1130, 1420)];
    const [reach, lean] = [chance.between(90, 250), chance.near(1.1)];
    // The middle point has 60% of the height but just 40% of the sideways lean, so blades bend
    // more towards the tip. With reach 200 and lean 0.5 it lies at 40,-120 from the foot, and the
    // tip at 100,-200.
    painting.stroke(trace(x, y, x + lean * reach * 0.4, y - reach * 0.6, x + lean * reach, y - reach), {
      brush: '软笔 水彩',
      color: chance.pick(['#6b9a62', '#8fb06c', '#4f8670', '#a9b86c']),
      size: chance.between(14, 30),
      opacity: 0.8,
      pressure: pressures.swell,
      settings: { ctrPressSize: 0.9 },
    });
  }
  const flower = (x: number, y: number, size: number, turn: number, squash: number) => {
    // The outline is written in parts of the width and length, with the base near 0,0 and the
    // petal pointing up. The result is already in painting coordinates.
    const petal = (angle: number, wide: number, long: number): Point[] =>
      blob([
        [0, 8],
        [-0.42 * wide, -0.3 * long],
        [-0.56 * wide, -0.74 * long],
        [-0.3 * wide, -1.02 * long],
        [-0.08 * wide, -0.94 * long],
        [0.14 * wide, -1.06 * long],
        [0.46 * wide, -0.9 * long],
        [0.58 * wide, -0.5 * long],
        [0.3 * wide, -0.14 * long],
      ]).map(([u, v]) => {
        // The order matters here. The petal is first turned to its place around the centre, then
        // the whole flower is flattened by squash, and then it is tilted by turn. Flattening after
        // the tilt would press the flower along the wrong axis.
        const [[a, b]] = put([[u + chance.near(3), v + chance.near(3)]], 0, 0, size, angle) as [Point];
        const [[c, d]] = put([[a, b * squash]], 0, 0, 1, turn) as [Point];
        return [x + c, y + d];
      });
    // The outlines are kept because they contain random shifts. The white ground, the washes and
    // the veins must share the same points, and a second call would give different ones.
    const petals = [0.2, 1.7, 3.3, 4.8].map((angle) => petal(angle, 250, 215));
    // The petals get a nearly white ground on a normal layer, which hides the stem and grass
    // behind them. The red washes then multiply over white and stay bright.
    painting.layer();
    painting.within(petals, () => painting.fill('#fffaf4'), 3);
    painting.layer({ blend: 'multiply' });
    for (const shape of petals) {
      wash(painting, shape, chance.pick(['#ee4a30', '#f2613a', '#e63a34']), {
        size: 80 * size,
        opacity: 0.92,
      });
      // The outline is drawn in to 74% around the flower's centre for a deeper red inside, and
      // clipped to the petal so that the wash cannot run over its edge.
      const inner = shape.map(([u, v]): Point => [x + (u - x) * 0.74, y + (v - y) * 0.74]);
      painting.within([shape], () => wash(painting, inner, '#e2382e', { size: 90 * size, opacity: 0.4 }));
      // A vein heads for a random point of the outline and stops at 93% of the way, just short of
      // the edge.
      for (let i = 0; i < 13; i += 1) {
        const [u, v] = chance.pick(shape);
        painting.stroke(
          [
            [x + (u - x) * 0.2, y + (v - y) * 0.2],
            [x + (u - x) * 0.55 + chance.near(8), y + (v - y) * 0.55],
            [x + (u - x) * 0.93, y + (v - y) * 0.93],
          ],
          { brush: pen, color: '#b01f2a', size: 4, opacity: 0.3, pressure: pressures.flick },
        );
      }
    }
    for (let i = 0; i < 4; i += 1)
      wash(
        painting,
        ellipse(
          x + Math.cos(i * 1.6) * 42 * size,
          y + Math.sin(i * 1.6) * 42 * size * squash,
          34 * size,
          26 * size,
        ),
        '#3a1d3c',
        { size: 30 * size, opacity: 0.7 },
      );
    // Multiply could not put light green on the dark blots, so the middle of the flower goes on a
    // normal layer.
    painting.layer();
    painting
      .shape(ellipse(x, y, 30 * size, 27 * size * squash), '#8fae62')
      .stroke(ellipse(x, y, 26 * size, 23 * size * squash).concat([[x + 26 * size, y]]), {
        color: '#4f7a44',
        size: 5,
      });
    // The stamens start within the green disc, at 24 by 22 against its 30 by 27, so no gap shows
    // between them. They end 38 to 72 units out, flattened by squash like the petals.
    for (let i = 0; i < 70; i += 1) {
      const angle = chance.between(0, 7);
      const reach = chance.between(38, 72) * size;
      const tip: Point = [x + Math.cos(angle) * reach, y + Math.sin(angle) * reach * squash];
      painting
        .stroke([[x + Math.cos(angle) * 24 * size, y + Math.sin(angle) * 22 * size * squash], tip], {
          color: '#2a1830',
          size: 2,
        })
        .stroke([tip, [tip[0] + 2, tip[1]]], { color: '#1f1226', size: 8 * size });
    }
  };
  flower(360, 420, 1.18, 0.1, 0.92);
  flower(760, 690, 0.98, -0.3, 0.74);
  // A bud
  painting.layer({ blend: 'multiply' });
  // The green hull comes first, and the red wash on the same layer then darkens it along a narrow
  // opening. The second bud has no red and stays closed.
  wash(painting, put(blob(dots('0,-60 36,-30 40,30 0,66 -40,30 -36,-30')), 180, 790, 1, 0.3), '#7fa46c', {
    size: 40,
  });
  wash(painting, put(blob(dots('-6,-56 12,-20 8,44 -10,40')), 184, 780, 1, 0.3), '#e8432f', { size: 16 });
  wash(painting, put(blob(dots('0,-54 32,-26 36,28 0,58 -36,28 -32,-26')), 868, 300, 0.9, -0.5), '#8fae6c', {
    size: 36,
  });
  return painting;
}

/** Mushrooms. */
function mushrooms(): Painting {
  const painting = sheet(1080, 1350);
  const chance = new Chance(73);
  spatter(painting, ['#c8a070', '#8fa87c', '#d8846c'], chance, dots('180,140 820,640 380,1220 900,1240'));
  // The foot of the stem is at 0,0 and up is negative. A call opens new layers of its own, so
  // later mushrooms lie over earlier ones.
  const mushroom = (
    x: number,
    y: number,
    size: number,
    lean: number,
    cap: Paint,
    kind: 'bell' | 'round' | 'flat' | 'cup',
  ) => {
    const at = (points: Point[]) => put(points, x, y, size, lean);
    painting.layer({ blend: 'multiply' });
    const stem = at(blob(dots('-24,-150 24,-150 22,-70 34,0 0,16 -34,0 -20,-70')));
    wash(painting, stem, '#e6d2b0', { size: 34 * size, opacity: 0.9 });
    for (let i = 0; i < 8; i += 1)
      painting.stroke(at(trace(-18 + i * 5, -140, -15 + i * 4.5, -70, -24 + i * 7, 0)), {
        brush: pen,
        color: '#a88458',
        size: 2.5 * size,
        opacity: 0.5,
        pressure: pressures.flick,
      });
    // The four caps have their lower middle between -122 and -138, while the stem reaches up to
    // -150. That overlap joins the stem to whichever cap is chosen, so a new kind should keep to
    // it.
    const tops = {
      bell: dots('0,-300 50,-270 84,-196 104,-132 50,-142 0,-138 -50,-142 -104,-132 -84,-196 -50,-270'),
      round: dots('0,-270 84,-250 134,-190 138,-140 70,-132 0,-128 -70,-132 -138,-140 -134,-190 -84,-250'),
      flat: dots('0,-210 100,-200 176,-164 180,-138 90,-134 0,-130 -90,-134 -180,-138 -176,-164 -100,-200'),
      cup: dots('0,-176 90,-206 170,-244 150,-190 90,-140 0,-122 -90,-140 -150,-190 -170,-244 -90,-206'),
    };
    const top = at(blob(tops[kind]));
    // A pale copy of the cap hides the end of the stem and anything behind it, which would
    // otherwise show through the multiplied colour.
    painting.layer().shape(top, '#fdfbf6', 1, 1).layer({ blend: 'multiply' });
    wash(painting, top, cap, { size: 76 * size, opacity: 0.95 });
    // The same outline is moved right and down but clipped to the cap. The shadow thus gathers at
    // the lower right and leaves a lighter strip at the upper left.
    painting.within([top], () =>
      wash(
        painting,
        top.map(([u, v]): Point => [u + 26 * size, v + 30 * size]),
        tone(cap, -0.08),
        { size: 80 * size, opacity: 0.6 },
      ),
    );
    for (let i = -9; i <= 9; i += 1) {
      // The gills end a little inside the cap: 172 against a half width of 180 for the flat one.
      // The cup uses 92 because its underside is much narrower than its rim.
      const edge = kind === 'bell' ? 100 : kind === 'round' ? 132 : kind === 'flat' ? 172 : 92;
      painting.stroke(at(trace(i * 2.4, -128, (i / 9) * edge * 0.7, -128, (i / 9) * edge, -139)), {
        brush: pen,
        color: '#8c6444',
        size: 2.5 * size,
        opacity: 0.6,
      });
    }
    // The white spots depend on this exact colour string, which the first two calls pass. Their
    // places are fitted to the round cap.
    if (cap === '#dc4a38') {
      painting.layer({ clip: false });
      for (const [u, v, r] of [
        [-60, -220, 17],
        [4, -240, 21],
        [66, -210, 16],
        [-98, -168, 12],
        [-16, -180, 15],
        [46, -164, 12],
        [104, -166, 11],
      ] as const)
        painting.shape(at(ellipse(u, v, r, r * 0.8)), '#fdf8ee', 0.96, 1);
    }
  };
  mushroom(330, 500, 1.25, -0.08, '#dc4a38', 'round');
  mushroom(520, 520, 0.66, 0.14, '#dc4a38', 'round');
  mushroom(810, 480, 1.16, 0.05, '#b8763c', 'bell');
  mushroom(700, 510, 0.62, -0.2, '#c8884c', 'bell');
  mushroom(270, 1020, 1.02, 0.06, '#8c86ac', 'flat');
  mushroom(420, 1050, 0.62, 0.2, '#9c94b8', 'flat');
  mushroom(790, 1030, 1.22, -0.04, '#e8a83c', 'cup');
  mushroom(620, 1060, 0.74, -0.16, '#efb858', 'cup');
  painting.layer({ blend: 'multiply' });
  // Each row spans a pair of mushrooms at about the height of their feet. The grass is drawn after
  // them so that it grows in front of the stems.
  for (const [left, right, y] of [
    [190, 620, 520],
    [640, 930, 508],
    [130, 500, 1052],
    [560, 950, 1064],
  ] as const) {
    for (let i = 0; i < 44; i += 1) {
      const x = chance.between(left, right);
      const reach = chance.between(20, 84);
      const bend = chance.near(50);
      painting.stroke(trace(x, y + 12, x + bend * 0.3, y - reach * 0.5, x + bend, y - reach), {
        brush: '软笔 水彩',
        color: chance.pick(['#7fa468', '#5c8c6c', '#a4b46c']),
        size: chance.between(7, 14),
        opacity: 0.85,
        pressure: pressures.swell,
        settings: { ctrPressSize: 0.9 },
      });
    }
    painting.stroke(trace(left, y + 18, (left + right) / 2, y + 26, right, y + 16), {
      brush: '软笔 水彩',
      color: '#b8a884',
      size: 44,
      opacity: 0.6,
    });
  }
  const snail = dots('560,560 640,566 700,560 716,540 708,524');
  painting.stroke(snail, { brush: '软笔 水彩', color: '#c8a484', size: 26, opacity: 0.95 });
  // The shell is a spiral of about two turns. Its radii shrink from 38 and 34 to about 2.3 and 2.5
  // at the last of the 22 points. With a few more points they would drop below zero and the line
  // would wind outwards again.
  painting.stroke(
    Array.from({ length: 22 }, (_, i): Point => [
      630 + Math.cos(i * 0.6) * (38 - i * 1.7),
      530 + Math.sin(i * 0.6) * (34 - i * 1.5),
    ]),
    { brush: '软笔 水彩', color: '#a8643c', size: 17, opacity: 0.95 },
  );
  for (const u of [-6, 8])
    painting
      .stroke(trace(708, 526, 708 + u, 500), { brush: pen, color: '#8c6444', size: 4 })
      .stroke(trace(708 + u, 499, 708.5 + u, 499), { color: '#4a3424', size: 7 });
  return painting;
}

/** A long-tailed tit. */
function snowBird(): Painting {
  const painting = new Painting(1080, 1080, '#cfe0ea');
  const chance = new Chance(2);
  // The gradient runs from top to bottom, and the noise shifts it so that the bands become cloudy.
  // A noise value of 0.5 shifts nothing.
  painting
    .layer()
    .fill((x, y) =>
      ramp(['#a9c6dc', '#cfdfea', '#f0e6e4'], y / 1080 + 0.5 * (fractalNoise(x / 360, y / 360, 9) - 0.5)),
    );
  painting.layer({ opacity: 0.75 });
  for (let i = 0; i < 40; i += 1)
    glow(
      painting,
      [chance.between(0, 1080), chance.between(0, 1080)],
      chance.between(20, 96),
      chance.pick(['#ffffff', '#e6f0f6', '#f8e4dc']),
      0.45,
    );
  painting.layer();
  // Three strokes follow the same line, each higher and narrower than the one before: dark bark,
  // light bark, snow. For size 46 the snow is 23.9 higher and 28.5 wide, so bark stays visible
  // below it.
  const twig = (points: Point[], size: number) => {
    painting.stroke(points, {
      brush: '软笔 毛笔',
      color: '#5a4238',
      size,
      pressure: (part) => 1 - 0.6 * part,
    });
    painting.stroke(
      points.map(([x, y]): Point => [x, y - size * 0.3]),
      { brush: '软笔 毛笔', color: '#a98468', size: size * 0.4, pressure: (part) => 1 - 0.6 * part },
    );
    painting.stroke(
      points.map(([x, y]): Point => [x, y - size * 0.52]),
      {
        color: '#ffffff',
        size: size * 0.62,
        // The sine makes about six soft lumps in the snow. The pressure stays above zero even at
        // the thin end, where 0.3 - 0.16 leaves 0.14.
        pressure: (part) => 0.9 - 0.6 * part + 0.16 * Math.sin(part * 37),
      },
    );
  };
  twig(dots('-30,850 260,826 620,850 880,800 1120,740'), 46);
  twig(dots('820,812 920,900 1040,940'), 22);
  twig(dots('200,830 130,730 120,620'), 20);
  for (let i = 0; i < 14; i += 1) {
    const [x, y] = [
      chance.pick([940, 1010, 124, 140, 1046]) + chance.near(40),
      chance.pick([896, 930, 640, 700]) + chance.near(40),
    ];
    painting
      .shape(ellipse(x, y, 19), '#c8342f')
      .shape(ellipse(x - 5, y - 6, 6), '#ffd8cc', 0.9, 1)
      .shape(ellipse(x, y - 15, 16, 8), '#ffffff');
  }
  // The centre of the body. The tail starts inside the body and is drawn first, so the body hides
  // its root.
  const [cx, cy] = [500, 540];
  // The tail, then the down
  for (let i = 0; i < 4; i += 1)
    painting.stroke(trace(620, 640, 800, 470 + i * 12, 960, 300 + i * 26), {
      brush: pen,
      color: i % 2 ? '#f4f6f8' : '#23262e',
      size: 38 - i * 4,
      pressure: (part) => 1 - 0.3 * part,
      settings: { taperTS: 12 },
    });
  // The fur area is slightly larger than the plain ellipse below it, 292 by 268 against 280 by
  // 256. The ellipse fills gaps between hairs while the hairs break up its hard edge.
  const inside = (x: number, y: number) => Math.hypot((x - cx) / 292, (y - cy) / 268) < 1;
  painting.shape(ellipse(cx, cy, 280, 256), '#eef1f4');
  const shade = (x: number, y: number) => {
    const [u, v] = [(x - cx) / 292, (y - cy) / 268];
    // Light falls off downwards, to the right and towards the rim. Without the random part it is
    // 0.78 in the middle, 0.95 at the top edge and 0.27 at the bottom edge.
    const light = clamp(
      0.78 - 0.34 * v - 0.2 * u - 0.34 * Math.max(0, Math.hypot(u, v) - 0.5) + chance.near(0.1),
    );
    const body = ramp(['#8c9ab4', '#c0cad8', '#eceef2', '#ffffff'], light);
    // The dark back covers the upper right. The point u 0.7, v -0.4 gives about 0.89 and is fully
    // dark, while the centre gives 0 and stays light. The small random part frays the border.
    const back = smoothstep(0.42, 0.75, u * 0.95 - v * 0.55 + 0.1 * chance.near(1));
    // A soft pink patch, strongest at u 0.5, v 0.25, which is x 646, y 607. The dark back is mixed
    // in after it and covers it where both meet.
    const rosy = Math.exp(-(((u - 0.5) / 0.2) ** 2 + ((v - 0.25) / 0.3) ** 2));
    return mix(mix(body, '#d8a8a4', rosy * 0.7), '#2a2d38', back * 0.94);
  };
  const [fx, fy] = [395, 500];
  // The hairs point away from the face, not from the middle of the body, so both coats share one
  // flow. The box has to enclose the area that inside accepts.
  fur(painting, inside, [cx - 300, cy - 280, cx + 300, cy + 280], {
    color: shade,
    direction: (x, y) => Math.atan2(y - fy, x - fx),
    length: 46,
    size: 8,
    gap: 10,
    chance,
  });
  // The face gets a second, shorter and finer coat on top of the first, which also hides the
  // longer hairs that start there.
  fur(painting, (x, y) => Math.hypot(x - fx, y - fy) < 150, [fx - 160, fy - 160, fx + 160, fy + 160], {
    color: (x, y) => ramp(['#dfe5ec', '#ffffff', '#ffffff'], 0.7 - (y - fy) / 300 + chance.near(0.2)),
    direction: (x, y) => Math.atan2(y - fy, x - fx),
    length: 26,
    size: 6,
    gap: 8,
    chance,
  });
  for (let i = 0; i < 3; i += 1)
    painting.stroke(trace(640 - i * 26, 470 + i * 50, 720 - i * 8, 560 + i * 36, 742 - i * 6, 680 + i * 10), {
      brush: pen,
      color: i === 1 ? '#f0f2f5' : '#30333f',
      size: 36,
      pressure: pressures.swell,
    });
  painting.layer();
  for (const [x, y] of [
    [312, 486],
    [468, 480],
  ] as const) {
    // The large highlight at the upper left and the weak blue one at the lower right make the flat
    // black disc look round.
    painting
      .shape(ellipse(x, y, 22, 23), '#12141a')
      .stroke(dots('-6,-8 -5,-8', x, y), { color: '#ffffff', size: 12 })
      .stroke(dots('7,8 8,8', x, y), { color: '#7688a8', size: 7 });
  }
  painting
    .shape(blob(dots('370,514 390,506 410,514 402,532 390,548 378,532')), '#2a2a30')
    .stroke(dots('374,524 390,527 406,524'), { brush: pen, color: '#6d7078', size: 3 });
  for (const x of [276, 500])
    painting.stroke(trace(x, 540, x + 4, 540), {
      brush: '软笔 基础',
      color: '#f3b6ac',
      size: 62,
      opacity: 0.5,
    });
  for (const x of [430, 556])
    for (const u of [-16, 0, 16])
      painting.stroke(trace(x, 796, x + u * 0.8, 822, x + u * 1.3, 858), {
        brush: pen,
        color: '#3f3433',
        size: 11,
      });
  for (let i = 0; i < 110; i += 1) {
    // The snow comes last, so flakes also fall in front of the bird. The third power keeps most of
    // them small: a part of 0.5 gives size 9.75, out of a range from 6 to 36.
    const [x, y] = [chance.between(0, 1080), chance.between(0, 1080)];
    painting.stroke(dots('0,0 1,0', x, y), {
      brush: '软笔 基础',
      color: '#ffffff',
      size: chance.part() ** 3 * 30 + 6,
      opacity: 0.9,
    });
  }
  return painting;
}

function jellyfish(): Painting {
  // The ground is dark because the light beams, jellyfish and floating specks are on screen
  // layers, which can do nothing but lighten it.
  const painting = new Painting(1080, 1920, '#081236');
  const chance = new Chance(33);
  painting
    .layer()
    .fill((x, y) =>
      mix(
        ramp(
          ['#2a5fa8', '#1c3f8c', '#101f5c', '#0a1038', '#060a24'],
          y / 1920 + 0.12 * (fractalNoise(x / 300, y / 420, 5) - 0.5),
        ),
        '#7fd0e8',
        0.5 * Math.exp(-(((x - 620) / 430) ** 2) - (y / 520) ** 2),
      ),
    );
  painting.layer({ blend: 'screen', opacity: 0.24 });
  // The beams start above the upper edge, 40 apart, and end 110 apart, so they fan out as they
  // fade.
  for (let i = 0; i < 9; i += 1)
    painting.stroke(trace(560 + i * 40, -80, 250 + i * 110, 1100), {
      brush: '软笔 喷枪',
      color: '#9fe4f4',
      size: 130,
      pressure: (part) => 0.9 - 0.85 * part,
    });
  // The origin lies inside the bell, and at carries local points to the painting. The largest
  // jellyfish is called last and so lies over the others.
  const jelly = (
    x: number,
    y: number,
    size: number,
    turn: number,
    colors: readonly [Paint, Paint, Paint],
  ) => {
    const [deep, middle, bright] = colors;
    const at = (points: Point[]) => put(points, x, y, size, turn);
    painting.layer({ blend: 'screen' });
    glow(painting, [x, y], 360 * size, deep, 0.75);
    // Arms and tentacles behind the bell
    for (let i = 0; i < 26; i += 1) {
      // The 26 tentacles are spread evenly from -190 to 190 and begin at the lower edge of the
      // bell. The sway goes right, left and right again, which gives them their wave.
      const u = -190 + i * 15.2;
      const long = chance.between(520, 1060);
      const sway = chance.between(26, 70);
      painting.stroke(
        at([
          [u, 60],
          [u * 0.86 + sway, 60 + long * 0.3],
          [u * 0.7 - sway, 60 + long * 0.62],
          [u * 0.8 + sway * 0.7, 60 + long],
        ]),
        {
          brush: pen,
          color: mix(middle, bright, chance.part()),
          size: 6 * size,
          opacity: 0.6,
          pressure: pressures.flick,
        },
      );
    }
    for (let i = 0; i < 6; i += 1) {
      const u = -80 + i * 32;
      const long = chance.between(420, 700);
      // The arm itself is not drawn. This wavy line just guides the frills, and adding i to the
      // sine keeps the six arms from waving alike.
      const way = curve(
        at(
          Array.from({ length: 9 }, (_, step): Point => [
            u + 34 * Math.sin(step * 1.25 + i),
            40 + (step / 8) * long,
          ]),
        ),
      );
      for (const [index, [px, py]] of way.entries()) {
        // Every third point carries a short bent stroke. The reach shrinks from 54 to about 8
        // along the arm, and the changing angle makes the strokes wide and narrow in turn, like a
        // twisted ribbon.
        if (index % 3) continue;
        const part = index / way.length;
        const reach = (46 * (1 - part) + 8) * size;
        const angle = index * 0.7 + i;
        painting.stroke(
          [
            [px - Math.cos(angle) * reach, py - Math.sin(angle) * reach * 0.5],
            [px, py + reach * 0.4],
            [px + Math.cos(angle) * reach, py + Math.sin(angle) * reach * 0.5],
          ],
          {
            brush: '软笔 软圆珠笔',
            color: mix(middle, bright, chance.part()),
            size: 13 * size,
            opacity: 0.5,
            pressure: pressures.swell,
          },
        );
      }
    }
    const bell = at(
      blob(
        dots(
          '-232,60 -236,-40 -180,-160 -70,-232 70,-232 180,-160 236,-40 232,60 170,34 116,72 58,40 0,76 -58,40 -116,72 -170,34',
        ),
      ),
    );
    painting.within(
      [bell],
      () => {
        painting.fill(
          (u, v) => {
            // The fill works in painting coordinates, so this undoes what at does: it takes off
            // the position, turns back and divides by the size. If at changes, this must change
            // with it, or the shading leaves the bell.
            const [[a, b]] = put([[u - x, v - y]], 0, 0, 1 / size, -turn) as [Point];
            // This is 0 at the point 0,40 and reaches 1 near the outline, for example at the top,
            // -232. The colour goes from deep to middle and turns bright from 0.8 on, with an
            // extra shine around -70,-130.
            const rim = Math.hypot(a / 236, (b - 40) / 272);
            return mix(
              mix(deep, middle, smoothstep(0.3, 0.9, rim)),
              bright,
              smoothstep(0.8, 1, rim) * 0.75 + 0.35 * Math.exp(-((a + 70) ** 2 + (b + 130) ** 2) / 6000),
            );
          },
          (u, v) => 0.72 + 0.2 * noise(u / 30, v / 30, 4),
        );
        for (let i = -8; i <= 8; i += 1)
          painting.stroke(at(trace(i * 5, -226, i * 20, -130, i * 27, 50)), {
            brush: '软笔 软圆珠笔',
            color: bright,
            size: 8 * size,
            opacity: 0.45,
          });
        for (let i = 0; i < 4; i += 1)
          painting.stroke(
            at(ellipse(Math.cos(i * 1.571 + 0.6) * 68, -78 + Math.sin(i * 1.571 + 0.6) * 38, 44, 25)),
            { brush: '软笔 基础', color: bright, size: 17 * size, opacity: 0.75 },
          );
      },
      2,
    );
    // These points repeat the lower edge of the bell outline, so the two must be changed together.
    // The hem is drawn outside the clipping and keeps its full width.
    painting.stroke(at(dots('-232,60 -170,34 -116,72 -58,40 0,76 58,40 116,72 170,34 232,60')), {
      brush: '软笔 基础',
      color: bright,
      size: 15 * size,
    });
    painting.stroke(at(dots('-200,-110 -120,-196 -20,-222')), {
      brush: pen,
      color: '#ffffff',
      size: 15 * size,
      opacity: 0.75,
      pressure: pressures.swell,
    });
  };
  jelly(230, 1060, 0.42, 0.4, ['#23408c', '#4a84c8', '#a8e4f0']);
  jelly(880, 1330, 0.52, -0.3, ['#4a2c8c', '#9a64cc', '#f0b8e8']);
  jelly(850, 330, 0.3, -0.5, ['#23508c', '#4aa0c8', '#c8f4f0']);
  jelly(510, 560, 1.12, -0.12, ['#7a2a8c', '#e0629c', '#ffd0c0']);
  painting.layer({ blend: 'screen' });
  for (let i = 0; i < 190; i += 1) {
    // The fourth power makes large specks rare: a part of 0.5 gives a size of about 4.6, while the
    // largest come near 29.
    const [x, y, size] = [chance.between(0, 1080), chance.between(0, 1920), chance.part() ** 4 * 26 + 3];
    painting.stroke(dots('0,0 1,0', x, y), {
      brush: '软笔 基础',
      color: chance.pick(['#bff2ff', '#ffd6ee', '#ffffff']),
      size,
      opacity: 0.75,
    });
  }
  return painting;
}

/**
 * The functions are exported uncalled, so nothing is painted on import. A call starts with a new
 * Painting and a new Chance, and the pictures share no state.
 */
export const pictures = { hydrangea, poppies, mushrooms, snowBird, jellyfish };
