import { AppLogger } from '../../core/log.ts';
import { withTimeout } from '../../core/wait.ts';

/**
 * A service that keeps files or a connection for one account at a time. Plain state doesn't need this; it can watch
 * `currentUserIdProvider`.
 */
export interface UserScopedService {
  /** For the log. */
  readonly label: string;
  /** Called after a login, and at start-up if a user is signed in. */
  readonly bind?: (userId: number) => unknown;
  /** If `bind` fails, the login fails too. */
  readonly isRequired?: boolean;
  /** Called while the session is still valid: the last chance to save a drawing or to notify the service. */
  readonly prepareForLogout?: () => unknown;
  /** Called after the account has signed out. */
  readonly clear?: () => unknown;
}

let services: readonly UserScopedService[] = [];

/** Services are bound and cleared in this order. */
export function connectUserScope(given: readonly UserScopedService[]): void {
  services = given;
}

const place = (method: string) => `[认证链路][AuthController.${method}]`;

/** If a required service fails, clears all services and throws. */
export async function bindUserScope(userId: number): Promise<void> {
  for (const { label, bind, isRequired } of services) {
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

/** Saving drawings may delay a logout by no more than this. */
const preparationLimitMs = 10_000;

export async function prepareForLogout(): Promise<void> {
  await Promise.all(
    services.map(async ({ label, prepareForLogout: prepare }) => {
      try {
        await withTimeout(
          Promise.resolve(prepare?.()),
          preparationLimitMs,
          () => new Error('未在时限内完成'),
        );
      } catch (error) {
        AppLogger.error(`${place('prepareForLogout')} ${label}退出准备异常，不阻塞退登`, error);
      }
    }),
  );
}

export async function clearUserScope(): Promise<void> {
  for (const { label, clear } of services) {
    try {
      await clear?.();
    } catch (error) {
      AppLogger.warning(`${place('_clearUserCacheSafely')} ${label}清理异常，不阻塞退登: ${String(error)}`);
    }
  }
}
