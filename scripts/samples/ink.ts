/*
 * Builds four ink-style pictures, one per function, and hands back each as a finished Painting.
 * Every picture starts on the same fibred paper, puts its layers down from back to front and
 * stamps the red seal last. A call to layer() decides where the strokes and shapes after it go, so
 * moving one changes what covers what. Random values are drawn one after another from a Chance
 * object held by the picture, so an added, removed or reordered draw shifts the values later marks
 * receive.
 */
import { Chance, fractalNoise, noise } from './studio/chance.ts';
import { clamp, lerp, mix, smoothstep, type Paint } from './studio/color.ts';
import { Painting, pressures } from './studio/painting.ts';
import { dots, blob, box, curve, ellipse, put, type Point, trace } from './studio/shapes.ts';
import { glow, wash } from './studio/touches.ts';

const writing = '软笔 毛笔';
const ink = '#1d1f26';

/** Old paper, with a few darker fibres. */
function paper(width: number, height: number, color: Paint = '#f2ead8'): Painting {
  const painting = new Painting(width, height, color);
  const chance = new Chance(1);
  painting.layer().fill(
    (x, y) => mix(color, '#c9b48c', fractalNoise(x / 300, y / 300, 2)),
    (x, y) => 0.3 * noise(x / 3, y / 3, 4) + 0.12,
  );
  // The number of fibres is fixed, so a larger sheet gets them more thinly spread. A turn from 0
  // to 3 covers almost half a circle, which is enough because a plain line looks the same from
  // either end.
  for (let i = 0; i < 90; i += 1) {
    const [x, y, turn] = [chance.between(0, width), chance.between(0, height), chance.between(0, 3)];
    const reach = chance.between(8, 28);
    painting.stroke(trace(x, y, x + Math.cos(turn) * reach, y + Math.sin(turn) * reach), {
      color: '#a98f62',
      size: 1.5,
      opacity: 0.25,
    });
  }
  return painting;
}

/** A red seal with the characters 山 and 人 in white. */
function seal(painting: Painting, x: number, y: number, size: number): void {
  const chance = new Chance(8);
  // Splits each side of the box into nine points and nudges them, which gives a worn outline of 36
  // points. The steps run from 0/9 to 8/9, leaving the end corner to the next side so that it is
  // not doubled, and the % 4 joins the last corner to the first.
  const edge = box(x, y, size, size * 1.7).flatMap(([u, v], index, all): Point[] => {
    const [nextU, nextV] = all[(index + 1) % 4]!;
    return Array.from({ length: 9 }, (_, i) => [
      lerp(u, nextU, i / 9) + chance.near(size / 22),
      lerp(v, nextV, i / 9) + chance.near(size / 22),
    ]);
  });
  painting
    .layer({ blend: 'multiply' })
    .shape(edge, (u, v) => mix('#c8352b', '#d95a45', noise(u / 5, v / 5, 2)), 0.94);
  // Maps seal units to the picture, with 0 to 1 across and 0 to 1.7 down. For the bamboo seal at
  // 96, 1196 with size 58, at(0.5, 0.74) gives 125, 1238.92.
  const at = (u: number, v: number): Point => [x + u * size, y + v * size];
  // The characters are erased out of the red rather than painted white, so the lines must follow
  // the shape while its layer is still the current one.
  const line = (...points: Point[]) =>
    painting.stroke(points, { erases: true, size: size / 10, isStraight: true });
  line(at(0.5, 0.16), at(0.5, 0.74));
  line(at(0.2, 0.36), at(0.2, 0.74), at(0.8, 0.74), at(0.8, 0.36));
  line(at(0.52, 0.94), at(0.46, 1.2), at(0.18, 1.52));
  line(at(0.49, 1.14), at(0.6, 1.34), at(0.84, 1.53));
}

function bamboo(): Painting {
  // Drawing continues on what startFilm returns, after the paper and its fibres are done.
  const painting = paper(960, 1440).startFilm();
  const chance = new Chance(21);
  // Grows a stalk upward from below the bottom edge, one section and one joint per pass, until it
  // has left the top. Sections lengthen by 6% each time: a joint of 190 is followed by 201.4 and
  // then about 213.5. The length must be above zero or the loop would not end.
  const stalk = (x: number, lean: number, width: number, tone: Paint, joint: number) => {
    let y = 1480;
    let length = joint;
    while (y > -60) {
      // Gives the stalk's middle at a height. The lean is nothing at 1440 and complete at 0, so a
      // stalk at 250 with lean 90 has moved 90 to the right at the top, before the sway. Adding x
      // inside the sine keeps neighbouring stalks from swaying in step.
      const at = (height: number) => x + lean * ((1440 - height) / 1440) + 18 * Math.sin(height / 420 + x);
      const top = y - length;
      painting.stroke(
        trace(at(y), y - 5, at((y + top) / 2) + chance.near(3), (y + top) / 2, at(top), top + 6),
        {
          brush: writing,
          speed: 0.6,
          color: tone,
          size: width,
          // Full pressure at both ends and 0.84 halfway, so the section swells towards its joints.
          pressure: (part) => 0.84 + 0.16 * Math.abs(part * 2 - 1) ** 3,
          settings: { taperHS: 0, taperTS: 0 },
        },
      );
      // The dark joint sits in the gap between two sections: this one stops at top + 6 and the
      // next starts at top - 8. Its ends reach slightly past half the stalk's width on both sides.
      painting.stroke(
        [
          [at(top) - width * 0.52, top - 3],
          [at(top) - width * 0.2, top + 4],
          [at(top) + width * 0.24, top + 4],
          [at(top) + width * 0.54, top - 4],
        ],
        {
          brush: '硬笔 钢笔',
          color: mix(tone, ink, 0.75),
          size: width / 6,
          pressure: (part) => 0.5 + Math.abs(part - 0.5),
        },
      );
      // The next section starts from here, less 5 more when it is drawn, which leaves the strip of
      // paper that the joint crosses.
      y = top - 3;
      length *= 1.06;
    }
  };
  // Draws a leaf as one stroke through three points. The second part turns by the random bend, so
  // the leaf curves instead of lying straight along its angle.
  const leaf = (x: number, y: number, angle: number, length: number, tone: Paint) => {
    const bend = chance.near(0.3);
    const middle: Point = [x + Math.cos(angle) * length * 0.45, y + Math.sin(angle) * length * 0.45];
    const end: Point = [
      middle[0] + Math.cos(angle + bend) * length * 0.55,
      middle[1] + Math.sin(angle + bend) * length * 0.55,
    ];
    painting.stroke([[x, y], middle, end], {
      brush: writing,
      color: tone,
      size: length / 5,
      // Pressure climbs from 0.2 to 1.01 over the first 30% of the stroke and then falls to 0 at
      // the tip. At 0.65 it is 1.02 * (1 - 0.5 ** 1.7), about 0.71. The two halves nearly meet at
      // 0.3, so no step shows in the outline.
      pressure: (part) => (part < 0.3 ? 0.2 + part * 2.7 : 1.02 * (1 - ((part - 0.3) / 0.7) ** 1.7)),
      settings: { taperHS: 0, taperTS: 0, image: 'head_test1.png' },
    });
  };
  const twig = (x: number, y: number, turn: number, length: number, tone: Paint, leaves: number) => {
    const points: Point[] = [
      [x, y],
      [x + Math.cos(turn) * length * 0.5, y + Math.sin(turn) * length * 0.5 - 8],
      [x + Math.cos(turn + 0.25) * length, y + Math.sin(turn + 0.25) * length],
    ];
    painting.stroke(points, { brush: '硬笔 钢笔', color: tone, size: 6, pressure: pressures.flick });
    // The leaves are placed along the smoothed curve, not along the three raw points, so that they
    // start on the painted twig.
    const way = curve(points);
    for (let i = 0; i < leaves; i += 1) {
      // Leaves start 35% of the way out and stop short of the end: with six of them the last sits
      // at 0.35 + 0.65 * 5 / 6, about 0.89. With no leaves the loop does not run, so nothing is
      // divided by zero.
      const [px, py] = way[Math.round((0.35 + (0.65 * i) / leaves) * (way.length - 1))]!;
      const side = Math.cos(turn) >= 0 ? 1 : -1;
      // Half of PI points straight down, because y grows downward. The tilt goes the way the twig
      // grows: a turn of 3.5 has a negative cosine, so side is -1 and the leaves swing to the
      // left.
      const down = Math.PI / 2 - side * chance.between(0.05, 1.15);
      leaf(px, py, down, chance.between(105, 215), tone);
    }
  };
  // The opacity belongs to the layer, so the stalk, twigs and leaves on it fade together and read
  // as further off.
  painting.layer({ blend: 'multiply', opacity: 0.42 });
  stalk(250, 90, 34, '#8b9195', 190);
  for (const [x, y, turn] of [
    [300, 420, -0.3],
    [280, 300, 3.5],
    [320, 180, 0.1],
    [290, 620, 2.9],
  ] as const)
    twig(x, y, turn, 130, '#787f86', 6);
  painting.layer({ blend: 'multiply' });
  stalk(690, -70, 62, '#5e636a', 250);
  stalk(815, 50, 30, '#3b3f47', 170);
  painting.layer({ blend: 'multiply' });
  for (const [x, y, turn, length, leaves] of [
    [648, 250, 3.5, 190, 8],
    [650, 240, -0.4, 150, 7],
    [840, 210, 3.0, 130, 6],
    [846, 420, 0.3, 120, 6],
    [655, 560, 3.3, 210, 9],
    [680, 800, -0.2, 110, 5],
    [852, 90, 3.6, 180, 7],
  ] as const) {
    // The tone is drawn once per twig, before the draws made inside it, so a twig and its leaves
    // share one colour.
    twig(x, y, turn, length, chance.part() < 0.8 ? ink : '#4a4e57', leaves);
  }
  seal(painting, 96, 1196, 58);
  return painting;
}

function mistyMountains(): Painting {
  const painting = paper(1080, 1440, '#efe8da');
  painting
    .layer({ blend: 'multiply' })
    .shape(ellipse(770, 300, 62), (x, y) => mix('#d2503a', '#e58a62', noise(x / 14, y / 14, 5)), 0.82, 2);
  const chance = new Chance(31);
  // Listed from the furthest ridge to the nearest. The order matters, as each ridge is laid over
  // those before it, and dark rises from 0.2 to 0.8 along the list.
  const ridges = [
    { y: 560, high: 250, rough: 210, dark: 0.2, seed: 3, shift: 0 },
    { y: 720, high: 380, rough: 250, dark: 0.34, seed: 11, shift: 500 },
    { y: 930, high: 400, rough: 230, dark: 0.52, seed: 24, shift: 180 },
    { y: 1170, high: 330, rough: 190, dark: 0.8, seed: 42, shift: 900 },
  ];
  for (const { y: base, high, rough, dark, seed, shift } of ridges) {
    // Height of the skyline at x. A smaller y is higher, so the broad noise is subtracted: with
    // base 560, high 250, a full smoothstep and a fine noise of 0.5 the ridge stands at 310. The
    // second noise term roughens the line by a few pixels.
    const ridge = (x: number) =>
      base -
      high * smoothstep(0.28, 0.85, fractalNoise((x + shift) / rough / 1.5, 0.5, seed, 6)) +
      26 * (noise(x / 17, 3, seed) - 0.5);
    // The ink fades from the ridge down into the mist
    painting.layer({ blend: 'multiply' });
    // The ridge is worked out once per column, not again for every pixel of the fill. The 1080
    // entries must match the picture's width, and the lookup below needs a whole x from 0 to 1079.
    const tops = Array.from({ length: 1080 }, (_, x) => ridge(x));
    painting.fill('#2b3440', (x, y) => {
      const down = y - tops[x]!;
      if (down < 0) return 0;
      // The ink is at full strength for the first 20 pixels below the ridge and gone at 0.95 *
      // high, which is 237.5 for the first one. The paper left bare there is the mist.
      const fade = 1 - smoothstep(20, high * 0.95, down);
      const stain = fractalNoise(x / 90 + down / 300, y / 150, seed + 1);
      // The last factor softens the skyline: it is about 0.26 right on the ridge and 1 from two
      // pixels below. The clamp is needed because the stain factor can go above 1.
      return clamp(dark * fade * (0.5 + 0.9 * stain) * smoothstep(-1, 2, down));
    });
    // Folds of the rock, in dry strokes
    for (let i = 0; i < 120; i += 1) {
      const x = chance.between(-20, 1100);
      const top = ridge(clamp(x, 0, 1079));
      // The power crowds the strokes near the ridge. A draw of 0.5 becomes about 0.29, which is
      // some 36 pixels down on a ridge with high 250 instead of 62.
      const y = top + chance.part() ** 1.8 * high * 0.5;
      // Compares the ridge 14 pixels to either side. As y grows downward, a positive difference
      // means the ground falls to the right, so the strokes lean downhill. On level ground the
      // sign is 0 and they run straight down.
      const lean =
        Math.sign(ridge(clamp(x + 14, 0, 1079)) - ridge(clamp(x - 14, 0, 1079))) * chance.between(10, 46);
      painting.stroke(trace(x, y, x + lean * 0.4, y + 26, x + lean, y + chance.between(46, 104)), {
        brush: writing,
        speed: 0.6,
        color: '#222a34',
        size: chance.between(7, 22),
        opacity: clamp(dark * 0.34),
        pressure: pressures.flick,
      });
    }
  }
  // Pines on the nearest ridge
  painting.layer({ blend: 'multiply' });
  for (const [x, y, high, side] of [
    [176, 1030, 150, 1],
    [238, 1050, 108, -1],
    [926, 1010, 128, -1],
  ] as const) {
    const top: Point = [x + side * high * 0.22, y - high];
    painting.stroke([[x, y + 20], [x - side * 10, y - high * 0.45], top], {
      brush: writing,
      color: ink,
      size: high / 9,
      pressure: (part) => 1 - 0.6 * part,
    });
    // Each row is a cushion of needles: its height as a share of the tree, its sideways offset and
    // its half width. The offset is multiplied by side, so one table serves trees leaning either
    // way.
    for (const [up, way, half] of [
      [1, 0.1, 0.34],
      [0.84, 0.55, 0.42],
      [0.7, -0.4, 0.36],
      [0.55, 0.62, 0.4],
      [0.44, -0.5, 0.3],
    ] as const) {
      const [u, v] = [x + side * high * way, y - high * up];
      painting.stroke(trace(x, v + high * 0.1, u, v + 4), { brush: writing, color: ink, size: 7 });
      for (let i = 0; i < 46; i += 1) {
        const place = chance.near(1.1);
        // Sets the needle's foot on a shallow arch. In a tree 150 high the middle is lifted by
        // 10.5 pixels and the places at -1 and 1 by none. The needle tips then spread outward with
        // place.
        const [a, b] = [u + place * half * high, v - (1 - place * place) * high * 0.07 + chance.near(5)];
        painting.stroke(trace(a, b + 5, a + place * 9, b - 9), {
          brush: '硬笔 钢笔',
          color: ink,
          size: 3,
          opacity: 0.8,
          pressure: pressures.flick,
        });
      }
    }
  }
  // A boat; the water is bare paper
  const [x, y] = [620, 1310];
  // The boat gets a layer without the multiply blend, unlike the ridges and pines before it.
  painting.layer();
  painting.stroke(dots('-92,-14 -40,6 40,7 104,-18', x, y), {
    brush: writing,
    color: ink,
    size: 24,
    pressure: pressures.swell,
  });
  painting.stroke(dots('16,-8 12,-40', x, y), {
    brush: writing,
    color: '#3a4250',
    size: 22,
    pressure: (part) => 1 - 0.5 * part,
    settings: { taperHS: 0, taperTS: 0 },
  });
  painting.stroke(dots('-14,-46 12,-60 38,-46', x, y), {
    brush: '硬笔 钢笔',
    color: ink,
    size: 10,
    pressure: pressures.swell,
  });
  painting.stroke(dots('24,-30 120,-92 190,-76', x, y), { brush: '硬笔 钢笔', color: ink, size: 2.5 });
  // Each row gives the two ends and the height of a water line, whose middle sags by 5 pixels.
  for (const [from, to, level] of [
    [420, 560, 1352],
    [660, 860, 1346],
    [500, 640, 1384],
    [760, 900, 1300],
  ] as const)
    painting.stroke(trace(from, level, (from + to) / 2, level + 5, to, level), {
      brush: writing,
      color: '#59626e',
      size: 6,
      opacity: 0.5,
      pressure: pressures.swell,
    });
  for (const [u, v] of [
    [420, 420],
    [470, 392],
    [512, 410],
  ] as const)
    painting.stroke(dots('-20,-8 -8,-12 0,0 10,-13 22,-6', u, v), {
      brush: '硬笔 钢笔',
      color: ink,
      size: 4,
      pressure: pressures.swell,
    });
  seal(painting, 930, 1230, 46);
  return painting;
}

function plumBlossom(): Painting {
  const painting = paper(1080, 1080, '#f4ecdd');
  const chance = new Chance(17);
  // Paints a branch and also returns its smoothed curve, which the loops below use to place bark
  // and blossoms on what was painted.
  const branch = (points: Point[], size: number, color: Paint = ink) => {
    painting.stroke(points, {
      brush: writing,
      speed: 0.6,
      color,
      size,
      // Thins from 1 at the root to about 0.07 at the tip. The sine adds a little over three and a
      // half ripples, which make the branch knotty; a much larger ripple would push the tip below
      // zero.
      pressure: (part) => 1 - 0.86 * part + 0.08 * Math.sin(part * 23),
      settings: { taperHS: 0, taperTS: 30 },
    });
    return curve(points);
  };
  painting.layer({ blend: 'multiply' });
  const main = branch(dots('-40,930 150,800 250,640 430,590 560,420 760,350 880,230 990,170'), 74);
  // Twigs start on or close to a bend of the main branch, apart from the last, which starts at a
  // bend of the second twig. Moving a branch means moving the starts that hang from it.
  const twigs = [
    branch(dots('250,650 300,480 260,340 330,200'), 28),
    branch(dots('430,590 600,640 740,600 930,640'), 34),
    branch(dots('570,410 580,290 680,170 690,60'), 24),
    branch(dots('760,350 880,400 1010,380'), 20),
    branch(dots('150,800 330,850 460,810'), 22),
    branch(dots('740,600 800,720 780,820'), 15),
  ];
  for (let i = 0; i < 60; i += 1) {
    // Leaves out the last 20 points, where the branch is too thin for marks of size 10. The curve
    // must therefore have more than 20 points.
    const [x, y] = chance.pick(main.slice(0, -20));
    painting.stroke(
      trace(x + chance.near(24), y + chance.near(20), x + chance.near(24), y + chance.near(20)),
      { brush: writing, color: '#000000', size: 10, opacity: 0.8 },
    );
  }
  // The petal has its base at 0,0 and points upward, so turning it about the origin swings it
  // around the middle of the blossom.
  const petal = blob(dots('0,0 -20,-14 -25,-38 -10,-55 12,-54 26,-36 20,-13'));
  const blossom = (x: number, y: number, size: number, turn: number, squash: number) => {
    // Petals are translucent, but must hide the branch
    painting
      .layer()
      .shape(ellipse(x, y, 44 * size, 44 * size * squash), '#f8efe4', 1, 3)
      .layer({ blend: 'multiply' });
    for (let i = 0; i < 5; i += 1) {
      // The petal is turned and scaled at the origin, then flattened, and only then moved to x and
      // y. Flattening after the move would shift the blossom itself. The step of 1.257 is a fifth
      // of a full circle.
      const own = put(petal, 0, 0, size * chance.between(0.9, 1.1), turn + i * 1.257).map(([u, v]): Point => [
        x + u,
        y + v * squash,
      ]);
      wash(painting, own, chance.pick(['#e0445c', '#d9304e', '#ea6a78', '#c9274a']), {
        size: 26 * size,
        opacity: 0.82,
      });
    }
    for (let i = 0; i < 13; i += 1) {
      const angle = chance.between(0, 7);
      const reach = chance.between(12, 30) * size;
      // The stamen's tip is flattened by the same squash as the petals. The second, half-pixel
      // stroke leaves a dot there.
      const tip: Point = [x + Math.cos(angle) * reach, y + Math.sin(angle) * reach * squash];
      painting
        .stroke([[x, y], tip], { color: '#5d1426', size: 1.5 * size })
        .stroke([tip, [tip[0] + 0.5, tip[1]]], { color: '#3d1018', size: 5 * size });
    }
  };
  // A bud may be drawn before the first blossom, so it needs a multiply layer to go on. Later buds
  // and the fallen petals land on the multiply layer that the latest blossom left open.
  painting.layer({ blend: 'multiply' });
  // Of the main branch, the part after its first 60 points takes flowers, so its curve has to be
  // longer than that. An empty list would have no point to pick.
  for (const twig of [...twigs, main.slice(60)]) {
    for (let i = 0; i < 6; i += 1) {
      const [x, y] = twig[Math.floor(chance.between(0.25, 1) * (twig.length - 1))]!;
      const [u, v] = [x + chance.near(26), y + chance.near(26)];
      if (chance.part() < 0.62)
        blossom(u, v, chance.between(0.7, 1.12), chance.between(0, 6), chance.between(0.66, 1));
      else wash(painting, ellipse(u, v, chance.between(10, 17)), '#d42f4e', { size: 12 });
    }
  }
  for (const [x, y, turn] of [
    [300, 990, 0.4],
    [620, 920, 2],
    [880, 985, 4],
  ] as const)
    wash(painting, put(petal, x, y, 0.7, turn), '#e4657a', { size: 18, opacity: 0.7 });
  seal(painting, 940, 880, 48);
  return painting;
}

function koi(): Painting {
  const painting = paper(1080, 1440, '#eef0e6');
  const chance = new Chance(5);
  painting
    .layer({ blend: 'multiply' })
    .fill('#9fc3c4', (x, y) => 0.55 * smoothstep(0.42, 0.7, fractalNoise(x / 330, y / 330, 6)));
  // Paints one fish, from the shadow up to the eyes, on a stack of new layers. The spine must
  // start at the head, since every position along the fish is a part from 0 at the head to 1 at
  // the tail.
  const fish = (
    spine: Point[],
    wide: number,
    patches: readonly (readonly [at: number, side: number, size: number])[],
    colors: { body: Paint; patch: Paint; fin: Paint },
  ) => {
    const way = curve(spine);
    const at = (part: number) => way[Math.round(clamp(part) * (way.length - 1))]!;
    // The direction comes from two points 0.03 before and after. At the ends one of them is
    // clamped, which still leaves a short chord to measure.
    const heading = (part: number) => {
      const [[ax, ay], [bx, by]] = [at(part - 0.03), at(part + 0.03)];
      return Math.atan2(by - ay, bx - ax);
    };
    // Steps off the spine at a right angle. For a fish heading right in its spine's order, a
    // positive distance goes down the picture and a negative one up.
    const aside = (part: number, away: number): Point => [
      at(part)[0] - Math.sin(heading(part)) * away,
      at(part)[1] + Math.cos(heading(part)) * away,
    ];
    // Half the body's width at a part. With wide 84 it is about 29 at the head, reaches 84 near
    // 0.21 and shrinks to about 22 at the tail.
    const width = (part: number) =>
      wide * Math.sqrt(clamp(0.12 + part / 0.24)) * (1 - 0.74 * smoothstep(0.3, 1, part));
    // Goes down one side from head to tail and back along the other, so the points form one closed
    // outline.
    const body = blob([
      ...Array.from({ length: 12 }, (_, i) => aside(i / 11, width(i / 11))),
      ...Array.from({ length: 12 }, (_, i) => aside(1 - i / 11, -width(1 - i / 11))),
    ]);
    painting.layer({ blend: 'multiply', opacity: 0.3 }).shape(
      body.map(([x, y]): Point => [x + 34, y + 46]),
      '#2f5560',
      1,
      22,
    );
    painting.layer();
    // Fans count rays out from one root, which lies inside the outline so that the body painted
    // later hides it. The rays spread over 0.9 radians, and the last point turns back by 0.22 to
    // bend them.
    const fin = (part: number, side: number, length: number, lean: number, count: number) => {
      const root = aside(part, side * width(part) * 0.82);
      for (let i = 0; i < count; i += 1) {
        const angle = heading(part) + side * (lean + (i / count) * 0.9);
        painting.stroke(
          [
            root,
            [root[0] + Math.cos(angle) * length * 0.6, root[1] + Math.sin(angle) * length * 0.6],
            [
              root[0] + Math.cos(angle - side * 0.22) * length,
              root[1] + Math.sin(angle - side * 0.22) * length,
            ],
          ],
          {
            brush: writing,
            speed: 0.6,
            color: mix(colors.fin, '#ffffff', chance.part() * 0.3),
            size: 17,
            opacity: 0.7,
            pressure: (p) => 0.35 + 0.6 * p,
            settings: { taperHS: 0, taperTS: 20 },
          },
        );
      }
    };
    for (const side of [-1, 1]) {
      fin(0.26, side, wide * 1.5, 0.45, 12);
      fin(0.62, side, wide * 0.75, 0.4, 7);
    }
    // The outer rays are the longest, which forks the tail: with wide 84 they reach about 185 at
    // the edges and about 127 near the middle.
    for (let i = 0; i < 26; i += 1) {
      const spread = (i / 25 - 0.5) * 2;
      const [x, y] = at(0.97);
      const angle = heading(0.98) + spread * 0.62;
      const reach = wide * (1.5 + 0.7 * Math.abs(spread));
      painting.stroke(
        [
          [x, y],
          [x + Math.cos(angle) * reach * 0.5, y + Math.sin(angle) * reach * 0.5],
          [x + Math.cos(angle + spread * 0.3) * reach, y + Math.sin(angle + spread * 0.3) * reach],
        ],
        {
          brush: writing,
          color: mix(colors.fin, '#ffffff', chance.part() * 0.35),
          size: 18,
          opacity: 0.7,
          pressure: (p) => 0.3 + 0.6 * p,
        },
      );
    }
    painting.layer().shape(body, colors.body, 1, 1);
    // Patches and scales may run past the outline, so this layer is clipped and has to come right
    // after the one that holds the body alone.
    painting.layer({ clip: true });
    for (const [part, side, size] of patches) {
      const [x, y] = aside(part, side * wide * 0.45);
      painting.shape(
        blob(
          Array.from({ length: 9 }, (_, i): Point => [
            x + Math.cos(i * 0.698) * size * chance.between(0.7, 1.25),
            y + Math.sin(i * 0.698) * size * chance.between(0.7, 1.25),
          ]),
        ),
        (u, v) => mix(colors.patch, ink, 0.3 * noise(u / 20, v / 20, 3)),
        0.96,
        3,
      );
    }
    // Scales, and the round of the back
    for (let part = 0.2; part < 0.93; part += 0.024) {
      for (let row = -0.8; row <= 0.8; row += 0.23) {
        // Shifts every second row by half of the 0.024 step, so the scales interlock. The rows
        // round to -3, -2, -1, 0, 1, 2 and 3; the odd negative ones give -1 and shift the other
        // way, which makes the same pattern.
        const [x, y] = aside(part + (Math.round(row / 0.23) % 2) * 0.012, row * width(part));
        const angle = heading(part);
        painting.stroke(
          [
            [x - Math.sin(angle) * 9, y + Math.cos(angle) * 9],
            [x + Math.cos(angle) * 8, y + Math.sin(angle) * 8],
            [x + Math.sin(angle) * 9, y - Math.cos(angle) * 9],
          ],
          { color: '#5b2a20', size: 1.5, opacity: 0.22 },
        );
      }
    }
    painting.layer({ clip: true, blend: 'multiply' });
    for (const side of [-1, 1])
      painting.stroke(
        Array.from({ length: 14 }, (_, i) => aside(0.04 + i / 14, side * width(0.04 + i / 14))),
        { brush: '软笔 基础', color: '#8fa6b0', size: wide * 0.62, opacity: 0.6 },
      );
    // Back to an unclipped layer, because the barbels reach out beyond the head.
    painting.layer();
    for (const side of [-1, 1]) {
      const [x, y] = aside(0.07, side * width(0.07) * 0.74);
      painting
        .stroke(dots('0,0 0.5,0', x, y), { color: ink, size: 13 })
        .stroke(dots('-2,-2 -1.5,-2', x, y), { color: '#ffffff', size: 4 });
      const tip = aside(0, side * width(0) * 0.7);
      // The heading runs from head to tail, so adding PI makes the barbel point forward; the 0.8
      // spreads the pair apart.
      const angle = heading(0.02) + Math.PI - side * 0.8;
      painting.stroke(
        [
          tip,
          [tip[0] + Math.cos(angle) * 20, tip[1] + Math.sin(angle) * 20],
          [tip[0] + Math.cos(angle - side * 0.5) * 40, tip[1] + Math.sin(angle - side * 0.5) * 40],
        ],
        { brush: '硬笔 钢笔', color: '#7a5a50', size: 4, pressure: pressures.flick },
      );
    }
    painting.stroke([aside(0.22, 0), aside(0.4, 2), aside(0.6, 0)], {
      brush: writing,
      color: mix(colors.patch, colors.body, 0.4),
      size: 15,
      opacity: 0.9,
      pressure: pressures.swell,
    });
  };
  fish(
    dots('660,330 560,420 470,560 480,720 580,850'),
    84,
    [
      [0.08, 0, 46],
      [0.34, 0.5, 74],
      [0.5, -0.6, 48],
      [0.76, 0.2, 52],
    ],
    { body: '#fdf7ec', patch: '#e0452a', fin: '#f4e6d6' },
  );
  fish(
    dots('400,1180 520,1140 660,1060 760,930 780,790'),
    74,
    [
      [0.12, 0.3, 30],
      [0.4, -0.6, 40],
      [0.62, 0.5, 34],
      [0.82, 0, 24],
    ],
    { body: '#f0923a', patch: '#33282c', fin: '#f6c48c' },
  );
  // Lotus leaves float over them
  const pad = (x: number, y: number, radius: number, turn: number) => {
    const edge = blob(
      Array.from({ length: 22 }, (_, i): Point => {
        // The rim covers 6 radians of about 6.28, leaving a gap of 0.28 around turn. The centre
        // point added at the end pulls the outline in there and makes the notch.
        const angle = turn + 0.14 + (i / 21) * 6;
        const reach = radius * chance.between(0.95, 1.05);
        return [x + Math.cos(angle) * reach, y + Math.sin(angle) * reach * 0.93];
      }).concat([[x, y]]),
    );
    painting.layer({ blend: 'multiply', opacity: 0.3 }).shape(
      edge.map(([u, v]): Point => [u + 24, v + 34]),
      '#2f5560',
      1,
      16,
    );
    painting
      .layer()
      .shape(edge, (u, v) => mix('#2d5a4e', '#7fa985', fractalNoise(u / 90, v / 90, 3) * 1.1 - 0.1), 0.97);
    // The veins run from turn + 0.3 to about turn + 5.71, which keeps them clear of the notch.
    for (let i = 0; i < 15; i += 1) {
      const angle = turn + 0.3 + (i / 15) * 5.8;
      painting.stroke(
        [
          [x, y],
          [x + Math.cos(angle + 0.05) * radius * 0.5, y + Math.sin(angle + 0.05) * radius * 0.47],
          [x + Math.cos(angle) * radius * 0.95, y + Math.sin(angle) * radius * 0.88],
        ],
        { brush: writing, color: '#173a35', size: radius / 14, opacity: 0.7, pressure: pressures.flick },
      );
    }
    glow(painting, [x, y], radius * 0.3, '#cfe0a8', 0.5);
  };
  pad(190, 250, 205, 0.6);
  pad(985, 1270, 232, 3.4);
  pad(60, 1180, 130, 5);
  pad(950, 190, 92, 2.2);
  seal(painting, 92, 560, 44);
  return painting;
}

export const pictures = { bamboo, mistyMountains, plumBlossom, koi };
