import { join } from 'node:path';
import { Hono } from 'hono';
import { bodyLimit } from 'hono/body-limit';
import { cors } from 'hono/cors';
import { account } from './account/account.ts';
import { appVersions } from './appVersions.ts';
import { PushHub } from './push.ts';
import { Refusal } from './reply.ts';
import { Sessions } from './sessions.ts';
import { Store } from './store.ts';
import { Uploads } from './uploads.ts';
import { uploadTickets } from './uploadTickets.ts';
import { Users } from './users.ts';

/** What every family of endpoints is made with. */
export interface Service {
  readonly store: Store;
  readonly users: Users;
  readonly sessions: Sessions;
  readonly uploads: Uploads;
  readonly push: PushHub;
}

/** A family of endpoints; its paths begin below "/api/v1". */
export type Family = (service: Service) => Hono;

const families: readonly Family[] = [account, appVersions, uploadTickets];

export function openService(dataFolder: string): Service {
  const store = new Store(join(dataFolder, 'zenvo.db'));
  const sessions = new Sessions(store);
  return {
    store,
    sessions,
    users: new Users(store),
    uploads: new Uploads(dataFolder),
    push: new PushHub(sessions),
  };
}

export function createApi(service: Service, more: readonly Family[] = []): Hono {
  const api = new Hono();
  api.use(cors({ origin: '*', maxAge: 86_400 }));
  api.use(bodyLimit({ maxSize: 1024 ** 2, onError: () => refuseLarge() }));
  for (const family of [...families, ...more]) api.route('/', family(service));
  api.all('*', () => {
    throw new Refusal(404, '接口不存在', 404);
  });
  return api;
}

function refuseLarge(): never {
  throw new Refusal(413, '请求内容过大', 413);
}
