import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';
import type { Every } from './every.ts';
import type { Session, Sessions } from './sessions.ts';

const path = '/api/v1/push/ws';
/** Where devices wait for what comes while nobody looks at the app, in the place of a push provider. */
const devicePath = '/api/v1/push/devices/ws';
const heartbeat = 30_000;

/** The close code at which the app renews its tokens; where it can't, it hears there why. */
const tokenRefused = 4001;

/** What is sent, with the addresses in it as a device reaches them. */
type Message = (origin: string) => object;

interface Line {
  readonly client: WebSocket;
  /** Where the device reaches the service. */
  readonly origin: string;
}

interface Connection extends Line {
  readonly session: Session;
}

/** The open connections of all who have the app in front of them, and of devices that wait. */
export class PushHub {
  readonly #sessions: Sessions;
  readonly #byUser = new Map<number, Set<Connection>>();
  readonly #byDevice = new Map<string, Set<Line>>();
  /** Those who have answered since they were last asked whether they are there. */
  readonly #present = new WeakSet<WebSocket>();
  readonly #server = new WebSocketServer({
    noServer: true,
    maxPayload: 64 * 1024,
    handleProtocols: (offered) => ['bearer', 'device'].find((name) => offered.has(name)) ?? false,
  });

  constructor(sessions: Sessions, every: Every) {
    this.#sessions = sessions;
    every(heartbeat, () => this.#checkAll());
  }

  /** Takes an upgrade request over, if it is for the push socket. */
  accept(request: IncomingMessage, socket: Duplex, head: Buffer): boolean {
    const asked = request.url?.split('?')[0] ?? '';
    if (asked !== path && asked !== devicePath) return false;
    this.#server.handleUpgrade(request, socket, head, (client) => {
      client.on('error', () => client.terminate());
      client.on('pong', () => this.#present.add(client));
      this.#present.add(client);
      const protocol = request.headers['x-forwarded-proto'] === 'https' ? 'https' : 'http';
      const line = { client, origin: `${protocol}://${request.headers.host}` };
      try {
        if (asked === devicePath) keep(this.#byDevice, secretOf(request, 'device'), line);
        else {
          const session = this.#sessions.byAccessToken(secretOf(request, 'bearer'));
          keep(this.#byUser, session.user_id, { ...line, session });
        }
      } catch {
        // Only now, for a browser tells its pages nothing of an upgrade that is refused.
        client.close(tokenRefused);
      }
    });
    return true;
  }

  /** Sends a message to all of a person's devices that have the app in front; tells whether there is one. */
  send(userId: number, message: Message): boolean {
    const live = [...(this.#byUser.get(userId) ?? [])].filter((connection) => this.#isLive(connection));
    sendTo(live, message);
    return live.length > 0;
  }

  /** Sends a message to a device that waits, by the name that its push SDK has for it. */
  sendToDevice(name: string, message: Message): void {
    sendTo(this.#byDevice.get(name) ?? [], message);
  }

  #checkAll(): void {
    for (const own of this.#byUser.values()) for (const connection of own) this.#isLive(connection);
    for (const client of this.#server.clients) {
      if (!this.#present.delete(client)) client.terminate();
      else client.ping();
    }
  }

  /** Closes the connection of a session that has ended. */
  #isLive({ client, session }: Connection): boolean {
    const isLive = this.#sessions.isLive(session.id);
    if (!isLive) client.close(tokenRefused);
    return isLive;
  }
}

function keep<K, L extends Line>(lines: Map<K, Set<L>>, key: K, line: L): void {
  const own = lines.get(key) ?? new Set();
  lines.set(key, own.add(line));
  line.client.on('close', () => {
    own.delete(line);
    if (own.size === 0 && lines.get(key) === own) lines.delete(key);
  });
}

function sendTo(lines: Iterable<Line>, message: Message): void {
  for (const { client, origin } of lines) client.send(JSON.stringify(message(origin)));
}

/** A browser can't set headers here, and names its secret as a second protocol: ['bearer', token]. */
function secretOf({ headers }: IncomingMessage, kind: 'bearer' | 'device'): string {
  const given = headers.authorization ?? headers['sec-websocket-protocol'] ?? '';
  const [, name, secret] = /^(\w+)[ ,]+([\w-]{8,})$/.exec(given.trim()) ?? [];
  if (name?.toLowerCase() !== kind) throw new Error('The secret is missing');
  return secret!;
}
