import { useEffect, useEffectEvent } from 'react';
import { threeViewPage } from '../../../community/pageLinks.ts';
import type { MediaAsset } from '../../../community/roles/roles.ts';
import { container } from '../../../core/state.ts';
import { AppButton } from '../../../ui/AppButton.tsx';
import { AppCachedImage } from '../../../ui/AppImage.tsx';
import { showConfirmDialog } from '../../../ui/dialogs.tsx';
import { useValue } from '../../../ui/hooks.ts';
import { LoadingSpinner } from '../../../ui/LoadingSpinner.tsx';
import { AppPageFrame } from '../../../ui/PageFrame.tsx';
import { useLeaveGuard, usePage } from '../../../ui/PageStackView.tsx';
import { ProgressBar } from '../../../ui/ProgressBar.tsx';
import styles from './RoleThreeViewGenerateSheet.module.css';
import { roleThreeViewGenerateControllerProvider } from './threeView.ts';

interface RoleThreeViewGenerateSheetProps {
  readonly roleName: string;
  readonly mediaItems: readonly MediaAsset[];
}

/** Lets the AI draw the three views of a role. */
export function RoleThreeViewGenerateSheet({ roleName, mediaItems }: RoleThreeViewGenerateSheetProps) {
  const page = usePage();
  const { isGenerating, progress, notice, resultPath, errorMessage } = useValue(
    roleThreeViewGenerateControllerProvider,
  );
  const controller = container.controller(roleThreeViewGenerateControllerProvider);
  const take = () => {
    const path = controller.take();
    if (path !== undefined) threeViewPage.close(page, path);
  };
  const generate = () => void controller.generate(mediaItems);
  const begin = useEffectEvent(generate);
  useEffect(() => begin(), []);
  useLeaveGuard(async () => {
    if (!isGenerating) return true;
    const leaves = await showConfirmDialog({
      title: '中断生成？',
      content: '正在为你绘制角色三视图，此时退出将中断当前生成任务。确定要退出吗？',
      confirmText: '确认退出',
      cancelText: '继续生成',
      cancelButtonType: 'light',
    });
    if (leaves) controller.cancel();
    return leaves === true;
  });
  return (
    <AppPageFrame
      title="生成角色三视图"
      bottom={
        <div className={styles.actions}>
          {errorMessage && (
            <AppButton type="outline" onTap={generate}>
              重新生成
            </AppButton>
          )}
          <AppButton enabled={resultPath !== undefined} onTap={take}>
            应用
          </AppButton>
        </div>
      }
    >
      <div className={styles.content}>
        <h2>{roleName ? `${roleName} · 标准三视图` : '标准三视图'}</h2>
        <p>将依据角色形象生成正视图、侧视图和后视图，生成后可应用回角色编辑页。</p>
        <div className={styles.preview}>
          {resultPath !== undefined && <AppCachedImage url={resultPath} fit="contain" />}
          {errorMessage !== undefined && <p role="alert">{errorMessage}</p>}
          {resultPath === undefined && errorMessage === undefined && <LoadingSpinner size={32} label="" />}
        </div>
        {isGenerating && (
          <div className={styles.progress}>
            <ProgressBar label="生成进度" value={progress} />
            <strong>正在生成标准三视图 {Math.round(progress * 100)}%</strong>
            <p>依据角色形象绘制正视图、侧视图与后视图，请稍候...</p>
          </div>
        )}
        {resultPath !== undefined && notice && <p className={styles.notice}>{notice}</p>}
      </div>
    </AppPageFrame>
  );
}
