import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import WebSocket from 'ws';
import { openService } from '../../service/api.ts';
import { median, runService } from './pages.ts';

const people = 10_000;
const connectionsAtOnce = 200;

/** Memory of the service with many open sockets, and the delay of a push message. */
export default async function measureSockets() {
  const folder = mkdtempSync(join(tmpdir(), 'zenvo-bench-'));
  const { ids, tokens, follower } = signInMany(join(folder, 'data'));
  // The service won't start without a built app.
  mkdirSync(join(folder, 'dist'));
  writeFileSync(join(folder, 'dist/index.html'), '');
  const service = await runService(folder);
  const sockets: WebSocket[] = [];
  try {
    const before = megabytesOf(service.processId);
    const address = `${service.url.replace('http', 'ws')}api/v1/push/ws`;
    for (let first = 0; first < people; first += connectionsAtOnce) {
      const some = tokens.slice(first, first + connectionsAtOnce);
      const opened = some.map((token) => new WebSocket(address, ['bearer', token]));
      await Promise.all(opened.map((socket) => once(socket, 'open')));
      sockets.push(...opened);
    }
    const after = megabytesOf(service.processId);

    const times: number[] = [];
    for (let count = 0; count < 50; count += 1) {
      const index = (count * 199) % people;
      const heard = once(sockets[index]!, 'message');
      const start = performance.now();
      const answer = await fetch(`${service.url}api/v1/community/users/follow`, {
        method: 'POST',
        body: JSON.stringify({ targetUserId: ids[index] }),
        headers: { 'X-Device-Id': follower.deviceId, Authorization: `Bearer ${follower.token}` },
      });
      const { code } = (await answer.json()) as { readonly code: number };
      if (code !== 0) throw new Error(`Following failed with code ${code}`);
      await heard;
      times.push(performance.now() - start);
    }
    return {
      'memory of the service with 10,000 open sockets': `${after.toFixed(0)} MB`,
      'without them': `${before.toFixed(0)} MB`,
      'from a follow to the push message about it': `${median(times).toFixed(1)} ms`,
    };
  } finally {
    for (const socket of sockets) socket.terminate();
    service.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}

function signInMany(dataFolder: string) {
  mkdirSync(dataFolder);
  const service = openService(dataFolder);
  const signIn = (name: string) => {
    const { id } = service.users.create(name);
    const deviceId = crypto.randomUUID();
    return { id, deviceId, token: service.sessions.open({ id: deviceId, kind: 'phone' }, id).accessToken };
  };
  try {
    return service.store.transaction(() => {
      const all = Array.from({ length: people }, (_, index) => signIn(`创作者${index}`));
      return {
        ids: all.map(({ id }) => id),
        tokens: all.map(({ token }) => token),
        follower: signIn('小林'),
      };
    });
  } finally {
    service.close();
  }
}

function megabytesOf(processId: number): number {
  const [, size] = /VmRSS:\s+(\d+) kB/.exec(readFileSync(`/proc/${processId}/status`, 'utf8'))!;
  return Number(size) / 1024;
}
