/*
 * Paints eight square portraits of 360 by 360 pixels from one shared face. portrait draws disc,
 * back hair, neck, coat, face, features and front hair in that order, and the entries at the end
 * give it colours, hair outlines and a mood. Whatever is special about a figure, such as a hat or
 * a beard, comes from its more callback, which runs last and therefore lies over the finished
 * head. The outlines are absolute page positions around a face centred on x = 180, so moving the
 * face means moving them too.
 */
import { Chance, noise } from './studio/chance.ts';
import { mix, tone, type Paint } from './studio/color.ts';
import { Painting, pressures } from './studio/painting.ts';
import { blob, curve, dots, ellipse, type Point, trace } from './studio/shapes.ts';

const pen = '硬笔 钢笔';

interface Looks {
  readonly ground: Paint;
  readonly shape: Paint;
  readonly skin: Paint;
  readonly hair: Paint;
  readonly coat: Paint;
  /** The hair behind the head, and in front of it. */
  readonly back?: Point[];
  /**
   * Serves twice: as the hair itself and, shifted, as the shadow it casts on the face.
   */
  readonly front: Point[];
  /**
   * wink closes the right-hand eye and leaves the other open. laugh has its own mouth; the other
   * three moods share one.
   */
  readonly mood: 'smile' | 'laugh' | 'calm' | 'wink';
  /**
   * Gets the painting with a fresh, unclipped layer on top, so it can draw past the outline of the
   * hair.
   */
  readonly more?: (painting: Painting) => void;
}

/** A profile picture in the style of a small self-portrait. */
function portrait({ ground, shape, skin, hair, coat, back, front, mood, more }: Looks): Painting {
  const painting = new Painting(360, 360, ground);
  const chance = new Chance(5);
  painting.layer().shape(ellipse(180, 176, 150), shape);
  // Must come before neck, coat and face, which cover the middle of it.
  if (back) painting.shape(blob(back), hair);
  painting.shape(blob(dots('152,214 208,214 212,270 180,284 148,270')), tone(skin, -0.06));
  painting.layer().shape(blob(dots('30,380 52,306 130,268 180,282 230,268 308,306 330,380')), coat);
  // Clipping to the coat lets the pencil lines run from x = 20 to 340 without showing beside the
  // shoulders.
  painting.layer({ clip: true });
  for (let y = 270; y < 360; y += 14)
    painting.stroke(trace(20, y, 180, y + 12, 340, y), {
      brush: '铅笔 6B铅笔',
      color: tone(coat, 0.07),
      size: 9,
      opacity: 0.7,
    });
  painting.layer();
  // The ears are centred on x = 106 and 254, the edges of the face, so the face painted next hides
  // their inner halves.
  for (const side of [-1, 1]) painting.shape(ellipse(180 + side * 74, 172, 13, 18), tone(skin, -0.03));
  const face = blob(dots('106,150 112,104 180,82 248,104 254,150 244,206 212,244 180,252 148,244 116,206'));
  painting.shape(face, skin);
  // The hair outline, moved 3 right and 10 down, is clipped to the ears and face below and so
  // leaves a shadow under the fringe. The hair itself follows later and covers the upper part of
  // it.
  painting.layer({ clip: true }).shape(
    blob(front).map(([x, y]): Point => [x + 3, y + 10]),
    tone(skin, -0.13, 1.3),
    0.7,
    4,
  );
  for (const side of [-1, 1])
    painting.stroke(trace(180 + side * 46 - 4, 200, 180 + side * 46 + 4, 200), {
      brush: '软笔 基础',
      color: '#f0776c',
      size: 38,
      opacity: 0.5,
    });
  painting.layer();
  const ink = '#2c2430';
  for (const side of [-1, 1]) {
    const x = 180 + side * 34;
    // The eyes sit at x = 146 and 214, and side > 0 is the right-hand one. An arc that rises in
    // the middle makes a laughing eye, one that sinks a calm, closed eye.
    if (mood === 'laugh' || (mood === 'wink' && side > 0))
      painting.stroke(trace(x - 13, 178, x, 167, x + 13, 178), {
        brush: pen,
        color: ink,
        size: 6,
        pressure: pressures.swell,
      });
    else if (mood === 'calm')
      painting.stroke(trace(x - 13, 172, x, 180, x + 13, 172), {
        brush: pen,
        color: ink,
        size: 6,
        pressure: pressures.swell,
      });
    else
      painting
        .shape(ellipse(x, 174, 8, 10), ink)
        .stroke(trace(x - 2, 170, x - 1.5, 170), { color: '#ffffff', size: 5 });
    // Adding side at one end and subtracting it at the other lowers the inner end of both brows:
    // the left one runs from 149 to 151, the right one from 151 to 149.
    painting.stroke(trace(x - 14, 150 + side, x, 144, x + 14, 150 - side), {
      brush: pen,
      color: mix(hair, ink, 0.4),
      size: 6,
      pressure: pressures.swell,
    });
  }
  painting.stroke(dots('180,186 185,198 178,200'), { brush: pen, color: tone(skin, -0.2), size: 4 });
  if (mood === 'laugh')
    painting
      .shape(blob(dots('162,212 180,216 198,212 192,230 180,235 168,230')), '#a83a44')
      .shape(blob(dots('166,213 180,217 194,213 190,219 170,219')), '#ffffff');
  else
    painting.stroke(dots('164,215 180,223 196,215'), {
      brush: pen,
      color: '#a83a44',
      size: 5,
      pressure: pressures.swell,
    });
  // Painted after eyes and brows, so a low fringe hides parts of them.
  painting.layer().shape(blob(front), hair);
  painting.layer({ clip: true });
  for (let i = 0; i < 26; i += 1) {
    const x = 96 + i * 6.8;
    // The strands spread from the crown: for x = 96 one starts at 146.4, passes 96 and ends at
    // 87.6. Noise varies how far down they reach.
    painting.stroke(trace(180 + (x - 180) * 0.4, 62, x, 104, x + (x - 180) * 0.1, 160 + 20 * noise(i, 1)), {
      brush: pen,
      color: tone(hair, 0.1),
      size: chance.between(2, 5),
      opacity: 0.6,
      pressure: pressures.swell,
    });
  }
  painting.layer();
  more?.(painting);
  return painting;
}

const glasses = (color: Paint) => (painting: Painting) => {
  // The rims are centred on the eyes, and the added point on the right closes the outline; the
  // bridge below spans the gap from 170 to 190.
  for (const x of [146, 214])
    painting.stroke([...ellipse(x, 174, 24, 22), [x + 24, 174]], { color, size: 5 });
  painting.stroke(dots('170,172 180,168 190,172'), { color, size: 5 });
};

export const pictures = {
  avatarField: () =>
    portrait({
      ground: '#cfe3c4',
      shape: '#f6d98c',
      skin: '#fbd9bf',
      hair: '#5a3a30',
      coat: '#4f8c6c',
      back: dots('92,120 180,56 268,120 282,230 250,290 110,290 78,230'),
      front: dots('98,170 96,110 130,66 180,54 236,68 264,112 262,172 244,128 200,112 168,128 122,126'),
      mood: 'smile',
      more: (painting) =>
        void painting
          .shape(ellipse(180, 84, 118, 22, -0.05), '#f2cf78')
          .shape(blob(dots('118,80 128,34 180,20 232,32 242,78 180,88')), '#f7dc92')
          .stroke(dots('120,76 180,86 242,74'), { color: '#d8584c', size: 10 }),
    }),
  avatarInk: () =>
    portrait({
      ground: '#ece3d0',
      shape: '#d8cdb6',
      skin: '#f0cba8',
      hair: '#c9c6c4',
      coat: '#33405a',
      front: dots('104,140 100,104 128,74 180,64 232,74 260,104 256,140 240,112 200,100 160,100 120,112'),
      mood: 'calm',
      more: (painting) => {
        glasses('#4a3a34')(painting);
        // The beard covers the mouth that portrait has drawn, so a new one is painted on top.
        painting
          .shape(blob(dots('150,212 180,206 210,212 204,246 180,282 156,246')), '#dedbd8')
          .stroke(dots('166,222 180,226 194,222'), { brush: pen, color: '#a8605c', size: 5 });
      },
    }),
  avatarNight: () =>
    portrait({
      ground: '#28346c',
      shape: '#5a4a9c',
      skin: '#f4cfb4',
      hair: '#1c2038',
      coat: '#20263f',
      front: dots(
        '98,150 92,100 126,58 188,50 246,68 268,118 262,152 236,118 214,134 186,104 150,130 124,116',
      ),
      mood: 'smile',
      more: (painting) => {
        painting.stroke(dots('92,176 96,84 180,40 264,84 268,176'), { color: '#f4664c', size: 13 });
        for (const x of [94, 266])
          painting.shape(ellipse(x, 180, 19, 28), '#f4664c').shape(ellipse(x, 180, 9, 17), '#ffb49c');
      },
    }),
  avatarSoda: () =>
    portrait({
      ground: '#ffd9a0',
      shape: '#ff9f4c',
      skin: '#fde0c8',
      hair: '#e0783c',
      coat: '#fff4e0',
      back: dots('62,150 90,110 110,190 96,270 52,250 40,200'),
      front: dots(
        '98,168 96,108 132,66 180,56 232,68 264,108 262,168 240,126 206,136 180,122 150,136 120,126',
      ),
      mood: 'laugh',
      more: (painting) => {
        // back holds a single outline, used for the left bunch. This is its mirror image about x =
        // 180, painted in front of the head instead of behind it.
        painting.shape(blob(dots('298,150 270,110 250,190 264,270 308,250 320,200')), '#e0783c');
        for (const x of [84, 276])
          painting
            .shape(ellipse(x, 134, 17), '#ffcf3c')
            .shape(ellipse(x, 134, 11), '#fff0b8')
            .shape(ellipse(x, 134, 8), '#ffb02c');
      },
    }),
  avatarDew: () =>
    portrait({
      ground: '#d4e4ee',
      shape: '#f4dce4',
      skin: '#fde2d2',
      hair: '#3a3a52',
      coat: '#8fb0d8',
      back: dots('96,110 180,56 264,110 276,220 262,310 98,310 84,220'),
      front: dots(
        '98,176 96,110 130,66 180,56 232,66 264,110 262,176 250,130 220,104 180,92 140,104 110,130',
      ),
      mood: 'calm',
      more: (painting) => {
        for (const [x, y, size, color] of [
          [108, 96, 13, '#f4a0b4'],
          [130, 78, 16, '#ffffff'],
          [154, 68, 11, '#f4a0b4'],
        ] as const) {
          // 1.257 radians is a fifth of a turn, so the five petals close the circle.
          for (let i = 0; i < 5; i += 1)
            painting.stroke(
              trace(x, y, x + Math.cos(i * 1.257) * size * 0.7, y + Math.sin(i * 1.257) * size * 0.7),
              { color, size: size * 0.9 },
            );
          painting.stroke(trace(x, y, x + 0.5, y), { color: '#f2c04c', size: size * 0.6 });
        }
      },
    }),
  avatarPencil: () =>
    portrait({
      ground: '#f2eee6',
      shape: '#d8d4cc',
      skin: '#f6d2b6',
      hair: '#2f2a2c',
      coat: '#6c7078',
      front: dots(
        '96,158 90,104 118,60 150,72 176,46 206,70 240,54 268,110 264,156 238,122 210,130 188,112 160,132 130,114',
      ),
      mood: 'smile',
      more: (painting) => {
        glasses('#2c2430')(painting);
        painting
          .stroke(dots('250,120 306,52'), { color: '#f2b63c', size: 15 })
          .stroke(dots('300,60 309,49'), { color: '#e8808c', size: 15 })
          .stroke(dots('252,118 246,126'), { color: '#f4dcb8', size: 10 });
      },
    }),
  avatarSquare: () =>
    portrait({
      ground: '#2c7a7b',
      shape: '#eeb04c',
      skin: '#e8b48c',
      hair: '#1f2747',
      coat: '#e8674f',
      front: dots('104,124 108,84 180,64 252,84 256,124 220,104 180,100 140,104'),
      mood: 'wink',
      more: (painting) => {
        // The beard hides the mouth; the skin-coloured ellipse opens a gap in it for the new one.
        painting
          .shape(
            blob(
              dots(
                '112,198 130,206 156,208 180,204 204,208 230,206 248,198 238,232 206,258 180,264 154,258 122,232',
              ),
            ),
            '#1f2747',
          )
          .shape(ellipse(180, 220, 22, 9), '#e8b48c')
          .stroke(dots('166,219 180,225 194,219'), { brush: pen, color: '#8c2c30', size: 5 });
        painting
          .shape(ellipse(176, 74, 92, 30, -0.08), '#e8674f')
          .stroke(dots('180,48 186,32'), { color: '#e8674f', size: 8 });
      },
    }),
  avatarDeer: () =>
    portrait({
      ground: '#f7c9b4',
      shape: '#f2e2c4',
      skin: '#fbdcc4',
      hair: '#7a4a3a',
      coat: '#a83a4c',
      back: dots('86,130 180,52 274,130 288,210 262,262 98,262 72,210'),
      front: dots(
        '100,150 96,106 130,66 180,54 232,66 264,106 260,150 256,134 226,138 180,134 134,138 104,134',
      ),
      mood: 'smile',
      more: (painting) => {
        for (const side of [-1, 1]) {
          // Offsets are measured from the middle line: 44,72 becomes 136,72 and 224,72.
          const at = (points: readonly Point[]) => points.map(([x, y]): Point => [180 + side * x, y]);
          painting
            .stroke(at(dots('44,72 56,40 50,10')), { color: '#8c5a3c', size: 9 })
            .stroke(at(dots('55,42 78,28 82,10')), { color: '#8c5a3c', size: 8 });
          painting
            .stroke(at(curve(dots('60,202 62,202'))), { color: '#c9695a', size: 4 })
            .stroke(at(dots('48,208 48.5,208')), { color: '#c9695a', size: 4 });
        }
      },
    }),
};
