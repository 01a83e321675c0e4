import { device } from './host/device.ts';
import { crashReports, UmengAnalyticsBridge } from './host/analytics.ts';
import { AppLogger } from './log.ts';
import { settings } from './settings.ts';

/* Analytics and crash reports go through SDKs of the host, and only after the user's consent. */

async function confirmed(method: string, answer: Promise<boolean>): Promise<void> {
  if ((await answer) !== true) throw new Error(`友盟原生桥接未确认执行成功，方法: ${method}`);
}

type Properties = Readonly<Record<string, unknown>>;

/** The SDK's limits: 100 properties, with keys and values below 256 characters. */
export function mergeProperties(common: Properties, given: Properties): Record<string, string> {
  const cut = (value: unknown) => String(value).slice(0, 255);
  const merged = Object.entries({ ...common, ...given }).slice(0, 100);
  return Object.fromEntries(merged.map(([key, value]) => [cut(key), cut(value)]));
}

const maxExposedWorks = 5000;

/** All events go through here. No call fails or blocks. Events are dropped until the SDK runs. */
class Tracking {
  /** Increases when works count as unseen again. */
  exposureGeneration = 0;
  #isRunning = false;
  #starting: Promise<void> | undefined;
  #common: Properties = {};
  #userId: string | undefined;
  readonly #exposed = new Set<string>();

  track(eventName: string, properties: Properties = {}): void {
    const event = { eventName, properties: mergeProperties(this.#common, properties) };
    this.#send(`上报事件: ${eventName}`, 'trackEvent', () => UmengAnalyticsBridge.call('trackEvent', event));
  }

  beginPage(pageName: string): void {
    this.#send(`开始页面: ${pageName}`, 'beginPage', () =>
      UmengAnalyticsBridge.call('beginPage', { pageName }),
    );
  }

  endPage(pageName: string): void {
    this.#send(`结束页面: ${pageName}`, 'endPage', () => UmengAnalyticsBridge.call('endPage', { pageName }));
  }

  setUserId(userId: string): void {
    this.#userId = userId;
    this.#send('绑定用户', 'setUserId', () => UmengAnalyticsBridge.call('setUserId', { userId }));
  }

  clearAnalyticsUser(): void {
    this.#userId = undefined;
    this.#send('解绑用户', 'clearUserId', () => UmengAnalyticsBridge.call('clearUserId'));
  }

  /** Reports each work once, however often its card is visible. */
  trackWorkCardExpose(workId: string): void {
    if (this.#exposed.has(workId)) return;
    if (this.#exposed.size >= maxExposedWorks) this.resetWorkCardExposures();
    this.#exposed.add(workId);
    this.track('work_card_expose', { work_id: workId });
  }

  resetWorkCardExposures(): void {
    this.#exposed.clear();
    this.exposureGeneration += 1;
  }

  /** Starts the SDK once. A call after a failure retries. */
  ensureUmengInitialized(): Promise<void> {
    this.#starting ??= this.#start().catch((error: unknown) => {
      this.#starting = undefined;
      throw error;
    });
    return this.#starting;
  }

  async #start(): Promise<void> {
    await this.#readCommonProperties();
    const options = {
      androidAppKey: settings.umengAndroidKey,
      iosAppKey: settings.umengIosKey,
      channel: 'Official',
      enableLog: false,
    };
    await confirmed('initialize', UmengAnalyticsBridge.call('initialize', options));
    AppLogger.info(`[友盟统计][UmengTrackingPlatform.init] 统计SDK初始化完成，渠道: ${options.channel}`);
    this.#isRunning = true;
    if (this.#userId !== undefined) this.setUserId(this.#userId);
  }

  async #readCommonProperties(): Promise<void> {
    try {
      const { version, buildNumber } = await device.call('getPackageInfo');
      this.#common = { client_version: version, build_number: buildNumber, platform: 'android' };
    } catch (error) {
      AppLogger.error('[埋点][TrackingService._loadCommonProperties] 加载公共参数失败', error);
    }
  }

  #send(label: string, method: string, call: () => Promise<boolean>): void {
    if (!this.#isRunning) return;
    confirmed(method, call()).catch((error: unknown) => {
      AppLogger.error(`[友盟统计][UmengTrackingPlatform._dispatch] ${label}失败`, error);
    });
  }
}

export const TrackingService = new Tracking();

let startingApm: Promise<void> | undefined;
let isApmRunning = false;

/** Crash reports, in production builds only. */
export const UmengApmService = {
  /** Starts the SDK once. A call after a failure retries. */
  init(): Promise<void> {
    if (!settings.isProductionBuild) {
      AppLogger.info('[友盟APM][UmengApmService.init] 非生产环境，跳过初始化');
      return Promise.resolve();
    }
    startingApm ??= startApm().catch((error: unknown) => {
      startingApm = undefined;
      throw error;
    });
    return startingApm;
  },

  /** Only with the user's consent, which the caller checks. */
  reportError(error: unknown): void {
    if (!isApmRunning) return;
    const stack = error instanceof Error ? (error.stack ?? '') : '';
    crashReports.call('reportError', { error: String(error), stack }).catch((failure: unknown) => {
      AppLogger.error('[友盟APM][UmengApmService.reportError] 异常上报失败', failure);
    });
  },
};

async function startApm(): Promise<void> {
  const { version, buildNumber } = await device.call('getPackageInfo');
  const fullVersion = `${version}+${buildNumber}`;
  await crashReports.call('start', { appName: settings.apmAppName, version: fullVersion });
  isApmRunning = true;
  AppLogger.info(`[友盟APM][UmengApmService._initialize] 初始化请求已提交，版本: ${fullVersion}`);
}
