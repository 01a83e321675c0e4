import { app } from './channel.ts';

/** A file that the user has picked, already copied into the app's files. */
export interface PickedFile {
  readonly path: string;
  /** The original name. */
  readonly name: string;
  readonly type: string;
}

export interface PickRequest {
  readonly maxCount: number;
  readonly allowsVideos: boolean;
  /** For the copies. */
  readonly folder: string;
}

/** The device's photo album. */
export type GalleryMethods = {
  /** Asks for permission, if the system requires it. Answers whether the app has it. */
  requestAccess: () => boolean | Promise<boolean>;
  /** Empty if the user cancels. */
  pick: (request: PickRequest) => readonly PickedFile[] | Promise<readonly PickedFile[]>;
  putImage: (file: { readonly path: string; readonly album: string }) => void | Promise<void>;
  putVideo: (file: { readonly path: string; readonly album: string }) => void | Promise<void>;
  openSettings: () => void | Promise<void>;
};

export type GalleryNews = {
  /** After each file that is copied for a `pick`. */
  copied: (progress: {
    readonly done: number;
    readonly total: number;
    /** The user has picked more than `maxCount`; the rest is ignored. */
    readonly isCut: boolean;
  }) => void;
};

export const gallery = app.channel<GalleryMethods, GalleryNews>('zenva.art/gallery');

interface Rectangle {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export type SystemShareMethods = {
  /** Opens the system's share sheet. Tablets show it beside the anchor. */
  share: (what: {
    readonly text?: string;
    readonly files?: readonly string[];
    readonly anchor: Rectangle;
  }) => void | Promise<void>;
};

export const systemShare = app.channel<SystemShareMethods>('zenva.art/share');
