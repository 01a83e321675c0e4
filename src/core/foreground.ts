import { Controller, controllerProvider } from './state.ts';

/** Whether the app is visible. It needn't have the focus. */
export const isForegroundProvider = controllerProvider(
  'isForegroundProvider',
  () => new ForegroundController(),
);

class ForegroundController extends Controller<boolean> {
  override build(): boolean {
    const isVisible = () => document.visibilityState === 'visible';
    const stop = new AbortController();
    document.addEventListener('visibilitychange', () => (this.state = isVisible()), { signal: stop.signal });
    this.ref.onDispose(() => stop.abort());
    return isVisible();
  }
}
