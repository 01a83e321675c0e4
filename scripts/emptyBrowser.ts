import { vi } from 'vitest';

/** The last file may still be letting go of what it has held; on a busy machine that takes a while. */
const patience = { timeout: 20_000 };

// Files of a test run follow one another in the same browser. Each begins as on a new device.
localStorage.clear();
// The question about notifications comes once, whatever a test is doing just then.
localStorage.setItem('zenvo.notification_permission_prompt_shown_v1', 'true');
for (const { name } of await indexedDB.databases()) {
  const removal = indexedDB.deleteDatabase(name!);
  await vi.waitFor(() => {
    if (removal.readyState !== 'done') throw new Error(`${name} is still open`);
  }, patience);
}
for (const name of await caches.keys()) await caches.delete(name);
const root = await navigator.storage.getDirectory();
for await (const name of root.keys()) {
  await vi.waitFor(() => root.removeEntry(name, { recursive: true }), patience);
}
