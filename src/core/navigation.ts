import { parseDeepLink, readLink } from './links.ts';
import { PageStack, type Entry, type Page } from './pageStack.ts';

/*
 * Opens pages by their locations, such as "/work-detail/12?highlight-comment-id=3". Locations stay in memory, never in
 * the address bar, since they can contain phone numbers and one-time tokens.
 */

export const pages = new PageStack();

/** A value that is passed along with the location. Only the `PageLink` that opened the page can read it. */
export interface Opening {
  readonly link: object;
  readonly extra: unknown;
}

/** Returns the page at a location, or one that says that there is none. */
type Router = (location: string, opening?: Opening) => Page;

const hooks = {
  router: undefined as Router | undefined,
  mayOpen: (_location: string) => false,
};

/** Called at start-up, since this layer knows neither the pages nor the account. */
export function connectNavigation(
  given: Readonly<{ router: Router; mayOpen: (location: string) => boolean }>,
): void {
  Object.assign(hooks, given);
}

/** Holds the location to open after start-up or login. */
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

/** Translates links into locations, and redirects to the splash or login page where needed. */
export function redirect(location: string): string {
  // Only texts with a scheme are links. "/tag/2024" is a location already, with a name that looks like an id.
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

/** Returns nothing if a redirect leads to the page that is open already. */
function resolvePage(location: string, opening?: Opening): readonly [Page, string] | undefined {
  if (location === '') throw new Error('An empty location');
  if (!hooks.router) throw new Error('connectNavigation has not been called');
  const target = redirect(location);
  if (target !== location && target === currentLocation()) return undefined;
  return [hooks.router(target, opening), target];
}

/** Opens a page on top of the others; resolves when it closes. Tabs replace all open pages instead. */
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

/** Replaces all open pages. */
export function goToLocation(location: string): void {
  const found = resolvePage(location);
  if (found) pages.replaceAll(...found);
}

/** Leaves the current page. From the last one, goes to the home page. */
export function popOrGoHome(): void {
  if (!pages.back(goHome)) goHome();
}

/** Opens the home page, and the pending location on top of it. */
export function goHomeAndResume(): void {
  const waiting = RouterStartupGate.takePendingLocation();
  goHome();
  if (waiting !== undefined) void openLocation(waiting);
}

export function currentLocation(): string | undefined {
  return pages.entries.findLast(({ visit }) => visit.location !== '')?.visit.location;
}

type Query = Readonly<Record<string, string | number | boolean | undefined>>;

/** Leaves out keys without a value. */
export function routeLocation(path: string, query: Query = {}): string {
  const given = Object.entries(query).flatMap(([key, value]) =>
    value === undefined ? [] : [[key, String(value)]],
  );
  return given.length > 0 ? `${path}?${new URLSearchParams(given)}` : path;
}

/**
 * The typed way to a page that takes or returns more than a location can carry: callers `open` it, `routes.tsx`
 * declares the page with it, and the page uses it to `close`. Define it in the lowest folder that has the types.
 */
export class PageLink<Extra, Answer> {
  readonly path: string;

  constructor(path: string) {
    this.path = path;
  }

  /** Values fill in the `:names` of the path; the others go into the query. Resolves to what the page closes with. */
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

  /** Undefined if the page was opened by its location alone, for example by a link from outside. */
  extraOf(opening: Opening | undefined): Extra | undefined {
    return opening?.link === this ? (opening.extra as Extra | undefined) : undefined;
  }
}

export const pageLink = <Extra = undefined, Answer = undefined>(path: string) =>
  new PageLink<Extra, Answer>(path);

export const goToLogin = () => goToLocation('/login');

export const goHome = () => goToLocation('/');
