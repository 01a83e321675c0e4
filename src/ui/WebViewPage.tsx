import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { isOwnWebPage, parseDeepLink } from '../core/links.ts';
import { AppLogger } from '../core/log.ts';
import { openLocation } from '../core/navigation.ts';
import { settings } from '../core/settings.ts';
import { transfer } from '../data/transfer.ts';
import { AppTopBar } from './PageFrame.tsx';
import { EmptyView, NetworkErrorView } from './PagedList.tsx';
import type { AppWebViewPolicy } from './pageLinks.ts';
import { useLeaveGuard, usePage } from './PageStackView.tsx';
import styles from './WebViewPage.module.css';

/** Shows web pages: a frame in a browser, or a mobile host's own view. */
export interface WebView {
  load(url: string): void;
  canGoBack(): Promise<boolean>;
  goBack(): Promise<void>;
}

/** Decides how each link of a web page opens, and handles going back. */
export class AppWebViewNavigationCoordinator {
  readonly #view: WebView;
  readonly #pageLabel: string;
  readonly #policy: AppWebViewPolicy;

  constructor(view: WebView, pageLabel: string, policy: AppWebViewPolicy = 'standard') {
    this.#view = view;
    this.#pageLabel = pageLabel;
    this.#policy = policy;
  }

  /** Loads a page, or opens the link elsewhere. Ignores `javascript:` and `data:` addresses. */
  open(address: string): void {
    const url = URL.parse(address.trim());
    const isFree = this.#policy === 'standard';
    if (!url) this.#refuse(`已阻止无效链接: ${address}`);
    else if (url.protocol === 'http:' || url.protocol === 'https:') {
      if (isFree || isOwnWebPage(url)) this.#view.load(url.href);
      else this.#refuse(`已阻止不受信任的网页地址，域名=${url.hostname}`);
    } else if (url.protocol === 'zenva:') {
      const location = parseDeepLink(url.href);
      if (!isFree) this.#refuse('已阻止网页唤起应用内路由');
      else if (location === undefined) this.#refuse(`处理 zenva 应用内 Scheme 失败: ${url.href}`);
      else void openLocation(location);
    } else if (isFree && ['tel:', 'mailto:', 'sms:'].includes(url.protocol)) {
      // Opens another app, and this page stays.
      globalThis.location.assign(url);
    } else this.#refuse(`已阻止不支持的链接协议: ${url.protocol.slice(0, -1)}`);
  }

  /** Goes back one web page. Resolves to true if there is none, so that the user may leave. */
  async handleBack(): Promise<boolean> {
    try {
      if (!(await this.#view.canGoBack())) return true;
      await this.#view.goBack();
      return false;
    } catch (error) {
      AppLogger.error(
        `[${this.#pageLabel}][AppWebViewNavigationCoordinator.handleBack] 处理页面返回失败`,
        error,
      );
      return true;
    }
  }

  #refuse(reason: string): void {
    AppLogger.warning(`[${this.#pageLabel}][AppWebViewNavigationCoordinator.decideNavigation] ${reason}`);
  }
}

interface WebFrameProps {
  readonly url: string;
  /** Names the page in the log. */
  readonly pageLabel: string;
  readonly policy?: AppWebViewPolicy;
}

/**
 * The browser's web view. The service's own pages open in a frame. Other sites open in a new tab, because a frame can't
 * report their links.
 */
export function WebFrame({ url, pageLabel, policy }: WebFrameProps) {
  const page = usePage();
  /** The visited pages. The last one is shown. */
  const [pages, setPages] = useState<readonly string[]>([]);
  /** Another site that the browser only opens after a tap. */
  const [waitingSite, setWaitingSite] = useState<string>();
  const view: WebView = {
    load(address) {
      if (isOwnPage(address)) setPages([...pages, address]);
      else if (!openTab(address)) setWaitingSite(address);
      else if (pages.length === 0) page.close();
    },
    canGoBack: async () => pages.length > 1,
    goBack: async () => setPages(pages.slice(0, -1)),
  };
  const coordinator = new AppWebViewNavigationCoordinator(view, pageLabel, policy);
  useLeaveGuard(() => coordinator.handleBack());
  const open = useEffectEvent((address: string) => coordinator.open(address));
  useLayoutEffect(() => open(url), [url]);

  const shown = pages.at(-1);
  if (shown !== undefined)
    return <OwnPage key={shown} url={shown} onLink={(link) => coordinator.open(link)} />;
  if (waitingSite === undefined) return <EmptyView message="这个链接无法打开" />;
  return (
    <EmptyView
      message={`即将离开 Zenvo，前往 ${new URL(waitingSite).host}`}
      actionLabel="继续访问"
      onAction={() => view.load(waitingSite)}
    />
  );
}

function isOwnPage(url: string): boolean {
  return url.startsWith(new URL('/announce/', settings.webPagesUrl).href);
}

/** Returns whether the browser has opened the tab. The site can't access ours. */
function openTab(url: string): boolean {
  const tab = open(url, '_blank');
  if (tab) tab.opener = null;
  return tab !== null;
}

/** The only script in the frame. The content policy blocks the page's own scripts. */
const linkReporter = new URL('/webFrame.js', location.href).href;

interface OwnPageProps {
  readonly url: string;
  readonly onLink: (url: string) => void;
}

/** The frame is sandboxed, so it can't read the app's storage. */
function OwnPage({ url, onLink }: OwnPageProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const [attempt, setAttempt] = useState(0);
  const [loaded, setLoaded] = useState<{ readonly attempt: number; readonly html?: string }>();
  useEffect(() => {
    const stop = new AbortController();
    const fresh = new URL(url);
    fresh.searchParams.set('t', String(Math.trunc(Date.now() / 1000)));
    transfer({ method: 'GET', url: fresh.href, signal: stop.signal }).then(
      ({ body }) => setLoaded({ attempt, html: `${String(body)}<script src="${linkReporter}"></script>` }),
      () => {
        if (!stop.signal.aborted) setLoaded({ attempt });
      },
    );
    return () => stop.abort();
  }, [url, attempt]);

  const follow = useEffectEvent((event: MessageEvent) => {
    if (event.source !== frame.current?.contentWindow || typeof event.data !== 'string') return;
    onLink(URL.parse(event.data, url)?.href ?? event.data);
  });
  useEffect(() => {
    const listener = (event: MessageEvent) => follow(event);
    addEventListener('message', listener);
    return () => removeEventListener('message', listener);
  }, []);

  if (loaded?.attempt !== attempt)
    return <div className={styles.progress} role="progressbar" aria-label="正在加载网页" />;
  if (loaded.html === undefined) return <NetworkErrorView onRetry={() => setAttempt(attempt + 1)} />;
  return (
    <iframe
      ref={frame}
      className={styles.frame}
      title="网页"
      sandbox="allow-scripts"
      srcDoc={loaded.html}
      // Lets the keyboard scroll it, unless the user has moved the focus already.
      onLoad={({ currentTarget }) => document.activeElement?.contains(currentTarget) && currentTarget.focus()}
    />
  );
}

interface AppWebViewPageProps {
  readonly title: string;
  readonly url: string;
  readonly policy?: AppWebViewPolicy;
}

/** A web page inside the app. */
export function AppWebViewPage({ title, url, policy = 'standard' }: AppWebViewPageProps) {
  const kind = policy === 'standard' ? '通用网页页' : '站内通知网页页';
  return (
    <div className={styles.page}>
      <AppTopBar title={title} />
      <WebFrame url={url} pageLabel={`${kind}/AppWebViewPage`} policy={policy} />
    </div>
  );
}
