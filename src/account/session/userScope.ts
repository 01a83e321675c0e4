import { inTime } from '../../core/host/channel.ts';
import { AppLogger } from '../../core/log.ts';

/**
 * Something with files or a connection of its own, which it keeps for one account at a time. Plain state needs none of
 * this: it watches `currentUserIdProvider`.
 */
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

let services: readonly UserScopedService[] = [];

/** Bound and cleared in this order. */
export function connectUserScope(given: readonly UserScopedService[]): void {
  services = given;
}

const place = (method: string) => `[认证链路][AuthController.${method}]`;

/** Fails where a required service does, and then leaves nothing bound. */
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

/** Drawings have this long to be saved, in milliseconds; whoever wants to leave isn't kept for ever. */
const preparationLimit = 10_000;

export async function prepareForLogout(): Promise<void> {
  await Promise.all(
    services.map(async ({ label, prepareForLogout: prepare }) => {
      try {
        await inTime(Promise.resolve(prepare?.()), preparationLimit, () => new Error('未在时限内完成'));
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
