import type { ChannelEnd } from '../src/core/host.ts';
import type {
  AliyunPushCalls,
  NotificationPermissionMethods,
  NotificationPermissionStatus,
} from '../src/core/push.ts';
import { ClientInstanceIdService } from '../src/core/storage.ts';

const done = () => ({ code: '10000' });

/** Stands in for the push SDK, which a browser has none of: the device has its lasting id, and nothing comes. */
export function answerPush(host: ChannelEnd): void {
  host.channel<object, AliyunPushCalls>('aliyun_push').answer({
    initPush: done,
    createChannel: done,
    initThirdPush: done,
    getDeviceId: () => ClientInstanceIdService.getId(),
    bindAccount: done,
    unbindAccount: done,
    messageReceiverReady: () => undefined,
  });
  host.channel<object, NotificationPermissionMethods>('zenva.art/notification_permission').answer({
    getStatus: () => ('Notification' in globalThis ? statuses[Notification.permission] : 'restricted'),
    request: async () => statuses[await Notification.requestPermission()],
  });
}

const statuses: Readonly<Record<NotificationPermission, NotificationPermissionStatus>> = {
  granted: 'granted',
  default: 'denied',
  denied: 'permanentlyDenied',
};
