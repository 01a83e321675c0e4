import { appendText, folders, joinPath } from './files.ts';
import { twoDigits } from './format.ts';

/** These would drown out everything else. */
const noisyTags = ['opengl-engine', 'ZenVaPlugin'];

/** Lines are written in batches, since the browser copies the whole file for each write. */
const writeDelayMs = 2000;

const consoleMethods = { debug: 'debug', info: 'info', warning: 'warn', error: 'error' } as const;

type Level = keyof typeof consoleMethods;

/** Users share log files, and replies and errors can contain phone numbers. */
function maskPhoneNumbers(text: string): string {
  return text.replaceAll(/(?<!\d)(1[3-9]\d)\d{4}(\d{4})(?!\d)/g, '$1****$2');
}

/** For code that must not write to the log file. */
export function debugPrint(message: string | undefined): void {
  if (message !== undefined && !noisyTags.some((tag) => message.includes(tag))) console.debug(message);
}

function recordText(level: Level, message: string, time: Date, error?: unknown, stack?: string): string {
  const clock = `${time.getHours()}:${twoDigits(time.getMinutes())}:${twoDigits(time.getSeconds())}`;
  const lines = [`[${level}] | ${clock} ${time.getMilliseconds()}ms | ${message}`];
  if (error !== undefined) lines.push(textOf(error));
  if (stack) lines.push(`StackTrace: ${stack}`);
  return maskPhoneNumbers(lines.join('\n'));
}

export function logFilePath(date: Date): string {
  const day = `${date.getFullYear()}${twoDigits(date.getMonth() + 1)}${twoDigits(date.getDate())}`;
  return joinPath(folders.documents, 'logs', `app_${day}.log`);
}

/**
 * Logs to the console and, after `init`, to one file per day. No call fails, even if the device is full. Callers must
 * mask secrets.
 */
class Logger {
  #isOpen = false;
  readonly #waiting: { readonly path: string; text: string }[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;
  #writing = Promise.resolve();

  debug(message: string): void {
    this.#record('debug', message);
  }

  info(message: string): void {
    this.#record('info', message);
  }

  warning(message: string): void {
    this.#record('warning', message);
  }

  error(message: string, error?: unknown, stack?: string): void {
    this.#record('error', message, error, stack ?? stackOf(error));
  }

  /** For uncaught errors. */
  handle(error: unknown, source: string): void {
    if (error instanceof Error) this.#record('error', source, error, stackOf(error));
    else this.#record('error', textOf(error));
  }

  init(): void {
    this.#isOpen = true;
    this.info('AppLogger initialized');
    // The system may end an app in the background without notice.
    document.addEventListener('visibilitychange', () => void this.flush());
  }

  /** Writes all pending lines. Never rejects. */
  flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const parts = this.#waiting.splice(0);
    this.#writing = this.#writing.then(async () => {
      for (const { path, text } of parts) {
        await appendText(path, text).catch((error: unknown) =>
          console.warn('The log file could not be written', error),
        );
      }
    });
    return this.#writing;
  }

  #record(level: Level, message: string, error?: unknown, stack?: string): void {
    const now = new Date();
    const text = recordText(level, message, now, error, stack);
    if (!noisyTags.some((tag) => text.includes(tag))) console[consoleMethods[level]](text);
    if (!this.#isOpen) return;
    const path = logFilePath(now);
    const last = this.#waiting.at(-1);
    if (last?.path === path) last.text += `${text}\n`;
    else this.#waiting.push({ path, text: `${text}\n` });
    this.#timer ??= setTimeout(() => void this.flush(), writeDelayMs);
  }
}

function textOf(error: unknown): string {
  if (typeof error === 'string') return error;
  if (error instanceof Error) return String(error);
  try {
    return JSON.stringify(error) ?? 'undefined';
  } catch {
    return 'an object that has no text';
  }
}

function stackOf(error: unknown): string | undefined {
  return error instanceof Error ? error.stack : undefined;
}

export const AppLogger = new Logger();

/* A second format. People search logs by text, so existing lines keep their format. */

const taggedLine = (tag: string, method: string, message: string) => `[${tag}] [${method}]:${message}`;

export function logTaggedInfo(tag: string, method: string, message: string): void {
  AppLogger.info(taggedLine(tag, method, message));
}

export function logTaggedWarning(tag: string, method: string, message: string): void {
  AppLogger.warning(taggedLine(tag, method, message));
}

export function logTaggedError(tag: string, method: string, message: string, error?: unknown): void {
  AppLogger.error(taggedLine(tag, method, message), error);
}
