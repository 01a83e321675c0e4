import { AppLogger } from './log.ts';

/*
 * News that several screens want to hear: a work was deleted, a role was saved. Who sends an event declares it,
 * beside the records that it carries:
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
  /** Listeners hear of it a moment later, in the order of the events: the caller finishes its own change first. */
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

  /** Hears every later event of the kind, until the returned function is called. */
  listen<T>(event: AppEvent<T>, listener: (value: T) => void): () => void {
    event.listeners.add(listener);
    return () => event.listeners.delete(listener);
  },
};
