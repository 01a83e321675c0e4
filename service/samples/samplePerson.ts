import { readFileSync } from 'node:fs';
import type { Hono } from 'hono';
import type { Service } from '../service.ts';
import type { Tokens } from '../sessions.ts';
import type { Ticket } from '../uploads.ts';

/** Adds some of the sample content. */
export type Sample = (tools: {
  /** For changes that no endpoint can make, such as backdating a work. */
  readonly service: Service;
  /** The member with this nickname, created at the first call. */
  readonly person: (nickname: string) => SamplePerson;
}) => Promise<void>;

/** A member whose requests go straight to the endpoints, without a network. */
export class SamplePerson {
  readonly id: number;
  readonly #site: Hono;
  readonly #device = { id: crypto.randomUUID(), kind: 'phone' } as const;
  readonly #tokens: Tokens;

  constructor({ users, sessions }: Service, site: Hono, nickname: string) {
    this.id = users.create(nickname).id;
    this.#site = site;
    this.#tokens = sessions.open(this.#device, this.id);
  }

  /** Sends a request as this person. Resolves to the answer's data. */
  async ask<T>(method: 'GET' | 'POST' | 'PUT' | 'DELETE', path: string, body?: object): Promise<T> {
    const response = await this.#site.request(`/api/v1${path}`, {
      method,
      headers: { 'X-Device-Id': this.#device.id, Authorization: `Bearer ${this.#tokens.accessToken}` },
      ...(body && { body: JSON.stringify(body) }),
    });
    const { code, message, data } = (await response.json()) as { code: number; message: string; data: T };
    if (code !== 0) throw new Error(`${method} ${path}: ${message}`);
    return data;
  }

  /** Uploads a picture or film of `pictures/`. The path names what it is for, such as `/community/works`. */
  async upload(path: string, name: string, format: 'webp' | 'mp4' = 'webp'): Promise<Ticket> {
    const contentType = format === 'mp4' ? 'video/mp4' : 'image/webp';
    const ticket = await this.ask<Ticket>('POST', `${path}/upload-url`, { contentType });
    const body = readFileSync(new URL(`pictures/${name}.${format}`, import.meta.url));
    const { ok } = await this.#site.request(ticket.uploadUrl, { method: 'PUT', body });
    if (!ok) throw new Error(`${name} was refused`);
    return ticket;
  }
}
