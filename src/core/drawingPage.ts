import type { Argb } from './format.ts';
import { app } from './host.ts';

/*
 * What the app and the host's drawing page tell each other over `zenva.art/new_canvas_native`. The page belongs to the
 * host: the app opens it, and answers its requests until it closes.
 */

export const drawingPageChannel = 'zenva.art/new_canvas_native';

/** What the app asks of the page. */
export type DrawingPageMethods = {
  /** Answers only when the page has closed. */
  openNativeNewCanvas: (request: OpenCanvasRequest) => Promise<OpenCanvasAnswer>;
  /** The session ends: saves what is open and closes it. Answers at once where nothing is. */
  closeNativeNewCanvas: () => void | Promise<void>;
  /** The list of brushes has changed; a brush that is named here has come to be drawn with. */
  brushCatalogInvalidated: (notice: PageSession & { readonly brushId?: string }) => void;
  /** After each `requestAiGeneration`, until the next one. */
  aiGenerationStateChanged: (
    notice: PageSession & {
      readonly protocolVersion: 1;
      readonly requestId: string;
      readonly status: AiStatus;
      readonly imageUrl: string | null;
      readonly error: string | null;
      /** There is something new in the panel. */
      readonly refreshPanel: boolean;
    },
  ) => void;
  /** What has changed in the AI panel. */
  aiPanelStateChanged: (
    notice: PageSession & { readonly protocolVersion: 1; readonly requestId: string } & Partial<AiPanelState>,
  ) => void;
};

export type AiStatus = 'idle' | 'preparing' | 'generating' | 'error';

export interface AiPanelState extends AiReferences {
  readonly historyLoading: boolean;
  readonly workflowsLoading: boolean;
  readonly prompt: string;
  readonly cfgScale: number;
  readonly workflowId: string | null;
  readonly workflowName: string | null;
  readonly workflows: readonly AiWorkflowItem[];
  readonly historyItems: readonly { readonly imagePath: string; readonly prompt: string | null }[];
  readonly selectedHistoryPath: string | null;
  readonly previewImagePath: string | null;
}

export interface AiReferences {
  readonly referenceImages: readonly {
    readonly id: string;
    readonly localPath: string;
    readonly uploadProgress: number | null;
    readonly uploadError: string | null;
  }[];
  readonly referenceImagesRestoring: boolean;
}

export interface AiWorkflowItem {
  readonly id: string;
  readonly name: string;
  readonly denoise: number;
  readonly isRealtimeSupported: boolean;
  readonly taskType: number;
  readonly generationNotice: string;
}

/** With what an AI is to work, as the page has it set. */
interface AiOptions {
  readonly prompt?: string;
  readonly cfgScale?: number;
  readonly workflowId?: string;
  readonly taskType?: number;
}

/** Why the page has to ask for a phone number first. */
export interface PhoneRefusal {
  readonly requiresPhoneBinding?: true;
  readonly error?: string | null;
}

export interface OpenCanvasRequest {
  readonly canvasId: string;
  readonly documentWidth: number;
  readonly documentHeight: number;
  /** 0 for a guest. */
  readonly userId: number;
  readonly addAuthorWatermark: boolean;
  readonly removeAiWatermark: boolean;
  /** PNG. */
  readonly previewBytes?: Uint8Array<ArrayBuffer>;
  /** From where the page grows, in physical pixels of the screen. */
  readonly sourceRect?: PhysicalRect;
  readonly canvasName?: string;
}

export interface PhysicalRect {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export interface OpenCanvasAnswer {
  readonly saved: boolean;
  readonly previewPath?: string | undefined;
  readonly errorCode?: 'PHONE_BINDING_LOGIN_REQUIRED';
  readonly navigationTarget?: 'aiGenerationInstructions';
}

/** Carried by every request of the page, and by every notice to it: those of another session count for nothing. */
export interface PageSession {
  readonly canvasId: string;
  /** Made by the page, for as long as it is open. */
  readonly sessionId: string;
}

type Answer<R> = Promise<R | Refusal>;
interface Refusal {
  readonly ok: false;
  /** For the person. */
  readonly error?: string;
  /** A newer request has taken its place, so nobody need hear of it. */
  readonly stale?: true;
}

/** What the page asks of the app. */
export type DrawingPageRequests = {
  /** Begins the session. It fails rather than open a painted canvas blank. */
  loadInitialSnapshot: (
    request: PageSession & { readonly documentWidth: number; readonly documentHeight: number },
  ) => Promise<InitialSnapshot>;
  requestSave: (request: PageSession & SaveCanvasRequest) => Promise<SaveCanvasAnswer>;
  /** The same for a page that may be gone in a moment. */
  requestFlushFast: (request: PageSession & SaveCanvasRequest) => Promise<SaveCanvasAnswer>;
  persistSelectedLayerStackIndex: (
    request: PageSession & { readonly stackIndexBottomFirst: number; readonly hiveLayerId?: string },
  ) => Answer<{ readonly ok: true }>;
  flushForLifecycle: (request: PageSession) => Answer<{ readonly ok: true }>;
  /** Ends the session. */
  completeExit: (request: PageSession) => Answer<{ readonly ok: true }>;

  loadBrushCatalog: (request: PageSession & { readonly drawMode: DrawMode }) => Answer<BrushCatalog>;
  /** For brushes in sight whose strokes are missing: they are drawn before all others. */
  drawBrushStrokesFirst: (
    request: PageSession & { readonly brushIds: readonly string[] },
  ) => Answer<{ readonly ok: true }>;
  applySelectedBrush: (
    request: PageSession & { readonly brushId: string; readonly drawMode: DrawMode },
  ) => Answer<{ readonly ok: true; readonly payload: BrushPayload }>;
  persistSelectedBrush: (
    request: PageSession & {
      readonly brushId: string;
      readonly drawMode: DrawMode;
      readonly scalars: BrushScalars;
    },
  ) => Answer<{ readonly ok: true }>;
  persistBrushSidebarScalars: (
    request: PageSession & BrushScalars & { readonly brushId: string; readonly drawMode: DrawMode },
  ) => Answer<{ readonly ok: true }>;
  /** A picture of the brush's tip, which fills 0.7 of it. */
  resolveSidebarBrushHeadPreview: (
    request: PageSession & { readonly properties: BrushPayload['properties'] },
  ) => Answer<{ readonly ok: true; readonly headPath: string }>;

  /** For a page that draws the sample stroke of any brush. */
  prepareBrushObserve: (
    request: PageSession & {
      readonly properties: BrushPayload['properties'];
      readonly width?: number;
      readonly height?: number;
    },
  ) => Answer<{ readonly ok: true; readonly observe: BrushSample }>;
  /** Answers the catalogue as it is then, and the brush in hand if that may be another one now. */
  brushCatalogAction: (
    request: PageSession & {
      readonly action: BrushCatalogAction;
      readonly brushId?: string;
      readonly groupId?: string;
      readonly drawMode: DrawMode;
    },
  ) => Answer<
    BrushCatalog & {
      /** For the person. */
      readonly message: string;
      readonly cancelled?: boolean;
      readonly payload?: BrushPayload;
    }
  >;

  /** Begins to edit a brush, or a new one. Nothing is stored before the end. */
  openBrushPropertyEditor: (
    request: PageSession & {
      readonly brushId?: string;
      readonly createNew?: boolean;
      readonly groupId?: string;
      readonly drawMode: DrawMode;
    },
  ) => Answer<OpenedBrush>;
  patchBrushPropertyEditor: (
    request: PageSession & {
      /** `null` takes a setting away. */
      readonly updates?: Readonly<Record<string, unknown>>;
      readonly displayName?: string;
      readonly refreshThumbs?: boolean;
    },
  ) => Answer<EditedBrush>;
  prepareBrushPropertyLiveSync: (
    request: PageSession & {
      readonly width?: number;
      readonly height?: number;
      readonly drawMode?: DrawMode;
      /** False while the person still moves a slider. */
      readonly isEnded?: boolean;
    },
  ) => Answer<{ readonly ok: true; readonly observe: BrushSample; readonly apply: BrushPayload }>;
  /** Stores the brush and takes it in hand. Where that fails, it is still being edited. */
  finishBrushPropertyEditor: (
    request: PageSession & { readonly displayName?: string; readonly drawMode: DrawMode },
  ) => Answer<
    BrushCatalog & {
      readonly brushId: string;
      readonly displayName: string;
      readonly payload: BrushPayload | undefined;
    }
  >;
  cancelBrushPropertyEditor: (request: PageSession & { readonly drawMode: DrawMode }) => Answer<
    // With the catalogue where a new brush is gone.
    Partial<BrushCatalog> & {
      readonly ok: true;
      readonly deleted: boolean;
      /** The brush as it was, for an engine that has drawn with the edited one. */
      readonly restorePayload?: BrushPayload;
    }
  >;

  /** The pictures that a brush can have as its head or its texture. */
  listBrushLibrary: (request: PageSession & { readonly kind: BrushPictureKind }) => Answer<BrushPictures>;
  applyBrushLibrarySelection: (
    request: PageSession & {
      readonly kind: BrushPictureKind;
      readonly mode: 'asset' | 'bytes' | 'clear';
      readonly assetPath?: string;
      readonly bytes?: Uint8Array<ArrayBuffer>;
    },
  ) => Answer<EditedBrush>;
  /** Has the person choose one from the album. It stays in the library. */
  pickBrushLibraryImage: (
    request: PageSession & { readonly kind: BrushPictureKind },
  ) => Answer<EditedBrush | { readonly ok: true; readonly cancelled: true }>;

  loadRecentBrushColors: (
    request: PageSession,
  ) => Answer<{ readonly ok: true; readonly colors: readonly Argb[] }>;
  pushRecentBrushColor: (request: PageSession & { readonly argb: Argb }) => Answer<{ readonly ok: true }>;
  persistBrushColor: (request: PageSession & { readonly argb: Argb }) => Answer<{ readonly ok: true }>;
  flushRecentBrushColors: (request: PageSession) => Answer<{ readonly ok: true }>;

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
   * Makes a file as large as the document of a picture that an AI has made; the page makes the layer. Where somebody else
   * has opened the canvas for such a picture, they get it instead, and the page closes.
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

  /** Marks a picture of the work and makes the file that the page then puts into the album, and removes. */
  exportCanvasToAlbum: (
    request: PageSession & ExportMarks & { readonly format: ExportFormat; readonly imagePath: string },
  ) => Answer<{ readonly ok: true; readonly outputPath: string; readonly message: string }>;
  /** All that is stored of the canvas, as a file that the page gives to the person, and removes. */
  exportProjectFile: (request: PageSession) => Answer<{
    readonly ok: true;
    readonly filePath: string;
    readonly fileName: string;
    readonly fileBytes: number;
  }>;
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
  /** The page puts the film into the album, and removes the file. */
  exportPlaybackToAlbum: (request: PageSession & ExportMarks) => Answer<{
    readonly ok: true;
    readonly videoPath: string;
    readonly frameCount: number;
    readonly message: string;
  }>;

  /** Answers when the task has begun; the rest comes as `aiGenerationStateChanged`. */
  requestAiGeneration: (
    request: PageSession &
      AiOptions & {
        readonly requestId?: string;
        readonly triggeredByRealtime?: boolean;
        /** The whole canvas. */
        readonly workImageBytes?: Uint8Array<ArrayBuffer> | readonly number[];
        readonly documentWidth?: number;
        readonly documentHeight?: number;
        /** What is selected, RGBA; only the alpha counts. */
        readonly selectionMaskRgba?: Uint8Array | readonly number[];
        readonly selectionMaskX?: number;
        readonly selectionMaskY?: number;
        readonly selectionMaskW?: number;
        readonly selectionMaskH?: number;
      },
  ) => Promise<PhoneRefusal & { readonly accepted: boolean; readonly taskId?: string | null }>;
  cancelAiGeneration: (
    request: PageSession & { readonly requestId?: string },
  ) => Promise<{ readonly cancelled: boolean }>;
  toggleAiRealtime: (
    request: PageSession & AiOptions & { readonly enabled: boolean; readonly isGenerating?: boolean },
  ) => Promise<
    PhoneRefusal & { readonly enabled: boolean; readonly needDialog: boolean; readonly unsupported?: true }
  >;
  abortAndEnableAiRealtime: (
    request: PageSession & AiOptions,
  ) => Promise<PhoneRefusal & { readonly enabled: boolean }>;
  switchAiRealtimeAfterComplete: (
    request: PageSession & AiOptions,
  ) => Promise<PhoneRefusal & { readonly ok: boolean }>;
  selectAiWorkflow: (
    request: PageSession & {
      readonly workflowId: string;
      readonly documentWidth?: number;
      readonly documentHeight?: number;
    },
  ) => Answer<
    {
      readonly ok: true;
      readonly workflowId: string;
      readonly prompt: string;
      readonly cfgScale: number;
    } & Partial<Pick<AiPanelState, 'workflowName' | 'workflows'>>
  >;
  updateAiPrompt: (request: PageSession & { readonly prompt?: string }) => Answer<{ readonly ok: true }>;
  updateAiCfgScale: (request: PageSession & { readonly cfgScale?: number }) => Answer<{ readonly ok: true }>;
  selectAiHistory: (
    request: PageSession & { readonly imagePath?: string },
  ) => Promise<
    | { readonly ok: true; readonly imagePath: string | null }
    | { readonly ok: false; readonly rejected: true; readonly reason: 'generating'; readonly message: string }
  >;
  /** The page has the person choose them. */
  addAiReferenceImages: (
    request: PageSession & { readonly localImagePath?: string; readonly localImagePaths?: readonly string[] },
  ) => Promise<AiReferences & { readonly ok: boolean; readonly canvasId: string; readonly error?: string }>;
  removeAiReferenceImage: (
    request: PageSession & { readonly imageId: string },
  ) => Answer<AiReferences & { readonly ok: true; readonly canvasId: string }>;
  /** Whoever lets an AI work for them has a phone number. */
  checkPhoneBinding: (request: PageSession) => Promise<{ readonly bound: boolean }>;
  refreshBoundUser: (request: PageSession) => Promise<{ readonly bound: boolean }>;
  /** The person has to sign in anew before a number can be bound. */
  completePhoneBindingLogin: (request: PageSession) => Answer<{ readonly ok: true }>;

  trackEvent: (
    request: PageSession & {
      readonly eventName: string;
      readonly properties: Readonly<Record<string, string>>;
    },
  ) => Answer<{ readonly ok: true }>;
};

export type ExportFormat = 'png' | 'jpeg';

/** What is drawn on a picture or a film that leaves the app. */
export interface ExportMarks {
  readonly hasAiContent: boolean;
  /** Counts only where an AI had a hand in it. */
  readonly showAiWatermark: boolean;
  readonly showAuthorWatermark: boolean;
}

/** The app's end. */
export const drawingPage = app.channel<DrawingPageMethods, DrawingPageRequests>(drawingPageChannel);

/** What the app tells of while a canvas is open. */
export type PageNotices = Omit<DrawingPageMethods, 'openNativeNewCanvas' | 'closeNativeNewCanvas'>;

type NoticeListener = (notice: keyof PageNotices, told: PageSession) => void;
let ownPage: NoticeListener | undefined;

/** A page of the app's own hears all notices in place of the host's, until the returned function is called. */
export function hearNotices(listener: NoticeListener): () => void {
  ownPage = listener;
  return () => {
    if (ownPage === listener) ownPage = undefined;
  };
}

/** Tells the page that a canvas is open on. It fails where nobody listens. */
export async function tellPage<N extends keyof PageNotices>(
  notice: N,
  told: Parameters<PageNotices[N]>[0],
): Promise<void> {
  if (ownPage) ownPage(notice, told);
  else await (drawingPage.call as (notice: N, told: PageSession) => Promise<void>)(notice, told);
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

export type PageAnswers = Partial<DrawingPageRequests>;

/** What answers the page: each request beside its owner, all loaded when a canvas is opened. */
let loadAnswers: () => Promise<PageAnswers> = async () => ({});

/** Set once, at the start. */
export function connectDrawingPage(load: typeof loadAnswers): void {
  loadAnswers = load;
}

export const loadPageAnswers = (): Promise<PageAnswers> => loadAnswers();

/** 1 draws, 2 erases. */
export type DrawMode = 1 | 2;

export interface InitialSnapshot {
  /** Nothing for a canvas that has never been saved. */
  readonly restoreDocument: RestoreDocument | null;
  readonly initialBrush: BrushPayload | null;
  readonly initialEraserBrush: BrushPayload | null;
}

export interface RestoreDocument {
  /** The bottom one first. */
  readonly layers: readonly RestoredLayer[];
  readonly selectedLayerIndex?: number;
  readonly background: PageBackground;
  /** What the person has to know: something was damaged, and what became of it. */
  readonly notice?: string;
}

export interface RestoredLayer {
  readonly name: string;
  /** Absolute; missing for an empty layer. */
  readonly imgPath?: string;
  readonly offsetX: number;
  /** From the bottom of the document to the lower edge of the picture. */
  readonly offsetY: number;
  readonly isHidden: boolean;
  readonly isLocked: boolean;
  readonly isAlphaLocked: boolean;
  readonly opacity: number;
  readonly blendMode: number;
  readonly isClipmask: boolean;
  readonly isAiGenerated: boolean;
  /** Sent back with every save: it says which stored layer this is. */
  readonly stableLayerId?: string;
}

/** Colours from 0 to 1. */
export interface PageBackground {
  readonly r: number;
  readonly g: number;
  readonly b: number;
  readonly isHidden: boolean;
}

export interface SaveCanvasRequest {
  /** Layers whose pixels have changed since the last save that worked, each with a PNG file written for this one. */
  readonly dirtyLayers: readonly {
    readonly layerId: number;
    readonly imagePath: string;
    readonly offsetX: number;
    readonly offsetY: number;
    readonly width: number;
    readonly height: number;
  }[];
  /** All layers, the top one first. */
  readonly layerStack: readonly {
    readonly layerId: number;
    readonly stableLayerId?: string;
    readonly isLayerGroup: false;
    readonly name: string;
    readonly alpha: number;
    readonly imageOffsetX: number;
    readonly imageOffsetY: number;
    readonly imageWidth: number;
    readonly imageHeight: number;
    readonly isHidden: boolean;
    readonly isLocked: boolean;
    readonly isAlphaLocked: boolean;
    readonly clipMask: boolean;
    readonly isAiGenerated: boolean;
    readonly blendType: number;
  }[];
  readonly background: PageBackground;
  readonly previewImagePath: string;
  readonly documentWidth: number;
  readonly documentHeight: number;
  readonly selectedLayerId: number;
}

export type SaveCanvasAnswer =
  | { readonly saved: true; readonly previewPath?: string | undefined }
  | {
      readonly saved: false;
      readonly errorCode: string;
      readonly error: string;
      /** Layers whose pixels have to come with the next try. */
      readonly missingLayers?: readonly number[];
    };

export interface BrushCatalog {
  readonly ok: true;
  readonly selectedBrushId: string | null;
  readonly groups: readonly BrushCatalogGroup[];
}

export interface BrushCatalogGroup {
  readonly groupId: string;
  readonly title: string;
  readonly brushes: readonly {
    readonly brushId: string;
    readonly title: string;
    /** Absolute. */
    readonly previewPath: string | null;
  }[];
}

/** What people change while they draw. */
export interface BrushScalars {
  readonly currentSize?: number;
  readonly previewSize?: number;
  readonly opacity?: number;
}

/** A brush as the engine takes it. */
export interface BrushPayload {
  readonly drawMode: DrawMode;
  readonly resetImage: boolean;
  readonly isEnded: boolean;
  readonly properties: Readonly<Record<string, unknown>>;
  /** Bytes; only with the brushes that a session begins with. */
  readonly color?: readonly number[];
}

export type BrushCatalogAction = 'delete' | 'reset' | 'resetAll' | 'export' | 'exportGroup' | 'import';

/** What the engine draws a sample stroke of. */
export interface BrushSample {
  /** In pixels of the picture. */
  readonly width: number;
  readonly height: number;
  readonly drawMode: DrawMode;
  readonly properties: BrushPayload['properties'];
  readonly brushId?: string;
  readonly brushID?: string;
  readonly name?: number;
  readonly angle: 0;
  readonly angle2: 0;
}

export interface EditedBrush {
  readonly ok: true;
  readonly cancelled?: false;
  readonly displayName: string;
  /** Without the person's own pictures. */
  readonly properties: BrushPayload['properties'];
  readonly hasShapeAsset: boolean;
  readonly hasTextureAsset: boolean;
  /** Pictures of the head as it is stamped, and of the texture; only where they may have changed. */
  readonly shapeThumbPath?: string | undefined;
  readonly textureThumbPath?: string | undefined;
}

export interface OpenedBrush extends EditedBrush {
  readonly brushId: string;
  readonly groupId: string | undefined;
  readonly isNew: boolean;
  readonly drawMode: DrawMode;
}

export type BrushPictureKind = 'shape' | 'texture';

export interface BrushPictures {
  readonly ok: true;
  readonly kind: BrushPictureKind;
  readonly items: readonly {
    /** What it is chosen by. */
    readonly assetPath: string;
    /** An address, or the absolute path of a file. */
    readonly thumbPath: string;
  }[];
  /** Brushes can do without it. */
  readonly includeClear: boolean;
  readonly selectedClear: boolean;
  readonly selectedAssetPath?: string;
}
