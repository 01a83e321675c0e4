import { parseDeepLink, readLink } from './links.ts';
import { PageStack, type Page } from './pageStack.ts';
import { settings } from './settings.ts';

/*
 * The ways to open pages. Locations are texts like "/work-detail/12?highlight-comment-id=3"; they stay in
 * memory, never in the address bar, since they can carry phone numbers and one-time tokens.
 */

/** The pages that are open. */
export const pages = new PageStack();

/** Turns a location into its page, or into one that says that there is none. */
export type Router = (location: string, extra: unknown) => Page;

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
function resolvePage(location: string, extra: unknown): readonly [Page, string] | undefined {
  if (location === '') throw new Error('An empty location');
  if (!hooks.router) throw new Error('connectNavigation has not been called');
  const target = redirect(location);
  if (target !== location && target === currentLocation()) return undefined;
  return [hooks.router(target, extra), target];
}

/**
 * Opens a page on top of the others; answers what it closes with, or nothing when it goes in any other way.
 * Tabs of the shell are there only once: they are gone to.
 */
export async function openLocation(location: string, extra?: unknown): Promise<unknown> {
  const found = resolvePage(location, extra);
  if (!found) return undefined;
  const [page, target] = found;
  if (page.frame !== undefined) {
    pages.replaceAll(page, target);
    return undefined;
  }
  const answer = await pages.push(page, target).result;
  if (target !== '/login') return answer;
  // Who had to sign in first goes on to where they wanted to.
  const waiting = RouterStartupGate.takePendingLocation();
  if (answer !== true || waiting === undefined) return answer;
  const opened = openLocation(waiting, waiting === location ? extra : undefined);
  return location === target ? answer : opened;
}

/** Opens a page in place of all others. */
export function goToLocation(location: string, extra?: unknown): void {
  const found = resolvePage(location, extra);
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

const id = (value: string | number) => encodeURIComponent(value);

export function openWorkDetail(
  workId: string | number,
  options: { highlightCommentId?: number; highlightParentId?: number; work?: unknown } = {},
): Promise<unknown> {
  const query = {
    'highlight-comment-id': options.highlightCommentId,
    'highlight-parent-id': options.highlightParentId,
  };
  return openLocation(routeLocation(`/work-detail/${id(workId)}`, query), options.work);
}

export const openUserProfile = (userId: string | number) => openLocation(`/user-profile/${id(userId)}`);

/** The role itself, where it is known, shows until the page has loaded it anew. */
export const openRoleDetail = (roleId: string | number, role?: unknown) =>
  openLocation(`/role/${id(roleId)}`, role);

export const openTagPage = (name: string, tagId?: number) =>
  openLocation(routeLocation(`/tag/${id(name)}`, { 'tag-id': tagId }));

export const openReportPage = (targetId: string | number, targetType: string) =>
  openLocation(routeLocation('/report', { 'target-id': targetId, 'target-type': targetType }));

/** The editor of a post; `items` are what it starts with. */
export const openPublishEditor = (
  options: { items?: readonly unknown[]; draftId?: string; workId?: number } = {},
) =>
  openLocation(
    routeLocation('/publish', { 'draft-id': options.draftId, 'work-id': options.workId }),
    options.items,
  );

interface CanvasSize {
  readonly width: number;
  readonly height: number;
}

export interface WantedCanvas extends CanvasSize {
  readonly name: string;
}

/** What a canvas is for that doesn't begin empty. */
export interface CanvasPurpose {
  /** What it is called unless the person says otherwise. */
  readonly name: string;
  /** Nothing where that has failed; the person has been told. */
  readonly create: (wanted: WantedCanvas) => Promise<(CanvasSize & { readonly id: string }) | undefined>;
}

/** Creates a canvas of a chosen size. The studio opens it; one with a purpose opens above the page that is open now. */
export async function openCustomCanvas(purpose?: CanvasPurpose): Promise<void> {
  const canvas = await openLocation('/publish/custom-canvas', purpose);
  if (canvas) await pushNewCanvas(canvas as CanvasSize & { readonly id: string });
}

/** Opens a canvas to draw on, above the page that is open; answers when the person has left it. */
export const pushNewCanvas = (canvas: CanvasSize & { readonly id: string }) =>
  openLocation(
    routeLocation('/new-canvas', {
      'canvas-id': canvas.id,
      'document-width': Math.trunc(canvas.width),
      'document-height': Math.trunc(canvas.height),
    }),
  );

export const openRoleCreate = (draftId?: string) =>
  openLocation(routeLocation('/role/create', { 'draft-id': draftId }));

export const openRoleEdit = (roleId: string) => openLocation(`/role/${id(roleId)}/edit`);

/** Has the AI draw a role from three sides, from its pictures; answers the path of what the person takes. */
export const openThreeViewGenerate = (roleName: string, media: readonly unknown[]) =>
  openLocation(routeLocation('/role/three-view-generate', { 'role-name': roleName }), media) as Promise<
    string | undefined
  >;

export const openWebViewPage = (title: string, url: string) =>
  openLocation(routeLocation('/webview', { title, url }));

/** The same for the page of a notification, which leads nowhere but to others of the app's own. */
export const openPushedWebPage = (title: string, url: string) =>
  openLocation(routeLocation('/webview', { title, url }), 'pushNotification');

/** Tells who holds already what somebody wants to bind: a phone number, or the account of a social app. */
export const openBindFailure = (
  type: 'phone' | 'wechat' | 'qq' | 'douyin',
  holder: Readonly<{ nickname: string; avatar: string; name: string }> | null,
  target = '',
) => {
  const { nickname, avatar, name } = holder ?? { nickname: '', avatar: '', name: '' };
  return openLocation(
    routeLocation('/bind-failure', { type, nickname, avatar, name, 'target-value': target }),
  );
};

/** The service's own texts. */
type Announcement =
  | 'user_agreement'
  | 'privacy_policy'
  | 'community_convention'
  | 'account_deletion_protocol'
  | 'ai_generation_instructions';

export const announcementUrl = (name: Announcement) => `${settings.webPagesUrl}/announce/${name}.html`;

export const openAnnouncement = (title: string, name: Announcement) =>
  openWebViewPage(title, announcementUrl(name));

export const goToLogin = () => goToLocation('/login');

export const goHome = () => goToLocation('/');

export const openCompositionStudio = () => goToLocation('/composition');
