import { TrackingService, UmengApmService } from '../core/analytics.ts';
import { AppLogger } from '../core/log.ts';
import { preferences } from '../core/storage.ts';
import { SocialLoginService } from '../account/socialLogin.ts';
import { withTimeout } from '../core/wait.ts';
import { ClipboardLinkWatcher } from './clipboardLinks.tsx';
import { DeepLinkService } from './deepLinks.ts';

/** The app doesn't wait longer for an SDK, which then starts in the background. */
const timeLimit = 3000;
const retryDelay = 5000;

let initializing: Promise<void> | undefined;

/** Starts the SDKs, and everything else that needs the user's consent first. */
export const SdkInitService = {
  /** Runs only once, and never fails. */
  ensureInitialized(): Promise<void> {
    initializing ??= initializeAfterConsent();
    return initializing;
  },
};

async function initializeAfterConsent(): Promise<void> {
  const start = performance.now();
  AppLogger.info('[SDK初始化][SdkInitService._initializeAfterConsent] 开始初始化隐私授权后的SDK');
  await Promise.all([
    timedInit('埋点+友盟+APM', initAnalytics),
    timedInit('微信SDK', () => SocialLoginService.initWechat()),
    timedInit('QQ_SDK', () => SocialLoginService.initQq()),
    timedInit('抖音SDK', () => SocialLoginService.initDouyin()),
    timedInit('DeepLink完整初始化', () => DeepLinkService.start()),
  ]);
  ClipboardLinkWatcher.arm();
  AppLogger.info(
    `[SDK初始化][SdkInitService._initializeAfterConsent] 隐私授权后的SDK初始化完成，总耗时: ${millisecondsSince(start)}ms`,
  );
}

/** Runs one group. Its failure or delay doesn't affect the others. */
async function timedInit(label: string, action: () => Promise<void>): Promise<void> {
  const start = performance.now();
  try {
    await withTimeout(action(), timeLimit, () => new Error(`${timeLimit}ms 内未完成`));
  } catch (error) {
    AppLogger.error(`[SDK初始化][SdkInitService._timedInit] ${label} 初始化失败，不阻塞启动`, error);
  }
  AppLogger.info(`[SDK初始化][SdkInitService._timedInit] ${label} 耗时: ${millisecondsSince(start)}ms`);
}

const millisecondsSince = (start: number) => Math.round(performance.now() - start);

async function startAnalytics(): Promise<void> {
  await TrackingService.ensureUmengInitialized();
  await UmengApmService.init();
}

async function initAnalytics(): Promise<void> {
  try {
    await startAnalytics();
  } catch (error) {
    AppLogger.error(
      '[SDK初始化][SdkInitService._initializeAfterConsent] 友盟初始化失败，不阻塞其他SDK',
      error,
    );
    setTimeout(() => void retryAnalytics(), retryDelay);
  }
}

async function retryAnalytics(): Promise<void> {
  const place = '[SDK初始化][SdkInitService._scheduleUmengRetry]';
  if (!preferences.getBool('has_agreed_privacy')) {
    AppLogger.info(`${place} 用户已撤回可选授权，取消友盟重试`);
    return;
  }
  try {
    await startAnalytics();
    AppLogger.info(`${place} 友盟单次重试成功`);
  } catch (error) {
    AppLogger.error(`${place} 友盟单次重试失败，等待下次启动再试`, error);
  }
}
