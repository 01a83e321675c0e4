import { gzipSync } from 'node:zlib';
import type { Context } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import * as v from 'valibot';
import { logError } from './log.ts';

/** The envelope of every API answer. Any code other than 0 is a refusal. */
export function ok(context: Context, data: unknown = null): Response {
  return answer(context, 200, { code: 0, message: 'success', data });
}

function answer(context: Context, status: ContentfulStatusCode, envelope: object): Response {
  const text = JSON.stringify(envelope);
  const headers = { 'Content-Type': 'application/json', Vary: 'Accept-Encoding' };
  if (text.length < 1024 || !context.req.header('Accept-Encoding')?.includes('gzip')) {
    return context.body(text, status, { ...headers, 'Content-Length': String(Buffer.byteLength(text)) });
  }
  // For texts of this size, handing them to another thread would take longer.
  return context.body(gzipSync(text, { level: 1 }), status, { ...headers, 'Content-Encoding': 'gzip' });
}

/** Throw this in an endpoint to refuse the request. The app shows the message to the user. */
export class Refusal extends Error {
  readonly code: number;
  readonly status: ContentfulStatusCode;

  constructor(code: number, message: string, status: ContentfulStatusCode = 200) {
    super(message);
    this.code = code;
    this.status = status;
  }
}

export const badRequest = (message = '请求参数错误') => new Refusal(400, message);
/** The app then uploads its files again: unused ones are deleted after some days. */
export const fileNotFound = (message = '图片已失效，请重试') => new Refusal(404_100, message);
/** The app asks its user before it creates something anew that was deleted. */
export const deletedSince = () => new Refusal(404_200, '内容已被删除');
export const notFound = (message = '请求的内容不存在或已删除') => new Refusal(404, message);

/** For ids in a body. */
export const integer = v.pipe(v.number(), v.safeInteger());
/** For ids in a query. */
export const queryInteger = v.pipe(v.string(), v.toNumber(), v.safeInteger());

/** The parsed body. Refuses a request whose body doesn't match the schema. */
export async function bodyOf<T>(context: Context, schema: v.GenericSchema<unknown, T>): Promise<T> {
  const text = await context.req.text().catch(() => '');
  return read(schema, isDeep(text) ? undefined : parse(text));
}

/** Drops control characters and halves of characters, each of which can take many bytes in answers. */
function parse(json: string): unknown {
  try {
    return JSON.parse(json, (_, value: unknown) =>
      typeof value === 'string' ? value.replaceAll(/(?![\t\r\n])[\p{Cc}\p{Cs}]/gu, '') : value,
    );
  } catch {
    return undefined;
  }
}

/** Nothing that we accept is nested this deep, and parsing it would hold up everybody. */
function isDeep(json: string): boolean {
  let depth = 0;
  let isText = false;
  for (let index = 0; index < json.length && depth < 20; index += 1) {
    const character = json[index]!;
    if (character === '"') isText = !isText;
    else if (isText) index += character === '\\' ? 1 : 0;
    else if (character === '[' || character === '{') depth += 1;
    else if (character === ']' || character === '}') depth -= 1;
  }
  return depth === 20;
}

/** The parsed query. Its values are strings until the schema converts them. */
export function queryOf<T>(context: Context, schema: v.GenericSchema<unknown, T>): T {
  return read(schema, context.req.query());
}

/** The address at which the sender reaches the service. */
export function originOf(context: Context): string {
  const url = new URL(context.req.url);
  if (context.req.header('X-Forwarded-Proto') === 'https') url.protocol = 'https';
  return url.origin;
}

/** Turns rows of the database into items of an answer. A damaged row is left out rather than costing the whole list. */
export function recordsOf<Row extends { readonly id: number }, Item>(
  rows: readonly Row[],
  make: (row: Row) => Item,
): readonly Item[] {
  return rows.flatMap((row) => {
    try {
      return [make(row)];
    } catch (error) {
      logError(`Row ${row.id} is damaged and was left out:`, error);
      return [];
    }
  });
}

/** The id in the path, for `:id{\\d+}`. */
export function idOf(context: Context, name = 'id'): number {
  const id = Number(context.req.param(name));
  if (!Number.isSafeInteger(id)) throw notFound();
  return id;
}

function read<T>(schema: v.GenericSchema<unknown, T>, given: unknown): T {
  const result = v.safeParse(schema, given, { abortEarly: true, abortPipeEarly: true });
  if (!result.success) throw badRequest();
  return result.output;
}

/** Logs errors that aren't refusals; `explained` is what the log shows. */
export function refuse(context: Context, error: Error, explained: unknown = error): Response {
  if (error instanceof Refusal) {
    return answer(context, error.status, { code: error.code, message: error.message, data: null });
  }
  logError('Request failed:', explained, `${context.req.method} ${context.req.path}`);
  return answer(context, 500, { code: 500, message: '服务器开小差了，请稍后再试', data: null });
}
