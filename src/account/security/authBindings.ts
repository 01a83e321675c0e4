import { AppLogger } from '../../core/log.ts';
import { AsyncController, container, controllerProvider } from '../../core/state.ts';
import type { ApiResult } from '../../data/repository.ts';
import {
  UserRepository,
  type AuthBindingItem,
  type BindResult,
  type BoundAccount,
} from '../authRepository.ts';
import { authControllerProvider, currentUserIdProvider } from '../session/authController.ts';
import { socialApps } from '../socialLogin.ts';

interface SocialBinding {
  /** As people call it. */
  readonly label: string;
  readonly bind: (token: string, force: boolean) => Promise<ApiResult<BindResult>>;
  readonly failure: string;
}

export const socialBindings = {
  WECHAT: {
    label: '微信',
    bind: (token, force) => UserRepository.bindWechat(token, force),
    failure: '微信绑定失败，请重试',
  },
  QQ: {
    label: 'QQ',
    bind: (token, force) => UserRepository.bindQq(token, force),
    failure: 'QQ绑定失败，请重试',
  },
  DOUYIN: {
    label: '抖音',
    bind: (token, force) => UserRepository.bindDouyin(token, force),
    failure: '抖音绑定失败，请重试',
  },
} satisfies Record<string, SocialBinding>;

export type BindableProvider = keyof typeof socialBindings;

/** What came of binding or unbinding. Without a message there is nothing to tell. */
export interface BindOutcome {
  readonly success: boolean;
  /** Somebody else has it. */
  readonly alreadyBound: boolean;
  readonly boundAccount?: BoundAccount | null;
  readonly message?: string;
}

const refused = (message?: string): BindOutcome => ({
  success: false,
  alreadyBound: false,
  ...(message && { message }),
});

const place = (method: string) => `[账号安全][AuthBindingsController.${method}]`;

/** The ways to sign in to the account. */
class AuthBindingsController extends AsyncController<readonly AuthBindingItem[]> {
  protected override async load(): Promise<readonly AuthBindingItem[]> {
    this.ref.watch(currentUserIdProvider);
    const result = await UserRepository.getAuthBindings();
    if (result.success) return result.data.items;
    throw new Error(result.message || '获取账号绑定信息失败');
  }

  /** Has the person agree in the social app, and binds that account; with `force` it is taken from whoever has it. */
  async bind(provider: BindableProvider, force = false): Promise<BindOutcome> {
    const { authorize, notInstalled } = socialApps[provider];
    const { bind, failure } = socialBindings[provider];
    const userId = container.read(currentUserIdProvider);
    try {
      const answer = await authorize();
      // Whoever agreed may have signed out meanwhile, in another tab.
      if (container.read(currentUserIdProvider) !== userId) return refused();
      if (answer.status === 'failure') return refused(answer.message || failure);
      if (answer.status !== 'success')
        return refused(answer.status === 'notInstalled' ? notInstalled : undefined);
      if (answer.token === '') {
        AppLogger.warning(`${place('bind')} ${provider} 授权返回凭证为空`);
        return refused(failure);
      }
      const result = await bind(answer.token, force);
      if (!result.success) return refused(result.message || failure);
      if (!result.data.success) return { ...refused(failure), ...result.data };
      this.#change(provider, true);
      return { success: true, alreadyBound: false };
    } catch (error) {
      AppLogger.warning(`${place('bind')} ${provider} 绑定异常: ${String(error)}`);
      return refused(failure);
    }
  }

  async unbind(provider: BindableProvider): Promise<BindOutcome> {
    const result = await UserRepository.unbind(provider);
    if (!result.success || !result.data) {
      return refused((!result.success && result.message) || '解绑失败，请重试');
    }
    this.#change(provider, false);
    return { success: true, alreadyBound: false };
  }

  /** Shows at once what is known, also where the service can't be asked for the rest. */
  #change(provider: BindableProvider, bound: boolean): void {
    const { value } = this.state;
    const item = { identityType: provider, bound, identifier: '', name: '' };
    if (value) this.setValue([...value.filter((other) => !isOf(other, provider)), item]);
    container.invalidate(authBindingsControllerProvider);
    void container.controller(authControllerProvider).refreshUserDeduped();
  }
}

export const authBindingsControllerProvider = controllerProvider(
  'authBindingsControllerProvider',
  () => new AuthBindingsController(),
  { lifetime: 'watched' },
);

const isOf = ({ identityType }: AuthBindingItem, kind: string) => identityType.toUpperCase() === kind;

export function findBinding(
  items: readonly AuthBindingItem[] | undefined,
  kind: BindableProvider | 'MOBILE',
): AuthBindingItem | undefined {
  return items?.find((item) => isOf(item, kind));
}
