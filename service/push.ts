import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';
import type { Every } from './every.ts';
import type { Session, Sessions } from './sessions.ts';

const path = '/api/v1/push/ws';
/** Stands in for a push provider: devices connect here to get messages while the app is closed. */
const devicePath = '/api/v1/push/devices/ws';
const heartbeat = 30_000;
/** Per user or device. Each tab in the foreground has one, and thousands would slow down the service. */
const maxConnections = 20;

/** The close code that makes the app renew its tokens. If that fails, the refusal says why. */
const tokenRefused = 4001;

/** Builds a message, with addresses that work for the receiving device. */
type Message = (origin: string) => object;

interface Connection {
  readonly client: WebSocket;
  /** The address at which the device reaches the service. */
  readonly origin: string;
}

interface UserConnection extends Connection {
  readonly session: Session;
}

/** The push connections: of open apps, by user, and of devices whose app is closed, by push name. */
export class PushHub {
  readonly #sessions: Sessions;
  readonly #byUser = new Map<number, Set<UserConnection>>();
  readonly #byDevice = new Map<string, Set<Connection>>();
  /** Clients that have answered the last ping. */
  readonly #alive = new WeakSet<WebSocket>();
  readonly #server = new WebSocketServer({
    noServer: true,
    maxPayload: 64 * 1024,
    handleProtocols: (offered) => ['bearer', 'device'].find((name) => offered.has(name)) ?? false,
  });

  constructor(sessions: Sessions, every: Every) {
    this.#sessions = sessions;
    every(heartbeat, () => this.#checkAll());
  }

  /** Handles an upgrade request for a push socket. Returns false for any other. */
  accept(request: IncomingMessage, socket: Duplex, head: Buffer): boolean {
    const requested = request.url?.split('?')[0] ?? '';
    if (requested !== path && requested !== devicePath) return false;
    this.#server.handleUpgrade(request, socket, head, (client) => {
      client.on('error', () => client.terminate());
      client.on('pong', () => this.#alive.add(client));
      this.#alive.add(client);
      const protocol = request.headers['x-forwarded-proto'] === 'https' ? 'https' : 'http';
      const connection = { client, origin: `${protocol}://${request.headers.host}` };
      try {
        if (requested === devicePath) add(this.#byDevice, secretOf(request, 'device'), connection);
        else {
          const session = this.#sessions.byAccessToken(secretOf(request, 'bearer'));
          add(this.#byUser, session.user_id, { ...connection, session });
        }
      } catch {
        // Refusing the upgrade itself would hide the reason from pages.
        client.close(tokenRefused);
      }
    });
    return true;
  }

  /** Sends to every open app of this user. Returns false if there is none. */
  send(userId: number, message: Message): boolean {
    const live = [...(this.#byUser.get(userId) ?? [])].filter((connection) => this.#isLive(connection));
    sendTo(live, message);
    return live.length > 0;
  }

  /** Sends to a device whose app is closed, by its id at the push provider. */
  sendToDevice(name: string, message: Message): void {
    sendTo(this.#byDevice.get(name) ?? [], message);
  }

  #checkAll(): void {
    for (const connections of this.#byUser.values()) {
      for (const connection of connections) this.#isLive(connection);
    }
    for (const client of this.#server.clients) {
      if (!this.#alive.delete(client)) client.terminate();
      else client.ping();
    }
  }

  /** Closes the connection if its session has ended. */
  #isLive({ client, session }: UserConnection): boolean {
    const isLive = this.#sessions.isLive(session.id);
    if (!isLive) client.close(tokenRefused);
    return isLive;
  }
}

function add<K, C extends Connection>(connections: Map<K, Set<C>>, key: K, connection: C): void {
  const own = connections.get(key) ?? new Set();
  connections.set(key, own.add(connection));
  // The oldest is the most likely to be dead.
  const [oldest] = own;
  if (own.size > maxConnections && own.delete(oldest!)) oldest!.client.terminate();
  connection.client.on('close', () => {
    own.delete(connection);
    if (own.size === 0 && connections.get(key) === own) connections.delete(key);
  });
}

function sendTo(connections: Iterable<Connection>, message: Message): void {
  for (const { client, origin } of connections) client.send(JSON.stringify(message(origin)));
}

/** Browsers can't set headers on a socket, so they send the secret as a second protocol: `['bearer', token]`. */
function secretOf({ headers }: IncomingMessage, kind: 'bearer' | 'device'): string {
  const given = headers.authorization ?? headers['sec-websocket-protocol'] ?? '';
  const [, name, secret] = /^(\w+)[ ,]+([\w-]{8,})$/.exec(given.trim()) ?? [];
  if (name?.toLowerCase() !== kind) throw new Error('The secret is missing');
  return secret!;
}
