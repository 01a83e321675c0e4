import { vi } from 'vitest';

// Files of a test run follow one another in the same browser. Each begins as on a new device.
localStorage.clear();
for (const { name } of await indexedDB.databases()) {
  const removal = indexedDB.deleteDatabase(name!);
  await vi.waitFor(() => {
    if (removal.readyState !== 'done') throw new Error(`${name} is still open`);
  });
}
const root = await navigator.storage.getDirectory();
for await (const name of root.keys()) {
  // A worker of the last file may only now let go of its files.
  await vi.waitFor(() => root.removeEntry(name, { recursive: true }), { timeout: 10_000 });
}
