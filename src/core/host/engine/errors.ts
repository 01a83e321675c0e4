import { HostError } from '../channel.ts';

/** The codes that commands of the engine fail with. Any command can fail with those of the first two groups. */
export type EngineErrorCode =
  // The command can't be carried out now. The app waits until the canvas is ready, then retries once.
  | 'SDK_NOT_READY' // No document is open.
  | 'LAYER_BOOTSTRAP_IN_PROGRESS' // The layers of a document are still loading.
  // The command failed.
  | 'INVALID_ARGUMENT'
  | 'UNKNOWN_LAYER'
  | 'STROKE_IN_PROGRESS' // The user is still drawing. Callers may retry.
  | 'ENGINE_LOST' // The engine crashed, and is starting again.
  | 'OUT_OF_MEMORY'
  | 'STORAGE_FULL'
  | 'ENGINE_ERROR' // Anything else.
  | 'CONTEXT_RELEASED' // Optional, after `destroySDKContext`. The app ignores it.
  // Only commands whose comments mention these fail with them.
  | 'RENDER_NOT_READY'
  | 'PREPARE_NOT_READY'
  | 'NOT_READY'
  | 'LAYER_LOCKED'
  | 'LAYER_HIDDEN'
  | 'LAYER_CLIPPED'
  | 'NO_SELECTION'
  | 'MISSING_FILE'
  | 'INVALID_IMAGE';

export const engineError = (code: EngineErrorCode, message: string, details?: unknown) =>
  new HostError(code, message, details);
