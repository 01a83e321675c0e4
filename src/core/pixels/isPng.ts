export function isPngBytes(bytes: Uint8Array): boolean {
  return bytes.length > 15 && [0x89, 0x50, 0x4e, 0x47].every((byte, index) => bytes[index] === byte);
}
