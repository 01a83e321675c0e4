/*
 * Builds four pictures, each in a function that makes its own Painting, paints from the background
 * forward and returns it. Later shapes and layers cover earlier ones, so the order of calls
 * decides what stands in front. Within a function, loops and helpers share one Chance, so adding,
 * dropping or moving a draw changes what later draws are used for. The two scenes with water first
 * finish what is to be mirrored, take a reader of it with `look()`, and hand that to `repaint` as
 * the source of colour. Helpers such as `wall`, `walker`, `tower` and `at` turn local measures
 * into picture points.
 */
import { Chance, fractalNoise, noise } from './studio/chance.ts';
import { lerp, mix, ramp, smoothstep, tone, type Color, type Paint } from './studio/color.ts';
import { Painting, pressures } from './studio/painting.ts';
import { repaint } from './studio/repaint.ts';
import { dots, blob, box, ellipse, put, type Point, trace } from './studio/shapes.ts';
import { glow } from './studio/touches.ts';

const pen = '硬笔 钢笔';

/** The characters on shop signs, as strokes in a square of 100 × 100. */
const names = ['一口米', '山月', '日月', '大山', '米', '木', '一口', '山口'];
/**
 * Each string is one stroke, and the square is centred on 0,0 with y growing downwards, so the
 * coordinates stay within about -50 to 50. Every character used in `names` needs an entry here,
 * because the lookup asserts that it exists and then loops over the result.
 */
const strokesOf: Readonly<Record<string, readonly string[]>> = {
  一: ['-46,0 46,0'],
  口: ['-34,-32 34,-32 34,34 -34,34 -34,-32'],
  日: ['-28,-44 28,-44 28,46 -28,46 -28,-44', '-28,0 28,0'],
  月: ['-24,-46 26,-46 26,46 14,42', '-24,-46 -26,14 -38,46', '-24,-16 26,-16', '-24,12 26,12'],
  山: ['0,-46 0,36', '-40,-10 -40,36 40,36 40,-10'],
  大: ['-44,-14 44,-14', '0,-48 -4,-4 -40,46', '0,-10 14,16 44,46'],
  木: ['-44,-18 44,-18', '0,-48 0,48', '-2,-16 -42,30', '2,-16 42,30'],
  米: ['-44,-4 44,-4', '0,-48 0,48', '-30,-38 -14,-18', '30,-38 14,-18', '-4,0 -40,38', '4,0 40,38'],
};

/** A narrow street on a rainy evening, with neon signs, umbrellas and reflections. */
function rainyStreet(): Painting {
  const [width, height] = [1080, 1620];
  const chance = new Chance(18);
  const draft = new Painting(width, height, '#171a3a');
  // The point where the street ends: walls, awnings, the far glow and the edge of the wet ground
  // are all measured from it.
  const [vx, vy] = [560, 830];
  draft
    .layer()
    .fill((x, y) =>
      ramp(
        ['#151a40', '#2d2a62', '#6a4484', '#c46a86'],
        y / vy + 0.1 * (fractalNoise(x / 200, y / 200, 3) - 0.5),
      ),
    );
  // Walls run from the edge of the picture to the end of the street; `way` is 0 at the viewer
  const wall = (side: -1 | 1, way: number, up: number): Point => {
    // Scale by distance. At way 0 it is 1, so the foot of the right wall is at x 1180, y 1080; at
    // way 1 it is 1/6, which gives about x 663, y 872. Values must stay above -0.2, where the
    // divisor reaches zero.
    const near = 1 / (1 + way * 5);
    return [vx + side * 620 * near, vy + 250 * near - up * 1250 * near];
  };
  for (const side of [-1, 1] as const) {
    // Borders between houses, far to near, so that nearer fronts cover farther ones. The last
    // border lies behind the viewer: at -0.14 the scale is about 3.3, which carries the nearest
    // front well past the picture's edge.
    const blocks = [1, 0.86, 0.7, 0.52, 0.36, 0.2, 0.06, -0.14];
    for (let i = 0; i < blocks.length - 1; i += 1) {
      const [far, near] = [blocks[i]!, blocks[i + 1]!];
      const high = chance.between(0.66, 1.06);
      // Distance haze: the farthest house takes 42% of the pale mauve, the nearest, with far =
      // 0.06, about 2.5%.
      const color = mix(chance.pick(['#2a2c58', '#3b2d5e', '#23365c', '#462f58']), '#a0628c', far * 0.42);
      draft.shape(
        [wall(side, far, high), wall(side, near, high), wall(side, near, -0.02), wall(side, far, -0.02)],
        color,
      );
      // Floors begin at 0.24 to stay clear of the shop, which reaches 0.16, and the awning, which
      // reaches 0.21.
      for (let floor = 0.24; floor < high - 0.05; floor += 0.1) {
        for (let window = 0.08; window < 0.9; window += 0.2) {
          // Window edges are interpolated along the depth of the street and not in pixels, so
          // `wall` makes them narrower with distance.
          const [a, b] = [lerp(far, near, window), lerp(far, near, window + 0.13)];
          // About 45% of the windows are lit. A colour is drawn for those alone, so changing this
          // share also shifts the draws for everything after it.
          const light =
            chance.part() < 0.45
              ? chance.pick(['#ffd98a', '#ffb869', '#ffe9bc', '#9fd6e8'])
              : tone(color, -0.05);
          draft.shape(
            [
              wall(side, a, floor + 0.06),
              wall(side, b, floor + 0.06),
              wall(side, b, floor),
              wall(side, a, floor),
            ],
            light,
            0.92,
          );
        }
      }
      // A lit shop below
      const shop = chance.pick(['#ffcf7a', '#ffb15c', '#ffe2a8', '#f98f6a', '#8ee0dc']);
      draft.shape(
        [
          wall(side, lerp(far, near, 0.08), 0.16),
          wall(side, lerp(far, near, 0.92), 0.16),
          wall(side, lerp(far, near, 0.92), 0),
          wall(side, lerp(far, near, 0.08), 0),
        ],
        shop,
      );
      for (const part of [0.3, 0.5, 0.7])
        draft.shape(
          [
            wall(side, lerp(far, near, part), 0.16),
            wall(side, lerp(far, near, part + 0.02), 0.16),
            wall(side, lerp(far, near, part + 0.02), 0),
            wall(side, lerp(far, near, part), 0),
          ],
          '#4b2c48',
        );
      const awning = chance.pick(['#d8434e', '#2f7f8c', '#e07a3c', '#5a4a9c']);
      // Here `near` is a depth along the street, not the scale of the same name in `wall`. The
      // outer edge of the awning is therefore moved towards the middle by 46 divided by 1 + depth
      // * 5: about 8 pixels at depth 1 and 35 at depth 0.06.
      const [p, q] = [wall(side, far, 0.21), wall(side, near, 0.21)];
      const [r, s] = [wall(side, near, 0.15), wall(side, far, 0.15)];
      draft.shape(
        [p, q, [r[0] - (side * 46) / (1 + near * 5), r[1]], [s[0] - (side * 46) / (1 + far * 5), s[1]]],
        awning,
      );
    }
  }
  // Signs hang out over the street
  const signs: (readonly [x: number, y: number, wide: number, high: number, color: string])[] = [
    [842, 330, 84, 290, '#ff4f6e'],
    [176, 420, 92, 250, '#35d6d0'],
    [744, 560, 52, 160, '#ffd23c'],
    [306, 594, 56, 170, '#ff7ab8'],
    [668, 664, 32, 90, '#6fe0ff'],
    [396, 690, 32, 100, '#ffa23c'],
    [910, 690, 130, 64, '#b47aff'],
    [70, 742, 150, 70, '#ff8a3c'],
  ];
  // The glow goes down before the sign itself, so the board stays sharp on top of it. The coloured
  // face is inset by 5 on each side, which leaves a dark rim: a board of 84 × 290 gets a face of
  // 74 × 280.
  for (const [x, y, wide, high, color] of signs) {
    draft.within([box(0, 0, width, height)], () =>
      glow(draft, [x + wide / 2, y + high / 2], Math.max(wide, high) * 0.95, color, 0.42),
    );
    draft.shape(box(x, y, wide, high), '#241f44').shape(box(x + 5, y + 5, wide - 10, high - 10), color);
  }
  glow(draft, [vx, vy + 10], 190, '#ffd0a0', 0.85);
  // Taken once the draft is complete, since `wet` reads both the street and its reflection from
  // it. The draft serves as a source of colour; the picture that is returned is a second Painting.
  const look = draft.look();
  const ground = vy + 36;
  // Colour of the finished scene at a point. Above the edge of the ground it is the draft
  // unchanged; below, it is the draft mirrored at that edge. The edge is a shallow V around the
  // end of the street, at y 866 in the middle and 1066 at x = 0, so reflections start near the
  // foot of the walls.
  const wet = (x: number, y: number): Color => {
    if (y < ground + (250 * Math.abs(x - vx)) / 700) return look(x, y);
    const edge = ground + (250 * Math.abs(x - vx)) / 700;
    const down = y - edge;
    // Sideways ripple that widens with depth: the factor is 10 pixels at the edge and 70 at 500
    // below it. Dividing y by far less than x makes the ripples wide and flat.
    const shake = (noise(x / 60, y / 7, 5) - 0.5) * (10 + down * 0.12);
    let [r, g, b] = [0, 0, 0];
    // Averages five samples, 4 pixels apart sideways and at growing heights, to smear the
    // reflection upright. With down = 100 they lie 72, 82, 92, 102 and 112 above the edge.
    for (let i = 0; i < 5; i += 1) {
      const part = look(x + shake + (i - 2) * 4, edge - down * (0.72 + i * 0.1));
      [r, g, b] = [r + part[0] / 5, g + part[1] / 5, b + part[2] / 5];
    }
    // Darkens the water by 30 to 55%, in patches, so that the street looks unevenly wet.
    return mix([r, g, b], '#1c2148', 0.3 + 0.25 * smoothstep(0.4, 0.7, fractalNoise(x / 130, y / 40, 12)));
  };
  const painting = new Painting(width, height, '#171a3a');
  repaint(painting.layer(), wet, {
    brush: '软笔 水粉',
    sizes: [70, 32, 15, 9],
    length: 3.6,
    care: 0.15,
    vivid: 0.03,
    // On the nearer part of the street strokes run upright like long reflections, with some
    // patches lying flat. Elsewhere undefined leaves the direction to `repaint`.
    direction: (x, y) =>
      y > ground + 120 + (250 * Math.abs(x - vx)) / 700
        ? noise(x / 50, y / 50, 2) < 0.6
          ? Math.PI / 2
          : 0
        : undefined,
  });
  // The writing on the signs
  painting.layer();
  // Lettering comes after the repaint, so the broad brushes cannot dissolve it. Signs and names
  // are paired by position, so a new sign needs a name at the same index.
  for (const [index, [x, y, wide, high, color]] of signs.entries()) {
    const name = names[index]!;
    const isTall = high > wide;
    const size = Math.min(wide, high) * 0.62;
    for (const [place, sign] of name.split('').entries()) {
      // Puts each character in the middle of its equal share of the sign. Three characters on the
      // first sign, 290 high from y 330, land at about 378, 475 and 572; a wide sign divides its
      // width in the same way.
      const part = (place + 0.5) / name.length;
      const [cx, cy] = isTall ? [x + wide / 2, y + part * high] : [x + part * wide, y + high / 2];
      for (const line of strokesOf[sign]!) {
        painting.stroke(put(dots(line), cx, cy, size / 100), {
          color: mix(color, '#ffffff', 0.85),
          size: size / 8,
          isStraight: true,
        });
      }
    }
  }
  // People on their way home
  const walker = (x: number, foot: number, size: number, color: string, coat: string) => {
    // A walker is drawn around the point between the feet, with negative y upwards, then scaled
    // and moved into place.
    const at = (points: Point[]) => put(points, x, foot, size);
    // The reflection lies below the feet, at positive y. It gets a fainter layer of its own, and
    // the body follows on a fresh layer at full strength.
    painting.layer({ opacity: 0.55 });
    painting
      .shape(at(dots('-70,6 70,6 44,270 -36,290')), coat, 0.7, 9)
      .shape(at(ellipse(0, 300, 116, 60)), color, 0.6, 12);
    painting.layer();
    for (const side of [-1, 1])
      painting.stroke(at(trace(side * 13, -86, side * 17, -40, side * 21, 2)), {
        color: '#14152e',
        size: 21 * size,
      });
    painting.shape(at(blob(dots('-36,-236 36,-236 52,-150 50,-64 -50,-64 -52,-150'))), (u) =>
      mix(coat, '#14152e', smoothstep(-50, 60, u - x) * 0.6),
    );
    painting.shape(at(ellipse(0, -262, 24, 27)), '#1a1730');
    const canopy = at(
      blob(
        dots(
          '-150,-262 -118,-338 -50,-386 0,-396 50,-386 118,-338 150,-262 100,-276 50,-264 0,-276 -50,-264 -100,-276',
        ),
      ),
    );
    // Dividing by size brings the offset back to local units, so each umbrella runs through the
    // same shades whatever its scale: from about 0.05 at the left rim to 0.95 at the right.
    painting.shape(canopy, (u) => mix(tone(color, 0.1), tone(color, -0.22), (u - x) / size / 330 + 0.5));
    for (const u of [-50, 0, 50])
      painting.stroke(at(trace(0, -394, u * 0.7, -340, u, -268)), {
        brush: pen,
        color: tone(color, -0.2),
        size: 5 * size,
      });
    painting.stroke(at(dots('-140,-272 -108,-334 -44,-380')), {
      brush: pen,
      color: '#ffe2c4',
      size: 8 * size,
      opacity: 0.8,
      pressure: pressures.swell,
    });
  };
  // Far to near, with foot and size growing together. The last walker must come last, as the big
  // umbrella reaches up over the legs of the first.
  walker(646, 960, 0.34, '#35b8c0', '#3a3a6c');
  walker(470, 1004, 0.46, '#f2b63c', '#4a3260');
  walker(640, 1310, 1.02, '#e8384f', '#2a3264');
  painting.layer({ blend: 'screen', opacity: 0.5 });
  for (let i = 0; i < 420; i += 1) {
    // Rain starts partly outside the picture so that the edges do not look empty. Each drop moves
    // left by 13% of its length as it falls.
    const [x, y, length] = [chance.between(-20, 1100), chance.between(-40, 1600), chance.between(24, 92)];
    painting.stroke(trace(x, y, x - length * 0.13, y + length), {
      color: '#bcd0f4',
      size: chance.between(1.5, 3.5),
      opacity: chance.between(0.3, 0.9),
    });
  }
  return painting;
}

/** A city on a river at dusk. */
function eveningSkyline(): Painting {
  const [width, height, shore] = [1440, 900, 640];
  const painting = new Painting(width, height, '#f2a480');
  const chance = new Chance(44);
  // The sky reaches its last colour at the shore, and the clamp holds it there below. Cloud bands
  // are stretched sideways by the unequal divisors, fade in between y 40 and 260, and cover at
  // most 55% of the sky colour.
  painting.layer().fill((x, y) => {
    const base = ramp(
      ['#2a3a78', '#5a5aa4', '#b06fa4', '#f08f86', '#ffc48a', '#ffe2b0'],
      Math.min(1, y / shore),
    );
    const band = smoothstep(0.54, 0.7, fractalNoise(x / 300, y / 34, 6)) * smoothstep(40, 260, y) * 0.55;
    return mix(base, ramp(['#4a4a8c', '#d87a94', '#ffb28a'], y / shore), band);
  });
  // The sun comes before the towers so that they can stand in front of it.
  painting.shape(ellipse(980, 512, 62), '#fff3d0', 0.95, 2);
  const tower = (
    x: number,
    wide: number,
    high: number,
    kind: number,
    dark: Color,
    lit: Paint,
    share: number,
  ) => {
    const top = shore - high;
    // The wall goes 4 pixels below the shore so that no gap shows there; the dark line along the
    // bank later covers the join.
    painting.shape(box(x, top, wide, high + 4), (u) =>
      mix(tone(dark, 0.06), tone(dark, -0.03), (u - x) / wide),
    );
    // `kind` picks the roof: 1 is a point, 2 a mast with a red light, 3 two stepped blocks, 4 a
    // dome, and 0 stays flat.
    if (kind === 1)
      painting.shape(
        trace(x + wide * 0.2, top + 1, x + wide * 0.5, top - wide * 0.7, x + wide * 0.8, top + 1),
        dark,
      );
    if (kind === 2)
      painting
        .stroke(trace(x + wide / 2, top, x + wide / 2, top - 64), { color: dark, size: 5 })
        .stroke(trace(x + wide / 2, top - 64, x + wide / 2 + 0.5, top - 64), { color: '#ff5a5a', size: 7 });
    if (kind === 3)
      painting
        .shape(box(x + wide * 0.18, top - 26, wide * 0.64, 28), dark)
        .shape(box(x + wide * 0.34, top - 46, wide * 0.32, 22), dark);
    // The lower half of the ellipse falls on the tower in nearly the same colour, so it reads as a
    // dome.
    if (kind === 4) painting.shape(ellipse(x + wide / 2, top, wide / 2, wide * 0.42), dark);
    const [gapX, gapY] = [11, 14];
    for (let v = top + 12; v < shore - 12; v += gapY)
      for (let u = x + 7; u < x + wide - 9; u += gapX)
        if (chance.part() < share)
          painting.stroke(dots('0,0 4.5,0', u, v), {
            color: mix(lit, chance.pick(['#fff3c8', '#ffb45c', '#a8e0f0']), chance.part() * 0.6),
            size: 5,
            opacity: chance.between(0.5, 1),
          });
  };
  // Three rows from back to front. They grow darker and have more lit windows as they come closer,
  // which gives the depth.
  for (const [dark, lit, least, most, share] of [
    ['#b37a9c', '#ffd0a0', 90, 230, 0.12],
    ['#6d5a94', '#ffd48a', 120, 330, 0.34],
    ['#2f3468', '#ffdc94', 60, 250, 0.5],
  ] as const) {
    painting.layer();
    // The step is at least 48 - 8 = 40, so the loop ends. A negative gap lets neighbours overlap;
    // starting at -20 and running until x passes the width fills both edges.
    for (let x = -20; x < width;) {
      const wide = chance.between(48, 104);
      // Is 1 at x = 560 and falls to about 0.02 at the right edge, so the skyline rises towards
      // the landmark. In the front row a tower there with a draw of 0.5 gets 0.275 + 0.45 = 0.725
      // of the range, about 198 high.
      const middle = 1 - Math.abs(x - 560) / 900;
      tower(
        x,
        wide,
        lerp(least, most, chance.part() * 0.55 + 0.45 * middle),
        chance.whole(0, 4),
        mix(dark, dark, 0),
        lit,
        share,
      );
      x += wide + chance.between(-8, 20);
    }
  }
  // The town's landmark
  const [tx, base] = [596, shore];
  painting.layer().stroke(dots('0,0 0,-480', tx, base), {
    color: '#3a3470',
    size: 19,
    // The stroke starts at the ground, so the pressure falls from full at the foot to 28% at the
    // tip and the shaft tapers.
    pressure: (part) => 1 - 0.72 * part,
  });
  // Heights above the shore and radii of the three balls. Shading runs across each from its left
  // to its right edge, and the light line sags by 5 in the middle so that the ball looks round.
  for (const [y, size] of [
    [130, 44],
    [330, 29],
    [414, 13],
  ] as const)
    painting
      .shape(ellipse(tx, base - y, size), (x) => mix('#f0788c', '#5a3474', (x - tx + size) / size / 2))
      .stroke(trace(tx - size * 0.9, base - y + 3, tx, base - y + 8, tx + size * 0.9, base - y + 3), {
        color: '#ffe2a0',
        size: 4,
      });
  for (const side of [-1, 1])
    painting.stroke(trace(tx + side * 70, base, tx + side * 13, base - 118), { color: '#3a3470', size: 11 });
  // Reflections in the river
  const above = painting.look();
  painting.layer();
  repaint(
    painting,
    (x, y) => {
      const down = Math.max(0, y - shore);
      const shake = (noise(x / 50, y / 5, 8) - 0.5) * (8 + down * 0.2);
      // Samples 1.5 times as far above the shore as the point lies below it, which squeezes the
      // mirrored town: the bottom of the picture, 260 down, shows y 246. The dark blue share rises
      // on the way from 25 to 60%.
      return mix(above(x + shake, shore - 4 - down * 1.5), '#35407c', 0.25 + (0.35 * down) / 260);
    },
    {
      brush: '软笔 基础',
      sizes: [26, 11],
      length: 5,
      care: 0.12,
      direction: () => 0,
      // Keeps the repaint to the water, so the town above is left as painted.
      where: (_, y) => y > shore + 8,
      vivid: 0.03,
    },
  );
  for (let i = 0; i < 240; i += 1) {
    // The power draws the glints towards the shore: a draw of 0.5 becomes about 0.38. Lower ones
    // are longer and thicker, as they are closer to the viewer.
    const down = chance.part() ** 1.4;
    const [x, y] = [
      chance.part() < 0.4 ? 1010 + chance.near(110 + 180 * down) : chance.between(0, width),
      shore + 8 + down * 250,
    ];
    painting.stroke(trace(x - 10 - 26 * down, y, x + 10 + 26 * down, y), {
      brush: pen,
      color: chance.pick(['#ffe0a8', '#ffc08a', '#f6a0a8']),
      size: 2.5 + 3.5 * down,
      opacity: 0.85,
      pressure: pressures.swell,
    });
  }
  // Covers the strip between the foot of the towers and y 648, where the repainted water begins.
  painting.stroke(trace(-10, shore + 3, 1450, shore + 3), { color: '#232750', size: 9 });
  for (let x = 12; x < width; x += 34)
    painting.stroke(dots('0,-2 0.5,-2', x, shore), { color: '#ffe6a8', size: 6 });
  painting
    .layer()
    .shape(blob(dots('300,776 330,792 470,792 510,768 430,772 420,752 352,752 346,774')), '#1f2248')
    .shape(box(356, 758, 58, 12), '#ffd68a');
  // Broken dark lines below the boat stand for its reflection.
  for (let i = 0; i < 9; i += 1)
    painting.stroke(trace(310 + chance.near(40), 800 + i * 8, 490 + chance.near(40), 800 + i * 8), {
      brush: pen,
      color: '#232750',
      size: 5,
      opacity: 0.6,
      pressure: pressures.swell,
    });
  return painting;
}

/** A tent under the Milky Way. */
function starCamp(): Painting {
  const [width, height] = [1080, 1620];
  const painting = new Painting(width, height, '#0a1230');
  const chance = new Chance(77);
  // Signed distance from the middle of the Milky Way, in units of 250 pixels sideways. The middle
  // passes through 610,700 and leans: x is 932 at the top and about 334 at y 1300.
  const band = (x: number, y: number) => (x - 610 + (y - 700) * 0.46) / 250;
  painting.layer().fill((x, y) => {
    const base = ramp(['#070d26', '#101c48', '#1f3b70', '#3f6f92', '#94a88e'], y / 1330);
    const dust = fractalNoise(x / 230, y / 230, 4);
    // A bell curve that is 1 in the middle of the band and about 0.22 one unit away. The noise
    // shifts the distance first, so the edges become ragged.
    const way = Math.exp(-((band(x, y) + (dust - 0.5) * 1.4) ** 2) * 1.5);
    const color = ramp(
      ['#3b3f8c', '#8a6ab0', '#e0a8b8', '#ffe9d0'],
      way * (0.5 + 0.75 * fractalNoise(x / 90, y / 90, 9)),
    );
    // The dark dust lane is a much narrower bell, about 30 pixels left of the middle. It is
    // multiplied by `way` below, so it fades out together with the band.
    const lane = Math.exp(
      -((band(x, y) + 0.12 + (fractalNoise(x / 130, y / 130, 21) - 0.5) * 1.7) ** 2) * 22,
    );
    return mix(
      mix(base, color, way * 0.86 * (1 - smoothstep(900, 1330, y) * 0.7)),
      '#1a1a44',
      lane * way * 0.72,
    );
  });
  painting.layer({ blend: 'screen' });
  for (let i = 0; i < 2400; i += 1) {
    const isIn = chance.part() < 0.55;
    const y = chance.part() * 1300;
    // The middle line of `band`, solved for x, with scatter added. Change its slope or centre in
    // both places, or the dense stars will leave the glow.
    const x = isIn ? 610 - (y - 700) * 0.46 + chance.near(260) : chance.between(0, width);
    // The high power keeps nearly all stars small: a draw of 0.9 adds about 0.6, while one close
    // to 1 adds almost 9. The few above 7 get a halo and a cross of rays.
    const size = chance.part() ** 26 * 9 + chance.between(1.4, 3.4);
    painting.stroke(dots('0,0 0.5,0', x, y), {
      color: chance.pick(['#ffffff', '#cfe0ff', '#ffe6c8', '#ffd0d8']),
      size,
      opacity: chance.between(0.4, 1),
    });
    if (size > 7) {
      glow(painting, [x, y], size * 3.4, '#9fc0ff', 0.5);
      for (const [u, v] of [
        [size * 2.4, 0],
        [0, size * 2.4],
      ] as const)
        painting.stroke(trace(x - u, y - v, x + u, y + v), {
          brush: pen,
          color: '#ffffff',
          size: 2.5,
          pressure: pressures.swell,
        });
    }
  }
  painting.stroke(dots('170,210 330,330'), {
    brush: pen,
    color: '#ffffff',
    size: 6,
    pressure: pressures.press,
  });
  // Ridges from far to near, each lower in the picture and darker than the one before, so each
  // covers the foot of the last.
  for (const [y, high, color, seed] of [
    [1290, 190, '#24466a', 3],
    [1370, 150, '#163050', 8],
    [1450, 100, '#0c1c34', 12],
  ] as const) {
    // Points 10 pixels apart reach x 1090, and the outline closes at y 1640, so the ends and the
    // underside lie outside the picture.
    const ridge = Array.from({ length: 110 }, (_, i): Point => [
      i * 10,
      y - high * fractalNoise(i / 26, 1, seed, 5),
    ]);
    painting
      .layer()
      .shape([...ridge, [1090, 1640], [0, 1640]], (_, v) =>
        mix(color, tone(color, 0.07), smoothstep(y, y - high, v)),
      );
  }
  // Firs stand around the clearing
  const fir = (x: number, foot: number, high: number) => {
    painting.stroke(trace(x, foot, x, foot - high), { brush: pen, color: '#060e1e', size: high / 24 });
    // `part` runs from the tip down to the foot. The step of 11 / high keeps the branches 11
    // pixels apart on a fir of any height.
    for (let part = 0.03; part < 0.95; part += 11 / high)
      for (const side of [-1, 1]) {
        // Branches lengthen downwards: on a fir 300 high, halfway down, they reach between 20 and
        // about 40 pixels.
        const reach = high * 0.2 * part * chance.between(0.5, 1.15) + 5;
        painting.stroke(
          [
            [x, foot - high * (1 - part)],
            [x + side * reach * 0.7, foot - high * (1 - part) + reach * 0.3],
            [x + side * reach, foot - high * (1 - part) + reach * 0.56],
          ],
          { brush: pen, color: '#060e1e', size: high / 34 + 4, pressure: pressures.flick },
        );
      }
  };
  for (let i = 0; i < 24; i += 1) {
    const x = i < 12 ? chance.between(-30, 270) : chance.between(850, 1110);
    // Nearness to the picture's side, from about 0.1 at the clearing to 1 at the edge. It adds up
    // to some 330 or more in height, so the firs frame the tent and leave the sky open.
    const edge = i < 12 ? 1 - x / 300 : (x - 830) / 280;
    fir(x, 1500 + chance.near(26), chance.between(150, 240) + 330 * Math.max(0, edge));
  }
  painting.layer();
  const [x, y] = [560, 1486];
  glow(painting, [x, y - 30], 330, '#ffab4c', 0.55);
  // Just the top of the outline is rounded; the two points joined on afterwards give the tent a
  // straight floor. The light is centred 46 above the ground and cools towards the edges.
  painting.shape(
    blob(dots('-190,0 -110,-100 0,-176 110,-100 190,0', x, y)).concat(dots('190,8 -190,8', x, y)),
    (u, v) =>
      ramp(['#fff2b8', '#ffc860', '#f58a34', '#b8482c'], Math.hypot((u - x) / 190, (v - y + 46) / 150)),
  );
  for (const side of [-1, 1])
    painting.stroke(trace(x, y - 174, x + side * 100, y - 98, x + side * 186, y), {
      brush: pen,
      color: '#8c3424',
      size: 6,
    });
  painting
    .shape(dots('0,-160 50,6 -46,6', x, y), '#fff8dc', 0.92, 2)
    .stroke(dots('0,-162 -46,6', x, y), { color: '#b8482c', size: 5 });
  for (const side of [-1, 1])
    painting.stroke(trace(x + side * 120, y - 94, x + side * 270, y + 12), { color: '#c8a888', size: 2 });
  // Two people looking up
  for (const [u, turn, coat] of [
    [770, -0.2, '#d8584c'],
    [826, 0.1, '#4a86a8'],
  ] as const) {
    painting.shape(put(blob(dots('-20,0 -20,-46 0,-60 20,-46 24,0')), u, y + 8, 1, turn), (a) =>
      mix('#ffb060', coat, smoothstep(-14, 8, a - u)),
    );
    painting
      .shape(ellipse(u + turn * 40, y - 66, 17), '#2a2030')
      .stroke(trace(u + turn * 40 - 14, y - 72, u + turn * 40 - 15, y - 60), { color: '#ffc080', size: 4 });
  }
  // Painted after the tent and the people, so the uneven ground hides their straight lower edges.
  // The warm light fades with distance from the tent, faster downwards than sideways.
  painting.shape(
    [
      ...Array.from({ length: 110 }, (_, i): Point => [i * 10, 1488 + 16 * noise(i / 9, 2, 5)]),
      [1090, 1640],
      [0, 1640],
    ],
    (u, v) => mix('#0a1426', '#8a5a30', 0.75 * Math.exp(-(((u - x) / 260) ** 2) - ((v - 1490) / 46) ** 2)),
  );
  for (let i = 0; i < 380; i += 1) {
    const u = chance.between(-10, 1090);
    const v = chance.between(1500, 1630);
    // Blades near the tent and high on the bank catch most light. A further random factor for each
    // blade keeps neighbours from looking alike.
    const lit = Math.exp(-(((u - x) / 280) ** 2)) * smoothstep(1610, 1490, v);
    painting.stroke(
      trace(u, v, u + chance.near(9), v - 20, u + chance.near(22), v - chance.between(28, 56)),
      {
        brush: pen,
        color: mix('#07101e', '#f0a050', lit * chance.part()),
        size: 5,
        pressure: pressures.flick,
      },
    );
  }
  return painting;
}

/** A corner shop at night. */
function cornerShop(): Painting {
  const painting = new Painting(1080, 1080, '#22305e');
  const chance = new Chance(61);
  painting.layer().fill((x, y) => mix('#32437c', '#1a2450', Math.hypot(x - 540, y - 520) / 700));
  // Turns a place in the shop's space into a picture point, without perspective: x runs right and
  // down, z left and down, y straight up. The front corner of the shop, at(170, 0, 90), lands at
  // about 609,830.
  const at = (x: number, y: number, z: number): Point => [540 + (x - z) * 0.866, 700 + (x + z) * 0.5 - y];
  // The corners must follow the outline round; swapping two would make the sides cross.
  const quad = (
    a: Point,
    b: Point,
    c: Point,
    d: Point,
    paint: Paint | ((x: number, y: number) => Paint),
    opacity = 1,
  ) => painting.shape([a, b, c, d], paint, opacity);
  // A box from its corner with the lowest x, y and z. Just the top and the two sides that face the
  // viewer are painted, and nothing is sorted by depth, so boxes must be called from back to
  // front.
  const solid = (
    x: number,
    y: number,
    z: number,
    wide: number,
    high: number,
    deep: number,
    top: Paint,
    left: Paint,
    right: Paint,
  ) => {
    quad(
      at(x, y + high, z),
      at(x + wide, y + high, z),
      at(x + wide, y + high, z + deep),
      at(x, y + high, z + deep),
      top,
    );
    quad(
      at(x, y + high, z + deep),
      at(x + wide, y + high, z + deep),
      at(x + wide, y, z + deep),
      at(x, y, z + deep),
      left,
    );
    quad(
      at(x + wide, y + high, z),
      at(x + wide, y + high, z + deep),
      at(x + wide, y, z + deep),
      at(x + wide, y, z),
      right,
    );
  };
  painting.layer({ blend: 'multiply', opacity: 0.5 }).shape(ellipse(540, 800, 500, 230), '#0c1230', 1, 40);
  painting.layer();
  // The slab is 40 thick and starts at -40, which puts its surface at y = 0, the level on which
  // everything else stands.
  solid(-290, -40, -290, 580, 40, 580, '#5d6a9c', '#39467c', '#2b3566');
  for (let i = -5; i <= 5; i += 1) {
    painting.stroke([at(i * 56, 1, -288), at(i * 56, 1, 288)], { color: '#4e5b8e', size: 2.5 });
    painting.stroke([at(-288, 1, i * 56), at(288, 1, i * 56)], { color: '#4e5b8e', size: 2.5 });
  }
  // Light on the pavement
  painting
    .layer({ blend: 'screen', opacity: 0.75 })
    .shape([at(-230, 1, 90), at(170, 1, 90), at(230, 1, 286), at(-286, 1, 286)], '#c88f4c', 1, 26)
    .shape([at(170, 1, -230), at(286, 1, -270), at(286, 1, 150), at(170, 1, 90)], '#b07a44', 1, 20);
  painting.layer();
  // Bounds of the shop, shared by walls, shelves, frames, sign and roof. The viewer sees the wall
  // at z = `front` and the one at x = `right`.
  const [left, right, back, front, high] = [-230, 170, -230, 90, 236];
  // The room: two walls of glass, shelves behind them
  quad(at(left, high, front), at(right, high, front), at(right, 0, front), at(left, 0, front), (_, y) =>
    ramp(['#fff6cf', '#ffe09a', '#ffc56c'], (y - 400) / 420),
  );
  quad(at(right, high, back), at(right, high, front), at(right, 0, front), at(right, 0, back), (_, y) =>
    ramp(['#ffefbe', '#ffd488', '#f5b45c'], (y - 400) / 420),
  );
  const goods = ['#e8505b', '#3f9c8c', '#f2a53c', '#4a7ab8', '#ffffff', '#8c5aa8', '#7cc06c', '#f48fa4'];
  for (let row = 0; row < 4; row += 1) {
    const y = 26 + row * 42;
    // Goods start 130 from the left so that the door, which ends at 112, stays free. One upper
    // corner of each has a random height, which makes the row uneven.
    for (let x = left + 130; x < right - 14; x += 12)
      quad(
        at(x, y + chance.between(16, 28), front),
        at(x + 10, y + 24, front),
        at(x + 10, y, front),
        at(x, y, front),
        chance.pick(goods),
        0.9,
      );
    painting.stroke([at(left + 126, y - 2, front), at(right - 8, y - 2, front)], {
      color: '#c89050',
      size: 5,
    });
    // The side shelves run the full depth of the shop and are toned down slightly, in keeping with
    // the duller light on that wall.
    for (let z = back + 16; z < front - 14; z += 12)
      quad(
        at(right, y + chance.between(16, 28), z),
        at(right, y + 24, z + 10),
        at(right, y, z + 10),
        at(right, y, z),
        tone(chance.pick(goods), -0.05),
        0.88,
      );
    painting.stroke([at(right, y - 2, back + 12), at(right, y - 2, front - 8)], {
      color: '#b07c44',
      size: 5,
    });
  }
  // Door, frames, a clerk
  quad(
    at(left + 20, 178, front),
    at(left + 112, 178, front),
    at(left + 112, 0, front),
    at(left + 20, 0, front),
    '#fff3c8',
  );
  const [px, py] = at(left + 66, 0, front);
  painting
    .shape(blob(dots('-24,-4 -26,-70 0,-92 26,-70 24,6', px, py)), '#3f8c7c')
    .shape(ellipse(px, py - 108, 19, 21), '#f7d0b0')
    .shape(blob(dots('-21,-104 -20,-128 0,-136 21,-126 20,-106 0,-120', px, py)), '#3a2a30');
  // Frames come after the goods and the clerk, so both appear to be behind the glass. The bar at
  // 66 is the middle of the door and has a greyer colour.
  for (const x of [left, left + 18, left + 66, left + 114, left + 240, right])
    painting.stroke([at(x, high, front), at(x, 0, front)], {
      color: x === left + 66 ? '#9fb4c4' : '#e9eef2',
      size: 7,
    });
  for (const z of [back, back + 110, back + 220, front])
    painting.stroke([at(right, high, z), at(right, 0, z)], { color: '#c4ccd8', size: 7 });
  painting.stroke([at(left, 4, front), at(right, 4, front), at(right, 4, back)], {
    color: '#dfe4ea',
    size: 10,
    isStraight: true,
  });
  // The sign runs around the corner
  for (const [from, to, color] of [
    [high - 46, high + 30, '#f7f6ee'],
    [high - 46, high - 38, '#ef6a4c'],
    [high + 22, high + 30, '#2f9c84'],
  ] as const) {
    quad(at(left, to, front), at(right, to, front), at(right, from, front), at(left, from, front), color);
    quad(
      at(right, to, back),
      at(right, to, front),
      at(right, from, front),
      at(right, from, back),
      tone(color, -0.09),
    );
  }
  // 24 h
  const sign = (points: readonly (readonly [number, number])[]) =>
    painting.stroke(
      points.map(([u, v]) => at(-56 + u * 26, high - 34 + v * 26, front)),
      { color: '#e4572e', size: 8, isStraight: true },
    );
  sign(dots('0,2 1,2 1,1 0,1 0,0 1,0'));
  sign(dots('1.7,2 1.7,0.8 2.8,0.8'));
  sign(dots('2.5,2 2.5,0'));
  sign(dots('3.7,1.7 3.7,0'));
  sign(dots('3.7,0.9 4.4,0.9 4.4,0'));
  quad(
    at(left, high + 30, back),
    at(right, high + 30, back),
    at(right, high + 30, front),
    at(left, high + 30, front),
    '#8490bc',
  );
  // A smaller, darker panel one unit higher leaves a rim of 12 around the roof.
  quad(
    at(left + 12, high + 31, back + 12),
    at(right - 12, high + 31, back + 12),
    at(right - 12, high + 31, front - 12),
    at(left + 12, high + 31, front - 12),
    '#6672a4',
  );
  solid(-150, high + 30, -170, 90, 40, 70, '#c6cde0', '#98a2c4', '#7883ac');
  solid(30, high + 30, -140, 60, 30, 60, '#c6cde0', '#98a2c4', '#7883ac');
  // A drinks machine, a lamp, a tree, a bicycle
  solid(194, 0, -60, 66, 160, 76, '#f0f2f4', '#e4572e', '#b83c28');
  // The cans lie at z = 16, the front face of the machine, whose depth runs from -60 to 76 further
  // on.
  for (let row = 0; row < 3; row += 1)
    for (let i = 0; i < 4; i += 1)
      quad(
        at(202 + i * 14, 146 - row * 30, 16),
        at(212 + i * 14, 146 - row * 30, 16),
        at(212 + i * 14, 124 - row * 30, 16),
        at(202 + i * 14, 124 - row * 30, 16),
        chance.pick(goods),
      );
  painting.layer();
  const [lx, ly] = at(-262, 0, 190);
  painting.stroke(dots('0,0 0,-330 16,-372 60,-380', lx, ly), { color: '#1c2448', size: 11 });
  painting.shape(ellipse(lx + 72, ly - 374, 30, 12), '#fff2c0');
  painting
    .layer({ blend: 'screen', opacity: 0.5 })
    .shape(dots('46,-370 98,-370 190,26 -50,26', lx, ly), '#e0b060', 1, 16);
  glow(painting, [lx + 72, ly - 372], 110, '#ffdc90', 0.7);
  // Returns to a plain layer after the lamp's light; on the screen layer the dark bicycle would
  // hardly show.
  painting.layer();
  const [bx, by] = at(60, 0, 236);
  for (const u of [-44, 44])
    painting.stroke(ellipse(bx + u, by - 32 + u * 0.3, 30, 33).concat([[bx + u + 30, by - 32 + u * 0.3]]), {
      color: '#151c3c',
      size: 6,
    });
  painting.stroke(dots('-44,-45 -14,-82 30,-66 44,-20 0,-32 -14,-82', bx, by), {
    color: '#f4c84c',
    size: 7,
    isStraight: true,
  });
  painting
    .stroke(dots('30,-66 26,-96 46,-100', bx, by), { color: '#151c3c', size: 6 })
    .stroke(dots('-30,-92 0,-88', bx, by), { color: '#151c3c', size: 10 });
  const [cx, cy] = at(240, 0, 200);
  painting
    .shape(blob(dots('-16,0 -18,-30 -12,-48 12,-48 18,-26 16,0', cx, cy)), '#171a30')
    .shape(dots('-13,-44 -11,-64 0,-52 11,-64 13,-44', cx, cy), '#171a30')
    .stroke(dots('14,-4 34,-10 32,-32', cx, cy), { color: '#171a30', size: 6 });
  for (const u of [-5, 5])
    painting.stroke(trace(cx + u, cy - 42, cx + u + 0.5, cy - 42), { color: '#ffd868', size: 5 });
  // Last of all, a screen layer, which can lighten but not darken: it spreads the shop's warmth
  // over the finished scene and adds the stars.
  painting.layer({ blend: 'screen' });
  glow(painting, at(-30, 120, front), 420, '#c87838', 0.3);
  for (let i = 0; i < 46; i += 1)
    painting.stroke(
      [
        [chance.between(0, 1080), chance.between(0, 330)],
        [0, 0],
      ]
        .slice(0, 1)
        .flatMap(([x, y]): Point[] => trace(x!, y!, x! + 0.5, y!)),
      { color: '#dfe6ff', size: chance.between(2, 6), opacity: 0.8 },
    );
  return painting;
}

/**
 * The functions are passed on uncalled, so nothing is painted until a caller picks one by its key.
 */
export const pictures = { rainyStreet, eveningSkyline, starCamp, cornerShop };
