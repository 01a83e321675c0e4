import { app } from './channel.ts';

type Orientation = 'portraitUp' | 'portraitDown' | 'landscapeLeft' | 'landscapeRight';

export type DeviceMethods = {
  getPackageInfo: () => {
    readonly version: string;
    readonly buildNumber: string;
    /** A reload gets the current version, without a package. */
    readonly updatesByReload?: boolean;
  };
  getDeviceId: () => string;
  setPreferredOrientations: (orientations: readonly Orientation[]) => void;
  closeApp: () => void;
  /** Opens a file with another program, such as the installer. False if there is none. */
  openFile: (path: string) => boolean | Promise<boolean>;
  isBadgeSupported: () => boolean;
  updateBadge: (count: number) => void | Promise<void>;
};

export const device = app.channel<DeviceMethods>('zenva.art/device');

export type ClipboardMethods = {
  /** Increases whenever any app copies something. Not every system has such a counter. */
  getChangeCount: () => number | undefined;
  /** Undefined if the app may not read it. */
  getText: () => Promise<string | undefined>;
  setText: (text: string) => void | Promise<void>;
};

export const clipboard = app.channel<ClipboardMethods>('zenva.art/clipboard');
