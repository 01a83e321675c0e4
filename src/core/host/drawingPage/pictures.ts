import type { Answer, PageSession } from './session.ts';

/** About pictures that become layers. */
export type PictureRequests = {
  /** Has the person choose a picture, and makes files for a layer of it. */
  prepareInsertImage: (
    request: PageSession & {
      readonly documentWidth: number;
      readonly documentHeight: number;
      /** Instead of asking the person. */
      readonly localImagePath?: string;
      /** The part of the document that shows: the picture is fitted into it. */
      readonly visibleDocLeft?: number;
      readonly visibleDocTop?: number;
      readonly visibleDocWidth?: number;
      readonly visibleDocHeight?: number;
    },
  ) => Answer<{ readonly ok: true; readonly cancelled: true } | PreparedPicture>;
  /** The page has made the layer: it is stored under the id that is answered. */
  commitInsertedImageLayer: (
    request: PageSession &
      Omit<PreparedPicture, 'ok' | 'cancelled'> & { readonly sdkLayerId: number; readonly name: string },
  ) => Answer<{ readonly ok: true; readonly hiveId: string }>;
  /** The same for a picture of an AI, which is as large as the document. */
  commitAppliedAiLayer: (
    request: PageSession & {
      readonly sdkLayerId: number;
      readonly pngPath: string;
      readonly documentWidth: number;
      readonly documentHeight: number;
      readonly name?: string;
    },
  ) => Answer<{ readonly ok: true; readonly hiveId: string; readonly closeAfterApply?: boolean }>;
  /**
   * Makes a file as large as the document of a picture that an AI has made; the page makes the layer. Where somebody
   * else has opened the canvas for such a picture, they get it instead, and the page closes.
   */
  requestApplyGeneratedImage: (
    request: PageSession & {
      readonly imagePath: string;
      readonly documentWidth: number;
      readonly documentHeight: number;
    },
  ) => Answer<
    | {
        readonly ok: true;
        readonly createOnNative: true;
        readonly enhancedImagePath: string;
        readonly documentWidth: number;
        readonly documentHeight: number;
        readonly layerName: string;
        readonly taskId: string | null;
      }
    | { readonly ok: true; readonly closeAfterApply: true; readonly skipNativeLayerCreate: true }
  >;
  rollbackInsertedImageLayer: (
    request: PageSession & { readonly hiveId?: string; readonly previousSelectedLayerId?: string },
  ) => Answer<{ readonly ok: true }>;
  /** At the first change of a layer that still looked like the picture it was made from. */
  suppressSmartSourceLive: (
    request: PageSession & { readonly hiveId?: string; readonly sdkLayerId?: number },
  ) => Answer<{ readonly ok: true; readonly changed: boolean }>;
};

/** Files that leave the app. */
export type ExportRequests = {
  /** All that is stored of the canvas, as a file that the page gives to the person, and removes. */
  exportProjectFile: (request: PageSession) => Answer<{
    readonly ok: true;
    readonly filePath: string;
    readonly fileName: string;
    readonly fileBytes: number;
  }>;
  /** Marks a picture of the work and makes the file that the page then puts into the album, and removes. */
  exportCanvasToAlbum: (
    request: PageSession & ExportMarks & { readonly format: ExportFormat; readonly imagePath: string },
  ) => Answer<{ readonly ok: true; readonly outputPath: string; readonly message: string }>;
  /** The page puts the film into the album, and removes the file. */
  exportPlaybackToAlbum: (request: PageSession & ExportMarks) => Answer<{
    readonly ok: true;
    readonly videoPath: string;
    readonly frameCount: number;
    readonly message: string;
  }>;
};

/** About the film of the work's course. */
export type PlaybackRequests = {
  /** Where the engine keeps the frames of the work's film, and how many are there. */
  ensurePlaybackArchive: (request: PageSession) => Answer<{
    readonly ok: true;
    readonly archiveRootPath: string;
    readonly frameCount: number;
    readonly playbackExportSupported: true;
  }>;
  /** The film also shows what an AI has begun, and made, when so many frames were there. */
  recordPlaybackAiLoading: (
    request: PageSession & { readonly anchorFrameCount: number; readonly previewImagePath?: string },
  ) => Answer<{ readonly ok: true }>;
  recordPlaybackAiResult: (
    request: PageSession & {
      readonly anchorFrameCount: number;
      readonly imagePath?: string;
      readonly imageUrl?: string;
    },
  ) => Answer<{ readonly ok: true; readonly skipped?: true }>;
};

export type ExportFormat = 'png' | 'jpeg';

/** What is drawn on a picture or a film that leaves the app. */
export interface ExportMarks {
  readonly hasAiContent: boolean;
  /** Counts only where an AI had a hand in it. */
  readonly showAiWatermark: boolean;
  readonly showAuthorWatermark: boolean;
}

export interface PreparedPicture {
  readonly ok: true;
  readonly cancelled: false;
  /** As large as the document, clear around the picture. */
  readonly docPngPath: string;
  /** The picture alone. */
  readonly previewPngPath: string;
  readonly contentOffsetX: number;
  /** From the bottom of the document to the lower edge of the picture. */
  readonly contentOffsetY: number;
  readonly contentWidth: number;
  readonly contentHeight: number;
  readonly documentWidth: number;
  readonly documentHeight: number;
}
