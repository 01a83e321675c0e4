/*
 * Builds six landscapes, and every one goes through the same two stages. A function look gives the
 * colour at any place, and repaint turns it into gouache strokes on the first layer; figures,
 * plants and other details are then painted over that by hand. Inside look the tests go from the
 * nearest thing to the furthest and return at the first match, so their order decides what hides
 * what. Scenes with water call their colour function again at a mirrored height to get the
 * reflection. As in any sequence of random draws, the order of the calls on a picture's Chance
 * decides which mark gets which value.
 */
import { Chance, fractalNoise, noise } from './studio/chance.ts';
import { clamp, lerp, mix, ramp, smoothstep, tone, type Color } from './studio/color.ts';
import { Painting, pressures } from './studio/painting.ts';
import { repaint } from './studio/repaint.ts';
import { dots, blob, box, ellipse, type Point, trace } from './studio/shapes.ts';
import { foliage } from './studio/touches.ts';

const gouache = '软笔 水粉';

/** A cumulus cloud lit from one side: its brightness at each place, or undefined outside. */
function cumulus(
  puffs: readonly (readonly [x: number, y: number, radius: number])[],
  light: readonly [number, number, number],
) {
  // Treats each puff as a ball and shades the one that bulges furthest towards the viewer. An
  // empty list of puffs gives undefined everywhere.
  return (x: number, y: number): number | undefined => {
    // Shifts the place before it is tested against the puffs, so the circles get a ragged edge.
    // The same shift serves all puffs at a place, which keeps them together.
    const wobble = 26 * (fractalNoise(x / 70, y / 70, 5) - 0.5);
    let best: number | undefined;
    let shade = 0;
    for (const [cx, cy, radius] of puffs) {
      const [u, v] = [(x + wobble - cx) / radius, (y + wobble * 1.4 - cy) / radius];
      // With u and v measured in radii, this is the square of the ball's depth at the place. Zero
      // or less means outside, and skipping that also keeps the square root valid.
      const inside = 1 - u * u - v * v;
      if (inside <= 0) continue;
      const z = Math.sqrt(inside);
      // Compares real bulge, depth times radius, so a big puff can stand in front of a small one.
      // On a tie the later puff wins.
      if (best !== undefined && z * radius < best) continue;
      best = z * radius;
      // The place on a ball of radius 1 is also its surface direction, so its product with the
      // light tells how squarely the light falls there. It is negative on the far side.
      shade = u * light[0] + v * light[1] + z * light[2];
    }
    // Lifts the shadows: a shade of 0 gives 0.34 and 0.5 gives 0.7, while anything from about 0.92
    // up is fully bright. The undefined case stays separate, because a dark cloud may have
    // brightness 0.
    return best === undefined ? undefined : clamp(shade * 0.72 + 0.34);
  };
}

function sunsetSea(): Painting {
  const painting = new Painting(1080, 1440, '#e9a26b');
  const horizon = 640;
  const [sunX, sunY] = [655, 560];
  // Kept apart from look because the water calls it as well, with heights above the horizon.
  const sky = (x: number, y: number): Color => {
    const base = ramp(['#27345f', '#54528a', '#a8648c', '#ea8a6a', '#ffc57e', '#ffe3a6'], y / horizon);
    const away = Math.hypot(x - sunX, (y - sunY) * 1.25);
    const glow = mix(base, '#fff0c2', 0.85 * Math.exp(-away / 120));
    const streak = fractalNoise(x / 330 + 3, y / 62, 8);
    const cloud = smoothstep(0.5, 0.66, streak) * smoothstep(0, 220, y) * 0.9;
    // One smoothstep less another makes a band: it is 0 at a streak of 0.48, 1 at 0.56 and 0 again
    // at 0.64. As cloud only begins at 0.5 and is dense at 0.66, the band becomes a bright rim
    // around it.
    const lit = smoothstep(0.48, 0.56, streak) - smoothstep(0.56, 0.64, streak);
    const dark = mix(ramp(['#3b3f6e', '#7d5480', '#c06a72'], y / horizon), base, 0.15);
    return mix(mix(glow, dark, cloud), '#ffb27a', lit * 0.6 * smoothstep(100, 500, y));
  };
  const look = (x: number, y: number): Color => {
    // The disc is tested before the sky, so the strokes already leave a light patch where the
    // crisp sun is painted later.
    if (Math.hypot(x - sunX, y - sunY) < 50) return [1, 0.97, 0.84];
    if (y < horizon) return sky(x, y);
    const depth = (y - horizon) / (1440 - horizon);
    // Reads the sky at the mirrored height, pressed together by 0.72. At the bottom edge that is
    // 640 - 800 * 0.72 = 64, still inside the sky. The noise moves x sideways to break the
    // reflection up.
    const mirrored = sky(x + 30 * noise(x / 90, y / 9, 4), horizon - (y - horizon) * 0.72);
    const water = mix(
      tone(mirrored, -0.05),
      ramp(['#8a5a86', '#3c3f78', '#1f2f5c'], depth * 1.6),
      0.4 + 0.36 * depth,
    );
    // The noise is stretched far more across than down, and both lengths grow with depth, so waves
    // look larger close by.
    const wave = noise(x / lerp(60, 210, depth), y / lerp(5, 26, depth), 2);
    // A bell curve around the sun's x. Its width goes from 50 at the horizon to 300 at the bottom
    // edge, which makes the light path open towards the viewer.
    const path = Math.exp(-(((x - sunX) / (50 + 190 * depth * depth + 60 * depth)) ** 2));
    return mix(
      mix(water, '#142a4a', smoothstep(0.55, 0.8, wave) * 0.45),
      '#ffd894',
      path * smoothstep(0.42, 0.62, wave) * (1 - 0.3 * depth),
    );
  };
  repaint(painting.layer(), look, {
    brush: gouache,
    sizes: [95, 44, 20],
    length: 4,
    care: 0.13,
    // Strokes on the water are held level; for the sky, undefined leaves the direction to repaint.
    direction: (_, y) => (y > horizon ? 0 : undefined),
  });
  const chance = new Chance(4);
  painting.layer();
  // The radius of 47 lies just inside the disc of 50 in look, so the soft ring around it is
  // already bright.
  painting.shape(ellipse(sunX, sunY, 47), '#fffbe4', 1, 3);
  // Glitter on the water, larger in the foreground
  for (let i = 0; i < 320; i += 1) {
    // The power gathers the glints near the horizon: a draw of 0.5 gives a depth of about 0.35.
    // Position, length and thickness follow from this one depth, so they stay in proportion.
    const depth = chance.part() ** 1.5;
    const y = horizon + 6 + depth * 760;
    const x = sunX + chance.near(60 + 330 * depth);
    const length = lerp(10, 74, depth) * chance.between(0.5, 1.3);
    const color = mix('#fff6d2', '#ffb46e', Math.min(1, Math.abs(x - sunX) / (90 + 260 * depth)));
    painting.stroke(trace(x - length, y, x, y + chance.near(3), x + length, y), {
      brush: '硬笔 钢笔',
      color,
      size: lerp(3, 11, depth),
      pressure: pressures.swell,
    });
  }
  // A junk under sail, and its shadow
  const [bx, by] = [318, 706];
  painting.layer();
  painting.shape(blob(dots('-74,-14 -30,2 40,2 82,-22 56,18 -44,18', bx, by)), '#2a2140');
  // Each row is a mast's x, the sail's height and a factor for how far the sail reaches to the
  // right.
  for (const [x, height, lean] of [
    [bx - 30, 120, 0.8],
    [bx + 22, 170, 1],
  ] as const) {
    painting.shape(
      blob([
        [x, by - height],
        [x + 48 * lean, by - height * 0.72],
        [x + 56 * lean, by - 28],
        [x - 4, by - 22],
        [x - 10, by - height * 0.5],
      ]),
      (u, v) => mix('#5c2c46', '#e2705a', smoothstep(x - 6, x + 62, u) * 0.9 + 0.1 * noise(u / 9, v / 9)),
    );
    // Four battens, each lower on the right than at the mast: the first runs from 0.37 of the
    // height to 0.31. Their right ends also use lean, so they stay with the sail.
    for (let rib = 1; rib < 5; rib += 1)
      painting.stroke(
        [
          [x - 8, by - height * (0.22 + rib * 0.15)],
          [x + 54 * lean, by - height * (0.18 + rib * 0.13)],
        ],
        { brush: '硬笔 钢笔', color: '#3a1f3a', size: 3 },
      );
    painting.stroke(trace(x, by, x, by - height - 12), { color: '#2a1c36', size: 4 });
  }
  // The reflection is a stack of level strokes that narrow with distance: the largest half width
  // falls from 70 to 30. The left end gets a random shift of its own, so the two sides do not
  // match exactly.
  for (let i = 0; i < 26; i += 1) {
    const y = by + 22 + i * 5.4;
    const half = (70 - i * 1.6) * chance.between(0.35, 1);
    painting.stroke(trace(bx + chance.near(30) - half, y, bx + half, y), {
      brush: '硬笔 钢笔',
      color: mix('#2a2140', '#7c4660', i / 26),
      size: 6,
      opacity: 0.8,
      pressure: pressures.swell,
    });
  }
  // Gulls
  for (const [x, y, size] of [
    [800, 300, 30],
    [872, 262, 22],
    [742, 236, 17],
    [930, 330, 15],
  ] as const) {
    painting.stroke(
      [
        [x - size, y - size * 0.3],
        [x - size * 0.4, y - size * 0.42],
        [x, y],
        [x + size * 0.45, y - size * 0.5],
        [x + size, y - size * 0.25],
      ],
      { brush: '硬笔 钢笔', color: '#3a2c50', size: size / 5, pressure: pressures.swell },
    );
  }
  return painting;
}

function summerClouds(): Painting {
  const painting = new Painting(1080, 1440, '#7cc0e8');
  const chance = new Chance(12);
  // Piles up puffs for one cloud. With up going from the base to the top, the half width shrinks
  // from wide to 0.28 of it and the typical radius from 130 to 62. The power of 1.3 puts more
  // puffs near the base.
  const heap = (x: number, y: number, wide: number, high: number, count: number) =>
    Array.from({ length: count }, (): [number, number, number] => {
      const up = chance.part() ** 1.3;
      const half = wide * (1 - up * 0.72);
      return [
        x + chance.near(half * 1.2) + up * 30,
        y - up * high,
        lerp(130, 62, up) * chance.between(0.65, 1.15),
      ];
    });
  // The light comes from the upper left and partly from the viewer's side. The three numbers have
  // a combined length of almost exactly 1, as cumulus needs for its shading; changing one means
  // adjusting the others. The y is negative because y grows downward.
  const big = cumulus(heap(610, 860, 430, 640, 110), [-0.62, -0.62, 0.48]);
  const small = cumulus(heap(90, 880, 210, 230, 40), [-0.62, -0.62, 0.48]);
  const hills = (x: number, seed: number, size: number) => fractalNoise(x / size, seed * 7, seed, 4);
  const look = (x: number, y: number): Color => {
    // Three skylines, where a smaller y is higher. They are tested below from the meadow back to
    // the far hills, so nearer ground hides what is behind it.
    const far = 930 - 90 * hills(x, 3, 420);
    const near = 1040 - 130 * hills(x + 200, 5, 620) + x * 0.04;
    const meadow = 1120 - 90 * Math.sin(x / 420 + 0.7) - x * 0.03;
    if (y > meadow) {
      const depth = (y - meadow) / (1440 - meadow);
      const patches = fractalNoise(x / 190, y / 48, 31);
      // The patches move the grass up and down the colour ramp by up to about half its length, so
      // the change from light to dark does not form level stripes.
      const grass = ramp(['#c5dd6c', '#8dc556', '#5aa24c', '#2f7a48'], depth * 0.75 + (patches - 0.5) * 1.1);
      return mix(grass, '#245f4c', smoothstep(0.5, 0.7, fractalNoise(x / 340 + 9, y / 90, 15)) * 0.5);
    }
    if (y > near)
      return mix(
        ramp(['#5fa877', '#3d8a6c'], (y - near) / 120),
        '#2c7263',
        smoothstep(0.5, 0.62, fractalNoise(x / 46, y / 30, 6)) * 0.7,
      );
    if (y > far) return mix('#7fb6bd', '#68a3a8', (y - far) / 120);
    const heaven = ramp(['#1f74c4', '#3f97da', '#7fc3ec', '#c8e8f3'], y / 960);
    // The first cloud found is returned, so the small cloud hides the big one where they overlap.
    for (const cloud of [small, big]) {
      const light = cloud(x, y);
      if (light === undefined) continue;
      const low = smoothstep(560, 930, y);
      const color = ramp(
        [mix('#7d9ccb', '#9dbbd8', low), mix('#9db9de', '#b4cde2', low), '#d3deec', '#fbf6ee', '#fffef8'],
        light,
      );
      // The cloud's foot melts into the sky, by 55% at most, between 800 and 960.
      return mix(color, heaven, smoothstep(800, 960, y) * 0.55);
    }
    return heaven;
  };
  repaint(painting.layer(), look, {
    brush: gouache,
    sizes: [90, 42, 19],
    length: 3.4,
    care: 0.11,
    vivid: 0.022,
  });
  // A path up the meadow, to a tree with somebody under it
  painting.layer();
  // Foot of the tree. The path, crown, shade and figure are placed relative to it, so they move
  // together, apart from the path's two lowest points, whose height is fixed below the bottom
  // edge.
  const [tx, ty] = [300, 1062];
  painting.shape(
    blob([
      [tx + 20, ty + 4],
      [tx + 34, ty + 6],
      [tx + 92, ty + 90],
      [tx + 260, ty + 210],
      [tx + 330, 1460],
      [tx + 20, 1460],
      [tx + 120, ty + 220],
      [tx + 50, ty + 100],
    ]),
    (x, y) => mix('#f3e3b0', '#d4b878', fractalNoise(x / 40, y / 14, 3) * 0.9),
    0.92,
    4,
  );
  painting.layer();
  painting.stroke(dots('0,26 4,-60 -4,-140', tx, ty), {
    brush: '软笔 毛笔',
    color: '#4b3a3a',
    size: 30,
    pressure: (part) => 1 - 0.5 * part,
  });
  const crown = [
    [-70, -190, 74],
    [70, -200, 80],
    [0, -255, 92],
    [-30, -150, 62],
    [48, -142, 58],
    [-104, -150, 44],
    [112, -160, 46],
  ] as const;
  // Foliage gets the same Chance as the grass and flowers after it, so a change to the crown or
  // its density can move those too.
  foliage(
    painting,
    crown.map(([x, y, radius]) => [tx + x, ty + y, radius] as const),
    ['#154a44', '#22694c', '#4b9b4c', '#8fc957', '#d5e87c'],
    chance,
    { size: 26, density: 2.4 },
  );
  painting.stroke(dots('-90,32 40,40 150,30', tx, ty), {
    brush: '软笔 基础',
    color: '#1f5a4a',
    size: 34,
    opacity: 0.5,
  });
  const [px, py] = [tx + 62, ty + 22];
  painting.shape(blob(dots('-7,-40 8,-40 14,-6 -13,-6', px, py)), '#f4f1ea');
  painting
    .stroke(dots('-4,-8 -4,10', px, py), { size: 5, color: '#f0c9a8' })
    .stroke(dots('5,-8 5,10', px, py), { size: 5, color: '#f0c9a8' });
  painting
    .shape(ellipse(px, py - 50, 8, 9), '#3a2a2c')
    .shape(ellipse(px, py - 56, 17, 5, -0.1), '#f0cf78')
    .shape(ellipse(px, py - 60, 8, 6), '#f0cf78');
  // Grass and flowers in the foreground
  painting.layer();
  // The power of 0.7 favours values near 1, so more blades stand in the foreground. The one value
  // near sets the foot, the length and the thickness; at 1 a blade starts at 1475, below the edge.
  for (let i = 0; i < 900; i += 1) {
    const near = chance.part() ** 0.7;
    const [x, y] = [chance.between(-20, 1100), 1235 + near * 240];
    const length = lerp(20, 100, near) * chance.between(0.6, 1.2);
    const lean = chance.near(26) + 12;
    painting.stroke(trace(x, y, x + lean * 0.3, y - length * 0.6, x + lean, y - length), {
      brush: '硬笔 钢笔',
      color: ramp(['#1f6246', '#3c8a4a', '#83bd52', '#d2e27c'], chance.part() * 0.9),
      size: lerp(4, 10, near),
      pressure: pressures.flick,
    });
  }
  for (let i = 0; i < 130; i += 1) {
    const near = chance.part();
    const [x, y] = [chance.between(0, 1080), 1200 + near * 215];
    const size = lerp(4, 12, near) * chance.between(0.7, 1.2);
    const color = chance.pick(['#ffffff', '#fff3c4', '#ffd24d', '#f58a7a', '#ffffff']);
    // Five short strokes from the centre, a fifth of a circle apart. The 0.7 flattens the flower
    // as if seen at a slant.
    for (let petal = 0; petal < 5; petal += 1)
      painting.stroke(
        trace(x, y, x + Math.cos(petal * 1.257) * size, y + Math.sin(petal * 1.257) * size * 0.7),
        { color, size: size * 0.8 },
      );
    painting.stroke(dots('0,0 0.6,0', x, y), { color: '#e7972e', size: size * 0.7 });
  }
  return painting;
}

function snowLake(): Painting {
  const painting = new Painting(1440, 1080, '#c7d8e6');
  const shore = 690;
  // The points must be in order of x, as ridge searches them from the left. They run past both
  // edges, from -40 to 1480, so that places just outside the picture still fall between two peaks.
  const peaks: Point[] = dots(
    '-40,470 130,350 260,410 430,250 560,330 760,110 900,260 1010,215 1170,380 1300,320 1480,450',
  );
  // Height of the mountain line: a straight line between two peaks, plus coarse and fine noise.
  // For x = 500 the next peak is the one at 560, so the line before noise is 250 + 80 * 70 / 130,
  // about 293.
  const ridge = (x: number) => {
    // The search gives 0 left of the first peak and -1 right of the last; raising both to 1 keeps
    // index - 1 valid. Past 1480 the first two peaks would then be used, so x should stay below
    // that.
    const index = Math.max(
      1,
      peaks.findIndex(([place]) => place > x),
    );
    const [[x0, y0], [x1, y1]] = [peaks[index - 1]!, peaks[index]!];
    return (
      lerp(y0, y1, (x - x0) / (x1 - x0)) +
      30 * (fractalNoise(x / 46, 2, 3) - 0.5) +
      10 * (noise(x / 9, 1, 2) - 0.5)
    );
  };
  // The squared term raises the woods towards both sides, by about 104 pixels at x = 0, and so
  // frames the mountains in the middle.
  const hill = (x: number) => 610 - 90 * fractalNoise(x / 300, 4, 9) + 0.0002 * (x - 720) ** 2 * -1 + 30;
  // The colour of what stands above the water. It is separate from look so that the lake can ask
  // for the same scene at a mirrored height.
  const land = (x: number, y: number): Color => {
    if (y > hill(x)) {
      const trees = noise(x / 7, y / 40, 8);
      return mix(mix('#1f3d4a', '#3d6466', trees), '#a5bccb', 0.16 + 0.25 * smoothstep(shore, 590, y));
    }
    const top = ridge(x);
    if (y > top) {
      // Ribs below the ridge, each lit on one side
      const down = (y - top) / 420;
      // The sine shifts the noise sideways by more the further down the slope it is, so the ribs
      // bend instead of falling straight.
      const rib = (u: number) => fractalNoise((u + 60 * Math.sin(u / 190) * down * 2) / 105, y / 330, 12, 2);
      // The difference between two places 18 pixels apart tells whether the rib rises or falls to
      // the right, and that stands for the side it turns to the light. The finer noise breaks up
      // the edge between light and shade.
      const flank = (rib(x - 9) - rib(x + 9)) * 9 + 0.35 * (fractalNoise(x / 26, y / 34, 21, 2) - 0.5);
      const lit = smoothstep(-0.16, 0.2, flank + 0.05);
      const snow = mix('#7793c6', '#ffe3cf', lit);
      const rock = mix('#475c86', '#c98f84', lit);
      // The term with down makes bare rock more common lower on the slope, while the snow holds
      // near the ridge.
      const bare = smoothstep(0.5, 0.62, fractalNoise(x / 60, y / 34, 14, 3) * 0.7 + down * 0.4);
      // Haze over the mountains grows from 0.12 above 340 to 0.67 at 640, which sets them back
      // behind the woods.
      return mix(mix(snow, rock, bare), '#bcd0e2', 0.12 + 0.55 * smoothstep(340, 640, y));
    }
    const heaven = ramp(['#4c7fc0', '#8fb4dc', '#dcd6e2', '#ffdcc0'], y / 470);
    return mix(heaven, '#ffe9da', smoothstep(0.55, 0.75, fractalNoise(x / 300 + 5, y / 60, 17)) * 0.8);
  };
  const look = (x: number, y: number): Color => {
    if (y < shore) return land(x, y);
    const depth = (y - shore) / (1080 - shore);
    // The sideways shift reaches 2 pixels either way at the shore and 15 at the bottom edge, for a
    // noise between 0 and 1. That stays within the peaks' reach beyond the picture.
    const ripple = (noise(x / 160, y / 5, 3) - 0.5) * (4 + 26 * depth);
    // Mirrors the land at the shore, pressed together by 1.25. At the bottom edge this reads 690 -
    // 390 * 1.25 - 4 = 198.5, so the highest tops are not reflected.
    const mirrored = land(x + ripple, shore - (y - shore) * 1.25 - 4);
    const water = mix(tone(mirrored, -0.04), '#2b7f96', 0.16 + 0.5 * depth);
    return mix(water, '#d5e8ee', smoothstep(0.66, 0.86, noise(x / 240, y / 7, 31)) * 0.5);
  };
  repaint(painting.layer(), look, {
    brush: gouache,
    sizes: [80, 36, 16],
    length: 3.2,
    care: 0.12,
    vivid: 0.02,
    direction: (_, y) => (y > shore ? 0 : undefined),
  });
  painting.layer();
  const chance = new Chance(7);
  painting.stroke(trace(-10, shore, 500, shore + 3, 1000, shore - 2, 1450, shore + 2), {
    brush: '硬笔 钢笔',
    color: '#b9d0d4',
    size: 4,
    opacity: 0.5,
  });
  // Builds a pine from the tip down as pairs of drooping branches. The part is 0 at the tip, and
  // the last rows end about 8% of the height above the foot.
  const pine = (x: number, foot: number, height: number, dark: string, light: string) => {
    painting.stroke(trace(x, foot, x, foot - height), { brush: '硬笔 钢笔', color: dark, size: height / 26 });
    // The step is tied to the height, so rows lie about 8.3 pixels apart in any tree: 9 * 0.92. A
    // taller tree gets more rows, not wider gaps.
    for (let part = 0; part < 1; part += 9 / height) {
      const half = height * 0.2 * (part + 0.05) * chance.between(0.65, 1.15);
      const y = foot - height * (1 - part * 0.92);
      // The left branch takes much more of the light colour than the right one, 0.2 to 1 against 0
      // to 0.35, so the trees are lit from the left.
      for (const side of [-1, 1]) {
        painting.stroke(
          trace(x, y, x + side * half * 0.6, y + half * 0.22, x + side * half, y + half * 0.62),
          {
            brush: '软笔 毛笔',
            color: mix(dark, light, side < 0 ? chance.between(0.2, 1) : chance.between(0, 0.35)),
            size: Math.max(5, height / 15),
            pressure: pressures.flick,
          },
        );
      }
    }
  };
  // The rows hold x, height and foot, whereas pine takes x, foot and height. Trees are painted in
  // this order, so a later one covers an earlier one where they meet.
  for (const [x, height, foot] of [
    [1050, 210, 1010],
    [1120, 300, 1050],
    [1010, 120, 985],
    [1330, 480, 1110],
    [1215, 430, 1100],
    [1420, 700, 1160],
    [330, 130, 1000],
    [270, 210, 1040],
    [36, 620, 1150],
    [150, 400, 1100],
    [-20, 420, 1080],
  ] as const) {
    pine(x, foot, height, '#12303a', '#4b7d70');
  }
  return painting;
}

function canolaField(): Painting {
  const painting = new Painting(1080, 1080, '#f3c93a');
  const horizon = 430;
  const look = (x: number, y: number): Color => {
    // The bell curve adds a separate hill, 60 pixels high, around x = 760.
    const far = 400 - 150 * fractalNoise(x / 270 + 2, 1, 4) - 60 * Math.exp(-(((x - 760) / 170) ** 2));
    const near = 452 - 90 * fractalNoise(x / 230 + 8, 3, 6);
    // The larger of the two is used so that the field never starts above the horizon. Otherwise
    // depth could turn negative and the division below could come near zero.
    if (y > Math.max(near, horizon)) {
      const depth = (y - horizon) / (1080 - horizon);
      // Perspective for the rows: distances from x = 640 are divided by the depth, so the rows run
      // together there. The 0.09 keeps the result finite at the horizon, where depth is 0.
      const [u, v] = [(x - 640) / (depth + 0.09), 1 / (depth + 0.09)];
      // One row spans about 35 pixels at the horizon and 425 at the bottom edge, leaving aside the
      // small sway from v. Places where the sine is strongly negative become the green gaps.
      const row = Math.sin(u / 62 + 0.3 * Math.sin(v));
      const bloom = fractalNoise(x / lerp(16, 60, depth), y / lerp(6, 40, depth), 9);
      const flower = ramp(['#b98a1c', '#eab52a', '#ffd93e', '#fff08a'], bloom * 1.5 - 0.2);
      return mix(
        flower,
        mix('#6f9440', '#3e6b39', depth),
        smoothstep(0.35, 0.85, -row) * (0.35 + 0.5 * depth),
      );
    }
    if (y > near) return mix('#4d8a68', '#7db07a', fractalNoise(x / 40, y / 18, 3));
    if (y > far)
      return mix(
        '#7ba3c4',
        '#a6c3cc',
        smoothstep(far, near, y) + 0.25 * (fractalNoise(x / 40, y / 60, 5) - 0.5),
      );
    const heaven = ramp(['#5aa9dd', '#9fd0ea', '#e6f0e4'], y / 380);
    return mix(heaven, '#fffdf5', smoothstep(0.5, 0.66, fractalNoise(x / 210 + 1, y / 90, 24)));
  };
  repaint(painting.layer(), look, {
    brush: gouache,
    sizes: [76, 34, 15],
    length: 3,
    care: 0.13,
    vivid: 0.025,
  });
  painting.layer();
  const chance = new Chance(3);
  // White houses with dark roofs among the trees
  for (const [x, y, wide] of [
    [250, 436, 56],
    [316, 440, 44],
    [205, 444, 34],
  ] as const) {
    // A light front, then a greyer strip over its right 38% as the shaded side. The roof comes
    // after both, to cover the tops of the walls.
    painting
      .shape(box(x, y - wide * 0.5, wide, wide * 0.55), '#f8f4ea')
      .shape(box(x + wide * 0.62, y - wide * 0.5, wide * 0.38, wide * 0.55), '#cdd4dc');
    painting.shape(
      [
        [x - 5, y - wide * 0.46],
        [x + wide * 0.22, y - wide * 0.78],
        [x + wide * 0.85, y - wide * 0.78],
        [x + wide + 5, y - wide * 0.46],
      ],
      '#3f4a5c',
    );
    painting.shape(box(x + wide * 0.18, y - wide * 0.28, wide * 0.13, wide * 0.16), '#54606e');
  }
  const trees = [
    [140, 424, 30],
    [180, 430, 24],
    [392, 420, 34],
    [440, 428, 28],
    [860, 424, 26],
    [905, 414, 38],
    [960, 426, 28],
  ] as const;
  foliage(painting, trees, ['#1f4b42', '#2f6b4c', '#5d9a55', '#a3c868'], chance, { size: 15, density: 2.4 });
  // Flowers in the foreground
  const plants = Array.from({ length: 170 }, (): [number, number] => [
    chance.between(-20, 1100),
    chance.part() ** 0.6,
  ]).toSorted((a, b) => a[1] - b[1]);
  // Plants are sorted by near, so those further down the picture are painted last and stand in
  // front. Their places are all drawn before the first plant is painted.
  for (const [x, near] of plants) {
    const foot = 790 + near * 390;
    const height = lerp(34, 230, near) * chance.between(0.75, 1.15);
    const lean = chance.near(height * 0.2);
    const stem: Point[] = [
      [x, foot],
      [x + lean * 0.3, foot - height * 0.55],
      [x + lean, foot - height],
    ];
    painting.stroke(stem, {
      brush: '硬笔 钢笔',
      color: mix('#3e7a3a', '#8fb84c', chance.part()),
      size: lerp(3, 8, near),
    });
    const count = Math.round(lerp(5, 22, near));
    for (let i = 0; i < count; i += 1) {
      // The way is 0 at the top of the plant, and the power crowds blossoms there. Lower down they
      // spread wider, from 0.05 to 0.19 of the height, which gives the head a tapering shape.
      const way = chance.part() ** 1.6;
      const spread = height * (0.05 + 0.14 * way);
      const [cx, cy] = [
        x + lean * (1 - way * 0.35) + chance.near(spread),
        foot - height * (1 - way * 0.36) + chance.near(spread * 0.5),
      ];
      const size = lerp(5, 17, near) * chance.between(0.7, 1.2);
      const color = ramp(
        ['#e39f12', '#fbc91f', '#ffe04a', '#fff6a8'],
        clamp(0.85 - way * 0.6 + chance.near(0.25)),
      );
      // Two short strokes cross at nearly a right angle, 1.7 radians apart, to make a small
      // four-petalled flower.
      for (const turn of [0.6, 2.3])
        painting.stroke(
          [
            [cx - Math.cos(turn) * size * 0.6, cy - Math.sin(turn) * size * 0.4],
            [cx + Math.cos(turn) * size * 0.6, cy + Math.sin(turn) * size * 0.4],
          ],
          { color, size: size * 0.7 },
        );
    }
  }
  return painting;
}

/** A village on a canal: white walls, black roofs and a stone bridge. */
function canalTown(): Painting {
  const [width, height, water] = [1080, 1440, 900];
  const chance = new Chance(29);
  const draft = new Painting(width, height, '#dfe4e0');
  draft
    .layer()
    .fill((x, y) =>
      mix(
        ramp(['#b9cdd4', '#dde4de', '#f4ead8'], y / water),
        '#ffffff',
        0.5 * smoothstep(0.5, 0.7, fractalNoise(x / 300, y / 120, 5)),
      ),
    );
  for (const [line, color, seed] of [
    [600, '#a9bcc2', 4],
    [680, '#8fa8a8', 9],
  ] as const) {
    draft.shape(
      [
        ...Array.from({ length: 110 }, (_, i): Point => [i * 10, line - 150 * fractalNoise(i / 22, 1, seed)]),
        [1090, water],
        [0, water],
      ],
      (_, y) => mix(color, '#e6e8de', smoothstep(line - 60, line + 100, y)),
    );
  }
  // From the far end of the canal to the near one
  const house = (x: number, foot: number, wide: number, high: number, side: number) => {
    draft.shape(box(x, foot - high, wide, high), (u, v) =>
      mix(
        mix('#f7f4ea', '#c4c9c8', side > 0 ? (u - x) / wide : 1 - (u - x) / wide),
        '#9ba69c',
        smoothstep(foot - 70, foot, v) * 0.6 + 0.3 * smoothstep(0.55, 0.8, fractalNoise(u / 40, v / 70, 3)),
      ),
    );
    const roof = high * 0.2 + 16;
    draft.shape(
      blob([
        [x - 26, foot - high + 6],
        [x + wide * 0.12, foot - high - roof * 0.6],
        [x + wide * 0.5, foot - high - roof],
        [x + wide * 0.88, foot - high - roof * 0.6],
        [x + wide + 26, foot - high + 6],
        [x + wide * 0.5, foot - high + 12],
      ]),
      (u) => mix('#2f3640', '#5c6670', noise(u / 5, 1, 2)),
    );
    draft.shape(box(x + wide * 0.08, foot - high - roof - 6, wide * 0.84, 12), '#232932');
    // One row of windows per 150 pixels of wall, rounded, and at least one: a wall of 96 gets one
    // row and one of 470 gets three.
    const rows = Math.max(1, Math.round(high / 150));
    for (let row = 0; row < rows; row += 1) {
      // Gives two windows per row, at 0.14 and 0.48 of the width, since the next step would be
      // 0.82.
      for (let u = 0.14; u < 0.8; u += 0.34) {
        const [left, top] = [x + wide * u, foot - high + 44 + row * 140];
        draft
          .shape(box(left, top, wide * 0.2, 62), '#5a3c30')
          .shape(box(left + 5, top + 5, wide * 0.2 - 10, 52), chance.part() < 0.35 ? '#f7c878' : '#39404a');
        draft.shape(box(left + wide * 0.1 - 2, top, 4, 62), '#5a3c30');
      }
    }
    draft.shape(box(x - 6, foot - 14, wide + 12, 20), '#8c9088');
  };
  // Houses are listed from far to near, with the foot moving down from about 800 to 900, so nearer
  // walls cover the ones behind them.
  for (const [x, foot, wide, high, side] of [
    [330, 800, 96, 130, -1],
    [410, 796, 76, 104, -1],
    [640, 800, 92, 128, 1],
    [560, 796, 80, 96, 1],
    [215, 830, 140, 210, -1],
    [715, 830, 150, 200, 1],
    [60, 868, 190, 320, -1],
    [850, 866, 180, 300, 1],
    [-130, 900, 230, 470, -1],
    [980, 900, 240, 450, 1],
  ] as const)
    house(x, foot, wide, high, side);
  // The bridge, a half circle, and its reflection
  const arch = Array.from({ length: 31 }, (_, i): Point => [
    540 - Math.cos((i / 30) * Math.PI) * 96,
    water - 8 - Math.sin((i / 30) * Math.PI) * 104,
  ]);
  // The outline goes over the top of the bridge from left to right and returns along the arch, so
  // the arch has to be reversed. In its own order the outline would cross itself and the opening
  // would not stay clear.
  draft.shape(
    [
      ...dots('300,892 400,800 480,752 540,742 600,752 680,800 780,892 640,900'),
      ...arch.toReversed(),
      [440, 900],
    ],
    (x, y) => mix('#a4a89c', '#747c78', fractalNoise(x / 26, y / 14, 8) * 1.1),
  );
  draft.stroke(dots('300,872 400,778 480,730 540,720 600,730 680,778 780,872'), {
    color: '#d4d4c6',
    size: 10,
  });
  // The posts follow the curve of the bridge: the middle one, at x = 540, stands from 756 up to
  // 732.
  for (let i = 0; i < 9; i += 1)
    draft.stroke(
      [
        [340 + i * 50, 838 - 106 * Math.sin((i / 8) * Math.PI)],
        [340 + i * 50, 862 - 106 * Math.sin((i / 8) * Math.PI)],
      ],
      { color: '#c8c8ba', size: 8 },
    );
  for (const [x, y] of [
    [70, 690],
    [120, 696],
    [236, 730],
    [870, 690],
    [930, 686],
    [1010, 640],
    [24, 600],
  ] as const)
    draft
      .stroke(trace(x, y - 40, x, y - 16), { color: '#5a3c30', size: 3 })
      .shape(ellipse(x, y, 17, 21), '#d8402f')
      .shape(ellipse(x - 4, y - 3, 7, 14), '#ff8c5c');
  // Read once the houses, bridge and lanterns are on the draft, so that both the town and its
  // reflection contain them.
  const above = draft.look();
  const look = (x: number, y: number): Color => {
    if (y < water) return above(x, y);
    const down = y - water;
    // The mirrored height starts 4 pixels above the water line and comes to about 367 at the
    // bottom edge, so it stays within the draft. The sideways shift widens with distance from the
    // bank, which makes the reflection waver more close by.
    const mirrored = above(x + (noise(x / 70, y / 6, 3) - 0.5) * (6 + down * 0.1), water - 4 - down * 0.98);
    return mix(
      tone(mirrored, -0.06, 0.85),
      '#5c8078',
      0.3 + 0.2 * (down / 540) + 0.12 * noise(x / 160, y / 8, 6),
    );
  };
  const painting = new Painting(width, height, '#dfe4e0');
  // Uses a fourth, smaller brush size than the other pictures have, as the draft holds details
  // such as window bars 4 pixels wide.
  repaint(painting.layer(), look, {
    brush: gouache,
    sizes: [66, 30, 14, 8],
    length: 3.4,
    care: 0.13,
    vivid: 0.018,
    direction: (_, y) => (y > water ? 0 : undefined),
  });
  // A boat and willow branches
  painting.layer();
  const [bx, by] = [470, 1180];
  for (let i = 0; i < 13; i += 1)
    painting.stroke(
      [
        [bx - 150 + chance.near(50), by + 46 + i * 9],
        [bx + 160 + chance.near(50), by + 46 + i * 9],
      ],
      { brush: '硬笔 钢笔', color: '#33453f', size: 8, opacity: 0.5, pressure: pressures.swell },
    );
  painting.shape(blob(dots('-230,-30 -150,10 0,20 150,10 240,-40 170,44 0,54 -160,44', bx, by)), (x, y) =>
    mix('#6b4a34', '#33251f', (y - by + 20) / 70 + 0.2 * noise(x / 30, y / 3, 2)),
  );
  painting.shape(blob(dots('-90,12 -84,-70 0,-104 84,-70 90,12', bx, by)), (x, y) =>
    mix('#a88a5c', '#5c4632', (x - bx + 90) / 190 + 0.3 * noise(x / 5, y / 40, 4)),
  );
  // The ribs of the boat's cover: the 0.9 draws their tops together, and the term with abs(u)
  // lowers the outer ones to follow the round roof.
  for (let u = -70; u <= 70; u += 20)
    painting.stroke(trace(bx + u, by + 10, bx + u * 0.9, by - 92 + Math.abs(u) * 0.4), {
      brush: '硬笔 钢笔',
      color: '#4a3828',
      size: 3,
    });
  painting
    .shape(blob(dots('150,4 152,-56 172,-74 192,-54 196,4', bx, by)), '#35506c')
    .shape(ellipse(bx + 173, by - 90, 15, 17), '#e0b08c')
    .shape(blob(dots('136,-94 173,-122 210,-94 173,-90', bx, by)), '#c8a05c');
  painting.stroke(trace(bx + 190, by - 50, bx + 250, by + 100), { color: '#4a3828', size: 6 });
  painting.layer();
  // The first 30 branches hang at the left and the other 16 at the right. On the left the length
  // shrinks towards the middle, to about 47% at x = 330, which keeps the view of the canal open.
  for (let i = 0; i < 46; i += 1) {
    const x = i < 30 ? chance.between(-20, 330) : chance.between(900, 1100);
    const long = chance.between(160, 560) * (i < 30 ? 1 - x / 620 : 0.6);
    const sway = chance.between(10, 46);
    const way = [
      [x, -20],
      [x + sway * 0.3, long * 0.4],
      [x + sway, long],
    ] as const;
    painting.stroke(way, { brush: '硬笔 钢笔', color: '#5c7a48', size: 3 });
    for (let at = 20; at < long; at += 13) {
      // Estimates where the branch is at this height instead of asking for its curve. At the lower
      // end the offset equals sway, the same as the stroke's last point.
      const [u, v] = [x + sway * (at / long) ** 1.5, at];
      for (const turn of [-1, 1])
        painting.stroke(trace(u, v, u + turn * 9, v + 13, u + turn * 11, v + 30), {
          brush: '硬笔 钢笔',
          color: chance.pick(['#7fa04c', '#9cba5c', '#5f8848']),
          size: 7,
          pressure: pressures.swell,
        });
    }
  }
  return painting;
}

/** Birches in October. */
function birchForest(): Painting {
  const [width, height] = [1080, 1440];
  const painting = new Painting(width, height, '#f2c05c');
  const chance = new Chance(38);
  const look = (x: number, y: number): Color => {
    // The ground line is wavy, and what lies above it is forest light, so the trunks painted later
    // must have their feet near 1090 or below.
    const ground = 1090 + 40 * Math.sin(x / 260) + 20 * noise(x / 60, 1, 3);
    if (y > ground) {
      // The middle of the path winds with a sine while its width grows from 50 to 225 at the
      // bottom edge.
      const path = Math.exp(-(((x - 560 - 70 * Math.sin((y - 1090) / 130)) / (50 + (y - 1090) * 0.5)) ** 2));
      return mix(
        ramp(
          ['#e8962c', '#c8641e', '#8c3f22'],
          (y - ground) / 380 + 0.5 * (fractalNoise(x / 40, y / 16, 5) - 0.5),
        ),
        '#f2d9a0',
        path * 0.75,
      );
    }
    const glowing = Math.exp(-(((x - 580) / 330) ** 2) - ((y - 800) / 420) ** 2);
    const leaves = fractalNoise(x / 90, y / 90, 14);
    return mix(
      ramp(['#8c4a24', '#d88224', '#f4b23c', '#ffdc7c'], leaves * 1.5 - 0.25),
      '#fff4cc',
      glowing * 0.85,
    );
  };
  repaint(painting.layer(), look, {
    brush: gouache,
    sizes: [80, 36, 18],
    length: 2.6,
    care: 0.14,
    vivid: 0.04,
  });
  // Paints one trunk with its bark and twigs on layers of its own. The near value runs from 0 to 1
  // and controls the haze: at 0.15 the trunk is mixed about 53% with the haze colour, at 1 not at
  // all.
  const birch = (x: number, foot: number, wide: number, near: number) => {
    const lean = chance.near(70);
    // One side of the trunk in 14 points, from the foot to 40 pixels above the top edge. The trunk
    // narrows from 1.12 to about 0.76 of its width on the way up.
    const edge = (side: number) =>
      Array.from({ length: 14 }, (_, i): Point => [
        x + (lean * i) / 13 + side * wide * 0.5 * (1.12 - i * 0.028) + chance.near(wide * 0.05),
        foot - (i / 13) * (foot + 40),
      ]);
    // The right side is reversed so that the points go round the trunk instead of jumping back to
    // the foot.
    const trunk = [...edge(-1), ...edge(1).toReversed()];
    const haze = mix('#f2b45c', '#fff0c4', 0.4);
    painting.layer().shape(trunk, (u, v) => {
      // Takes the lean out again, so that 0 is about the left edge and 1 the right at any height.
      // The lean here must match the one in edge, or the shading would slide off the trunk.
      const part = (u - x - (lean * (foot - v)) / (foot + 40)) / wide + 0.5;
      return mix(
        ramp(
          ['#fffaf0', '#f7ecdc', '#cdbcc0', '#8c82a0'],
          part + 0.2 * (fractalNoise(u / 30, v / 60, 4) - 0.5),
        ),
        haze,
        (1 - near) * 0.62,
      );
    });
    // Bark marks may start just outside the trunk, at 0.52 of its width, so they go on a clipped
    // layer directly after it.
    painting.layer({ clip: true });
    const dark = mix('#2c2430', haze, (1 - near) * 0.6);
    for (let y = foot; y > -20; y -= chance.between(16, 60)) {
      const middle = x + (lean * (foot - y)) / (foot + 40);
      const from = middle + chance.pick([-0.52, 0.5, -0.2]) * wide;
      // The sign turns each mark towards the middle of the trunk, from whichever side it starts.
      const reach = wide * chance.between(0.2, 0.62) * Math.sign(middle - from);
      painting.stroke(
        trace(from, y, from + reach * 0.5, y + chance.near(5), from + reach, y + chance.near(9)),
        {
          brush: '软笔 毛笔',
          color: dark,
          size: chance.between(5, 17) * (wide / 70),
          pressure: pressures.flick,
        },
      );
    }
    // Three dark diamonds as knots, kept at least 260 above the foot. The foot has to be below 400
    // for this range to be in order.
    for (let i = 0; i < 3; i += 1) {
      const y = chance.between(140, foot - 260);
      const middle = x + (lean * (foot - y)) / (foot + 40);
      painting.shape(
        blob([
          [middle - wide * 0.24, y],
          [middle, y - wide * 0.2],
          [middle + wide * 0.24, y],
          [middle, y + wide * 0.16],
        ]),
        dark,
        0.95,
        1,
      );
    }
    // The twigs reach up to 3.6 widths from the middle, so they need a layer that is not clipped
    // to the trunk.
    painting.layer();
    for (let i = 0; i < 5; i += 1) {
      const y = chance.between(60, foot * 0.55);
      const side = chance.pick([-1, 1]);
      const middle = x + (lean * (foot - y)) / (foot + 40);
      painting.stroke(
        [
          [middle + side * wide * 0.4, y],
          [middle + side * wide * 1.6, y - 66],
          [middle + side * wide * chance.between(2.2, 3.6), y - 150],
        ],
        { brush: '软笔 毛笔', color: dark, size: wide * 0.16, pressure: pressures.flick },
      );
    }
  };
  // Scatters leaves over the current layer. The power of 1.7 crowds them at the top, thinning out
  // down to low, and each leaf is a half-pixel stroke that leaves one print of the image.
  const leafy = (count: number, size: number, low: number) => {
    for (let i = 0; i < count; i += 1) {
      const [x, y] = [chance.between(-20, 1100), chance.part() ** 1.7 * low];
      painting.stroke(trace(x, y, x + 0.5, y), {
        color: ramp(['#b8501c', '#ee9424', '#ffc63c', '#ffe88c'], chance.part()),
        size: size * chance.between(0.7, 1.4),
        settings: { image: 'my_head_005.png', imgRotate: 2 },
      });
    }
  };
  for (const [x, foot, wide] of [
    [420, 1090, 22],
    [520, 1080, 17],
    [650, 1086, 20],
    [760, 1094, 26],
    [300, 1096, 25],
    [590, 1082, 14],
    [880, 1100, 28],
    [190, 1100, 26],
  ] as const)
    birch(x, foot, wide, 0.15);
  // Drawn between two groups of trees, so these leaves cover the far trunks and are covered by the
  // nearer ones. They land on the unclipped layer that the last birch left open.
  leafy(320, 30, 640);
  for (const [x, foot, wide] of [
    [240, 1150, 50],
    [840, 1160, 54],
    [710, 1126, 36],
    [370, 1130, 38],
  ] as const)
    birch(x, foot, wide, 0.6);
  leafy(260, 42, 520);
  for (const [x, foot, wide] of [
    [80, 1300, 104],
    [985, 1340, 118],
  ] as const)
    birch(x, foot, wide, 1);
  leafy(190, 62, 330);
  painting.layer();
  // Fallen leaves grow from 4 to 17 with nearness, and their length varies more close by.
  for (let i = 0; i < 340; i += 1) {
    const near = chance.part();
    const [x, y] = [chance.between(0, 1080), 1110 + near * 330];
    painting.stroke(trace(x, y, x + chance.near(12) * near + 3, y + 2), {
      color: ramp(['#a8431c', '#e8842c', '#ffc548', '#ffe694'], chance.part()),
      size: lerp(4, 17, near),
    });
  }
  for (let i = 0; i < 30; i += 1) {
    const [x, y, turn] = [chance.between(60, 1020), chance.between(380, 1080), chance.between(0, 6)];
    painting.stroke(trace(x, y, x + Math.cos(turn) * 12, y + Math.sin(turn) * 9), {
      brush: '硬笔 钢笔',
      color: chance.pick(['#ffd054', '#f29a34', '#fff0b0']),
      size: 14,
      pressure: pressures.swell,
    });
  }
  // A red coat on the path
  painting
    .shape(blob(dots('-19,0 -17,-52 0,-66 17,-52 21,0', 552, 1150)), '#cf3a34')
    .shape(ellipse(552, 1076, 12, 13), '#3a2a2c')
    .shape(ellipse(552, 1071, 13, 9), '#fff2dc');
  painting
    .stroke(dots('546,1150 545,1172'), { color: '#33303c', size: 7 })
    .stroke(dots('558,1150 560,1172'), { color: '#33303c', size: 7 });
  return painting;
}

/**
 * Holds the functions themselves, so a picture is painted only when its function is called. The
 * keys keep this order when they are listed.
 */
export const pictures = { canalTown, birchForest, sunsetSea, summerClouds, snowLake, canolaField };
