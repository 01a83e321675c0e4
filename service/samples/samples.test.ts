import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startServer } from '../server.ts';

test('an empty database starts with people, works and comments', async () => {
  const dataFolder = mkdtempSync(join(tmpdir(), 'zenvo-samples-'));
  const server = await startServer({ port: 0, dataFolder, samples: true });
  const response = await fetch(`http://localhost:${server.port}/api/v1/community/works/feed`);
  const { data } = (await response.json()) as { data: { items: object[] } };
  expect(data.items.length).toBeGreaterThan(9);
  for (const work of data.items) {
    expect(work).toMatchObject({ author: { avatar: expect.stringContaining('/uploads/') as string } });
  }
  expect(data.items[0]).not.toMatchObject({ commentCount: 0 });
  server.close();
  rmSync(dataFolder, { recursive: true });
});
