import type { ChannelEnd } from '../src/core/host/channel.ts';
import { asJsonMap } from '../src/core/json.ts';
import { isHttpUrl } from '../src/core/links.ts';
import type {
  AliyunPushAnswers,
  AliyunPushCalls,
  NotificationPermissionMethods,
  NotificationPermissionStatus,
} from '../src/core/host/push.ts';
import { settings } from '../src/core/settings.ts';
import { ownName } from './ownName.ts';

const done = () => ({ code: '10000' });

/**
 * Stands in for the push SDK: as long as a tab is open, the browser shows what comes while nobody looks at the app.
 * The local service takes the provider's part.
 */
export function answerPush(host: ChannelEnd): void {
  const channel = host.channel<AliyunPushAnswers, AliyunPushCalls>('aliyun_push');
  const line = new ProviderLine((message) => {
    if (document.visibilityState === 'visible') void channel.call('onNotificationReceivedInApp', message);
    else showNotification(message, () => void channel.call('onNotificationOpened', message));
  });
  channel.answer({
    initPush: done,
    createChannel: done,
    initThirdPush: done,
    getDeviceId: pushName,
    bindAccount: () => {
      line.open();
      return done();
    },
    unbindAccount: () => {
      line.close();
      return done();
    },
    messageReceiverReady: () => undefined,
  });
  host.channel<object, NotificationPermissionMethods>('zenva.art/notification_permission').answer({
    getStatus: () => (hasNotifications() ? statuses[Notification.permission] : 'restricted'),
    request: async () =>
      hasNotifications() ? statuses[await Notification.requestPermission()] : 'restricted',
  });
}

/** Safari on phones has none for a page that isn't on the home screen. */
const hasNotifications = () => 'Notification' in globalThis;

const statuses: Readonly<Record<NotificationPermission, NotificationPermissionStatus>> = {
  granted: 'granted',
  default: 'denied',
  denied: 'permanentlyDenied',
};

/** By which the provider knows this browser, and nobody else does. */
const pushName = () => ownName('browser_push_device_id');

/** In milliseconds. */
const reopenDelay = 10_000;

class ProviderLine {
  readonly #onMessage: (message: unknown) => void;
  #socket: WebSocket | undefined;

  constructor(onMessage: (message: unknown) => void) {
    this.#onMessage = onMessage;
  }

  open(): void {
    this.close();
    const url = `${settings.apiBaseUrl.replace(/^http/, 'ws')}/api/v1/push/devices/ws`;
    const socket = new WebSocket(url, ['device', pushName()]);
    this.#socket = socket;
    socket.onmessage = ({ data }) => this.#onMessage(JSON.parse(data as string));
    socket.onclose = () =>
      setTimeout(() => {
        if (this.#socket === socket) this.open();
      }, reopenDelay);
  }

  close(): void {
    const socket = this.#socket;
    this.#socket = undefined;
    socket?.close();
  }
}

/** Several tabs show it once: by its tag. */
function showNotification(message: unknown, onOpen: () => void): void {
  const { title, body, iconUrl, notificationId } = asJsonMap(message) ?? {};
  const icon = typeof iconUrl === 'string' && isHttpUrl(iconUrl) ? { icon: iconUrl } : {};
  try {
    const shown = new Notification(String(title), {
      body: String(body),
      tag: String(notificationId),
      ...icon,
    });
    shown.onclick = () => {
      shown.close();
      focus();
      onOpen();
    };
  } catch {
    // Browsers of phones show none for a page alone.
  }
}
