import { asJsonMap } from '../../core/json.ts';
import type { PushEnvelope } from './envelope.ts';

/* Formats messages for the log, without secrets and long values. */

const maxEntries = 20;
const maxTextLength = 240;
const maxSummaryLength = 1200;

export function describePushEnvelope(envelope: PushEnvelope): string {
  const { notificationId, deliveryId, type, title, body, jumpType, jumpUrl, deepLink } = envelope;
  const address = shorten(jumpUrl || deepLink || '无');
  return `通知ID=${notificationId}，投递ID=${deliveryId}，类型=${type}，标题=${shorten(title)}，正文=${shorten(body)}，跳转类型=${jumpType || '无'}，跳转地址=${address}`;
}

export function summarizePushPayload(value: unknown): string {
  return shorten(JSON.stringify(redact(value)) ?? '', maxSummaryLength);
}

function redact(value: unknown, key = ''): unknown {
  if (isSensitive(key)) return '<已隐藏>';
  if (typeof value === 'string') {
    if (value.startsWith('data:image/')) return `<图片数据已隐藏，字符数=${value.length}>`;
    if (!/^\s*(\{.*\}|\[.*\])\s*$/s.test(value)) return shorten(value);
    try {
      return redact(JSON.parse(value), key);
    } catch {
      return shorten(value);
    }
  }
  if (Array.isArray(value)) {
    const isBinary = value.length > 32 && value.every(Number.isInteger);
    if (isBinary) return `<二进制列表已隐藏，元素数=${value.length}>`;
    return value.slice(0, maxEntries).map((item) => redact(item));
  }
  const map = asJsonMap(value);
  if (!map) return value;
  const entries = Object.entries(map).slice(0, maxEntries);
  return Object.fromEntries(entries.map(([name, entry]) => [name, redact(entry, name)]));
}

function isSensitive(key: string): boolean {
  const name = key.toLowerCase().replaceAll(/[_\s-]/g, '');
  return (
    name === 'm' ||
    /token|secret|authorization|password|cookie|utdid|prompt|imagebytes|imagebase64|filecontent/.test(name)
  );
}

function shorten(text: string, limit = maxTextLength): string {
  return text.length <= limit ? text : `${text.slice(0, limit)}...[共${text.length}字符]`;
}

export function maskDeviceId(id: string): string {
  const text = id.trim();
  if (text === '') return '无';
  return text.length <= 6 ? text : `尾号${text.slice(-6)}`;
}
