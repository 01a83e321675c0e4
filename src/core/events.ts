import { AppLogger } from './log.ts';

/*
 * Events that concern several screens: a work was deleted, a role was saved. The sender declares the event, beside the
 * records that it carries:
 *
 *   export const roleSaved = new AppEvent<Role>('RoleSavedEvent');
 *   AppEventBus.fire(roleSaved, role);
 *   ref.onDispose(AppEventBus.listen(roleSaved, (role) => …));
 */

export class AppEvent<T = void> {
  readonly name: string;
  readonly listeners = new Set<(value: T) => void>();

  constructor(name: string) {
    this.name = name;
  }
}

export const AppEventBus = {
  /** Listeners run in a microtask, in order, so that the caller can finish its own change first. */
  fire<T>(event: AppEvent<T>, value: T): void {
    const present = [...event.listeners];
    queueMicrotask(() => {
      for (const listener of present) {
        if (!event.listeners.has(listener)) continue;
        try {
          listener(value);
        } catch (error) {
          AppLogger.error(`[应用事件][AppEventBus.fire] ${event.name}处理失败`, error);
        }
      }
    });
  },

  /** Returns a function to stop. */
  listen<T>(event: AppEvent<T>, listener: (value: T) => void): () => void {
    event.listeners.add(listener);
    return () => event.listeners.delete(listener);
  },
};
