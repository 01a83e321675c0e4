import { app } from './channel.ts';

/** What a person has chosen from the album or taken with the camera, already copied into the app's files. */
export interface PickedFile {
  readonly path: string;
  /** As the album names it. */
  readonly name: string;
  readonly type: string;
}

export interface PickRequest {
  readonly maxCount: number;
  /** Pictures only, unless films are welcome too. */
  readonly allowsVideos: boolean;
  /** Where the copies go. */
  readonly folder: string;
}

/** The album of the device. */
export type GalleryMethods = {
  /** Asks the person where the system wants that. */
  requestAccess: () => boolean | Promise<boolean>;
  /** Nothing where the person chooses nothing. */
  pick: (request: PickRequest) => readonly PickedFile[] | Promise<readonly PickedFile[]>;
  putImage: (file: { readonly path: string; readonly album: string }) => void | Promise<void>;
  putVideo: (file: { readonly path: string; readonly album: string }) => void | Promise<void>;
  openSettings: () => void | Promise<void>;
};

/** What the album tells after each file that it copies for a `pick`. */
export type GalleryNews = {
  copied: (progress: {
    readonly done: number;
    readonly total: number;
    /** The person has chosen more than may be: the others are left out. */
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
  /** The share sheet of the system; tablets show it beside the anchor. */
  share: (what: {
    readonly text?: string;
    readonly files?: readonly string[];
    readonly anchor: Rectangle;
  }) => void | Promise<void>;
};

export const systemShare = app.channel<SystemShareMethods>('zenva.art/share');
