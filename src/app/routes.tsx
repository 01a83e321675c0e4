import type { ComponentType, ReactNode } from 'react';
import { readLink, segments } from '../core/links.ts';
import { AppLogger } from '../core/log.ts';
import type { Motion, Page } from '../core/pageStack.ts';
import { container } from '../core/state.ts';
import { LoginPage } from '../features/account/login/LoginPage.tsx';
import { authControllerProvider } from '../features/account/session/authController.ts';
import { PageBoundary } from '../ui/PageBoundary.tsx';
import { ComingPage, NoSuchPage } from './ComingPage.tsx';
import { onDemand } from './onDemand.tsx';
import { RootShell } from './RootShell.tsx';
import { SplashPage } from './SplashPage.tsx';

class LocationError extends Error {}

/** What a location hands to its page. Reading a malformed value is an error, and the page isn't opened. */
class Parameters {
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

interface Route {
  readonly path: string;
  readonly build: (given: Parameters) => ReactNode;
  readonly look: Pick<Page, 'motion' | 'frame'>;
}

/** A page at a path, and how its values are read from the location. */
function route(path: string, PageView: ComponentType, read?: undefined, motion?: Motion): Route;
function route<P extends object>(
  path: string,
  PageView: ComponentType<P>,
  read: (given: Parameters) => P,
  motion?: Motion,
): Route;
function route(
  path: string,
  PageView: ComponentType<object>,
  read: (given: Parameters) => object = () => ({}),
  motion?: Motion,
): Route {
  return { path, build: (given) => <PageView {...read(given)} />, look: motion ? { motion } : {} };
}

/** One of the tabs, which share the shell. */
const tab = (path: string): Route => ({ path, build: () => <RootShell />, look: { frame: 'shell' } });

const coming = (title: string) => () => <ComingPage title={title} />;

const WebViewPage = onDemand(async () => (await import('../ui/WebViewPage.tsx')).AppWebViewPage);

const BindPhonePage = onDemand(
  async () => (await import('../features/account/phone/BindPhonePage.tsx')).BindPhonePage,
);

const AccountSecurityPage = onDemand(
  async () => (await import('../features/account/security/AccountSecurityPage.tsx')).AccountSecurityPage,
);
const BindFailurePage = onDemand(
  async () => (await import('../features/account/security/BindFailurePage.tsx')).BindFailurePage,
);
const IdentityVerificationPage = onDemand(
  async () =>
    (await import('../features/account/phone/IdentityVerificationPage.tsx')).IdentityVerificationPage,
);
const AccountDeletionIntroPage = onDemand(
  async () =>
    (await import('../features/account/deletion/AccountDeletionIntroPage.tsx')).AccountDeletionIntroPage,
);
const AccountDeletionRiskPage = onDemand(
  async () =>
    (await import('../features/account/deletion/AccountDeletionRiskPage.tsx')).AccountDeletionRiskPage,
);
const AboutPage = onDemand(async () => (await import('../features/settings/AboutPage.tsx')).AboutPage);
const AuthLogsPage = onDemand(
  async () => (await import('../features/settings/AuthLogsPage.tsx')).AuthLogsPage,
);

const NativeCanvasHostPage = onDemand(
  async () => (await import('../canvas/env/NativeCanvasHostPage.tsx')).NativeCanvasHostPage,
);

const CustomCanvasPage = onDemand(
  async () => (await import('../canvas/newCanvas/CustomCanvasPage.tsx')).CustomCanvasPage,
);

const pictureMotion: Motion = { kind: 'fade', in: 300, out: 300 };

const isOwnId = (id: string) => String(container.read(authControllerProvider).value?.user?.id) === id;
const OwnProfile = coming('我的主页');
const UserProfile = coming('用户主页');

/** The first pattern that fits wins. Which of them guests may open: `isGuestAllowedLocation`. */
const routes: readonly Route[] = [
  tab('/'),
  tab('/composition'),
  tab('/message'),
  tab('/mine'),
  route('/publish', coming('发布作品'), (given) => ({
    draftId: given.optionalInteger('draft-id'),
    workId: given.optionalInteger('work-id'),
    items: given.extra,
  })),
  route('/report', coming('举报投诉'), (given) => ({
    targetId: given.text('target-id'),
    targetType: given.text('target-type'),
  })),
  route('/search', coming('搜索'), (given) => ({ keyword: given.optionalText('keyword') })),
  route('/role-rank', coming('角色榜')),
  route('/message/like', coming('点赞')),
  route('/message/favorite', coming('收藏')),
  route('/message/comment', coming('评论')),
  route('/message/follow', coming('新增关注')),
  route('/login', LoginPage, (given) => ({ showBack: given.flag('show-back', true) })),
  route('/splash', SplashPage),
  route('/webview', WebViewPage, (given) => ({ title: given.text('title'), url: given.text('url') })),
  route('/feedback', coming('意见反馈')),
  route('/follows', coming('关注与粉丝'), (given) => ({
    userId: given.text('user-id'),
    initialTab: Math.min(1, Math.max(0, given.integer('initial-tab', 0))),
  })),
  route('/user-info', coming('编辑资料')),
  route(
    '/avatar-preview',
    coming('头像'),
    (given) => ({
      avatarUrl: given.optionalText('avatar-url'),
      canEdit: given.flag('can-edit', true),
      autoUpload: given.flag('auto-upload', false),
    }),
    pictureMotion,
  ),
  route(
    '/bg-preview',
    coming('背景图'),
    (given) => ({ imageUrl: given.optionalText('image-url'), canEdit: given.flag('can-edit', true) }),
    pictureMotion,
  ),
  route('/work-detail/:id', coming('作品详情'), (given) => ({
    id: given.text('id'),
    highlightCommentId: given.optionalInteger('highlight-comment-id'),
    highlightParentId: given.optionalInteger('highlight-parent-id'),
    work: given.extra,
  })),
  route('/publish/library-select', coming('选择素材')),
  route('/publish/role-select', coming('关联角色'), (given) => ({
    workDraftId: given.optionalText('work-draft-id') ?? 'new',
    chosen: given.extra,
  })),
  route('/publish/creation-statement', coming('创作声明')),
  route('/publish/custom-canvas', CustomCanvasPage),
  route('/tag/:name', coming('标签'), (given) => ({
    name: given.text('name'),
    tagId: given.optionalInteger('tag-id'),
  })),
  route('/blacklist', coming('黑名单')),
  route(
    '/user-profile/:id',
    ({ id }: { readonly id: string }) => (isOwnId(id) ? <OwnProfile /> : <UserProfile />),
    (given) => ({ id: given.text('id') }),
  ),
  route('/role/create', coming('创建角色'), (given) => ({ draftId: given.optionalText('draft-id') })),
  route('/role/three-view-generate', coming('生成三视图'), (given) => ({
    roleName: given.optionalText('role-name') ?? '',
    references: given.extra,
  })),
  route('/role/:id', coming('角色详情'), (given) => ({ id: given.text('id') })),
  route('/role/:id/edit', coming('编辑角色'), (given) => ({ id: given.text('id') })),
  route('/my-profile', OwnProfile),
  route('/canvas/:canvasId', coming('画布'), (given) => ({ canvasId: given.text('canvasId') }), {
    kind: 'canvas',
    in: 450,
    out: 350,
  }),
  route(
    '/new-canvas',
    NativeCanvasHostPage,
    (given) => ({
      canvasId: given.optionalText('canvas-id') ?? 'new_canvas_preview',
      documentWidth: given.integer('document-width', 1024),
      documentHeight: given.integer('document-height', 1024),
    }),
    { kind: 'canvas', in: 0, out: 250 },
  ),
  route('/about', AboutPage),
  route('/invite', coming('邀请好友')),
  route('/invite/codes', coming('我的邀请码')),
  route('/account-security', AccountSecurityPage),
  route('/bind-phone', BindPhonePage, (given) => ({
    rebindToken: given.optionalText('rebind-token'),
  })),
  route('/bind-failure', BindFailurePage, (given) => ({
    type: given.text('type'),
    nickname: given.text('nickname'),
    avatar: given.text('avatar'),
    name: given.text('name'),
    targetValue: given.text('target-value'),
  })),
  route('/auth-logs', AuthLogsPage),
  route('/account-deletion-intro', AccountDeletionIntroPage),
  route('/account-deletion-auth', IdentityVerificationPage, (given) => ({
    type: given.optionalText('type'),
  })),
  route('/account-deletion-risk', AccountDeletionRiskPage, (given) => ({
    verificationToken: given.optionalText('verification-token') ?? '',
  })),
  route('/privacy-settings', coming('隐私设置')),
];

/** The page at a location, or one that says that nothing can be opened there. */
export function pageOf(location: string, extra: unknown): Page {
  const link = readLink(location);
  const given = segments(link?.path ?? '');
  for (const { path, build, look } of routes) {
    const found = matchPath(segments(path), given);
    if (!found) continue;
    try {
      const content = build(new Parameters(found, link!.query, extra));
      return { name: path, content: <PageBoundary>{content}</PageBoundary>, ...look };
    } catch (error) {
      if (!(error instanceof LocationError)) throw error;
      // Without the values, which may be personal.
      AppLogger.warning(`[路由][pageOf] 页面参数错误 ${path}: ${error.message}`);
      return { name: path, content: <NoSuchPage /> };
    }
  }
  AppLogger.warning(`[路由][pageOf] 页面不存在 ${link?.path}`);
  return { content: <NoSuchPage /> };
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
