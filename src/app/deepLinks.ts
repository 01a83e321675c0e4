import { asJsonMap } from '../core/json.ts';
import { appLinks, wechatLaunches } from '../core/host/links.ts';
import { callbackScheme, isAllowedFromOutside, parseDeepLink, readLink } from '../core/links.ts';
import { AppLogger } from '../core/log.ts';
import { currentLocation, openLocation, RouterStartupGate } from '../core/navigation.ts';
import { wait } from '../core/wait.ts';

/** The host may report the same link several times within this time. */
const duplicateWindowMs = 2000;

const log = (message: string) => `[DeepLinkService] ${message}`;

/** Opens links from outside the app. Logs and ignores those that it can't read. */
class DeepLinks {
  #last = { location: '', time: 0 };
  #hasReadExtMsg = false;

  /** Handles the link that started the app, and all later ones. Call it once. */
  async start(): Promise<void> {
    await this.#startAppLinks();
    wechatLaunches.answer({
      messageReceived: ({ kind, extMsg }) => {
        AppLogger.info(log(`微信唤起事件: ${kind}`));
        void this.#resolveWechatLaunch(extMsg);
      },
    });
    void this.#resumeWechatMessage();
  }

  async handleUri(text: string): Promise<void> {
    const link = readLink(text);
    if (!link) return;
    const { scheme, host, path, query } = link;
    AppLogger.info(log(`处理链接 scheme=${scheme} host=${host} path=${path}`));
    // The login SDKs read these themselves.
    if (scheme === callbackScheme) return;
    if (host === 'platformid=wechat' || query.has('_wechat_sdk_biz_data')) {
      await this.#resolveWechatLaunch(undefined, query.get('_wechat_sdk_biz_data') ?? '');
      return;
    }
    const location = parseDeepLink(text);
    if (location !== undefined) this.navigateTo(location);
  }

  /** Opens a location once the app is ready. */
  navigateTo(location: string): void {
    const time = Date.now();
    if (location === this.#last.location && time - this.#last.time < duplicateWindowMs) return;
    this.#last = { location, time };
    if (!RouterStartupGate.isReady) RouterStartupGate.rememberPendingLocation(location);
    else if (location !== currentLocation()) void openLocation(location);
  }

  async #startAppLinks(): Promise<void> {
    try {
      const first = await appLinks.call('getInitialLink');
      if (first) {
        AppLogger.info(log(`冷启动 App Link: ${describeLink(first)}`));
        await this.handleUri(first);
      }
      appLinks.answer({
        linkReceived: (link) => {
          AppLogger.info(log(`运行时 App Link: ${describeLink(link)}`));
          void this.handleUri(link);
        },
      });
    } catch (error) {
      AppLogger.error(log('App Links 初始化失败'), error);
    }
  }

  /** Asks WeChat to repeat a message that came before we listened. */
  async #resumeWechatMessage(): Promise<void> {
    await wait(150);
    try {
      await wechatLaunches.call('attemptToResumeMsgFromWx');
      AppLogger.info(log('attemptToResumeMsgFromWx 已执行'));
    } catch (error) {
      AppLogger.error(log('attemptToResumeMsgFromWx 失败'), error);
    }
  }

  async #resolveWechatLaunch(message: string | undefined, launchData = ''): Promise<void> {
    let text = message;
    if (!text) {
      await wait(80);
      text = (await this.#readExtMsg()) || readLaunchData(launchData);
    }
    const location = text && locationOfMessage(text);
    if (!location) {
      AppLogger.warning(log(`微信唤起未能解析跳转目标 extMsg=${text}`));
      return;
    }
    AppLogger.info(log(`微信唤起目标路由: ${location}`));
    this.navigateTo(location);
  }

  /** The message that WeChat started the app with. Read only once. */
  async #readExtMsg(): Promise<string | undefined> {
    if (this.#hasReadExtMsg) return undefined;
    this.#hasReadExtMsg = true;
    try {
      const text = await wechatLaunches.call('getExtMsg');
      if (text) AppLogger.info(log(`getExtMsg: ${text}`));
      return text;
    } catch (error) {
      AppLogger.error(log('getExtMsg 失败'), error);
      return undefined;
    }
  }
}

export const DeepLinkService = new DeepLinks();

/** For the log. The query of a login callback may hold secrets, so it is left out. */
function describeLink(text: string): string {
  const link = readLink(text);
  if (link?.scheme !== callbackScheme) return text;
  return `scheme=${link.scheme} host=${link.host} path=${link.path}`;
}

/** Finds a target in the data that WeChat adds to its own links. */
function readLaunchData(data: string): string | undefined {
  let text: string;
  try {
    const bytes = Uint8Array.from(atob(data.replaceAll('%3D', '=')), (char) => char.charCodeAt(0));
    text = new TextDecoder().decode(bytes);
  } catch (error) {
    AppLogger.warning(log(`biz_data 解析失败: ${String(error)}`));
    return undefined;
  }
  for (const kind of ['work', 'user', 'tag', 'role']) {
    const id = new RegExp(`${kind}[/\\\\?]?(?:id=)?(${kind === 'role' ? '[\\w-]+' : '\\d+'})`, 'i').exec(
      text,
    );
    if (id) return `zenva://${kind}/${id[1]}`;
  }
  return undefined;
}

/** A message is a link, a plain path, or JSON with one of them. */
export function locationOfMessage(text: string): string | undefined {
  let path: unknown;
  try {
    path = asJsonMap(JSON.parse(text))?.path;
  } catch {
    // Not JSON.
  }
  for (const target of [path, text]) {
    if (typeof target !== 'string' || target === '') continue;
    const plain = isAllowedFromOutside(target) ? target : undefined;
    const location = parseDeepLink(target) ?? plain ?? parseDeepLink(`zenva://${target}`);
    if (location !== undefined) return location;
  }
  return undefined;
}
