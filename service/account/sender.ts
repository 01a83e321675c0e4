import type { HttpBindings } from '@hono/node-server';
import type { Context } from 'hono';

/** Most proxies send one of these. */
const proxyHeaders = [
  'Forwarded',
  'Via',
  'X-Forwarded-For',
  'X-Forwarded-Proto',
  'X-Forwarded-Host',
  'X-Real-IP',
];

/** Samples and benches send requests without a connection. */
const connectionOf = (context: Context) => ((context.env ?? {}) as Partial<HttpBindings>).incoming;

/** Servers that also listen on IPv6, such as this one and some proxies, put this before IPv4 addresses. */
const withoutPrefix = (address: string) => address.replace(/^::ffff:/, '');

/** The address at the other end of the connection, which may be a proxy's. */
const connectedAddress = (context: Context) =>
  withoutPrefix(connectionOf(context)?.socket.remoteAddress ?? '::1');

const isLoopback = (address: string) => address === '::1' || address.startsWith('127.');

const ownNames = ['localhost', '127.0.0.1', '[::1]'];
const isOwnAddress = (url: string) => URL.canParse(url) && ownNames.includes(new URL(url).hostname);

/** Whether the sender is on this machine, and no page from elsewhere. */
export function isLocal(context: Context): boolean {
  const connection = connectionOf(context);
  // By default nginx adds none of these headers. But unlike browsers, it doesn't ask to keep the connection alive.
  const isDirect = !connection || connection.headers.connection?.toLowerCase() === 'keep-alive';
  return (
    isDirect &&
    isLoopback(connectedAddress(context)) &&
    [context.req.url, context.req.header('Origin') ?? context.req.url].every(isOwnAddress) &&
    proxyHeaders.every((name) => context.req.header(name) === undefined)
  );
}

/** The sender's IP address. IPv6 addresses are cut to the first 56 bits, since one home often has all the rest. */
export function addressOf(context: Context): string {
  const direct = connectedAddress(context);
  // Trust a proxy on this machine. It appends the client's address, behind whatever the client itself has claimed.
  const forwarded = isLoopback(direct)
    ? context.req.header('X-Forwarded-For')?.split(',').at(-1)?.trim()
    : undefined;
  const address = withoutPrefix(forwarded ?? direct);
  if (!address.includes(':')) return address;
  const [head = [], tail = []] = address.split('::').map((part) => part.split(':'));
  const groups = [...head, ...Array.from({ length: 8 - head.length - tail.length }, () => '0'), ...tail];
  return [...groups.slice(0, 3), groups[3]!.padStart(4, '0').slice(0, 2)].join(':');
}
