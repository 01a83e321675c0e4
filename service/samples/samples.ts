import { readFileSync } from 'node:fs';
import type { Hono } from 'hono';
import type { Service } from '../api.ts';
import type { Tokens } from '../sessions.ts';
import type { Ticket } from '../uploads.ts';
import { arrive } from './people.ts';
import { introduce } from './roles.ts';
import { publish } from './works.ts';

/*
 * The small community that an empty database begins with. Whatever a sample does goes through the endpoints, as when
 * a person does it in the app. Samples run in this order, each on what the earlier ones have left.
 */
const samples: readonly Sample[] = [arrive, publish, introduce];

export type Sample = (stage: Stage) => Promise<void>;

/** What the samples are made with. */
interface Stage {
  /** For what no endpoint can do, such as putting a date back. */
  readonly service: Service;
  /** The member of this name, who joins when first asked for. */
  readonly person: (nickname: string) => SamplePerson;
}

/** Fills the database, or leaves it empty where anything fails. Nobody else may use the service meanwhile. */
export async function addSamples(service: Service, site: Hono): Promise<void> {
  const { store } = service;
  if (store.get('select 1 from users limit 1')) return;
  const people = new Map<string, SamplePerson>();
  const person = (nickname: string) => {
    const known = people.get(nickname) ?? new SamplePerson(service, site, nickname);
    people.set(nickname, known);
    return known;
  };
  store.run('begin immediate');
  try {
    for (const add of samples) await add({ service, person });
    for (const { id } of people.values()) service.sessions.endAll(id);
    store.run('commit');
  } catch (error) {
    store.run('rollback');
    console.error('The samples could not be added:', error);
  }
}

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

  /** Sends a request with this person's token, and answers with the reply's data. */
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

  /** Uploads a picture by its name. The path is where the tickets for its kind are: "/community/works". */
  async upload(path: string, name: string): Promise<Ticket> {
    const contentType = 'image/webp';
    const ticket = await this.ask<Ticket>('POST', `${path}/upload-url`, { contentType });
    const body = readFileSync(new URL(`pictures/${name}.webp`, import.meta.url));
    const { ok } = await this.#site.request(ticket.uploadUrl, { method: 'PUT', body });
    if (!ok) throw new Error(`${name} was refused`);
    return ticket;
  }
}
