import { refuseIfRestricted } from '../../account/guards.ts';
import { authControllerProvider, isLoggedIn } from '../../account/session/authController.ts';
import {
  notificationUnreadCountProvider,
  refreshUnreadCount,
} from '../../community/messages/unreadCounts.ts';
import { asJsonMap } from '../../core/json.ts';
import { AppLogger } from '../../core/log.ts';
import { container, Controller, controllerProvider, valueProvider } from '../../core/state.ts';
import { isOffline, networkControllerProvider } from '../../data/network.ts';
import type { ApiFailure } from '../../data/repository.ts';
import { apiBaseUrl } from '../../data/server.ts';
import { parsePushEnvelope, type PushEnvelope } from './envelope.ts';
import { isForegroundProvider } from '../../core/foreground.ts';
import { showNews } from './news.ts';
import { pushDeviceRegistration } from './pushDevices.ts';
import { summarizePushPayload } from './pushLog.ts';
import { pushReceipts } from './receipts.ts';
import { retryDelay } from './retryDelay.ts';

type ForegroundPushStatus = 'suspended' | 'connecting' | 'connected' | 'waitingRetry' | 'blocked';

interface PushSession {
  readonly userId: number;
  readonly accessToken: string;
  readonly connectionType: string;
}

/** `undefined` for guests, offline, and while the app is in the background. */
const pushSessionProvider = valueProvider('pushSessionProvider', (ref): PushSession | undefined => {
  const network = ref.watch(networkControllerProvider);
  const auth = ref.watch(authControllerProvider);
  if (!ref.watch(isForegroundProvider) || isOffline(network) || !isLoggedIn(auth)) return undefined;
  const { user, accessToken = '' } = auth.value!;
  return { userId: user!.id, accessToken, connectionType: network.connectionType };
});

const handshakeTimeoutMs = 10_000;
const stableAfterMs = 60_000;
/** Messages within this time are handled together. */
const batchMs = 100;
const maxFrameLength = 65_536;

/** The service's reasons for closing the socket. */
const closeCodes = {
  tokenRefused: 4001,
  sessionRevoked: 4002,
  deviceRefused: 4003,
  accountBanned: 4004,
  protocolRefused: [1008, 4005],
};

/** Remedies that have been tried since the last stable connection. Trying each only once prevents endless loops. */
const triedRemedies = new Set<'token' | 'device'>();

const isTemporary = ({ errorKind, code = 500 }: ApiFailure) =>
  errorKind === 'http'
    ? code === 429 || code >= 500
    : !['business', 'parsing', 'cancelled'].includes(errorKind);

/** Browsers can't send headers with a WebSocket, so the token is sent as a protocol name. URLs may be logged. */
const connectPushSocket = (deviceId: number, accessToken: string) => {
  const url = new URL('/api/v1/push/ws', apiBaseUrl().replace(/^http/, 'ws'));
  url.searchParams.set('deviceId', String(deviceId));
  return new WebSocket(url, ['bearer', accessToken]);
};

/** The push connection while the app is in the foreground. */
class ForegroundPushController extends Controller<ForegroundPushStatus> {
  #socket: WebSocket | undefined;
  #failures = 0;
  #frames: readonly unknown[] = [];
  readonly #timers: Partial<
    Record<'retry' | 'handshake' | 'stable' | 'batch', ReturnType<typeof setTimeout>>
  > = {};

  /** Reconnects when the account, the token or the network changes, and when the app returns to the foreground. */
  override build(): ForegroundPushStatus {
    const { ref } = this;
    const session = ref.watch(pushSessionProvider);
    if (!session) return 'suspended';
    ref.onDispose(() => this.#close());
    queueMicrotask(() => ref.isCurrent && void this.#connect(session));
    return 'connecting';
  }

  async #connect(session: PushSession): Promise<void> {
    this.state = 'connecting';
    try {
      await this.#register(session);
    } catch (error) {
      this.#retry(`连接准备异常: ${String(error)}`);
    }
  }

  /** The service only accepts connections from registered devices. */
  async #register(session: PushSession): Promise<void> {
    const { ref } = this;
    const auth = container.controller(authControllerProvider);
    const { status, accessTokenStillValid } = await auth.ensureAccessTokenFresh();
    if (!ref.isCurrent) return;
    if (status === 'recoverableFailure' && !accessTokenStillValid) {
      this.#retry('登录凭证暂时无法确认');
      return;
    }
    if (status !== 'succeeded' && status !== 'recoverableFailure') {
      this.#leaveSession('登录凭证已失效');
      return;
    }
    const registered = await pushDeviceRegistration.ensureBaseRegistration(session.userId);
    if (!ref.isCurrent) return;
    if (!registered.success) {
      if (isTemporary(registered)) this.#retry(registered.message || '设备注册暂时失败');
      else this.#block(registered.message || '设备注册被服务端拒绝');
      return;
    }
    const { deviceId, enabled } = registered.data;
    if (deviceId < 1 || !enabled) {
      this.#block(enabled ? '服务端设备 ID 无效' : '服务端已停用当前设备');
      return;
    }
    this.#open(connectPushSocket(deviceId, session.accessToken), session);
  }

  #open(socket: WebSocket, session: PushSession): void {
    this.#socket = socket;
    this.#timers.handshake = setTimeout(() => socket.close(), handshakeTimeoutMs);
    socket.onopen = () => {
      clearTimeout(this.#timers.handshake);
      this.state = 'connected';
      this.#timers.stable = setTimeout(() => this.#markStable(), stableAfterMs);
      socket.send(JSON.stringify({ op: 'lifecycle', state: 'active' }));
      pushReceipts.useSocket(socket);
      // Messages may have arrived before the connection was open.
      container.controller(notificationUnreadCountProvider).refreshSoon();
      AppLogger.info(`[前台推送连接][ForegroundPushController] 连接成功，用户ID=${session.userId}`);
    };
    socket.onmessage = ({ data }) => {
      this.#frames = [...this.#frames, data];
      this.#timers.batch ??= setTimeout(() => void this.#handleFrames(session.userId), batchMs);
    };
    socket.onclose = ({ code }) => {
      if (this.#socket !== socket) return;
      this.#socket = undefined;
      clearTimeout(this.#timers.handshake);
      clearTimeout(this.#timers.stable);
      AppLogger.info(`[前台推送连接][ForegroundPushController] 连接结束，关闭码=${code}`);
      void this.#handleClose(code, session);
    };
  }

  async #handleClose(code: number, session: PushSession): Promise<void> {
    if (code === closeCodes.tokenRefused) await this.#renewToken();
    else if (code === closeCodes.sessionRevoked) this.#leaveSession('登录会话已撤销');
    else if (code === closeCodes.deviceRefused) this.#registerAgain(session);
    else if (code === closeCodes.accountBanned) {
      this.#block('账号已被禁用，停止前台推送重连');
      await container.controller(authControllerProvider).refreshUserDeduped();
      refuseIfRestricted();
    } else if (closeCodes.protocolRefused.includes(code)) this.#block('前台推送鉴权或协议参数被服务端拒绝');
    else this.#retry('WebSocket 连接已中断');
  }

  /** A new token reconnects automatically. */
  async #renewToken(): Promise<void> {
    const { ref } = this;
    if (triedRemedies.has('token')) {
      this.#leaveSession('刷新凭证后 WebSocket 仍被拒绝');
      return;
    }
    triedRemedies.add('token');
    const { status } = await container.controller(authControllerProvider).refreshTokenDeduped();
    if (!ref.isCurrent) return;
    if (status === 'recoverableFailure') {
      triedRemedies.delete('token');
      this.#retry('WebSocket 鉴权刷新暂时失败');
    } else if (status !== 'succeeded') this.#leaveSession('登录凭证已失效');
  }

  #registerAgain(session: PushSession): void {
    if (triedRemedies.has('device')) {
      this.#block('重新注册设备后 WebSocket 仍被拒绝');
      return;
    }
    triedRemedies.add('device');
    pushDeviceRegistration.invalidateRegistration();
    void this.#connect(session);
  }

  /** The next refused request signs the user out and tells them why, so send one now. */
  #leaveSession(reason: string): void {
    this.#block(reason);
    void refreshUnreadCount();
  }

  #block(reason: string): void {
    this.state = 'blocked';
    AppLogger.warning(`[前台推送连接][ForegroundPushController] 当前会话停止自动重连，原因=${reason}`);
  }

  #retry(reason: string): void {
    const { ref } = this;
    const session = container.read(pushSessionProvider);
    if (!ref.isCurrent || !session) return;
    this.state = 'waitingRetry';
    const delay = retryDelay(this.#failures);
    this.#failures += 1;
    AppLogger.info(`[前台推送连接][ForegroundPushController] ${reason}，${Math.round(delay)}ms后重连`);
    this.#timers.retry = setTimeout(() => void this.#connect(session), delay);
  }

  /** Called once the connection is stable. */
  #markStable(): void {
    this.#failures = 0;
    triedRemedies.clear();
  }

  async #handleFrames(userId: number): Promise<void> {
    const { ref } = this;
    const frames = this.#frames;
    this.#frames = [];
    delete this.#timers.batch;
    this.#markStable();
    const envelopes = frames.flatMap(readFrame);
    for (const envelope of envelopes) pushReceipts.add(envelope, 'clientReceived');
    await showNews(userId, envelopes, () => ref.isCurrent);
  }

  #close(): void {
    for (const timer of Object.values(this.#timers)) clearTimeout(timer);
    const socket = this.#socket;
    this.#socket = undefined;
    if (socket?.readyState === WebSocket.OPEN) {
      socket.send(JSON.stringify({ op: 'lifecycle', state: 'background' }));
    }
    socket?.close(1000, 'client_suspended');
  }
}

/** Drops invalid messages, but keeps the connection. */
function readFrame(data: unknown): readonly PushEnvelope[] {
  if (typeof data !== 'string' || data.length > maxFrameLength) {
    AppLogger.warning('[前台推送消息][readFrame] 忽略非文本或超过 64 KiB 的异常消息');
    return [];
  }
  try {
    const frame = asJsonMap(JSON.parse(data));
    if (!frame) throw new TypeError('WebSocket 消息必须是 JSON 对象');
    // Only the unread count has changed.
    if (frame.op === 'unread') return [];
    AppLogger.debug(`[前台推送消息][readFrame] 收到推送: ${summarizePushPayload(frame)}`);
    return [parsePushEnvelope(frame)];
  } catch (error) {
    AppLogger.error('[前台推送消息][readFrame] 消息解析失败，已丢弃且保持连接', error);
    return [];
  }
}

export const foregroundPushControllerProvider = controllerProvider(
  'foregroundPushControllerProvider',
  () => new ForegroundPushController(),
);
