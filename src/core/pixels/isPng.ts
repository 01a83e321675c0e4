export const pngSignature = [137, 80, 78, 71, 13, 10, 26, 10];

export function isPngBytes(bytes: Uint8Array): boolean {
  return bytes.length > 15 && pngSignature.every((byte, i) => bytes[i] === byte);
}
