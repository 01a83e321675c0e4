import { trimToNull } from './format.ts';
import { app } from './host.ts';
import { settings } from './settings.ts';

/** The app's own id, which login SDKs use as the scheme of their callbacks. */
export const callbackScheme = 'art.zenva.canvas';

/** How links reach the app: the one that it was opened with, and those that come while it runs. */
export type AppLinkCalls = { getInitialLink: () => string | undefined };
export type AppLinkAnswers = { linkReceived: (link: string) => void };
export const appLinks = app.channel<AppLinkCalls, AppLinkAnswers>('zenva.art/app_links');

export interface Link {
  readonly scheme: string;
  readonly host: string;
  readonly path: string;
  readonly query: URLSearchParams;
}

/** Takes a link, or a location of the app, apart. Every scheme is read alike, also those that browsers don't know. */
export function readLink(text: string): Link | undefined {
  const match = /^(?:([a-z][\w+.-]*):(?:\/\/([^/?#]*))?)?([^?#]*)(?:\?([^#]*))?(?:#.*)?$/i.exec(text.trim());
  if (!match) return undefined;
  const [, scheme = '', host = '', path = '', query = ''] = match;
  return { scheme: scheme.toLowerCase(), host, path, query: new URLSearchParams(query) };
}

/** A link, or an address from outside, as a location of the app. */
export function parseDeepLink(text: string): string | undefined {
  const link = readLink(text);
  if (!link) return undefined;
  const shared = parseShareHostLink(link);
  if (shared !== undefined) return shared;
  const inner = link.query.get('path');
  if (link.scheme === 'zenva') return resolveLinkTarget(inner ?? customSchemeLinkPath(link), link);
  if (/^\/open\/?$/.test(link.path)) return resolveLinkTarget(inner ?? '', link);
  // A location that already names its tag is not read as a link once more.
  if (link.query.has('tag-id')) return undefined;
  return isKnownLinkPath(link.path) ? resolveLinkTarget(link.path, link) : undefined;
}

function parseShareHostLink({ host, path, query }: Link): string | undefined {
  if (host === '' || host !== settings.shareHost) return undefined;
  const id = query.get('id');
  if (!id) return undefined;
  switch (segments(path)[0]?.toLowerCase()) {
    case 'work':
      return workDetailLocation(id, query);
    case 'user':
      return `/user-profile/${encodeURIComponent(id)}`;
    case 'role':
      return `/role/${encodeURIComponent(id)}`;
    case 'tag':
      return tagLocation(query.get('name') || id, id);
    default:
      return undefined;
  }
}

function customSchemeLinkPath({ host, path }: Link): string {
  return [host, ...segments(path)].filter(Boolean).join('/');
}

function isKnownLinkPath(path: string): boolean {
  const [first = '', second = '', ...rest] = segments(path).map((segment) => segment.toLowerCase());
  if (first !== 'role') {
    return ['role-create', 'role_create', 'role-rank', 'search', 'work', 'user', 'tag'].includes(first);
  }
  return second !== '' && rest.length === 0 && second !== 'create' && second !== 'three-view-generate';
}

function resolveLinkTarget(target: string, incoming: Link): string | undefined {
  const link = readLink(target.includes('://') ? target : `zenva:///${target.replace(/^\/+/, '')}`);
  if (!link) return undefined;
  const [first, id = ''] = segments(link.scheme === 'zenva' ? `${link.host}/${link.path}` : link.path);
  const value = (name: string) => trimToNull(link.query.get(name)) ?? trimToNull(incoming.query.get(name));
  switch (first?.toLowerCase()) {
    case 'composition':
      return '/composition';
    case 'role-rank':
      return '/role-rank';
    case 'search': {
      const keyword = value('keyword');
      return keyword ? `/search?${new URLSearchParams({ keyword })}` : '/search';
    }
    case 'work': {
      const query = new URLSearchParams([...incoming.query, ...link.query]);
      return id ? workDetailLocation(id, query) : undefined;
    }
    case 'user':
      return id ? `/user-profile/${encodeURIComponent(id)}` : undefined;
    case 'role-create':
    case 'role_create':
      return '/role/create';
    case 'role':
      if (!id) return undefined;
      return id.toLowerCase() === 'create' ? '/role/create' : `/role/${encodeURIComponent(id)}`;
    case 'tag':
      return id ? tagLocation(value('name') ?? id, id) : undefined;
    default:
      return undefined;
  }
}

function tagLocation(name: string, id: string): string {
  return `/tag/${encodeURIComponent(name)}?${new URLSearchParams({ 'tag-id': id })}`;
}

function workDetailLocation(id: string, query: URLSearchParams): string {
  const highlight = new URLSearchParams();
  const take = (name: string, ...keys: readonly string[]) => {
    const text = keys.map((key) => query.getAll(key).at(-1)).find((value) => value !== undefined);
    if (text !== undefined && /^[+-]?\d+$/.test(text)) highlight.set(name, text);
  };
  take('highlight-comment-id', 'comment_id', 'commentId');
  take('highlight-parent-id', 'parent_comment_id', 'parentCommentId');
  return `/work-detail/${encodeURIComponent(id)}${highlight.size > 0 ? `?${highlight}` : ''}`;
}

/** The pieces of a path, decoded. */
export function segments(path: string): readonly string[] {
  return path.split('/').filter(Boolean).map(decodeSegment);
}

function decodeSegment(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}

export function isHttpUrl(text: string | null | undefined): boolean {
  if (!text) return false;
  try {
    const { protocol, host } = new URL(text.trim());
    return host !== '' && (protocol === 'http:' || protocol === 'https:');
  } catch {
    return false;
  }
}
