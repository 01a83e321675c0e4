import { useState, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import warningPicture from '../../assets/dialog-warning.svg';
import { pages } from '../../core/navigation.ts';
import { AppButton, type AppButtonType } from '../AppButton.tsx';
import { AppScreen } from '../AppScreen.tsx';
import { showConfirmDialog, showDrawer, showUploadSourceSheet } from '../dialogs.tsx';
import { HashtagText } from '../HashtagText.tsx';
import { hideLoading, showLoading, showUploadProgress } from '../loading.tsx';
import { MenuCard, MenuList, MenuRow } from '../MenuList.tsx';
import { ProgressBar } from '../ProgressBar.tsx';
import { HideOnScrollBottomBar } from '../HideOnScrollBottomBar.tsx';
import { LoadingSpinner } from '../LoadingSpinner.tsx';
import { PressScaleWrapper } from '../PressScaleWrapper.tsx';
import {
  showCacheClearedToast,
  showErrorToast,
  showFavoriteSuccessNotice,
  showIconToast,
  showOverlayNotice,
  showOverlayToast,
} from '../notices.tsx';
import { AppPageFrame, AppTopBar } from '../PageFrame.tsx';
import { AppTabBar, SkewTabBar } from '../TabBar.tsx';
import '../theme.css';
import styles from './Gallery.module.css';
import { ListExamples } from './Lists.tsx';

/* Shows the interface kit: `npm run dev`, then /kit.html. Not part of the built app. */

const buttonTypes: readonly AppButtonType[] = [
  'primary',
  'primaryShadow',
  'gradient',
  'dark',
  'outline',
  'outlineDark',
  'outlineShadow',
  'light',
  'text',
  'glass',
  'white',
  'danger',
];

const deleteDraft = { title: '删除草稿', content: '确定删除该草稿吗？', confirmText: '删除' };

const overlays: Record<string, () => unknown> = {
  表单页: () => pages.push({ content: <FormPage /> }),
  确认框: () => showConfirmDialog({ ...deleteDraft, cancelButtonType: 'light' }),
  竖排: () => showConfirmDialog({ ...deleteDraft, verticalButtons: true }),
  单按钮: () => showConfirmDialog({ content: '登录已过期，请重新登录', showCancel: false }),
  长文: () =>
    showConfirmDialog({
      title: 'AI生成说明',
      content: '请在发布时如实标注。\n\n'.repeat(30),
      showCancel: false,
    }),
  插图: () => showConfirmDialog({ title: '重要提醒', picture: warningPicture }),
  侧栏: () => showDrawer(<p className={styles.card}>从右边进来</p>),
  来源: () =>
    showUploadSourceSheet({
      onStudio: () => showOverlayToast('工作室'),
      onAlbum: () => showOverlayToast('相册'),
    }),
  加载: () => {
    showLoading('正在保存草稿...');
    setTimeout(hideLoading, 3000);
  },
  无字加载: () => {
    showLoading();
    setTimeout(hideLoading, 3000);
  },
  上传: () => {
    showUploadProgress(0.42, 3, 7);
    setTimeout(hideLoading, 3000);
  },
  提示: () => showOverlayToast('当前最多可上传9个媒体'),
  成功: () => showOverlayNotice('邮箱已复制'),
  图标提示: () => showIconToast('链接复制成功~~\n和朋友一起分享吧'),
  错误: () => showErrorToast('导出失败：未获取到画布图像'),
  缓存: () => showCacheClearedToast(),
  收藏成功: () => showFavoriteSuccessNotice(),
};

function Section({ title, children }: { readonly title: string; readonly children: ReactNode }) {
  return (
    <section>
      <h2>{title}</h2>
      <div className={styles.items}>{children}</div>
    </section>
  );
}

function Tabs() {
  const [selected, setSelected] = useState(0);
  return (
    <section>
      <AppTabBar
        labels={['已发布', '草稿箱', '角色卡', '赞过', '收藏']}
        selectedIndex={selected}
        onSelect={setSelected}
      />
      <SkewTabBar labels={['我的', '共创', '角色库']} selectedIndex={selected} onSelect={setSelected} />
    </section>
  );
}

function Gallery() {
  return (
    <HideOnScrollBottomBar bar={<div className={styles.bar}>底栏</div>}>
      <AppPageFrame title="组件">
        <div className={styles.gallery}>
          <Section title="浮层">
            {Object.entries(overlays).map(([name, open]) => (
              <AppButton key={name} width={104} height={44} fontSize={14} type="outlineDark" onTap={open}>
                {name}
              </AppButton>
            ))}
          </Section>
          <Section title="列表和图片">
            <ListExamples />
          </Section>
          <Section title="按钮">
            {buttonTypes.map((type) => (
              <AppButton key={type} type={type} width={160}>
                {type}
              </AppButton>
            ))}
          </Section>
          <Section title="停用">
            {buttonTypes.map((type) => (
              <AppButton key={type} type={type} width={160} enabled={false}>
                {type}
              </AppButton>
            ))}
          </Section>
          <Section title="加载">
            <LoadingSpinner />
            <LoadingSpinner size={32} />
            <ProgressBar label="进度" value={0.6} />
            <ProgressBar label="正在进行" />
          </Section>
          <Tabs />
          <MenuList>
            <MenuCard>
              <MenuRow title="当前版本" value="v0.1.0" />
              <MenuRow title="隐私政策" onTap={() => showOverlayToast('隐私政策')} />
            </MenuCard>
          </MenuList>
          <Section title="文字和卡片">
            <p>
              <HashtagText
                text="画一只 #猫 和 #狗#狐 一起来 #我的oc角色档案"
                tags={[{ name: '我的oc角色档案', isTrending: true }]}
                onTag={showOverlayToast}
              />
            </p>
            <PressScaleWrapper label="卡片" onTap={() => showOverlayToast('卡片')}>
              <div className={styles.card}>按下会缩小</div>
            </PressScaleWrapper>
          </Section>
          <Section title="顶栏">
            <AppTopBar title="深色" backgroundColor="#111111" />
          </Section>
        </div>
      </AppPageFrame>
    </HideOnScrollBottomBar>
  );
}

function FormPage() {
  return (
    <AppPageFrame title="意见反馈" bottom={<AppButton>提交</AppButton>}>
      <textarea className={styles.field} aria-label="意见" placeholder="说说你的想法" rows={6} />
    </AppPageFrame>
  );
}

pages.push({ content: <Gallery /> });
createRoot(document.querySelector('#root')!).render(<AppScreen />);
