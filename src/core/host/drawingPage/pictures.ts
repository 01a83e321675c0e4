import type { Answer, PageSession } from './session.ts';

/** For inserted pictures and AI results, which become layers. */
export type PictureRequests = {
  /** Lets the user pick a picture, and prepares files for its layer. */
  prepareInsertImage: (
    request: PageSession & {
      readonly documentWidth: number;
      readonly documentHeight: number;
      /** Skips the picker. */
      readonly localImagePath?: string;
      /** The visible part of the document. The picture is fitted into it. */
      readonly visibleDocLeft?: number;
      readonly visibleDocTop?: number;
      readonly visibleDocWidth?: number;
      readonly visibleDocHeight?: number;
    },
  ) => Answer<{ readonly ok: true; readonly cancelled: true } | PreparedPicture>;
  /** The page has created the layer. Answers the id of the stored layer. */
  commitInsertedImageLayer: (
    request: PageSession &
      Omit<PreparedPicture, 'ok' | 'cancelled'> & { readonly sdkLayerId: number; readonly name: string },
  ) => Answer<{ readonly ok: true; readonly hiveId: string }>;
  /** The same for an AI result, which is as large as the document. */
  commitAppliedAiLayer: (
    request: PageSession & {
      readonly sdkLayerId: number;
      readonly pngPath: string;
      readonly documentWidth: number;
      readonly documentHeight: number;
      readonly name?: string;
      readonly staysHere?: boolean;
    },
  ) => Answer<{ readonly ok: true; readonly hiveId: string; readonly closeAfterApply?: boolean }>;
  /**
   * Prepares a file for a layer with an AI result, which the page creates. If the canvas was opened only to get a
   * picture for another screen, that screen gets the picture, and the page closes. With `staysHere`, the picture
   * becomes a layer even then.
   */
  requestApplyGeneratedImage: (
    request: PageSession & {
      readonly imagePath: string;
      readonly documentWidth: number;
      readonly documentHeight: number;
      readonly staysHere?: boolean;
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
  /** Call this at the first change of a layer that was made from a picture. */
  suppressSmartSourceLive: (
    request: PageSession & { readonly hiveId?: string; readonly sdkLayerId?: number },
  ) => Answer<{ readonly ok: true; readonly changed: boolean }>;
};

export type ExportRequests = {
  /** Creates a project file. The page shares it, then deletes it. */
  exportProjectFile: (request: PageSession) => Answer<{
    readonly ok: true;
    readonly filePath: string;
    readonly fileName: string;
    readonly fileBytes: number;
  }>;
  /** Adds watermarks. The page puts the result into the album, then deletes it. */
  exportCanvasToAlbum: (
    request: PageSession & ExportMarks & { readonly format?: ExportFormat; readonly imagePath: string },
  ) => Answer<{ readonly ok: true; readonly outputPath: string; readonly message: string }>;
  /** The page puts the film into the album, then deletes it. */
  exportPlaybackToAlbum: (request: PageSession & ExportMarks) => Answer<{
    readonly ok: true;
    readonly videoPath: string;
    readonly frameCount: number;
    readonly message: string;
  }>;
};

/** For the film that replays how the work was drawn. */
export type PlaybackRequests = {
  /** Answers the folder for the film's frames, and how many there are. */
  ensurePlaybackArchive: (request: PageSession) => Answer<{
    readonly ok: true;
    readonly archiveRootPath: string;
    readonly frameCount: number;
    readonly playbackExportSupported: true;
  }>;
  /** The film also shows AI runs. `anchorFrameCount` is the number of frames at that moment. */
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

export interface ExportMarks {
  readonly hasAiContent: boolean;
  /** True if missing. Ignored without AI content. */
  readonly showAiWatermark?: boolean;
  readonly showAuthorWatermark: boolean;
}

export interface PreparedPicture {
  readonly ok: true;
  readonly cancelled: false;
  /** As large as the document, transparent around the picture. */
  readonly docPngPath: string;
  /** The picture alone. */
  readonly previewPngPath: string;
  readonly contentOffsetX: number;
  /** Between the lower edges of the document and the picture. */
  readonly contentOffsetY: number;
  readonly contentWidth: number;
  readonly contentHeight: number;
  readonly documentWidth: number;
  readonly documentHeight: number;
}
