import { TrackingService } from '../../core/analytics.ts';
import { asJsonMap, type JsonMap } from '../../core/json.ts';
import { AppLogger } from '../../core/log.ts';
import { aliyunPush, type PushAnswer } from '../../core/host/push.ts';
import { parseAliyunPayload, type PushEnvelope } from './envelope.ts';
import { describePushEnvelope, maskDeviceId, summarizePushPayload } from './pushLog.ts';

interface PushListener {
  readonly onReceived: (envelope: PushEnvelope) => unknown;
  /** The user has tapped the system's notification. */
  readonly onOpened: (envelope: PushEnvelope) => unknown;
}

const channel = {
  id: 'community',
  name: '社区通知',
  importance: 3,
  desc: '社区互动、活动和系统通知',
  showBadge: true,
};

async function done(operation: string, answering: Promise<PushAnswer>): Promise<void> {
  const { code, errorMsg } = await answering;
  if (code !== '10000') {
    throw new Error(`AliyunPushException(${code}, ${operation}): ${errorMsg || 'Operation failed'}`);
  }
}

/** Wraps the push SDK. After an error, `register` continues with the step that failed. */
export class AliyunPushGateway {
  readonly #listener: PushListener;
  #isListening = false;
  #isInitialised = false;
  #hasChannels = false;
  #deviceId: string | undefined;

  constructor(listener: PushListener) {
    this.#listener = listener;
  }

  /** Returns the SDK's id of this device. */
  async register(): Promise<string> {
    if (this.#deviceId !== undefined) return this.#deviceId;
    try {
      if (!this.#isListening) this.#listen();
      this.#isListening = true;
      if (!this.#isInitialised) await done('initPush', aliyunPush.call('initPush'));
      this.#isInitialised = true;
      if (!this.#hasChannels) {
        await done('createAndroidChannel', aliyunPush.call('createChannel', channel));
        await done('initAndroidThirdPush', aliyunPush.call('initThirdPush'));
      }
      this.#hasChannels = true;
      const id = (await aliyunPush.call('getDeviceId')).trim();
      if (id === '') throw new Error('阿里云 Push 未返回设备注册标识');
      this.#deviceId = id;
      AppLogger.info(
        `[阿里云Push初始化][AliyunPushGateway.register] SDK注册成功，设备ID=${maskDeviceId(id)}`,
      );
      return id;
    } catch (error) {
      TrackingService.track('lock_push_fail', { gateway: 'aliyun', reason: String(error) });
      throw error;
    }
  }

  bindAccount(account: string): Promise<void> {
    return done('bindAccount', aliyunPush.call('bindAccount', { account }));
  }

  unbindAccount(): Promise<void> {
    return done('unbindAccount', aliyunPush.call('unbindAccount'));
  }

  #listen(): void {
    const receive = (payload: unknown) => this.#handle(payload, '接收', this.#listener.onReceived);
    const open = (payload: unknown) =>
      this.#handle(payload, '点击', (envelope) => {
        const { notificationId, deliveryId, type } = envelope;
        TrackingService.track('lock_push_click', {
          notification_id: notificationId,
          delivery_id: deliveryId,
          type,
        });
        this.#listener.onOpened(envelope);
      });
    aliyunPush.answer({
      onNotification: receive,
      onNotificationReceivedInApp: receive,
      onMessage: receive,
      onNotificationOpened: open,
      onNotificationClickedWithNoAction: open,
      onNotificationRemoved: () => null,
      onChannelOpened: () => null,
      onRegisterDeviceTokenSuccess: () => null,
      onRegisterDeviceTokenFailed: () => null,
    });
    void aliyunPush.call('messageReceiverReady').catch(() => undefined);
  }

  /** Never throws, since the SDK expects an answer even to invalid messages. */
  #handle(payload: unknown, step: string, listener: PushListener['onReceived']): null {
    const given = asJsonMap(payload);
    if (!given) return null;
    const place = `[阿里云Push${step}][AliyunPushGateway]`;
    AppLogger.debug(`${place} 收到回调，载荷摘要=${summarizePushPayload(given)}`);
    try {
      const envelope = parseAliyunPayload(withReadableExtras(given));
      if (envelope) {
        AppLogger.debug(`${place} 解析完成，${describePushEnvelope(envelope)}`);
        listener(envelope);
      } else AppLogger.warning(`${place} 消息缺少有效notificationId或deliveryId`);
    } catch (error) {
      AppLogger.error(`${place} 消息解析失败`, error);
    }
    return null;
  }
}

/** Parses `extraMap` if it is JSON text. If it is invalid, the rest of the message is still used. */
function withReadableExtras(given: JsonMap): JsonMap {
  if (typeof given.extraMap !== 'string') return given;
  try {
    return { ...given, extraMap: asJsonMap(JSON.parse(given.extraMap)) ?? {} };
  } catch {
    return { ...given, extraMap: {} };
  }
}
