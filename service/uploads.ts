import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { createReadStream, createWriteStream, existsSync } from 'node:fs';
import { mkdir, open, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, extname, join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import { Hono, type Context } from 'hono';
import { cors } from 'hono/cors';
import { FairQueue } from './fairQueue.ts';
import { KilledJob, preparePictureProcess, runPictureJob } from './pictureJobs.ts';
import { badRequest, fileNotFound, originOf, Refusal } from './reply.ts';
import type { Store } from './store.ts';
import { day, minute } from './times.ts';
import { copyOf, copyWidths, isForAi, ownerOf, UploadCleaner } from './uploadCleaner.ts';

const megabyte = 1024 ** 2;
const maxFileSize = { picture: 50 * megabyte, video: 100 * megabyte };
/** Per account, so that nobody can fill the disk. */
const maxDailyUploads = 2000 * megabyte;
const maxDaily = { text: 100 * megabyte, works: 100, comments: 1000 };
/** Pictures for the AI count only while they arrive: the cleaner limits how many are kept. */
const maxArrivingForAi = 200 * megabyte;
const ticketLifetime = 15 * minute;
const killedCopyPause = 10 * minute;

/** The formats that people may upload, by content type. Those of pictures have the names that sharp uses. */
const formats = new Map([
  ['image/jpeg', 'jpeg'],
  ['image/png', 'png'],
  ['image/webp', 'webp'],
  ['image/gif', 'gif'],
  ['video/mp4', 'mp4'],
  ['video/quicktime', 'mov'],
]);
const types = new Map([...formats].map(([type, format]) => [format, type]));
const isVideo = (path: string) => /\.(mp4|mov)$/.test(path);

const keyPattern = /\/uploads\/([a-z]+\/\d+\/[\da-f]{32}\.[a-z\d]+)$/;
const resizePattern = new RegExp(`^image/resize,w_(${copyWidths.join('|')})/quality,q_80/format,webp$`);

/** Permission to upload one file. */
export interface Ticket {
  readonly uploadUrl: string;
  readonly objectKey: string;
  readonly fileUrl: string;
}

/**
 * The object storage. Files are uploaded to signed addresses, and pictures can be requested in several widths. Tables
 * store the keys of files, answers carry addresses: the service may move to another host.
 */
export class Uploads {
  readonly cleaner: UploadCleaner;
  readonly #folder: string;
  /** Resized copies that are being made: many people request a new work's picture at once. */
  readonly #pendingCopies = new Map<string, Promise<void>>();
  readonly #queue = new FairQueue(3, 2);
  /** What accounts have sent today: the bytes of uploads, of texts and of pictures arriving for the AI, and posts. */
  #received = { day: 0, sizes: new Map<string, number>() };
  /** Signs tickets, which therefore expire when the service restarts. */
  readonly #secret = randomBytes(32);

  constructor(dataFolder: string, store: Store) {
    this.#folder = dataFolder;
    this.cleaner = new UploadCleaner(dataFolder, store);
  }

  /** `kind` is the folder, such as "works". */
  ticket(context: Context, kind: string, userId: number, contentType: string): Ticket {
    const format = formats.get(contentType);
    if (!format) throw badRequest('不支持的文件格式');
    preparePictureProcess();
    const objectKey = `${kind}/${userId}/${randomBytes(16).toString('hex')}.${format}`;
    const fileUrl = this.urlOf(context, objectKey);
    const Expires = String(Date.now() + ticketLifetime);
    const query = new URLSearchParams({ Expires, Signature: this.#sign(objectKey, Expires).toString('hex') });
    return { uploadUrl: `${fileUrl}?${query}`, objectKey, fileUrl };
  }

  /** The file's address for the sender of a request. */
  urlOf(context: Context, objectKey: string): string {
    return this.urlAt(originOf(context), objectKey);
  }

  urlAt(origin: string, objectKey: string): string {
    return `${origin}/uploads/${objectKey}`;
  }

  /**
   * The key of a picture, from an address that the app sends back. Undefined unless this user has uploaded it: somebody
   * else's would vanish with their account. Pictures for the AI are deleted after a day. The column that stores the key
   * must be in the view `file_references`, or the picture is deleted after a week.
   */
  keyOf(url: string, userId: number): string | undefined {
    const key = isVideo(url) ? undefined : this.#ownKey(url, userId);
    return key !== undefined && isForAi(key) ? undefined : key;
  }

  /** The same for several pictures. Refuses the request if any is missing. */
  keysOf(urls: readonly string[], userId: number): readonly string[] {
    return urls.map((url) => {
      const key = this.keyOf(url, userId);
      if (key === undefined) throw fileNotFound('图片未上传成功，请重新选择');
      return key;
    });
  }

  /** The same for a video. */
  videoKeyOf(url: string, userId: number): string | undefined {
    return isVideo(url) ? this.#ownKey(url, userId) : undefined;
  }

  /** The path of an uploaded file, or undefined unless this user has uploaded it. */
  fileOf(objectKey: string, userId: number): string | undefined {
    // It must be nothing but a key, since it becomes part of a path.
    const isKey = this.#ownKey(`/uploads/${objectKey}`, userId) === objectKey;
    return isKey ? this.#pathOf(objectKey) : undefined;
  }

  /** Stores a PNG that the AI has made for a user. Resolves to its key. */
  async saveAiPicture(userId: number, png: Uint8Array): Promise<string> {
    const objectKey = `made/${userId}/${randomBytes(16).toString('hex')}.png`;
    const file = this.#pathOf(objectKey);
    await mkdir(dirname(file), { recursive: true });
    this.cleaner.add(objectKey, png.length);
    await writeFile(file, png);
    return objectKey;
  }

  /** A picture's size as displayed, after rotation. */
  sizeOf(objectKey: string): Promise<{ readonly width: number; readonly height: number }> {
    return this.#queue.run(ownerOf(objectKey), () => runPictureJob('size', this.#pathOf(objectKey)));
  }

  /** Deletes everything that a user has uploaded. */
  async removeOf(userId: number): Promise<void> {
    const namesIn = (folder: string) => readdir(join(this.#folder, folder)).catch(() => []);
    const sizes = await namesIn('smaller');
    for (const folder of ['uploads', ...sizes.map((size) => join('smaller', size))]) {
      for (const kind of await namesIn(folder)) {
        await rm(join(this.#folder, folder, kind, String(userId)), { recursive: true, force: true });
      }
    }
  }

  /** The routes below `/uploads/`. */
  routes(): Hono {
    const routes = new Hono();
    routes.use(cors());
    routes.put('*', (context) => this.#receive(context));
    routes.get('*', async (context) => this.#send(context, await this.#find(context)));
    return routes;
  }

  /** Sends a file, or the requested range of it: browsers load videos in pieces. */
  async #send(context: Context, path: string): Promise<Response> {
    const { size } = await stat(path);
    const range = /^bytes=(\d+)-(\d*)$/.exec(context.req.header('Range') ?? '');
    const start = Number(range?.[1] ?? 0);
    const end = Math.min(Number(range?.[2] || Infinity), size - 1);
    context.header('Accept-Ranges', 'bytes');
    if (start > end) return context.body(null, 416, { 'Content-Range': `bytes */${size}` });
    context.header('Content-Type', types.get(extname(path).slice(1))!);
    context.header('Content-Length', String(end - start + 1));
    context.header('Cache-Control', 'public, max-age=31536000, immutable');
    context.header('X-Content-Type-Options', 'nosniff');
    const body = Readable.toWeb(createReadStream(path, { start, end })) as globalThis.ReadableStream;
    if (!range) return context.body(body);
    return context.body(body, 206, { 'Content-Range': `bytes ${start}-${end}/${size}` });
  }

  async #receive(context: Context): Promise<Response> {
    const key = keyPattern.exec(context.req.path)?.[1] ?? '';
    const { Expires = '', Signature = '' } = context.req.query();
    const [given, expected] = [Buffer.from(Signature, 'hex'), this.#sign(key, Expires)];
    const isSigned = given.length === expected.length && timingSafeEqual(given, expected);
    if (!isSigned || Number(Expires) < Date.now()) throw new Refusal(403, '上传地址已失效，请重试', 403);

    const file = this.#pathOf(key);
    const { body } = context.req.raw;
    if (existsSync(file) || !body) {
      // This repeats an upload whose answer was lost. Browsers only see the new answer if the whole file is read.
      await body?.pipeTo(new WritableStream()).catch(() => undefined);
      return context.body(null);
    }
    const partial = `${file}.${randomBytes(4).toString('hex')}`;
    await mkdir(dirname(file), { recursive: true });
    try {
      // Without flushing, a power cut can leave the work, but an empty picture.
      const output = createWriteStream(partial, { flush: true });
      await pipeline(Readable.fromWeb(body as ReadableStream), this.#limit(key), output);
      const isAccepted = await this.#queue.run(ownerOf(key), () => isSound(partial, key));
      if (!isAccepted) throw new Refusal(400, '文件无法读取', 400);
      this.cleaner.add(key, output.bytesWritten);
      await rename(partial, file);
    } catch (error) {
      // The rest of the body is never read.
      context.header('Connection', 'close');
      const isAborted = (error as NodeJS.ErrnoException).code === 'ECONNRESET';
      throw isAborted ? new Refusal(400, '上传已中断', 400) : error;
    } finally {
      await rm(partial, { force: true });
    }
    return context.body(null);
  }

  /** The path of the requested file, or of its resized copy, which is made at the first request. */
  async #find(context: Context): Promise<string> {
    const key = this.#storedKey(context.req.path);
    if (key === undefined) throw new Refusal(404, '文件不存在', 404);
    const file = this.#pathOf(key);
    const process = context.req.query('x-oss-process');
    if (process === undefined) return file;
    const width = resizePattern.exec(process)?.[1];
    if (width === undefined || isVideo(key)) throw new Refusal(400, '不支持的图片处理参数', 400);
    const copy = join(this.#folder, copyOf(key, Number(width)));
    try {
      if (!existsSync(copy)) {
        await (this.#pendingCopies.get(copy) ?? this.#makeCopy(key, Number(width), copy));
      }
    } catch (error) {
      throw error instanceof KilledJob ? new Refusal(400, '图片无法读取', 400) : error;
    }
    // An empty copy stands for the original.
    return (await stat(copy)).size > 0 ? copy : file;
  }

  #makeCopy(key: string, width: number, copy: string): Promise<void> {
    const file = this.#pathOf(key);
    const pending = this.#queue.run(ownerOf(key), () => runPictureJob('copy', { file, width, copy }));
    this.#pendingCopies.set(copy, pending);
    const forget = () => void this.#pendingCopies.delete(copy);
    pending.then(forget, (error: unknown) => {
      // The picture would probably take as long again, unless the machine was busy.
      if (error instanceof KilledJob) setTimeout(forget, killedCopyPause).unref();
      else forget();
    });
    return pending;
  }

  /** Limits what a member writes in a day: the bytes sent to the API, new works and comments. */
  countWritten(userId: number, what: keyof typeof maxDaily, amount = 1): void {
    this.#count(`${what} ${userId}`, amount, maxDaily[what]);
  }

  #count(counter: string, amount: number, maxTotal: number): void {
    const today = Math.floor(Date.now() / day);
    if (this.#received.day !== today) this.#received = { day: today, sizes: new Map() };
    const { sizes } = this.#received;
    const total = (sizes.get(counter) ?? 0) + amount;
    sizes.set(counter, total);
    if (amount > 0 && total > maxTotal) throw new Refusal(429, '今日上传已达上限，请明天再试', 429);
  }

  /** Counts the bytes that arrive, since Content-Length may lie. */
  #limit(key: string) {
    const counter = isForAi(key) ? `AI ${ownerOf(key)}` : String(ownerOf(key));
    const maxTotal = isForAi(key) ? maxArrivingForAi : maxDailyUploads;
    const maxSize = isVideo(key) ? maxFileSize.video : maxFileSize.picture;
    const count = (bytes: number) => this.#count(counter, bytes, maxTotal);
    return async function* (parts: AsyncIterable<Uint8Array>): AsyncIterable<Uint8Array> {
      let size = 0;
      try {
        for await (const part of parts) {
          size += part.length;
          count(part.length);
          if (size > maxSize) throw new Refusal(413, '文件过大', 413);
          yield part;
        }
      } finally {
        if (isForAi(key)) count(-size);
      }
    };
  }

  #storedKey(url: string): string | undefined {
    const key = keyPattern.exec(url)?.[1];
    return key !== undefined && existsSync(this.#pathOf(key)) ? key : undefined;
  }

  #ownKey(url: string, userId: number): string | undefined {
    const key = this.#storedKey(url);
    return key !== undefined && ownerOf(key) === userId ? key : undefined;
  }

  #pathOf(key: string): string {
    return join(this.#folder, 'uploads', key);
  }

  #sign(key: string, expires: string): Buffer {
    return createHmac('sha256', this.#secret).update(`${key} ${expires}`).digest();
  }
}

/** Whether the file has the format that its name claims, and can be displayed. */
async function isSound(path: string, key: string): Promise<boolean> {
  if (isVideo(key)) {
    const file = await open(path);
    const { buffer } = await file.read(Buffer.alloc(8)).finally(() => file.close());
    return buffer.toString('latin1', 4) === 'ftyp';
  }
  return runPictureJob('check', { file: path, format: extname(key).slice(1) }).catch(() => false);
}
