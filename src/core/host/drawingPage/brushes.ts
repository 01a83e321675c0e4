import type { Argb } from '../../color.ts';
import type { Answer, PageSession } from './session.ts';

export type BrushRequests = {
  loadBrushCatalog: (request: PageSession & { readonly drawMode: DrawMode }) => Answer<BrushCatalog>;
  /** Draws missing previews of these brushes first, because they are visible. */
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
  /** A picture of the brush's head, which fills 70 % of it. All properties except `brushId` replace the stored ones. */
  resolveSidebarBrushHeadPreview: (
    request: PageSession & { readonly properties: BrushPayload['properties'] },
  ) => Answer<{ readonly ok: true; readonly headPath: string }>;
  loadRecentBrushColors: (
    request: PageSession,
  ) => Answer<{ readonly ok: true; readonly colors: readonly Argb[] }>;
  pushRecentBrushColor: (request: PageSession & { readonly argb: Argb }) => Answer<{ readonly ok: true }>;
  persistBrushColor: (request: PageSession & { readonly argb: Argb }) => Answer<{ readonly ok: true }>;
  flushRecentBrushColors: (request: PageSession) => Answer<{ readonly ok: true }>;
};

export type BrushCatalogRequests = {
  /** Answers the new catalogue, and the selected brush if that may have changed. */
  brushCatalogAction: (
    request: PageSession & {
      readonly action: BrushCatalogAction;
      readonly brushId?: string;
      readonly groupId?: string;
      readonly drawMode: DrawMode;
    },
  ) => Answer<
    BrushCatalog & {
      /** For the user. */
      readonly message: string;
      readonly cancelled?: boolean;
      readonly payload?: BrushPayload;
    }
  >;
};

/** For the brush editor. */
export type BrushEditRequests = {
  /** Prepares a brush for a sample stroke, which the page draws. */
  prepareBrushObserve: (
    request: PageSession & {
      readonly properties: BrushPayload['properties'];
      readonly width?: number;
      readonly height?: number;
    },
  ) => Answer<{ readonly ok: true; readonly observe: BrushSample }>;
  /** Starts editing a new or existing brush. Nothing is stored until `finishBrushPropertyEditor`. */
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
      /** `null` removes a setting. */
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
      /** False while a slider still moves. */
      readonly isEnded?: boolean;
    },
  ) => Answer<{ readonly ok: true; readonly observe: BrushSample; readonly apply: BrushPayload }>;
  /** Stores and selects the brush. After a failure, the editor stays open. */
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
    // With the catalogue if a new brush was discarded.
    Partial<BrushCatalog> & {
      readonly ok: true;
      readonly deleted: boolean;
      /** The original brush, because the engine still has the edited one. */
      readonly restorePayload?: BrushPayload;
    }
  >;
  /** Pictures for heads or textures. */
  listBrushLibrary: (request: PageSession & { readonly kind: BrushPictureKind }) => Answer<BrushPictures>;
  applyBrushLibrarySelection: (
    request: PageSession & {
      readonly kind: BrushPictureKind;
      readonly mode: 'asset' | 'bytes' | 'clear';
      readonly assetPath?: string;
      readonly bytes?: Uint8Array<ArrayBuffer>;
    },
  ) => Answer<EditedBrush>;
  /** Lets the user pick a picture from the album, and adds it to the library. */
  pickBrushLibraryImage: (
    request: PageSession & { readonly kind: BrushPictureKind },
  ) => Answer<EditedBrush | { readonly ok: true; readonly cancelled: true }>;
};

/** 1: draw; 2: erase. */
export type DrawMode = 1 | 2;

export interface BrushCatalog {
  readonly ok: true;
  readonly drawMode: DrawMode;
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
    /** The sample stroke is in the colours of the brush's head. All others are black. */
    readonly isUseColor?: boolean;
  }[];
}

/** Settings that change while drawing. */
interface BrushScalars {
  readonly currentSize?: number;
  readonly previewSize?: number;
  readonly opacity?: number;
}

export interface BrushPayload {
  readonly drawMode: DrawMode;
  readonly resetImage: boolean;
  readonly isEnded: boolean;
  /** An `EngineBrush`: see `engine/brush.ts`. */
  readonly properties: Readonly<Record<string, unknown>>;
  /** From 0 to 255. Only for the initial brushes of a session. */
  readonly color?: readonly number[];
}

export type BrushCatalogAction = 'delete' | 'reset' | 'resetAll' | 'export' | 'exportGroup' | 'import';

export interface BrushSample {
  /** Of the picture. */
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
  /** Without the user's own pictures. */
  readonly properties: BrushPayload['properties'];
  readonly hasShapeAsset: boolean;
  readonly hasTextureAsset: boolean;
  /** Previews of head and texture. Only included if they may have changed. */
  readonly shapeThumbPath?: string | undefined;
  readonly textureThumbPath?: string | undefined;
  /** The files behind them: the user's own picture for the head, the head as the engine gets it, and the texture. */
  readonly headSourcePath?: string;
  readonly bakedImagePath?: string;
  readonly texturePath?: string;
}

export interface OpenedBrush extends EditedBrush {
  readonly brushId: string;
  readonly groupId: string | undefined;
  readonly isNew: boolean;
  readonly drawMode: DrawMode;
  /** The brush's sample stroke, if it has already been drawn. */
  readonly previewPng?: Uint8Array;
}

export type BrushPictureKind = 'shape' | 'texture';

export interface BrushPictures {
  readonly ok: true;
  readonly kind: BrushPictureKind;
  readonly items: readonly {
    /** For `applyBrushLibrarySelection`. */
    readonly assetPath: string;
    /** A URL, or an absolute path. */
    readonly thumbPath: string;
  }[];
  /** Whether brushes can go without it. */
  readonly includeClear: boolean;
  readonly selectedClear: boolean;
  readonly selectedAssetPath?: string;
}
