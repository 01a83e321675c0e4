import type { HttpBindings } from '@hono/node-server';
import type { Context } from 'hono';

/** Every proxy sends one of these. */
const proxyHeaders = [
  'Forwarded',
  'Via',
  'X-Forwarded-For',
  'X-Forwarded-Proto',
  'X-Forwarded-Host',
  'X-Real-IP',
];

/** Who is connected: the sender of the request, or a proxy. Samples and benches send requests without a connection. */
function connectedAddress(context: Context): string {
  const { incoming } = (context.env ?? {}) as Partial<HttpBindings>;
  return (incoming?.socket.remoteAddress ?? '::1').replace(/^::ffff:/, '');
}

const isLoopback = (address: string) => address === '::1' || address.startsWith('127.');

/** Whether the sender is on this machine. */
export const isLocal = (context: Context) =>
  isLoopback(connectedAddress(context)) &&
  proxyHeaders.every((name) => context.req.header(name) === undefined);

/** The sender's IP address. Of an IPv6 address only the first 56 bits, which many homes have for themselves. */
export function addressOf(context: Context): string {
  const direct = connectedAddress(context);
  // Trust a proxy on this machine. It appends the client's address, behind whatever the client itself has claimed.
  const forwarded = isLoopback(direct)
    ? context.req.header('X-Forwarded-For')?.split(',').at(-1)?.trim()
    : undefined;
  const address = forwarded ?? direct;
  if (!address.includes(':')) return address;
  const [head = [], tail = []] = address.split('::').map((part) => part.split(':'));
  const groups = [...head, ...Array.from({ length: 8 - head.length - tail.length }, () => '0'), ...tail];
  return [...groups.slice(0, 3), groups[3]!.padStart(4, '0').slice(0, 2)].join(':');
}
