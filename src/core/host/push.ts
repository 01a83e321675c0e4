import { app } from './channel.ts';

/* The host's SDK for push messages. */

/** "10000" means success. Otherwise, `errorMsg` says what has failed. */
export interface PushAnswer {
  readonly code: string;
  readonly errorMsg?: string;
}

type Answer = PushAnswer | Promise<PushAnswer>;

/** A category of messages, which users can turn off in the system's settings. */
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
  /** The push services of phone manufacturers. */
  initThirdPush: () => Answer;
  getDeviceId: () => string | Promise<string>;
  bindAccount: (given: { readonly account: string }) => Answer;
  unbindAccount: () => Answer;
  /** From now on, the host may deliver messages. */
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

/** Whether the user allows notifications. */
export const notificationPermission = app.channel<NotificationPermissionMethods>(
  'zenva.art/notification_permission',
);

export const allowsNotifications = (status: NotificationPermissionStatus) =>
  status === 'granted' || status === 'limited' || status === 'provisional';
