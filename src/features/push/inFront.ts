import { Controller, controllerProvider } from '../../core/state.ts';

/** Whether the app is on the screen. One that has only lost the focus still is. */
export const isInFrontProvider = controllerProvider('isInFrontProvider', () => new IsInFrontController());

class IsInFrontController extends Controller<boolean> {
  override build(): boolean {
    const isVisible = () => document.visibilityState === 'visible';
    const stop = new AbortController();
    document.addEventListener('visibilitychange', () => (this.state = isVisible()), { signal: stop.signal });
    this.ref.onDispose(() => stop.abort());
    return isVisible();
  }
}
