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

/** Servers that listen for IPv6, too, put this before IPv4 addresses: the service, and some proxies. */
const withoutPrefix = (address: string) => address.replace(/^::ffff:/, '');

/** Who is connected: the sender of the request, or a proxy. */
const connectedAddress = (context: Context) =>
  withoutPrefix(connectionOf(context)?.socket.remoteAddress ?? '::1');

const isLoopback = (address: string) => address === '::1' || address.startsWith('127.');

/** Whether the sender is on this machine. */
export function isLocal(context: Context): boolean {
  const connection = connectionOf(context);
  // nginx adds no header unless it is told to, but it never asks to keep the connection, as browsers do.
  const isDirect = !connection || connection.headers.connection?.toLowerCase() === 'keep-alive';
  return (
    isDirect &&
    isLoopback(connectedAddress(context)) &&
    proxyHeaders.every((name) => context.req.header(name) === undefined)
  );
}

/** The sender's IP address. Of an IPv6 address only the first 56 bits, which many homes have for themselves. */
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
