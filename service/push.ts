import type { IncomingMessage } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocketServer, type WebSocket } from 'ws';
import type { Session, Sessions } from './sessions.ts';

const path = '/api/v1/push/ws';
const heartbeat = 30_000;

/** The close code at which the app renews its tokens; where it can't, it hears there why. */
const tokenRefused = 4001;

interface Connection {
  readonly session: Session;
  hasAnswered: boolean;
}

/** The open connections of all who have the app in front of them. */
export class PushHub {
  readonly #sessions: Sessions;
  readonly #connections = new Map<WebSocket, Connection>();
  readonly #server = new WebSocketServer({
    noServer: true,
    maxPayload: 64 * 1024,
    handleProtocols: (offered) => (offered.has('bearer') ? 'bearer' : false),
  });

  constructor(sessions: Sessions) {
    this.#sessions = sessions;
    setInterval(() => this.#checkAll(), heartbeat).unref();
  }

  /** Takes an upgrade request over, if it is for the push socket. */
  accept(request: IncomingMessage, socket: Duplex, head: Buffer): boolean {
    if (request.url?.split('?')[0] !== path) return false;
    this.#server.handleUpgrade(request, socket, head, (client) => {
      client.on('error', () => client.terminate());
      try {
        const session = this.#sessions.byAccessToken(tokenOf(request));
        this.#connections.set(client, { session, hasAnswered: true });
      } catch {
        // Only now, for a browser tells its pages nothing of an upgrade that is refused.
        client.close(tokenRefused);
      }
      client.on('pong', () => this.#heard(client));
      client.on('close', () => this.#connections.delete(client));
    });
    return true;
  }

  /** Sends a message to all of a person's devices that are connected; tells whether there is one. */
  send(userId: number, message: object): boolean {
    const clients = [...this.#connections].filter(
      ([client, { session }]) => session.user_id === userId && this.#isLive(client, session),
    );
    for (const [client] of clients) client.send(JSON.stringify(message));
    return clients.length > 0;
  }

  #heard(client: WebSocket): void {
    const connection = this.#connections.get(client);
    if (connection) connection.hasAnswered = true;
  }

  #checkAll(): void {
    for (const [client, connection] of this.#connections) {
      if (!this.#isLive(client, connection.session)) continue;
      if (!connection.hasAnswered) client.terminate();
      connection.hasAnswered = false;
      client.ping();
    }
  }

  /** Closes the connection of a session that has ended. */
  #isLive(client: WebSocket, session: Session): boolean {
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
