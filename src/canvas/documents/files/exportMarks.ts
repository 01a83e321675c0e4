import { currentUserIdProvider } from '../../../account/session/authController.ts';
import { Controller, controllerProvider } from '../../../core/state.ts';
import { preferences } from '../../../core/storage.ts';

interface ExportWatermarkSettings {
  /** Shows the user's number on exported pictures. */
  readonly addAuthorWatermark: boolean;
  /** Hides the mark on drawings made with AI. */
  readonly removeAiWatermark: boolean;
}

const keys = {
  addAuthorWatermark: 'new_canvas_add_author_export_watermark',
  removeAiWatermark: 'new_canvas_remove_ai_watermark',
} as const;

class ExportWatermarkController extends Controller<ExportWatermarkSettings> {
  #userId = 0;

  override build(): ExportWatermarkSettings {
    this.#userId = Math.max(0, this.ref.watch(currentUserIdProvider) ?? 0);
    return {
      addAuthorWatermark: preferences.getBool(this.#keyOf('addAuthorWatermark')),
      removeAiWatermark: preferences.getBool(this.#keyOf('removeAiWatermark')),
    };
  }

  toggle(setting: keyof ExportWatermarkSettings): void {
    const isOn = !this.state[setting];
    preferences.set(this.#keyOf(setting), isOn);
    this.state = { ...this.state, [setting]: isOn };
  }

  #keyOf(setting: keyof ExportWatermarkSettings): string {
    return `${keys[setting]}_${this.#userId}`;
  }
}

/** Kept for each account. */
export const exportWatermarkProvider = controllerProvider(
  'exportWatermarkProvider',
  () => new ExportWatermarkController(),
  { lifetime: 'watched' },
);
