import { Problem } from '../core/problem.ts';
import { aiErrorCodeMessage, type ApiFailure } from '../data/repository.ts';

export class AiFailure extends Problem {
  /** For the analytics. */
  declare readonly code: 'generate_failed' | 'capture_failed' | 'connection_failed';

  constructor(message: string, code: AiFailure['code'] = 'generate_failed') {
    super(message, { code });
  }
}

export function failureOf({ errorKind, message, code }: ApiFailure): AiFailure {
  if (errorKind === 'receiveTimeout') return new AiFailure('生成超时,请稍后重试', 'connection_failed');
  if (['connection', 'connectionTimeout', 'sendTimeout'].includes(errorKind))
    return new AiFailure('连接失败', 'connection_failed');
  return new AiFailure(aiFailureMessage(message, code === undefined ? '' : String(code)));
}

const maxLength = 120;

/** Converts a server's error to a message for the user. */
export function aiFailureMessage(text: string, givenCode: string): string {
  const all = `${givenCode} ${text}`;
  if (all.includes('CONTENT_REJECTED')) {
    return '生成失败：内容触发风控（CONTENT_REJECTED）。请调整提示词后重试。';
  }
  const code = /\bCOMFY_[A-Z\d_]+\b/.exec(all)?.[0];
  let words = text.trim().replace(/^AI 生成错误:\s*/, '');
  if (code && words.startsWith(code)) words = words.slice(code.length).trim();
  words = words.split(/,\s*body:\s*/i)[0]!.trim();
  if (/<!?DOCTYPE|<html[\s>]/i.test(words)) words = /<h1[^>]*>([^<]+)<\/h1>/i.exec(words)?.[1]?.trim() ?? '';
  const label = aiErrorCodeMessage(code);
  if (!label) return (words.length > maxLength ? `${words.slice(0, maxLength)}…` : words) || 'AI 生成失败';
  const status = /\b\d{3}\b/.exec(words)?.[0];
  if (status) return `${label}（HTTP ${status}）`;
  return words && words.length <= 48 && !words.includes('<') ? `${label}：${words}` : label;
}
