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

/*
 * What the app and the host's drawing page tell each other over `zenva.art/new_canvas_native`. The page belongs to the
 * host: the app opens it, and answers its requests until it closes.
 */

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

/** What the page asks of the app. */
export type DrawingPageRequests = SessionRequests & PageAnswers;

/** About the session and the canvas that is open in it. */
export type SessionRequests = {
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
  trackEvent: (
    request: PageSession & {
      readonly eventName: string;
      readonly properties: Readonly<Record<string, string>>;
    },
  ) => Answer<{ readonly ok: true }>;
};

/** What those answer who own the matter. */
export type PageAnswers = BrushRequests &
  BrushCatalogRequests &
  BrushEditRequests &
  PictureRequests &
  ExportRequests &
  PlaybackRequests &
  AiRequests;

/** The app's end. */
export const drawingPage = app.channel<DrawingPageMethods, DrawingPageRequests>(
  'zenva.art/new_canvas_native',
);

/** What the app may send while a canvas is open. */
export type PageNotices = Omit<DrawingPageMethods, 'openNativeNewCanvas' | 'closeNativeNewCanvas'>;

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
interface PageBackground {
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
  readonly previewImagePath?: string;
  /** Another save follows soon: what lists show, and copies for bad days, can wait for it. */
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
      /** Layers whose pixels have to come with the next try. */
      readonly missingLayers?: readonly number[];
    };
