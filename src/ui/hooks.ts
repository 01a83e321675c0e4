import { useCallback, useEffect, useEffectEvent, useRef, useSyncExternalStore } from 'react';
import type { Provider } from '../core/container.ts';
import { isEqual } from '../core/isEqual.ts';
import { container } from '../core/state.ts';
import { isCutOff, networkControllerProvider } from '../data/network.ts';

/** Subscribes to a provider's value. */
export function useValue<T>(provider: Provider<T>): T {
  return useSyncExternalStore(useListen(provider), () => container.read(provider));
}

/** Subscribes to a part of a provider's value. Renders only if that part changes. */
export function useSelected<T, S>(provider: Provider<T>, select: (value: T) => S): S {
  const last = useRef<{ value: T; select: (value: T) => S; selected: S } | undefined>(undefined);
  return useSyncExternalStore(useListen(provider), () => {
    const value = container.read(provider);
    const before = last.current;
    if (before && Object.is(before.value, value) && before.select === select) return before.selected;
    const next = select(value);
    const selected = before && isEqual(before.selected, next) ? before.selected : next;
    last.current = { value, select, selected };
    return selected;
  });
}

/** Calls back when the network is available again, for example to retry. */
export function useBackOnline(onBack: () => unknown): void {
  const tryAgain = useEffectEvent(onBack);
  useEffect(
    () =>
      container.listen(networkControllerProvider, (now, before) => {
        if (before && isCutOff(before) && !isCutOff(now)) tryAgain();
      }),
    [],
  );
}

function useListen(provider: Provider<unknown>): (listener: () => void) => () => void {
  return useCallback((listener) => container.listen(provider, listener), [provider]);
}
