import { parseDeepLink, readLink } from './links.ts';
import { PageStack, type Entry, type Page } from './pageStack.ts';

/*
 * The ways to open pages. Locations are texts like "/work-detail/12?highlight-comment-id=3"; they stay in
 * memory, never in the address bar, since they can carry phone numbers and one-time tokens.
 */

/** The pages that are open. */
export const pages = new PageStack();

/** What a caller passes besides the location. Only the link that it came through reads it. */
export interface Opening {
  readonly link: object;
  readonly extra: unknown;
}

/** Turns a location into its page, or into one that says that there is none. */
export type Router = (location: string, opening?: Opening) => Page;

const hooks = {
  router: undefined as Router | undefined,
  mayOpen: (_location: string) => false,
};

/** Set by the app at start-up: this file knows neither the pages nor the account. */
export function connectNavigation(
  given: Readonly<{ router: Router; mayOpen: (location: string) => boolean }>,
): void {
  Object.assign(hooks, given);
}

/** Whether start-up is over, and the location that waits for its end or for a login. */
export const RouterStartupGate = {
  isReady: false,
  pendingLocation: undefined as string | undefined,

  markReady(): void {
    this.isReady = true;
  },

  rememberPendingLocation(location: string): void {
    this.pendingLocation = location;
  },

  takePendingLocation(): string | undefined {
    const location = this.pendingLocation;
    this.pendingLocation = undefined;
    return location;
  },
};

/** Where a location really leads: links become locations, guests and early callers are sent elsewhere. */
export function redirect(location: string): string {
  // Only a text with a scheme is a link: "/tag/2024" is a location, and 2024 a name.
  const link = /^[a-z][\w+.-]*:/i.test(location) ? parseDeepLink(location) : undefined;
  if (!RouterStartupGate.isReady) {
    if (link !== undefined) RouterStartupGate.rememberPendingLocation(link);
    return ['/splash', '/webview'].includes(pathOf(location)) ? location : '/splash';
  }
  const target = link ?? location;
  if (pathOf(target) === '/login' || hooks.mayOpen(target)) return target;
  RouterStartupGate.rememberPendingLocation(target);
  return '/login';
}

function pathOf(location: string): string {
  return readLink(location)?.path ?? location;
}

/** Nothing where the person has been sent to the page that is open already. */
function resolvePage(location: string, opening?: Opening): readonly [Page, string] | undefined {
  if (location === '') throw new Error('An empty location');
  if (!hooks.router) throw new Error('connectNavigation has not been called');
  const target = redirect(location);
  if (target !== location && target === currentLocation()) return undefined;
  return [hooks.router(target, opening), target];
}

/** Opens a page on top of the others, and resolves when it has gone. Tabs of the shell replace all open pages instead. */
export async function openLocation(location: string): Promise<void> {
  await openPage(location);
}

async function openPage(location: string, opening?: Opening): Promise<unknown> {
  const found = resolvePage(location, opening);
  if (!found) return undefined;
  const [page, target] = found;
  if (page.frame !== undefined) {
    pages.replaceAll(page, target);
    return undefined;
  }
  const answer = await pages.push(page, target).result;
  if (target !== '/login') return answer;
  // After signing in, guests get the page they asked for.
  const waiting = RouterStartupGate.takePendingLocation();
  if (answer !== true || waiting === undefined) return answer;
  const opened = openPage(waiting, waiting === location ? opening : undefined);
  return location === target ? answer : opened;
}

/** Opens a page in place of all others. */
export function goToLocation(location: string): void {
  const found = resolvePage(location);
  if (found) pages.replaceAll(...found);
}

/** Leaves the page that is open; the last one makes room for the home page. */
export function popOrGoHome(): void {
  if (!pages.back(goHome)) goHome();
}

/** Opens the home page, and on top of it what has had to wait. */
export function goHomeAndResume(): void {
  const waiting = RouterStartupGate.takePendingLocation();
  goHome();
  if (waiting !== undefined) void openLocation(waiting);
}

export function currentLocation(): string | undefined {
  return pages.entries.findLast(({ visit }) => visit.location !== '')?.visit.location;
}

type Query = Readonly<Record<string, string | number | boolean | undefined>>;

/** A location with its query; keys without a value are left out. */
export function routeLocation(path: string, query: Query = {}): string {
  const given = Object.entries(query).flatMap(([key, value]) =>
    value === undefined ? [] : [[key, String(value)]],
  );
  return given.length > 0 ? `${path}?${new URLSearchParams(given)}` : path;
}

/**
 * A page that takes or returns more than its location can carry. Each lies in the lowest folder that has its types:
 * callers open the page with it, `routes.tsx` declares the page with it, and the page itself closes with it.
 */
export class PageLink<Extra, Answer> {
  readonly path: string;

  constructor(path: string) {
    this.path = path;
  }

  /** Fills in the `:names` of the path; the other values make the query. Resolves to what the page closes with. */
  open(values: Query = {}, extra?: Extra): Promise<Answer | undefined> {
    const query = { ...values };
    const path = this.path.replaceAll(/:(\w+)/g, (_, name: string) => {
      const value = String(query[name]);
      delete query[name];
      return encodeURIComponent(value);
    });
    return openPage(routeLocation(path, query), { link: this, extra }) as Promise<Answer | undefined>;
  }

  close(page: Entry, answer: Answer): void {
    page.close(answer);
  }

  /** Nothing where the page was opened by its location alone, as from a link outside the app. */
  extraOf(opening: Opening | undefined): Extra | undefined {
    return opening?.link === this ? (opening.extra as Extra | undefined) : undefined;
  }
}

export const pageLink = <Extra = undefined, Answer = undefined>(path: string) =>
  new PageLink<Extra, Answer>(path);

export const goToLogin = () => goToLocation('/login');

export const goHome = () => goToLocation('/');
