/** A PNG full of soft, overlapping spots, which compresses about as badly as a real painting. */
export async function paintLayer(side: number, seed: number): Promise<Uint8Array<ArrayBuffer>> {
  const canvas = new OffscreenCanvas(side, side);
  const context = canvas.getContext('2d')!;
  for (let i = 0; i < 700; i += 1) {
    const [x, y, radius] = [(i * 7919 * seed) % side, (i * 104729) % side, 40 + ((i * 31) % 110)];
    const fill = context.createRadialGradient(x, y, 0, x, y, radius);
    fill.addColorStop(0, `hsl(${(i * 47 * seed) % 360} 60% 55% / 0.9)`);
    fill.addColorStop(1, `hsl(${(i * 47 * seed) % 360} 60% 55% / 0)`);
    context.fillStyle = fill;
    context.fillRect(x - radius, y - radius, 2 * radius, 2 * radius);
  }
  return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
}
