let context: OffscreenCanvasRenderingContext2D | undefined;

/** The width of a line of text in the app's regular font, in pixels. */
export function textWidth(text: string, fontSize: number): number {
  context ??= new OffscreenCanvas(1, 1).getContext('2d')!;
  const { fontSize: rem } = getComputedStyle(document.documentElement);
  context.font = `400 ${(fontSize / 16) * Number.parseFloat(rem)}px ${getComputedStyle(document.body).fontFamily}`;
  return Math.ceil(context.measureText(text).width);
}

const foldButton = 28;

/** How many items of these widths fit into two rows, leaving room for an "expand" button if some are left out. */
export function countInTwoRows(widths: readonly number[], room: number, gap: number): number {
  let row = 1;
  let end = 0;
  for (const [index, width] of widths.entries()) {
    const next = end === 0 ? width : end + gap + width;
    const isLast = index === widths.length - 1;
    const needed = row === 2 && !isLast ? next + gap + foldButton : next;
    if (needed <= room || end === 0) end = next;
    else if (row === 1) {
      row = 2;
      end = width;
    } else return index;
  }
  return widths.length;
}
