import type { Argb } from '../../color.ts';
import type { Answer, PageSession } from './session.ts';

/** About the brush and the colour in hand. */
export type BrushRequests = {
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
  loadRecentBrushColors: (
    request: PageSession,
  ) => Answer<{ readonly ok: true; readonly colors: readonly Argb[] }>;
  pushRecentBrushColor: (request: PageSession & { readonly argb: Argb }) => Answer<{ readonly ok: true }>;
  persistBrushColor: (request: PageSession & { readonly argb: Argb }) => Answer<{ readonly ok: true }>;
  flushRecentBrushColors: (request: PageSession) => Answer<{ readonly ok: true }>;
};

export type BrushCatalogRequests = {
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
};

/** While a person changes a brush. */
export type BrushEditRequests = {
  /** For a page that draws the sample stroke of any brush. */
  prepareBrushObserve: (
    request: PageSession & {
      readonly properties: BrushPayload['properties'];
      readonly width?: number;
      readonly height?: number;
    },
  ) => Answer<{ readonly ok: true; readonly observe: BrushSample }>;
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
};

/** 1 draws, 2 erases. */
export type DrawMode = 1 | 2;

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
interface BrushScalars {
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
