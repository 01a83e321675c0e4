import { currentUserIdProvider } from '../../account/session/authController.ts';
import { Controller, controllerProvider } from '../../core/state.ts';

interface StudioPageUiState {
  readonly isCreatingCanvas: boolean;
  /** The canvas whose new name is being saved. */
  readonly renamingCanvasId: string | undefined;
  /** The studio opens this canvas as soon as it is in the list. */
  readonly pendingOpenCanvasId: string | undefined;
}

class StudioPageUiController extends Controller<StudioPageUiState> {
  override build(): StudioPageUiState {
    this.ref.watch(currentUserIdProvider);
    return { isCreatingCanvas: false, renamingCanvasId: undefined, pendingOpenCanvasId: undefined };
  }

  setCreatingCanvas(isCreatingCanvas: boolean): void {
    this.state = { ...this.state, isCreatingCanvas };
  }

  setRenamingCanvas(renamingCanvasId: string | undefined): void {
    this.state = { ...this.state, renamingCanvasId };
  }

  requestStudioCanvasOpen(pendingOpenCanvasId: string): void {
    this.state = { ...this.state, pendingOpenCanvasId };
  }

  clearPendingCanvasOpen(): void {
    this.state = { ...this.state, pendingOpenCanvasId: undefined };
  }
}

export const studioPageUiProvider = controllerProvider(
  'studioPageUiProvider',
  () => new StudioPageUiController(),
);
