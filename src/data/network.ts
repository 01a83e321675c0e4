import { Controller, controllerProvider, isEqual } from '../core/state.ts';

/** How the device is connected; a browser that doesn't tell the kind says "other". */
export interface NetworkStatus {
  readonly connectionType: ConnectionType;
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

/** Missing in some browsers. */
function connection(): NetworkInformation | undefined {
  return navigator.connection as NetworkInformation | undefined;
}

function currentStatus(): NetworkStatus {
  return { connectionType: navigator.onLine ? (connection()?.type ?? 'other') : 'none' };
}
