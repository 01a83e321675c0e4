import { asJsonMap } from '../core/json.ts';
import { AppLogger } from '../core/log.ts';
import type { ApiResult } from '../data/repository.ts';

/* Logs requests to the generation service, without pictures and without signed URLs. */

const maxLength = 1200;

export async function logged<T>(
  operation: string,
  method: 'GET' | 'POST',
  path: string,
  sent: object,
  call: Promise<ApiResult<T>>,
): Promise<ApiResult<T>> {
  const place = `[Comfy服务] [${operation}]`;
  const what = method === 'GET' ? 'query' : 'body';
  AppLogger.info(`${place}:发送请求 ${method} ${path} ${what}=${formatLogValue(sent)}`);
  const result = await call;
  if (result.success) AppLogger.info(`${place}:收到响应 body=${formatLogValue(result.data)}`);
  else
    AppLogger.warning(
      `${place}:请求失败 ${method} ${path} type=${result.errorKind} message=${result.message}`,
    );
  return result;
}

export function formatLogValue(value: unknown): string {
  const text = typeof value === 'string' ? value : (JSON.stringify(redactLogValue(value)) ?? 'null');
  return text.length > maxLength ? `${text.slice(0, maxLength)}...(${text.length})` : text;
}

function redactLogValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(redactLogValue);
  if (typeof value === 'string') {
    return looksLikeInlineImageData(value) ? `<图片或二进制字段已省略 len=${value.length}>` : value;
  }
  const map = asJsonMap(value);
  if (!map) return value;
  return Object.fromEntries(
    Object.entries(map).map(([key, item]) => [
      key,
      key === 'uploadUrl' && typeof item === 'string' ? item.split('?')[0] : redactLogValue(item),
    ]),
  );
}

function looksLikeInlineImageData(text: string): boolean {
  const start = text.trim();
  if (start.length < 160) return false;
  if (/^(data:image\/|iVBORw0KGgo|\/9j\/|UklGR)/.test(start)) return true;
  const compact = start.replaceAll(/\s/g, '');
  return /^[\da-f]{256,}$/i.test(compact) || (compact.length >= 160 && /^[A-Za-z\d+/]+={0,2}$/.test(compact));
}
