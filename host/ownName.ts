import { preferences } from '../src/core/storage.ts';

/** A random, persistent id of this browser, since browsers don't expose a device id. */
export function ownName(key: string): string {
  if (!preferences.has(key)) preferences.set(key, crypto.randomUUID());
  return preferences.getString(key);
}
