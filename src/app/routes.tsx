import type { ReactNode } from 'react';
import { readLink, segments } from '../core/links.ts';
import { LocationError } from '../core/navigation.ts';
import type { Motion, Page } from '../core/pageStack.ts';
import { ComingPage } from './ComingPage.tsx';

/** What a location hands to its page. Reading a malformed value is an error, and the page isn't opened. */
class Parameters {
  readonly extra: unknown;
  readonly #path: Readonly<Record<string, string>>;
  readonly #query: URLSearchParams;

  constructor(path: Readonly<Record<string, string>>, query: URLSearchParams, extra: unknown) {
    this.#path = path;
    this.#query = query;
    this.extra = extra;
  }

  /** A part of the path, or a text that the query must have. */
  text(name: string): string {
    const value = this.#path[name] ?? this.#query.get(name);
    if (value === null || value === undefined) throw new LocationError(`"${name}" is missing`);
    return value;
  }

  optionalText(name: string): string | undefined {
    return this.#query.get(name) ?? undefined;
  }

  /** A whole number; one that can't be read counts as missing. */
  optionalInteger(name: string): number | undefined {
    const value = this.#query.get(name)?.trim();
    return value !== undefined && /^[+-]?\d+$/.test(value) ? Number(value) : undefined;
  }

  integer(name: string, fallback: number): number {
    if (!this.#query.has(name)) return fallback;
    const value = this.optionalInteger(name);
    if (value === undefined) throw new LocationError(`"${name}" is not a whole number`);
    return value;
  }

  flag(name: string, fallback: boolean): boolean {
    const value = this.#query.get(name) ?? String(fallback);
    if (value !== 'true' && value !== 'false')
      throw new LocationError(`Cannot convert "${value}" into a bool.`);
    return value === 'true';
  }
}

interface Route {
  readonly path: string;
  readonly page: (parameters: Parameters) => ReactNode;
  readonly motion?: Motion;
  readonly frame?: string;
}

const coming = (path: string, title: string): Route => ({ path, page: () => <ComingPage title={title} /> });

/** The first pattern that fits wins. */
const routes: readonly Route[] = [coming('/', '首页'), coming('/about', '关于')];

export function pageOf(location: string, extra: unknown): Page {
  const link = readLink(location);
  const given = segments(link?.path ?? '');
  for (const route of routes) {
    const path = matchPath(segments(route.path), given);
    if (!path) continue;
    const content = route.page(new Parameters(path, link!.query, extra));
    return {
      name: route.path,
      content,
      ...(route.motion && { motion: route.motion }),
      ...(route.frame && { frame: route.frame }),
    };
  }
  throw new LocationError(`No page at ${link?.path}`);
}

function matchPath(pattern: readonly string[], given: readonly string[]): Record<string, string> | undefined {
  if (pattern.length !== given.length) return undefined;
  const found: Record<string, string> = {};
  for (const [index, part] of pattern.entries()) {
    const value = given[index]!;
    if (part.startsWith(':')) found[part.slice(1)] = value;
    else if (part !== value) return undefined;
  }
  return found;
}
