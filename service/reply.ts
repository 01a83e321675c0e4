import type { Context } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';

/** Every answer of the API lies in this envelope; codes other than 0 are refusals. */
export function ok(context: Context, data: unknown = null): Response {
  return context.json({ code: 0, message: 'success', data });
}

/** Thrown anywhere in a request: becomes an envelope with the code and the words for the user. */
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
export const notFound = (message = '请求的内容不存在或已删除') => new Refusal(404, message);
export const forbidden = (message = '没有权限执行此操作') => new Refusal(403, message);
