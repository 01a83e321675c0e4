import * as v from 'valibot';
import { engineError } from '../../../src/core/host/engine/errors.ts';
import { presetPath } from '../brushImages.ts';
import type { BrushChoice } from '../../../src/core/drawing/engine.ts';
import type { AppLink } from './appLink.ts';
import { flag, properties, size, takes } from './reading.ts';

/** The path of a built-in head (1) or texture (2). The name may include a folder. */
export async function resolveImagePath(name: string, type: number): Promise<string | null> {
  const file = name.slice(name.lastIndexOf('/') + 1);
  const kind = ({ 1: 'headImage', 2: 'bgTexture' } as const)[type];
  return (kind && (await presetPath(kind, file))) ?? null;
}

export async function chooseBrush(link: AppLink, settings: BrushChoice): Promise<void> {
  if (Object.keys(settings.properties).length === 0) {
    throw engineError('INVALID_ARGUMENT', 'The brush has no properties');
  }
  await link.engine.tools.brush.choose(settings);
  link.hasBrush = true;
}

const previewRequest = v.object({
  ...size.entries,
  properties,
  drawMode: v.optional(v.number(), 1),
  resetImage: flag,
  brushId: v.optional(v.union([v.string(), v.number()])),
});

/** Sends the picture as a notice, and answers afterwards, so that callers also hear of a failure. */
export function observeBrush(link: AppLink) {
  return takes(previewRequest, async ({ properties: brush, width, height, brushId }) => {
    const previewPNG = await link.engine.tools.brush.preview(brush, { width, height });
    const id = typeof brushId === 'string' ? Number(/\d+$/.exec(brushId)?.[0] ?? Number.NaN) : brushId;
    link.notify({
      type: 'brushPreviewReady',
      data: { brushId: Number.isNaN(id) ? brushId : id, previewPNG },
    });
  });
}

export const systemBrushes = [
  {
    groupId: '1007',
    name: 1007,
    brushes: [
      {
        brushId: '11001',
        name: 11001,
        image: 'blur_100.png',
        currentSize: 24,
        step: 0.08,
        opacity: 1,
        current: 1,
      },
      {
        brushId: '11076',
        name: 11076,
        image: 'blur_100.png',
        currentSize: 48,
        step: 0.08,
        opacity: 1,
        current: 1,
      },
    ],
  },
];
