import { SpUtil } from '../src/core/storage.ts';

/** A random, persistent id of this browser, since browsers don't expose a device id. */
export function ownName(key: string): string {
  if (!SpUtil.has(key)) SpUtil.set(key, crypto.randomUUID());
  return SpUtil.getString(key);
}
