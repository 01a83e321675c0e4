import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, mkdtempSync, openSync, readSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** A screen that exists only in memory, so that its pixels can be read at any moment. Needs the X server Xvfb. */
export class MemoryScreen {
  /** For the environment variable DISPLAY. */
  readonly display: string;
  readonly #server: ChildProcess;
  readonly #folder: string;
  readonly #file: number;
  readonly #start: number;
  readonly #rowLength: number;

  private constructor(server: ChildProcess, folder: string, display: string) {
    this.#server = server;
    this.#folder = folder;
    this.display = display;
    this.#file = openSync(join(folder, 'Xvfb_screen0'), 'r');
    // The file is an X window dump: a header, colours of 12 bytes, then the pixels.
    const header = this.#read(0, 80);
    this.#start = header.readUInt32BE(0) + header.readUInt32BE(76) * 12;
    this.#rowLength = header.readUInt32BE(48);
  }

  static async start(width: number, height: number): Promise<MemoryScreen> {
    const folder = mkdtempSync(join(tmpdir(), 'zenvo-screen-'));
    const size = ['-screen', '0', `${width}x${height}x24`];
    const server = spawn('Xvfb', [...size, '-fbdir', folder, '-displayfd', '3'], {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
    });
    const [display] = (await Promise.race([
      once(server.stdio[3]!, 'data'),
      once(server, 'exit').then(() => Promise.reject(new Error('Xvfb has stopped'))),
    ])) as [Buffer];
    return new MemoryScreen(server, folder, `:${display.toString().trim()}`);
  }

  /** Four bytes per pixel: blue, green, red and padding. */
  row(y: number): Buffer {
    return this.#read(this.#start + y * this.#rowLength, this.#rowLength);
  }

  #read(start: number, length: number): Buffer {
    const bytes = Buffer.alloc(length);
    readSync(this.#file, bytes, 0, length, start);
    return bytes;
  }

  stop(): void {
    closeSync(this.#file);
    this.#server.kill();
    rmSync(this.#folder, { recursive: true, force: true });
  }
}
