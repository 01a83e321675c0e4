import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';
import type { Service } from './api.ts';
import type { Session, Sessions } from './sessions.ts';

const path = '/api/v1/push/ws';
const heartbeat = 30_000;

/** The close code at which the app renews its tokens; where it can't, it hears there why. */
const tokenRefused = 4001;

interface Connection {
  readonly client: WebSocket;
  /** Where the device reaches the service. */
  readonly origin: string;
  readonly session: Session;
  hasAnswered: boolean;
}

/** The open connections of all who have the app in front of them. */
export class PushHub {
  readonly #sessions: Sessions;
  readonly #byUser = new Map<number, Set<Connection>>();
  readonly #server = new WebSocketServer({
    noServer: true,
    maxPayload: 64 * 1024,
    handleProtocols: (offered) => (offered.has('bearer') ? 'bearer' : false),
  });

  constructor(sessions: Sessions, every: Service['every']) {
    this.#sessions = sessions;
    every(heartbeat, () => this.#checkAll());
  }

  /** Takes an upgrade request over, if it is for the push socket. */
  accept(request: IncomingMessage, socket: Duplex, head: Buffer): boolean {
    if (request.url?.split('?')[0] !== path) return false;
    this.#server.handleUpgrade(request, socket, head, (client) => {
      client.on('error', () => client.terminate());
      try {
        const session = this.#sessions.byAccessToken(tokenOf(request));
        const protocol = request.headers['x-forwarded-proto'] === 'https' ? 'https' : 'http';
        const origin = `${protocol}://${request.headers.host}`;
        this.#keep({ client, origin, session, hasAnswered: true });
      } catch {
        // Only now, for a browser tells its pages nothing of an upgrade that is refused.
        client.close(tokenRefused);
      }
    });
    return true;
  }

  /**
   * Sends a message to all of a person's devices that are connected; tells whether there is one. Each gets the
   * addresses in it as it reaches them.
   */
  send(userId: number, message: (origin: string) => object): boolean {
    const live = [...(this.#byUser.get(userId) ?? [])].filter((connection) => this.#isLive(connection));
    for (const { client, origin } of live) client.send(JSON.stringify(message(origin)));
    return live.length > 0;
  }

  #keep(connection: Connection): void {
    const { client, session } = connection;
    const own = this.#byUser.get(session.user_id) ?? new Set();
    this.#byUser.set(session.user_id, own.add(connection));
    client.on('pong', () => {
      connection.hasAnswered = true;
    });
    client.on('close', () => {
      own.delete(connection);
      if (own.size === 0 && this.#byUser.get(session.user_id) === own) this.#byUser.delete(session.user_id);
    });
  }

  #checkAll(): void {
    for (const connection of [...this.#byUser.values()].flatMap((own) => [...own])) {
      if (!this.#isLive(connection)) continue;
      if (!connection.hasAnswered) connection.client.terminate();
      connection.hasAnswered = false;
      connection.client.ping();
    }
  }

  /** Closes the connection of a session that has ended. */
  #isLive({ client, session }: Connection): boolean {
    const isLive = this.#sessions.isLive(session.id);
    if (!isLive) client.close(tokenRefused);
    return isLive;
  }
}

/** A browser can't set headers here, and names the token as a second protocol: ['bearer', token]. */
function tokenOf({ headers }: IncomingMessage): string {
  const given = headers.authorization ?? headers['sec-websocket-protocol'] ?? '';
  return /^bearer[ ,]+([\w-]+)$/i.exec(given.trim())?.[1] ?? '';
}
