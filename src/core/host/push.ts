import { app } from './channel.ts';

/* The SDK that brings messages while the app isn't there. The host runs it. */

/** "10000" is a success; else a text says what has failed. */
export interface PushAnswer {
  readonly code: string;
  readonly errorMsg?: string;
}

type Answer = PushAnswer | Promise<PushAnswer>;

/** Messages of one kind, as the system lets people turn them off. */
interface PushChannelSettings {
  readonly id: string;
  readonly name: string;
  readonly desc: string;
  readonly importance: number;
  readonly showBadge: boolean;
}

export type AliyunPushCalls = {
  initPush: () => Answer;
  createChannel: (channel: PushChannelSettings) => Answer;
  /** The phone makers' own ways. */
  initThirdPush: () => Answer;
  getDeviceId: () => string | Promise<string>;
  bindAccount: (given: { readonly account: string }) => Answer;
  unbindAccount: () => Answer;
  /** From now on the host may hand messages over. */
  messageReceiverReady: () => void;
};

type Callback = (payload: unknown) => null;

export type AliyunPushAnswers = {
  onNotification: Callback;
  onNotificationReceivedInApp: Callback;
  onMessage: Callback;
  onNotificationOpened: Callback;
  onNotificationClickedWithNoAction: Callback;
  onNotificationRemoved: Callback;
  onChannelOpened: Callback;
  onRegisterDeviceTokenSuccess: Callback;
  onRegisterDeviceTokenFailed: Callback;
};

export const aliyunPush = app.channel<AliyunPushCalls, AliyunPushAnswers>('aliyun_push');

export type NotificationPermissionStatus =
  | 'granted'
  | 'limited'
  | 'provisional'
  | 'denied'
  | 'permanentlyDenied'
  | 'restricted';

export type NotificationPermissionMethods = {
  getStatus: () => NotificationPermissionStatus;
  request: () => NotificationPermissionStatus | Promise<NotificationPermissionStatus>;
};

/** Whether the system shows the app's messages, which people decide. */
export const notificationPermission = app.channel<NotificationPermissionMethods>(
  'zenva.art/notification_permission',
);

export const allowsNotifications = (status: NotificationPermissionStatus) =>
  status === 'granted' || status === 'limited' || status === 'provisional';
