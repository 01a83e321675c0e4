import { Hono, type Context, type MiddlewareHandler } from 'hono';
import { bodyLimit } from 'hono/body-limit';
import { cors } from 'hono/cors';
import { account } from './account/account.ts';
import { ai } from './ai/ai.ts';
import { appVersions } from './appVersions.ts';
import { backUp } from './backup.ts';
import { community } from './community/community.ts';
import { logError } from './log.ts';
import { PushHub } from './push.ts';
import { pushDevices } from './pushDevices.ts';
import { Refusal } from './reply.ts';
import type { Family, Member, Routes, Service } from './service.ts';
import { Sessions } from './sessions.ts';
import { databaseIn, Store } from './store.ts';
import { hour } from './times.ts';
import { Turns } from './turns.ts';
import { Uploads } from './uploads.ts';
import { uploadTickets } from './uploadTickets.ts';
import { Users } from './users.ts';

const families: readonly Family[] = [
  account,
  appVersions,
  pushDevices,
  ai,
  ...community,
  // Last, since its view and triggers need the tables of all others.
  uploadTickets,
];

export function openService(dataFolder: string): Service {
  const database = databaseIn(dataFolder);
  const store = new Store(database);
  backUp(store, database);
  const sessions = new Sessions(store);
  const users = new Users(store);
  users.onEnd((userId) => sessions.endAll(userId));
  const timers: NodeJS.Timeout[] = [];
  const every = (interval: number, action: () => void) => {
    const attempt = () => {
      try {
        action();
      } catch (error) {
        logError('In the background:', error);
      }
    };
    timers.push(setInterval(attempt, interval).unref());
  };
  every(1000, () => store.flush());
  every(hour, () => backUp(store, database));
  return {
    store,
    sessions,
    users,
    uploads: new Uploads(dataFolder, store),
    push: new PushHub(sessions, every),
    turns: new Turns(sessions),
    every,
    close: () => {
      for (const timer of timers) clearInterval(timer);
      store.close();
    },
  };
}

export function createApi(service: Service, more: readonly Family[] = []): Hono {
  const routes: Routes = { members: new Hono(), guests: new Hono() };
  for (const family of [...families, ...more]) family(service, routes);

  const api = new Hono();
  api.use(cors({ origin: '*', maxAge: 86_400 }));
  api.use(service.turns.limit);
  // Parsing a large body holds up everybody.
  api.use(bodyLimit({ maxSize: 256 * 1024, onError: refuseLarge }));
  // Read every body, even if the endpoint ignores it: an unread one closes the connection, which others may share.
  api.use(async (context, next) => {
    await textOf(context);
    await service.turns.take(context);
    await next();
  });
  // Require a session per endpoint, not for all paths: an unknown path is a 404, not a request to sign in.
  for (const { method, path, handler } of routes.members.routes) {
    api.on(method, path, requireMember(service), handler);
  }
  api.route('/', routes.guests);
  api.all('*', () => {
    throw new Refusal(404, '接口不存在', 404);
  });
  return api;
}

const textOf = async ({ req }: Context) => (req.method === 'GET' ? '' : req.text().catch(() => ''));

const requireMember =
  ({ sessions, uploads }: Service): MiddlewareHandler<Member> =>
  async (context, next) => {
    const userId = sessions.userId(context);
    uploads.countWritten(userId, 'text', Buffer.byteLength(await textOf(context)));
    context.set('userId', userId);
    await next();
  };

function refuseLarge(context: Context): never {
  // The rest of the body is never read.
  context.header('Connection', 'close');
  throw new Refusal(413, '请求内容过大', 413);
}
