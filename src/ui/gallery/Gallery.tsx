import type { ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { pages } from '../../core/navigation.ts';
import { AppButton, type AppButtonType } from '../AppButton.tsx';
import { AppScreen } from '../AppScreen.tsx';
import {
  hideLoading,
  showConfirmDialog,
  showLoading,
  showUploadProgress,
  showUploadSourceSheet,
} from '../dialogs.tsx';
import { LoadingSpinner } from '../motion.tsx';
import {
  showCacheClearedToast,
  showErrorToast,
  showFavoriteSuccessNotice,
  showIconToast,
  showOverlayNotice,
  showOverlayToast,
} from '../notices.tsx';
import { AppPageFrame, AppTopBar } from '../PageFrame.tsx';
import '../theme.css';
import styles from './Gallery.module.css';

/* The interface kit at a glance: `npm run dev`, then /kit.html. It isn't part of the built app. */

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
];

const deleteDraft = { title: '删除草稿', content: '确定删除该草稿吗？', confirmText: '删除' };

const overlays: Record<string, () => unknown> = {
  确认框: () => showConfirmDialog({ ...deleteDraft, cancelButtonType: 'light' }),
  竖排确认框: () => showConfirmDialog({ ...deleteDraft, verticalButtons: true }),
  单按钮: () => showConfirmDialog({ content: '登录已过期，请重新登录', showCancel: false }),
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
  收藏: () => showFavoriteSuccessNotice(),
};

function Section({ title, children }: { readonly title: string; readonly children: ReactNode }) {
  return (
    <section>
      <h2>{title}</h2>
      <div className={styles.items}>{children}</div>
    </section>
  );
}

function Gallery() {
  return (
    <AppPageFrame
      title="组件"
      bottom={
        <div className={styles.bottom}>
          <AppButton>提交</AppButton>
        </div>
      }
    >
      <div className={styles.gallery}>
        <Section title="浮层">
          {Object.entries(overlays).map(([name, open]) => (
            <AppButton key={name} width={104} height={44} fontSize={14} type="outlineDark" onTap={open}>
              {name}
            </AppButton>
          ))}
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
        </Section>
        <Section title="顶栏">
          <AppTopBar title="深色" backgroundColor="#111111" />
        </Section>
      </div>
    </AppPageFrame>
  );
}

pages.push({ content: <Gallery /> });
createRoot(document.querySelector('#root')!).render(<AppScreen />);
