import type { ComponentType, ReactNode } from 'react';
import type { Motion, Page } from '../core/pageStack.ts';

/** A location lacks a value that its page needs, or carries one that can't be read. */
export class LocationError extends Error {}

/** What a location hands to its page. Reading a malformed value is an error, and the page isn't opened. */
export class LocationValues {
  /** What the caller gives besides the location. */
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
    if (value === null) throw new LocationError(`"${name}" is missing`);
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

export interface Route {
  readonly path: string;
  /** Whether it opens for people who aren't signed in. */
  readonly guests: boolean;
  readonly build: (given: LocationValues) => ReactNode;
  readonly look: Pick<Page, 'motion' | 'frame' | 'isStill'>;
}

interface RouteOptions<P> {
  readonly guests?: boolean;
  readonly motion?: Motion;
  /** People draw there: nothing outside moves it. */
  readonly isStill?: boolean;
  /** What the page is shown with. */
  readonly read?: (given: LocationValues) => P;
}

/** Pages that need values can't be declared without reading them. */
type Options<P> = object extends P
  ? [RouteOptions<P>?]
  : [RouteOptions<P> & Required<Pick<RouteOptions<P>, 'read'>>];

/**
 * A page at a path, who may open it, and how its values are read from the location. Each feature declares its pages
 * in a `routes.tsx` of its own:
 *
 *   export const workRoutes = [
 *     route('/work-detail/:id', WorkDetailPage, { guests: true, read: (given) => ({ id: given.text('id') }) }),
 *   ];
 */
export function route<P extends object>(
  path: string,
  PageView: ComponentType<P>,
  ...[options]: Options<P>
): Route {
  const { guests = false, motion, isStill, read }: RouteOptions<P> = options ?? {};
  return {
    path,
    guests,
    build: (given) => <PageView {...(read?.(given) as P)} />,
    look: { ...(motion && { motion }), ...(isStill && { isStill }) },
  };
}
