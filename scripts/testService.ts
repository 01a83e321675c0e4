import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import * as v from 'valibot';
import type { TestProject } from 'vitest/node';
import type { Family } from '../service/service.ts';
import { bodyOf, ok } from '../service/reply.ts';
import { startServer } from '../service/server.ts';
import { deviceOf } from '../service/sessions.ts';

declare module 'vitest' {
  export interface ProvidedContext {
    /** The address of the service for this test run. */
    readonly serviceUrl: string;
  }
}

/** Starts the real service for a test run, on a free port with an empty database. */
export default async function setUp(project: TestProject): Promise<() => Promise<void>> {
  const dataFolder = await mkdtemp(join(tmpdir(), 'zenvo-test-'));
  const server = await startServer({ port: 0, dataFolder, families: [testControls] });
  project.provide('serviceUrl', `http://localhost:${server.port}`);
  return async () => {
    server.close();
    await rm(dataFolder, { recursive: true });
  };
}

const wait = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

/** Endpoints for tests only. */
export const testControls: Family = ({ users, sessions, store }, { guests }) => {
  guests
    .post('/test/accounts', async (context) => {
      const { id = users.create('小林').id } = await bodyOf(
        context,
        v.object({ id: v.optional(v.number()) }),
      );
      return ok(context, { id, ...sessions.open(deviceOf(context), id) });
    })
    .post('/test/renewals', async (context) => {
      const { refreshToken } = await bodyOf(context, v.object({ refreshToken: v.string() }));
      return ok(context, sessions.renew(context, refreshToken).tokens);
    })
    .post('/test/expiries', (context) => {
      store.run('update sessions set access_ends = 0 where user_id = ?', sessions.userId(context));
      return ok(context);
    })
    // Returns the sender's id, after an optional delay. The token is checked before the delay.
    .get('/test/who', async (context) => {
      try {
        return ok(context, sessions.userId(context));
      } finally {
        await wait(Number(context.req.query('delay') ?? 0));
      }
    })
    // Sets the state of a review: 0 is pending, 1 accepted, 2 rejected.
    .post('/test/reviews', async (context) => {
      const { workId, status, reason } = await bodyOf(
        context,
        v.object({ workId: v.number(), status: v.picklist([0, 1, 2]), reason: v.optional(v.string(), '') }),
      );
      store.run('update works set audit_status = ?, audit_reason = ? where id = ?', status, reason, workId);
      return ok(context);
    })
    .post('/test/releases', async (context) => {
      const { version, minVersion, url } = await bodyOf(
        context,
        v.object({ version: v.string(), minVersion: v.string(), url: v.string() }),
      );
      store.run(
        'insert into releases (version, min_version, url) values (?, ?, ?)',
        version,
        minVersion,
        url,
      );
      return ok(context);
    })
    .get('/test/packages/:name', async (context) => {
      await wait(Number(context.req.query('delay') ?? 0));
      return context.body('the package');
    })
    // Returns the given answer.
    .post('/test/answers', async (context) => {
      const { status, body, delay } = await bodyOf(
        context,
        v.object({
          status: v.optional(v.picklist([200, 401, 418, 500])),
          body: v.unknown(),
          delay: v.optional(v.number(), 0),
        }),
      );
      await wait(delay);
      return typeof body === 'string' ? context.text(body, status) : context.json(body as object, status);
    })
    /*
     * A picture of one pixel, and its resized copy. The path says how to answer for each: with a status, "text"
     * instead of a picture, "slow", or "later", which fails the first time.
     */
    .get('/test/pictures/:original/:copy/:name', async (context) => {
      const { original, copy, name } = context.req.param();
      const answer = context.req.query('x-oss-process') === undefined ? original : copy;
      if (answer === 'slow') await wait(1000);
      if (answer === 'text') return context.text('no picture');
      if (answer === 'later' && !requested.has(name)) {
        requested.add(name);
        return context.body(null, 500);
      }
      if (Number(answer) >= 400) return context.body(null, answer === '403' ? 403 : 404);
      return context.body(onePixel, 200, { 'Content-Type': 'image/png' });
    });
};

const requested = new Set<string>();
const onePixel = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
