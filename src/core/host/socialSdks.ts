import { app } from './channel.ts';

/* The host's SDKs of social apps. Each app asks the user for consent. */

type Answer<T> = T | Promise<T>;

interface AppIdentity {
  readonly appId: string;
  readonly universalLink: string;
}

interface WechatAuthResponse {
  /** 0 means success, -4 that the user has refused. */
  readonly errorCode?: number;
  readonly errorText?: string;
  readonly code?: string;
}

export type WechatMethods = {
  /** False if the SDK rejects the app. */
  registerApp: (identity: AppIdentity) => boolean;
  isInstalled: () => boolean;
  openApp: () => Answer<void>;
  authorize: (request: {
    readonly scope: 'snsapi_userinfo';
    readonly state: 'wechat_login';
    readonly nonAutomatic: boolean;
  }) => Answer<WechatAuthResponse>;
  /** Both answer false if WeChat refuses. */
  shareWebPage: (card: LinkCard & { readonly scene: WechatScene }) => Answer<boolean>;
  shareImage: (image: { readonly path: string; readonly scene: WechatScene }) => Answer<boolean>;
};

/** To a friend, or to all followers. */
export type WechatScene = 'session' | 'timeline';

interface LinkCard {
  readonly url: string;
  readonly title: string;
  readonly description: string;
  /** A small JPEG. */
  readonly thumbnail?: Uint8Array;
}

export const wechat = app.channel<WechatMethods>('zenva.art/wechat');

interface QqLoginResponse {
  /** 0 means success, 2 that the user has refused. */
  readonly ret: number;
  readonly msg?: string;
  readonly openid?: string;
  readonly access_token?: string;
}

export type QqMethods = {
  setPermissionGranted: (isGranted: boolean) => void;
  registerApp: (identity: AppIdentity) => void;
  isInstalled: () => boolean;
  openApp: () => Answer<void>;
  login: (scopes: readonly ['get_user_info']) => Answer<QqLoginResponse>;
  shareWebPage: (card: {
    readonly scene: QqScene;
    readonly title: string;
    readonly summary?: string;
    /** The path of a small JPEG. */
    readonly imageUri?: string;
    readonly targetUrl: string;
    readonly appName: string;
    readonly extInt: QqScene;
  }) => Answer<void>;
  shareImage: (image: {
    readonly scene: 0;
    readonly imageUri: string;
    readonly appName: string;
    readonly extInt: 0;
  }) => Answer<void>;
  shareMood: (mood: { readonly scene: 1; readonly imageUris: readonly string[] }) => Answer<void>;
};

/** 0: a friend; 1: the user's own space. */
export type QqScene = 0 | 1;

export const qq = app.channel<QqMethods>('zenva.art/qq');

interface DouyinAuthResponse {
  /** "success", "cancelled" or "notInstalled". Anything else is a failure. */
  readonly status: string;
  readonly code?: string;
  readonly message?: string;
}

export type DouyinMethods = {
  initialize: (options: {
    readonly clientKey: string;
    readonly universalLink: string;
    readonly scopes: readonly string[];
  }) => boolean;
  /** Also true for the lite edition. */
  isInstalled: () => boolean;
  authorize: () => Answer<DouyinAuthResponse>;
};

export const douyin = app.channel<DouyinMethods>('art.zenva.canvas/douyin_auth');

export type AppleMethods = {
  /** If the user refuses, this fails with a message that contains "cancel". */
  getCredential: (scopes: readonly ['email', 'fullName']) => Answer<{ readonly identityToken: string }>;
};

export const apple = app.channel<AppleMethods>('zenva.art/apple_sign_in');
