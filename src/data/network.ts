import { isEqual } from '../core/isEqual.ts';
import { Controller, controllerProvider } from '../core/state.ts';

export interface NetworkStatus {
  /** "none", or the kind of way to the network: "wifi", "cellular", or "other" where the browser doesn't tell. */
  readonly connectionType: string;
}

export function isOffline({ connectionType }: NetworkStatus): boolean {
  return connectionType === 'none';
}

/** Whether there is a way to the network, and which: what waits for one listens here. */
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
      // A change from one way to another, where the browser tells of it.
      [connection(), 'change'],
    ] as const;
    for (const [target, name] of events) target?.addEventListener(name, update);
    ref.onDispose(() => {
      for (const [target, name] of events) target?.removeEventListener(name, update);
    });
    return currentStatus();
  }
}

/** What only some browsers have, and the types of none. */
function connection(): (EventTarget & { readonly type?: string }) | undefined {
  return (navigator as { connection?: EventTarget }).connection;
}

function currentStatus(): NetworkStatus {
  return { connectionType: navigator.onLine ? (connection()?.type ?? 'other') : 'none' };
}
