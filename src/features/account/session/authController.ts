import { AppLogger } from '../../../core/log.ts';
import { AsyncController, container, controllerProvider, type AsyncValue } from '../../../core/state.ts';
import { ClientInstanceIdService, SpUtil } from '../../../core/storage.ts';
import type { UserEntity } from '../../../data/user.ts';

export interface AuthState {
  readonly status: 'unknown' | 'authenticated' | 'unauthenticated';
  readonly accessToken?: string;
  readonly refreshToken?: string;
  readonly accessExpiresAtUtc?: Date;
  readonly refreshExpiresAtUtc?: Date;
  readonly user?: UserEntity;
  /** From the start of a logout until everything local is cleaned up. */
  readonly isLoggingOut: boolean;
}

const guest: AuthState = { status: 'unauthenticated', isLoggingOut: false };

/** The one owner of the login state. */
class AuthController extends AsyncController<AuthState> {
  protected override async load(): Promise<AuthState> {
    if (SpUtil.getBool('is_first_run', true)) {
      AppLogger.info('[AuthController][build] 检测到首次安装，清理历史认证数据');
      SpUtil.set('is_first_run', false);
    }
    await ClientInstanceIdService.getId();
    return guest;
  }
}

export const authControllerProvider = controllerProvider(
  'authControllerProvider',
  () => new AuthController(),
);

/** Whether somebody is signed in. In components: `useSelected(authControllerProvider, isLoggedIn)`. */
export function isLoggedIn(
  { value }: AsyncValue<AuthState> = container.read(authControllerProvider),
): boolean {
  return value?.status === 'authenticated' && value.user !== undefined && !value.isLoggingOut;
}
