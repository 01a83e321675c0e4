/*
 * Runs the service in a temporary folder and lets 16 signed-in devices send requests for ten
 * seconds. Each device waits for its answer before it asks again, so at most 16 requests are open
 * at once. All of them add to one list of times, which yields both the throughput and the median.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestDevice } from '../testDevice.ts';
import { median, runService, signInByApi } from './pages.ts';

/** Typical requests of people who browse the community. */
const paths = [
  'works/feed',
  'works/latest-feed',
  'works/3?view=false',
  'comments?workId=3',
  'search/discovery',
  'search?type=content&keyword=猫',
];
const people = 16;
const duration = 10_000;

/** How many requests one process answers, with the sample community. */
export default async function measureLoad() {
  const folder = mkdtempSync(join(tmpdir(), 'zenvo-bench-'));
  // The service won't start without a built app.
  mkdirSync(join(folder, 'dist'));
  writeFileSync(join(folder, 'dist/index.html'), '');
  const service = await runService(folder);
  try {
    const devices = [];
    for (let person = 0; person < people; person += 1) {
      devices.push(await signInByApi(service.url.replace(/\/$/, ''), `${person}`));
    }
    const times: number[] = [];
    const end = performance.now() + duration;
    const browse = async (device: TestDevice, person: number) => {
      // Starting at the person's number spreads the devices over the paths: person 7 begins with
      // path 7 % 6 = 1. A request begun just before the end still finishes and counts.
      for (let count = person; performance.now() < end; count += 1) {
        const start = performance.now();
        const path = paths[count % paths.length]!;
        const { code } = await device.ask(`/community/${path}`);
        // One failed answer rejects the whole measurement, so errors never pass for fast answers.
        if (code !== 0) throw new Error(`${path} failed with code ${code}`);
        times.push(performance.now() - start);
      }
    };
    await Promise.all(devices.map(browse));
    return {
      'requests a second': String(Math.round((1000 * times.length) / duration)),
      [`to answer one of ${people} at the same time`]: `${median(times).toFixed(0)} ms`,
    };
  } finally {
    service.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}
