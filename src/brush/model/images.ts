import { isPngBytes, toByteList } from '../../core/format.ts';

/** A picture inside a brush: bytes, or a PNG written as Base64 or hexadecimal text. */
export function decodePicture(value: unknown): Uint8Array | undefined {
  if (typeof value !== 'string') {
    const bytes = toByteList(value);
    return bytes?.length ? bytes : undefined;
  }
  for (const decode of [fromBase64, fromHex]) {
    const bytes = decode(value.trim());
    if (bytes && isPngBytes(bytes)) return bytes;
  }
  return undefined;
}

function fromBase64(text: string): Uint8Array | undefined {
  try {
    return Uint8Array.from(atob(text), (character) => character.charCodeAt(0));
  } catch {
    return undefined;
  }
}

function fromHex(text: string): Uint8Array | undefined {
  if (!/^(?:[\da-f]{2})+$/i.test(text)) return undefined;
  return Uint8Array.from(text.match(/../g)!, (pair) => Number.parseInt(pair, 16));
}

/** Names files after what they were made from. */
export async function fingerprint(origin: unknown, bytes?: Uint8Array): Promise<string> {
  const text = new TextEncoder().encode(JSON.stringify(origin));
  const whole = new Uint8Array(text.length + (bytes?.length ?? 0));
  whole.set(text);
  if (bytes) whole.set(bytes, text.length);
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', whole));
  return Array.from(digest.subarray(0, 12), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
