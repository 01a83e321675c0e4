import type { AiPanelState, AiRequests, AiStatus } from './drawingPage/ai.ts';
import type {
  BrushCatalogRequests,
  BrushEditRequests,
  BrushPayload,
  BrushRequests,
} from './drawingPage/brushes.ts';
import type { ExportRequests, PictureRequests, PlaybackRequests } from './drawingPage/pictures.ts';
import type { Answer, PageSession } from './drawingPage/session.ts';
import { app } from './channel.ts';
import type { LayerBlendCode } from './engine/brush.ts';

/*
 * The host's own drawing page. The app opens it, and answers its requests until it closes. A host doesn't need one: the
 * app has a page of its own, which uses the channels in `engine/`.
 */

export type DrawingPageMethods = {
  /** Answers when the page has closed. */
  openNativeNewCanvas: (request: OpenCanvasRequest) => Promise<OpenCanvasAnswer>;
  /** Saves and closes the open canvas, if any. For example, at sign-out. */
  closeNativeNewCanvas: () => void | Promise<void>;
  /** The list of brushes has changed. `brushId` is a new brush that should be selected. */
  brushCatalogInvalidated: (notice: PageSession & { readonly brushId?: string }) => void;
  /** The state of the latest `requestAiGeneration`. */
  aiGenerationStateChanged: (
    notice: PageSession & {
      readonly protocolVersion: 1;
      readonly requestId: string;
      readonly status: AiStatus;
      readonly imageUrl: string | null;
      readonly error: string | null;
      /** The panel has new content. */
      readonly refreshPanel: boolean;
    },
  ) => void;
  /** Contains only what has changed in the AI panel. */
  aiPanelStateChanged: (
    notice: PageSession & { readonly protocolVersion: 1; readonly requestId: string } & Partial<AiPanelState>,
  ) => void;
  /** For a repair that the page has requested: adds the selected part of the drawing as a layer. */
  createLayerWithImageOnSession: (
    request: PageSession & {
      readonly protocolVersion: 1;
      readonly requestId: string;
      readonly pngPath: string;
      /** -1 means on top. */
      readonly uponLayerId: number;
      readonly layerName: string;
      readonly switchToLayer: true;
    },
  ) => void | Promise<unknown>;
};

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
  /** The opening animation starts here; in physical pixels of the screen. */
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

export type DrawingPageRequests = SessionRequests & PageAnswers;

export type SessionRequests = {
  /** Starts the session. Fails if stored layers can't be read, so that no canvas opens blank. */
  loadInitialSnapshot: (
    request: PageSession & {
      readonly documentWidth: number;
      readonly documentHeight: number;
      /** Set if the engine couldn't read the layers: checks all their pixels, and repairs them. */
      readonly checksPixels?: boolean;
    },
  ) => Promise<InitialSnapshot>;
  requestSave: (request: PageSession & SaveCanvasRequest) => Promise<SaveCanvasAnswer>;
  /** A quick save between full ones, with `isInterim`. */
  requestFlushFast: (request: PageSession & SaveCanvasRequest) => Promise<SaveCanvasAnswer>;
  persistSelectedLayerStackIndex: (
    request: PageSession & { readonly stackIndexBottomFirst: number; readonly hiveLayerId?: string },
  ) => Answer<{ readonly ok: true }>;
  flushForLifecycle: (request: PageSession) => Answer<{ readonly ok: true }>;
  /** Ends the session. */
  completeExit: (request: PageSession) => Answer<{ readonly ok: true }>;
  trackEvent: (
    request: PageSession & {
      readonly eventName: string;
      readonly properties: Readonly<Record<string, string>>;
    },
  ) => Answer<{ readonly ok: true }>;
};

/** Requests that other parts of the app answer. */
export type PageAnswers = BrushRequests &
  BrushCatalogRequests &
  BrushEditRequests &
  PictureRequests &
  ExportRequests &
  PlaybackRequests &
  AiRequests;

export const drawingPage = app.channel<DrawingPageMethods, DrawingPageRequests>(
  'zenva.art/new_canvas_native',
);

/** The notices that the app may send while a canvas is open. */
export type PageNotices = Omit<
  DrawingPageMethods,
  'openNativeNewCanvas' | 'closeNativeNewCanvas' | 'createLayerWithImageOnSession'
>;

export interface InitialSnapshot {
  /** Null for a new canvas. */
  readonly restoreDocument: RestoreDocument | null;
  readonly initialBrush: BrushPayload | null;
  readonly initialEraserBrush: BrushPayload | null;
}

export interface RestoreDocument {
  /** Bottom layer first. */
  readonly layers: readonly RestoredLayer[];
  readonly selectedLayerIndex?: number;
  readonly background: PageBackground;
  /** For the user: something was damaged and has been repaired. */
  readonly notice?: string;
}

export interface RestoredLayer {
  readonly name: string;
  /** An absolute path. Empty layers have none. */
  readonly imgPath?: string;
  readonly offsetX: number;
  /** Between the lower edges of the document and the picture. */
  readonly offsetY: number;
  readonly isHidden: boolean;
  readonly isLocked: boolean;
  readonly isAlphaLocked: boolean;
  readonly opacity: number;
  readonly blendMode: LayerBlendCode;
  readonly isClipmask: boolean;
  readonly isAiGenerated: boolean;
  /** Identifies the stored layer. Comes back with every save. */
  readonly stableLayerId?: string;
}

/** Channels from 0 to 1. */
interface PageBackground {
  readonly r: number;
  readonly g: number;
  readonly b: number;
  readonly isHidden: boolean;
}

export interface SaveCanvasRequest {
  /** Layers whose pixels have changed since the last successful save, each with a new PNG file. */
  readonly dirtyLayers: readonly {
    readonly layerId: number;
    readonly imagePath: string;
    readonly offsetX: number;
    readonly offsetY: number;
    readonly width: number;
    readonly height: number;
  }[];
  /** All layers, top layer first. */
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
    readonly blendType: LayerBlendCode;
  }[];
  readonly background: PageBackground;
  readonly previewImagePath?: string;
  /** Another save follows soon, so thumbnails and backups can wait for it. */
  readonly isInterim?: boolean;
  readonly documentWidth: number;
  readonly documentHeight: number;
  readonly selectedLayerId: number;
}

type SaveCanvasAnswer =
  | { readonly saved: true; readonly previewPath?: string | undefined }
  | {
      readonly saved: false;
      readonly errorCode: string;
      readonly error: string;
      /** The next attempt must include the pixels of these layers. */
      readonly missingLayers?: readonly number[];
    };
