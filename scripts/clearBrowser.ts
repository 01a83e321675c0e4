import { vi } from 'vitest';

// The previous test file may still hold locks on its files and databases.
const patience = { timeout: 20_000 };

// Test files share one browser. Each starts as on a new device.
localStorage.clear();
// Otherwise the app asks about notifications in the middle of some test.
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
