import { SpUtil } from '../src/core/storage.ts';

/** A name that this browser keeps for itself. Browsers don't tell which device they are on. */
export function ownName(key: string): string {
  if (!SpUtil.has(key)) SpUtil.set(key, crypto.randomUUID());
  return SpUtil.getString(key);
}
