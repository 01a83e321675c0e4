import { accountRoutes } from '../account/routes.tsx';
import { isLoggedIn } from '../account/session/authController.ts';
import { canvasRoutes } from '../canvas/routes.tsx';
import { readLink, segments, type Link } from '../core/links.ts';
import { AppLogger } from '../core/log.ts';
import type { Opening } from '../core/navigation.ts';
import type { Page } from '../core/pageStack.ts';
import { feedRoutes } from '../features/feed/routes.tsx';
import { messageRoutes } from '../features/messages/routes.tsx';
import { profileRoutes } from '../features/profile/routes.tsx';
import { publishRoutes } from '../features/publish/routes.tsx';
import { roleRoutes } from '../features/role/routes.tsx';
import { searchRoutes } from '../features/search/routes.tsx';
import { settingsRoutes } from '../features/settings/routes.tsx';
import { workRoutes } from '../features/work/routes.tsx';
import { onDemand } from '../ui/onDemand.tsx';
import { PageBoundary } from '../ui/PageBoundary.tsx';
import { webViewPage } from '../ui/pageLinks.ts';
import { LocationError, route, RouteParams, type Route } from '../ui/route.tsx';
import { NoSuchPage } from './NoSuchPage.tsx';
import { RootShell } from './RootShell.tsx';
import { SplashPage } from './SplashPage.tsx';

const tab = (path: string, guests = false): Route => ({
  path,
  guests,
  build: () => <RootShell />,
  look: { frame: 'shell' },
});

const WebViewPage = onDemand(async () => (await import('../ui/WebViewPage.tsx')).AppWebViewPage);

/** The first match wins. */
export const routes: readonly Route[] = [
  tab('/', true),
  tab('/composition', true),
  tab('/message'),
  tab('/mine'),
  route('/splash', SplashPage, { guests: true }),
  route(webViewPage, WebViewPage, {
    guests: true,
    read: (params, policy = 'standard') => ({ title: params.text('title'), url: params.text('url'), policy }),
  }),
  ...accountRoutes,
  ...feedRoutes,
  ...messageRoutes,
  ...profileRoutes,
  ...publishRoutes,
  ...searchRoutes,
  ...settingsRoutes,
  ...workRoutes,
  ...canvasRoutes,
  ...roleRoutes,
];

export function pageOf(location: string, opening?: Opening): Page {
  const link = readLink(location);
  const found = findRoute(link);
  if (!link || !found) {
    AppLogger.warning(`[路由][pageOf] 页面不存在 ${link?.path}`);
    return { content: <NoSuchPage /> };
  }
  const { path, build, look } = found.route;
  try {
    const content = build(new RouteParams(found.values, link.query), opening);
    return { name: path, content: <PageBoundary>{content}</PageBoundary>, ...look };
  } catch (error) {
    if (!(error instanceof LocationError)) throw error;
    // The log leaves out the values, which may be personal.
    AppLogger.warning(`[路由][pageOf] 页面参数错误 ${path}: ${error.message}`);
    return { name: path, content: <NoSuchPage /> };
  }
}

/** Whether a location opens without signing in first. */
export function mayOpen(location: string): boolean {
  return isLoggedIn() || (findRoute(readLink(location))?.route.guests ?? false);
}

function findRoute(link: Link | undefined) {
  const path = segments(link?.path ?? '');
  for (const candidate of routes) {
    const values = matchPath(segments(candidate.path), path);
    if (values) return { route: candidate, values };
  }
  return undefined;
}

function matchPath(pattern: readonly string[], path: readonly string[]): Record<string, string> | undefined {
  if (pattern.length !== path.length) return undefined;
  const found: Record<string, string> = {};
  for (const [index, part] of pattern.entries()) {
    const value = path[index]!;
    if (part.startsWith(':')) found[part.slice(1)] = value;
    else if (part !== value) return undefined;
  }
  return found;
}
