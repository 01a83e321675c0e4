import { useRef } from 'react';
import { AppLogger } from '../../core/log.ts';
import { openLocation, routeLocation } from '../../core/navigation.ts';
import { container } from '../../core/state.ts';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { useSelected, useValue } from '../../ui/hooks.ts';
import { MenuCard, MenuList, MenuRow } from '../../ui/MenuList.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { AppPageFrame } from '../../ui/PageFrame.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import { submit } from '../../ui/submit.ts';
import { openBindFailure } from '../pageLinks.ts';
import { formatMaskedPhone } from '../phone/phoneNumber.ts';
import { authControllerProvider } from '../session/authController.ts';
import {
  authBindingsControllerProvider,
  findBinding,
  socialBindings,
  type BindableProvider,
} from './authBindings.ts';

const bindings = () => container.controller(authBindingsControllerProvider);

/** Shows and changes how the user can sign in. The account can be deleted here too. */
export function AccountSecurityPage() {
  const page = usePage();
  const items = useValue(authBindingsControllerProvider).value;
  // Less complete than the bindings, but available at once and offline.
  const user = useSelected(authControllerProvider, ({ value }) => value?.user);
  const isBinding = useRef(false);

  const phone = findBinding(items, 'MOBILE');
  const hasPhone = phone?.bound ?? user?.hasBoundPhone ?? false;
  const phoneText = (phone?.bound ? phone.identifier || phone.name : user?.maskedPhone) || '已绑定';

  const social = (provider: BindableProvider, isBoundToUser = false, nickname?: string | null) => {
    const item = findBinding(items, provider);
    const isBound = item?.bound ?? isBoundToUser;
    const name = (item?.bound ? item.name || item.identifier : nickname) || '已绑定';
    return (
      <MenuRow
        title={`${socialBindings[provider].label}账号`}
        value={isBound ? name : '未绑定'}
        onTap={() => (isBound ? unbind(provider) : bind(provider))}
      />
    );
  };

  const bind = async (provider: BindableProvider) => {
    // Only one social app can open at a time.
    if (isBinding.current) return;
    isBinding.current = true;
    const result = await submit({ problem: socialBindings[provider].failure, isQuiet: true }, () =>
      bindings().bind(provider),
    );
    isBinding.current = false;
    if (!result || !page.isOpen) return;
    if (result.success) showOverlayToast(boundMessages[provider]);
    else void openBindFailure(types[provider], result.boundAccount);
  };

  return (
    <AppPageFrame title="账号与安全">
      <MenuList>
        <MenuCard>
          <MenuRow
            title="手机号"
            value={hasPhone ? formatMaskedPhone(phoneText) : '去绑定'}
            onTap={hasPhone ? changePhone : () => openLocation('/bind-phone')}
          />
        </MenuCard>
        <MenuCard>
          {social('WECHAT', user?.hasBoundWechat, user?.wechatNickname)}
          {social('QQ', user?.hasBoundQq, user?.qqNickname)}
          {social('DOUYIN')}
        </MenuCard>
        <MenuCard>
          <MenuRow title="注销账号" onTap={() => openLocation('/account-deletion-intro')} />
        </MenuCard>
      </MenuList>
    </AppPageFrame>
  );
}

const types = { WECHAT: 'wechat', QQ: 'qq', DOUYIN: 'douyin' } as const;

const boundMessages = { WECHAT: '微信绑定成功', QQ: 'QQ绑定成功', DOUYIN: '抖音账号绑定成功' };

async function changePhone(): Promise<void> {
  const isConfirmed = await showConfirmDialog({
    title: '更换绑定的手机号？',
    content: '一个账号30天内只能更换一次手机号',
    confirmText: '继续更换',
    cancelButtonType: 'light',
  });
  if (isConfirmed) void openLocation(routeLocation('/account-deletion-auth', { type: 'change_phone' }));
}

async function unbind(provider: BindableProvider): Promise<void> {
  const { label } = socialBindings[provider];
  const isConfirmed = await showConfirmDialog({
    title: '确认换绑？',
    content: `解绑${label}后将无法继续使用它登录该Zenvo账号`,
    confirmText: '确定',
    cancelButtonType: 'light',
  });
  if (!isConfirmed) return;
  AppLogger.info(`[账号安全][AccountSecurityPage._showUnbindDialog] 用户确认解绑${label}`);
  await submit({ waiting: '正在解绑...', problem: '解绑失败，请重试' }, async () => {
    await bindings().unbind(provider);
    showOverlayToast(`${label}解绑成功`);
  });
}
