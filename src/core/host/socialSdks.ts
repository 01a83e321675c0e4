import { app } from './channel.ts';

/* The SDKs of the social apps, which the host runs. Each asks the person in its own app. */

type Answer<T> = T | Promise<T>;

/** How the app makes itself known to an SDK. */
interface AppIdentity {
  readonly appId: string;
  readonly universalLink: string;
}

interface WechatAuthResponse {
  /** 0 is a success, -4 a refusal by the person. */
  readonly errorCode?: number;
  readonly errorText?: string;
  readonly code?: string;
}

export type WechatMethods = {
  /** False where the SDK doesn't take the app. */
  registerApp: (identity: AppIdentity) => boolean;
  isInstalled: () => boolean;
  openApp: () => Answer<void>;
  authorize: (request: {
    readonly scope: 'snsapi_userinfo';
    readonly state: 'wechat_login';
    readonly nonAutomatic: boolean;
  }) => Answer<WechatAuthResponse>;
  /** Both answer false where WeChat refuses. */
  shareWebPage: (card: LinkCard & { readonly scene: WechatScene }) => Answer<boolean>;
  shareImage: (image: { readonly path: string; readonly scene: WechatScene }) => Answer<boolean>;
};

/** A friend, or everybody who follows one's moments. */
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
  /** 0 is a success, 2 a refusal by the person. */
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

/** 0 is a friend, 1 the person's own space. */
export type QqScene = 0 | 1;

export const qq = app.channel<QqMethods>('zenva.art/qq');

interface DouyinAuthResponse {
  /** "success", "cancelled", "notInstalled", or another value for a failure. */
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
  /** The lite edition counts too. */
  isInstalled: () => boolean;
  authorize: () => Answer<DouyinAuthResponse>;
};

export const douyin = app.channel<DouyinMethods>('art.zenva.canvas/douyin_auth');

export type AppleMethods = {
  /** Fails with a text that has "cancel" in it where the person refuses. */
  getCredential: (scopes: readonly ['email', 'fullName']) => Answer<{ readonly identityToken: string }>;
};

export const apple = app.channel<AppleMethods>('zenva.art/apple_sign_in');
