import type { ComponentType, ReactNode } from 'react';
import type { Opening, PageLink } from '../core/navigation.ts';
import type { Motion, Page } from '../core/pageStack.ts';

/** A location lacks a required value, or has a malformed one. */
export class LocationError extends Error {}

/** Reads the values in a location. If one is missing or malformed, the page doesn't open. */
export class RouteParams {
  readonly #path: Readonly<Record<string, string>>;
  readonly #query: URLSearchParams;

  constructor(path: Readonly<Record<string, string>>, query: URLSearchParams) {
    this.#path = path;
    this.#query = query;
  }

  /** From the path or the query. */
  text(name: string): string {
    const value = this.#path[name] ?? this.#query.get(name);
    if (value === null) throw new LocationError(`"${name}" is missing`);
    return value;
  }

  optionalText(name: string): string | undefined {
    return this.#query.get(name) ?? undefined;
  }

  /** Treats malformed numbers as missing. */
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

export interface Route {
  readonly path: string;
  /** Whether it opens without a login. */
  readonly guests: boolean;
  readonly build: (params: RouteParams, opening?: Opening) => ReactNode;
  readonly look: Pick<Page, 'motion' | 'frame' | 'isStill'>;
}

interface RouteOptions<P, Extra> {
  readonly guests?: boolean;
  readonly motion?: Motion;
  readonly isStill?: Page['isStill'];
  /** Returns the page's props. `extra` is what its `PageLink` was opened with. */
  readonly read?: (params: RouteParams, extra: Extra | undefined) => P;
}

/** Pages with required props need `read`. */
type Options<P, Extra> = object extends P
  ? [RouteOptions<P, Extra>?]
  : [RouteOptions<P, Extra> & Required<Pick<RouteOptions<P, Extra>, 'read'>>];

/**
 * Declares a page: its path, who may open it, and its props. Each feature does so in its `routes.tsx`:
 *
 *   export const feedRoutes = [
 *     route('/tag/:name', TagPage, { guests: true, read: (params) => ({ name: params.text('name') }) }),
 *   ];
 *
 * A page that takes or returns more than its location can carry has a `PageLink` instead of the path.
 */
export function route<P extends object, Extra = undefined>(
  page: string | PageLink<Extra, unknown>,
  PageView: ComponentType<P>,
  ...[options]: Options<P, Extra>
): Route {
  const { guests = false, motion, isStill, read }: RouteOptions<P, Extra> = options ?? {};
  const [path, link] = typeof page === 'string' ? [page] : [page.path, page];
  return {
    path,
    guests,
    build: (params, opening) => <PageView {...(read?.(params, link?.extraOf(opening)) as P)} />,
    look: { ...(motion && { motion }), ...(isStill && { isStill }) },
  };
}
