import type { Answer, PageSession } from './session.ts';

export type AiRequests = {
  /** Answers when the task has started. Progress comes as `aiGenerationStateChanged`. */
  requestAiGeneration: (
    request: PageSession &
      AiOptions & {
        readonly requestId?: string;
        readonly triggeredByRealtime?: boolean;
        /** The whole canvas. */
        readonly workImageBytes?: Uint8Array<ArrayBuffer> | readonly number[];
        readonly documentWidth?: number;
        readonly documentHeight?: number;
        /** The selection as RGBA pixels. Only alpha matters. */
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
  /** The page has already let the user pick them. */
  addAiReferenceImages: (
    request: PageSession & { readonly localImagePath?: string; readonly localImagePaths?: readonly string[] },
  ) => Promise<AiReferences & { readonly ok: boolean; readonly canvasId: string; readonly error?: string }>;
  removeAiReferenceImage: (
    request: PageSession & { readonly imageId: string },
  ) => Answer<AiReferences & { readonly ok: true; readonly canvasId: string }>;
  /** AI requires a bound phone number. */
  checkPhoneBinding: (request: PageSession) => Promise<{ readonly bound: boolean }>;
  refreshBoundUser: (request: PageSession) => Promise<{ readonly bound: boolean }>;
  /** The user has to sign in again before binding a number. */
  completePhoneBindingLogin: (request: PageSession) => Answer<{ readonly ok: true }>;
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

interface AiWorkflowItem {
  readonly id: string;
  readonly name: string;
  readonly denoise: number;
  readonly isRealtimeSupported: boolean;
  readonly taskType: number;
  readonly generationNotice: string;
}

interface AiOptions {
  readonly prompt?: string;
  readonly cfgScale?: number;
  readonly workflowId?: string;
  readonly taskType?: number;
}

/** Set if the user must bind a phone number first. */
interface PhoneRefusal {
  readonly requiresPhoneBinding?: true;
  readonly error?: string | null;
}
