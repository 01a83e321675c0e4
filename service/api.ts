import { Hono } from 'hono';
import { cors } from 'hono/cors';
import { appVersions } from './appVersions.ts';
import { Refusal } from './reply.ts';
import type { Store } from './store.ts';

/** What every family of endpoints is made with. */
export interface Service {
  readonly store: Store;
  /** Where uploaded files lie, beside the database. */
  readonly dataFolder: string;
}

/** A family of endpoints; its paths begin below "/api/v1". */
export type Family = (service: Service) => Hono;

const families: readonly Family[] = [appVersions];

export function createApi(service: Service): Hono {
  const api = new Hono().basePath('/api/v1');
  api.use(cors());
  for (const family of families) api.route('/', family(service));
  api.all('*', () => {
    throw new Refusal(404, '接口不存在', 404);
  });
  api.onError((error, context) => {
    if (error instanceof Refusal) {
      return context.json({ code: error.code, message: error.message, data: null }, error.status);
    }
    console.error(context.req.method, context.req.path, error);
    return context.json({ code: 500, message: '服务器开小差了，请稍后再试', data: null }, 500);
  });
  return api;
}
