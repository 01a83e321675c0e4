import type { Hono } from 'hono';
import type { Every } from './every.ts';
import type { PushHub } from './push.ts';
import type { Sessions } from './sessions.ts';
import type { Store } from './store.ts';
import type { Turns } from './turns.ts';
import type { Uploads } from './uploads.ts';
import type { Users } from './users.ts';

/** Shared by all families of endpoints. */
export interface Service {
  readonly store: Store;
  readonly users: Users;
  readonly sessions: Sessions;
  readonly uploads: Uploads;
  readonly push: PushHub;
  readonly turns: Turns;
  readonly every: Every;
  readonly close: () => void;
}

/** Context of a request that is signed in: `context.var.userId`. */
export interface Member {
  Variables: { userId: number };
}

/**
 * Where families add their endpoints; paths begin below `/api/v1`. Write an id in a path as `:id{\\d+}` and read it
 * with `idOf`, so that it never matches a word.
 */
export interface Routes {
  /** For signed-in people only. */
  readonly members: Hono<Member>;
  /** For everybody. `sessions.viewerId()` tells whether the caller is signed in. */
  readonly guests: Hono;
}

/** A family of endpoints, with its tables. */
export type Family = (service: Service, routes: Routes) => void;
