import { isEqual } from '../core/isEqual.ts';
import { Controller, controllerProvider } from '../core/state.ts';

export interface NetworkStatus {
  /** "none", "wifi", "cellular", or "other" if the browser doesn't say. */
  readonly connectionType: string;
}

export function isOffline({ connectionType }: NetworkStatus): boolean {
  return connectionType === 'none';
}

export const networkControllerProvider = controllerProvider(
  'networkControllerProvider',
  () => new NetworkController(),
);

class NetworkController extends Controller<NetworkStatus> {
  override build(): NetworkStatus {
    const { ref } = this;
    const update = () => {
      const next = currentStatus();
      if (!isEqual(next, this.state)) this.state = next;
    };
    const events = [
      [globalThis, 'online'],
      [globalThis, 'offline'],
      // From Wi-Fi to cellular, for example. Not all browsers report it.
      [connection(), 'change'],
    ] as const;
    for (const [target, name] of events) target?.addEventListener(name, update);
    ref.onDispose(() => {
      for (const [target, name] of events) target?.removeEventListener(name, update);
    });
    return currentStatus();
  }
}

/** Only some browsers have it, and TypeScript doesn't know it. */
function connection(): (EventTarget & { readonly type?: string }) | undefined {
  return (navigator as { connection?: EventTarget }).connection;
}

function currentStatus(): NetworkStatus {
  return { connectionType: navigator.onLine ? (connection()?.type ?? 'other') : 'none' };
}
