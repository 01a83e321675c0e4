import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { createReadStream, createWriteStream, existsSync } from 'node:fs';
import { mkdir, open, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, extname, join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import type { HttpBindings } from '@hono/node-server';
import { Hono, type Context } from 'hono';
import { cors } from 'hono/cors';
import sharp from 'sharp';
import { badRequest, originOf, Refusal } from './reply.ts';
import { Turns } from './turns.ts';

// Else it keeps the last hundred files open: of a large JPEG, each can hold hundreds of megabytes.
sharp.cache(false);

const megabyte = 1024 ** 2;
const largest = { picture: 50 * megabyte, film: 100 * megabyte };
/** What one account may send on one day, lest it fill the disk for everybody. */
const largestDay = 2000 * megabyte;
const largestPicture = { limitInputPixels: 100_000_000 };
/** In pixels of all its frames. Of larger ones, smaller copies show the first frame: packing them takes too long. */
const largestAnimation = 20_000_000;
/** The smallest frame takes as long as one of so many pixels. */
const smallestFrame = 10_000;
/** More take minutes to be counted, in a file of some megabytes. */
const mostFrames = 5000;
/** In pixels; WebP knows no longer side. */
const longestCopy = 16_383;
const ticketLife = 15 * 60_000;

/** What people may upload; the formats of pictures are named as the picture library names them. */
const formats = new Map([
  ['image/jpeg', 'jpeg'],
  ['image/png', 'png'],
  ['image/webp', 'webp'],
  ['image/gif', 'gif'],
  ['video/mp4', 'mp4'],
  ['video/quicktime', 'mov'],
]);
const types = new Map([...formats].map(([type, format]) => [format, type]));
const ownerOf = (key: string) => Number(key.split('/')[1]);
const isFilm = (path: string) => /\.(mp4|mov)$/.test(path);

const keyPattern = /\/uploads\/([a-z]+\/\d+\/[\da-f]{32}\.[a-z\d]+)$/;
const resizePattern = /^image\/resize,w_(360|480|720|1080|1200)\/quality,q_80\/format,webp$/;

/** Leave to put one file into the storage. */
export interface Ticket {
  readonly uploadUrl: string;
  readonly objectKey: string;
  readonly fileUrl: string;
}

/**
 * The object storage: files come in by signed addresses, and pictures go out as wide as they are asked for. Tables
 * keep the keys of files and answers carry their addresses, since the service may move to another one.
 */
export class Uploads {
  readonly #folder: string;
  /** A new work's picture is asked for by many at once. */
  readonly #copiesInMaking = new Map<string, Promise<void>>();
  /** Pictures are read two at a time: more would take all the threads of files, and everybody would wait. */
  readonly #turns = new Turns(2);
  /** How much has come today, by account. */
  #received = { day: 0, sizes: new Map<string, number>() };
  /** Tickets count for as long as the service runs. */
  readonly #secret = randomBytes(32);

  constructor(dataFolder: string) {
    this.#folder = dataFolder;
  }

  /** The kind names the folder: "works", "comments". */
  ticket(context: Context, kind: string, userId: number, contentType: string): Ticket {
    const format = formats.get(contentType);
    if (!format) throw badRequest('不支持的文件格式');
    const objectKey = `${kind}/${userId}/${randomBytes(16).toString('hex')}.${format}`;
    const fileUrl = this.urlOf(context, objectKey);
    const Expires = String(Date.now() + ticketLife);
    const query = new URLSearchParams({ Expires, Signature: this.#sign(objectKey, Expires).toString('hex') });
    return { uploadUrl: `${fileUrl}?${query}`, objectKey, fileUrl };
  }

  /** Where whoever has sent this request finds the file. */
  urlOf(context: Context, objectKey: string): string {
    return this.urlAt(originOf(context), objectKey);
  }

  urlAt(origin: string, objectKey: string): string {
    return `${origin}/uploads/${objectKey}`;
  }

  /**
   * The picture behind an address that somebody has sent back; nothing where they haven't uploaded it here. Those of
   * others go with their accounts.
   */
  keyOf(url: string, userId: number): string | undefined {
    return isFilm(url) ? undefined : this.#ownKey(url, userId);
  }

  /** The same for all pictures of something that somebody sends, which is refused where one isn't there. */
  keysOf(urls: readonly string[], userId: number): readonly string[] {
    return urls.map((url) => {
      const key = this.keyOf(url, userId);
      if (key === undefined) throw badRequest('图片未上传成功，请重新选择');
      return key;
    });
  }

  /** The same for a film. */
  filmKeyOf(url: string, userId: number): string | undefined {
    return isFilm(url) ? this.#ownKey(url, userId) : undefined;
  }

  /** Where a file lies that somebody has uploaded; nothing for those of others. */
  fileOf(objectKey: string, userId: number): string | undefined {
    // Exactly a key, with nothing before it: it becomes a path, and part of an address.
    const isKey = this.#ownKey(`/uploads/${objectKey}`, userId) === objectKey;
    return isKey ? this.#pathOf(objectKey) : undefined;
  }

  /** Stores a PNG picture that was made here for somebody, and answers its key. */
  async keep(kind: string, userId: number, png: Uint8Array): Promise<string> {
    const objectKey = `${kind}/${userId}/${randomBytes(16).toString('hex')}.png`;
    const file = this.#pathOf(objectKey);
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, png);
    return objectKey;
  }

  /** Deletes the files of a kind that were stored so long ago, in milliseconds. */
  async removeOlder(kind: string, age: number): Promise<void> {
    const folder = join(this.#folder, 'uploads', kind);
    for (const name of await readdir(folder, { recursive: true }).catch(() => [])) {
      const path = join(folder, name);
      const info = await stat(path).catch(() => undefined);
      if (info?.isFile() && info.mtimeMs < Date.now() - age) await rm(path, { force: true });
    }
  }

  /** How large a stored picture is shown. */
  async sizeOf(objectKey: string): Promise<{ readonly width: number; readonly height: number }> {
    const { autoOrient } = await sharp(this.#pathOf(objectKey), largestPicture).metadata();
    return { width: autoOrient.width, height: autoOrient.height };
  }

  /** Deletes all that somebody has uploaded. */
  async removeOf(userId: number): Promise<void> {
    const namesIn = (folder: string) => readdir(join(this.#folder, folder)).catch(() => []);
    const sizes = await namesIn('smaller');
    for (const folder of ['uploads', ...sizes.map((size) => join('smaller', size))]) {
      for (const kind of await namesIn(folder)) {
        await rm(join(this.#folder, folder, kind, String(userId)), { recursive: true, force: true });
      }
    }
  }

  /** What answers below "/uploads/". */
  routes(): Hono {
    const routes = new Hono();
    routes.use(cors());
    routes.put('*', (context) => this.#receive(context));
    routes.get('*', async (context) => this.#send(context, await this.#find(context)));
    return routes;
  }

  /** The file, or the part of it that is asked for: films are read piece by piece. */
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
    const { outgoing } = context.env as HttpBindings;
    // Nobody would read the file to its end, or close it.
    if (outgoing.destroyed) return context.body(null);
    const file = createReadStream(path, { start, end });
    outgoing.once('close', () => file.destroy());
    const body = Readable.toWeb(file) as globalThis.ReadableStream;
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
    // What is sent again, because the first answer was lost, lies there already.
    if (existsSync(file) || !body) return context.body(null);
    const partial = `${file}.${randomBytes(4).toString('hex')}`;
    await mkdir(dirname(file), { recursive: true });
    try {
      await pipeline(Readable.fromWeb(body as ReadableStream), this.#limit(key), createWriteStream(partial));
      const isTaken = await this.#turns.take(ownerOf(key), () => isSound(partial, key));
      if (!isTaken) throw new Refusal(400, '文件无法读取', 400);
      await rename(partial, file);
    } catch (error) {
      // What is still on its way isn't read any more.
      context.header('Connection', 'close');
      throw error;
    } finally {
      await rm(partial, { force: true });
    }
    return context.body(null);
  }

  /** The path of the file that is asked for, or of a smaller copy of the picture, which is made once. */
  async #find(context: Context): Promise<string> {
    const key = this.#storedKey(context.req.path);
    if (key === undefined) throw new Refusal(404, '文件不存在', 404);
    const file = this.#pathOf(key);
    const process = context.req.query('x-oss-process');
    if (process === undefined) return file;
    const width = resizePattern.exec(process)?.[1];
    if (width === undefined || isFilm(key)) throw new Refusal(400, '不支持的图片处理参数', 400);
    const copy = join(this.#folder, 'smaller', `w${width}`, `${key}.webp`);
    if (existsSync(copy)) return copy;
    const making =
      this.#copiesInMaking.get(copy) ??
      this.#turns.take(ownerOf(key), () => makeCopy(file, Number(width), copy));
    this.#copiesInMaking.set(copy, making);
    await making.finally(() => this.#copiesInMaking.delete(copy));
    return copy;
  }

  /** Counts what comes, for what a request says of its length needn't be true. */
  #limit(key: string) {
    const day = Math.floor(Date.now() / 86_400_000);
    if (this.#received.day !== day) this.#received = { day, sizes: new Map() };
    const { sizes } = this.#received;
    const [, userId = ''] = key.split('/');
    const largestFile = isFilm(key) ? largest.film : largest.picture;
    return async function* (parts: AsyncIterable<Uint8Array>): AsyncIterable<Uint8Array> {
      let size = 0;
      for await (const part of parts) {
        size += part.length;
        if (size > largestFile) throw new Refusal(413, '文件过大', 413);
        const today = (sizes.get(userId) ?? 0) + part.length;
        if (today > largestDay) throw new Refusal(429, '今日上传已达上限，请明天再试', 429);
        sizes.set(userId, today);
        yield part;
      }
    };
  }

  #storedKey(url: string): string | undefined {
    const key = keyPattern.exec(url)?.[1];
    return key !== undefined && existsSync(this.#pathOf(key)) ? key : undefined;
  }

  #ownKey(url: string, userId: number): string | undefined {
    const key = this.#storedKey(url);
    return key?.split('/')[1] === String(userId) ? key : undefined;
  }

  #pathOf(key: string): string {
    return join(this.#folder, 'uploads', key);
  }

  #sign(key: string, expires: string): Buffer {
    return createHmac('sha256', this.#secret).update(`${key} ${expires}`).digest();
  }
}

async function makeCopy(file: string, width: number, copy: string): Promise<void> {
  const partial = `${copy}.${randomBytes(4).toString('hex')}`;
  await mkdir(dirname(copy), { recursive: true });
  const { width: frameWidth, height: frameHeight, pages = 1 } = await sharp(file, largestPicture).metadata();
  const animated = Math.max(frameWidth * frameHeight, smallestFrame) * pages <= largestAnimation;
  // Of a damaged file, what can be read: browsers show that, too.
  await sharp(file, { ...largestPicture, animated, failOn: 'none' })
    .autoOrient()
    .resize({ width, height: longestCopy, fit: 'inside', withoutEnlargement: true })
    .webp({ quality: 80 })
    .toFile(partial);
  await rename(partial, copy);
}

/** Whether the file is what its name says, and can be shown. */
async function isSound(path: string, key: string): Promise<boolean> {
  if (isFilm(key)) {
    const file = await open(path);
    const { buffer } = await file.read(Buffer.alloc(8)).finally(() => file.close());
    return buffer.toString('latin1', 4) === 'ftyp';
  }
  try {
    const { format, pages = 1 } = await sharp(path, { ...largestPicture, animated: true }).metadata();
    return key.endsWith(`.${format}`) && pages <= mostFrames;
  } catch {
    return false;
  }
}
