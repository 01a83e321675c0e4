import { inTime } from '../../core/host.ts';
import { AppLogger } from '../../core/log.ts';
import { container, type Family, type Provider } from '../../core/state.ts';

/** Something that a feature keeps for one account at a time, or does in its name. */
export interface UserScopedService {
  /** In the log. */
  readonly label: string;
  /** Turns to the account that has signed in, or has been restored. */
  readonly bind?: (userId: number) => unknown;
  /** The account can't be used without it, and its failure fails the login. */
  readonly isRequired?: boolean;
  /** The session is about to end and still holds: the last moment to save a drawing, or to tell the service. */
  readonly prepareForLogout?: () => unknown;
  /** Turns away from the account. */
  readonly clear?: () => unknown;
}

/** All that belongs to the signed-in account. The features stand in the list that the app makes, in its order. */
export interface UserScope {
  readonly services: readonly UserScopedService[];
  /** States of the account: dropped whenever somebody else, or nobody, is signed in. */
  readonly states: readonly State[];
  /** What guests see too: built anew for who signs in, but kept when somebody signs out. */
  readonly publicStates: readonly State[];
}

type State = Provider<unknown> | Family<never, unknown>;

let scope: UserScope = { services: [], states: [], publicStates: [] };

export function connectUserScope(given: UserScope): void {
  scope = given;
}

const place = (method: string) => `[认证链路][AuthController.${method}]`;

/** Fails where a required service does, and then leaves nothing bound. */
export async function bindUserScope(userId: number): Promise<void> {
  for (const { label, bind, isRequired } of scope.services) {
    try {
      await bind?.(userId);
    } catch (error) {
      const line = `${place('_bindUserScopedServices')} ${label}绑定异常，userId=${userId}`;
      if (isRequired) {
        AppLogger.error(`${line}，阻止认证完成`, error);
        await clearUserScope();
        throw error;
      }
      AppLogger.warning(`${line}，保留登录状态: ${String(error)}`);
    }
  }
}

/** Drawings have this long to be saved, in milliseconds; whoever wants to leave isn't kept for ever. */
const preparationLimit = 10_000;

export async function prepareForLogout(): Promise<void> {
  await Promise.all(
    scope.services.map(async ({ label, prepareForLogout: prepare }) => {
      try {
        await inTime(Promise.resolve(prepare?.()), preparationLimit, () => new Error('未在时限内完成'));
      } catch (error) {
        AppLogger.error(`${place('prepareForLogout')} ${label}退出准备异常，不阻塞退登`, error);
      }
    }),
  );
}

export async function clearUserScope(): Promise<void> {
  for (const { label, clear } of scope.services) {
    try {
      await clear?.();
    } catch (error) {
      AppLogger.warning(`${place('_clearUserCacheSafely')} ${label}清理异常，不阻塞退登: ${String(error)}`);
    }
  }
}

/** Has the states built anew, so that nothing of the last account shows for the next. */
export function resetUserStates(isSignedIn: boolean): void {
  const { states, publicStates } = scope;
  for (const state of isSignedIn ? [...states, ...publicStates] : states) container.invalidate(state);
}
