import type { Brush } from '../model/brush.ts';
import { hardPens } from './builtIn/hardPens.ts';
import { pencils } from './builtIn/pencils.ts';
import { softPens } from './builtIn/softPens.ts';

export interface LibraryBrush {
  readonly brushId: string;
  readonly title: string;
  readonly settings: Brush;
}

export interface BrushGroup {
  readonly groupId: string;
  readonly title: string;
  readonly brushes: readonly LibraryBrush[];
}

export const isBuiltIn = (brushId: string) => brushId.startsWith('export_');

/** The largest size, and the smallest as a fraction of it. The default is 128. */
const sizes: Readonly<Record<string, readonly [max: number, min: number]>> = {
  export_硬笔_基础: [360, 0],
  export_硬笔_马克笔: [294.2, 0],
  export_硬笔_圆珠笔: [360, 0],
  export_硬笔_钢笔: [203, 0.02],
  export_硬笔_美工笔: [294.2, 0.45],
  export_软笔_基础: [360, 0],
  export_软笔_毛笔: [240, 0],
  export_软笔_水彩: [300, 0],
  export_软笔_水粉: [180, 0],
  export_软笔_喷枪: [300, 0],
  export_软笔_溅墨: [360, 0],
};

function group(groupId: string, title: string, brushes: Readonly<Record<string, Brush>>): BrushGroup {
  return {
    groupId,
    title,
    brushes: Object.entries(brushes).map(([name, given]) => {
      const brushId = `export_${title}_${name}`;
      const [maxSize, min] = sizes[brushId] ?? [128, 0];
      // Previews keep the original size when users change the current one.
      const previewSize = given.currentSize;
      return {
        brushId,
        title: name,
        settings: { ...given, brushId, previewSize, maxSize, minSize: maxSize * min },
      };
    }),
  };
}

/** In display order. */
export const builtInGroups: readonly BrushGroup[] = [
  group('hard_pen', '硬笔', hardPens),
  group('soft_pen', '软笔', softPens),
  group('pencil', '铅笔', pencils),
];
