import { useState } from 'react';
import { MdArrowBackIosNew } from 'react-icons/md';
import { guardCommunityAction } from '../../account/guards.ts';
import { saveProfile } from '../../account/saveProfile.ts';
import { authControllerProvider, isLoggedIn } from '../../account/session/authController.ts';
import { avatarPage } from '../../community/pageLinks.ts';
import { chooseImages } from '../../media/pickMedia.ts';
import { cropAvatarImage } from '../../media/cropImage.tsx';
import { AppButton } from '../../ui/AppButton.tsx';
import { AvatarImage } from '../../ui/Avatar.tsx';
import { useSelected } from '../../ui/hooks.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import { submit } from '../../ui/submit.ts';
import { adaptiveValue, useLayout } from '../../ui/theme.ts';
import styles from './pictures.module.css';

interface AvatarPreviewPageProps {
  readonly avatarUrl: string | undefined;
  readonly canEdit: boolean;
  /** Saves a new picture at once. Otherwise, the page returns its path, for a form that is saved later. */
  readonly autoUpload: boolean;
}

export function AvatarPreviewPage({ avatarUrl = '', canEdit, autoUpload }: AvatarPreviewPageProps) {
  const page = usePage();
  const mayEdit = useSelected(authControllerProvider, isLoggedIn) && canEdit;
  /** Kept after a failed upload, so that the user can retry. */
  const [picked, setPicked] = useState<string>();
  const layout = useLayout();
  const size = Math.min(adaptiveValue(layout, 280, 400, 420), layout.height - 140);

  const apply = async (path: string) => {
    if (!autoUpload) {
      avatarPage.close(page, path);
      return;
    }
    setPicked(path);
    const isDone = await submit({ waiting: '上传中...', problem: '头像上传失败，请重试' }, () =>
      saveProfile({ avatarPath: path }, '更新头像失败，请重试'),
    );
    if (!isDone || !page.isOpen) return;
    showOverlayToast('头像修改成功');
    avatarPage.close(page, path);
  };
  const change = async () => {
    if (!(await guardCommunityAction())) return;
    const [path] = await chooseImages(1);
    const cropped = path && (await cropAvatarImage(path));
    if (cropped && page.isOpen) await apply(cropped);
  };
  return (
    <main className={styles.avatarPage} onClick={() => page.leave()}>
      <button className={styles.back} aria-label="返回">
        <MdArrowBackIosNew />
      </button>
      <AvatarImage
        url={picked ?? avatarUrl}
        size={size}
        ringWidth={4}
        ringColor="#ffffff"
        backgroundColor="#72b3ff80"
        shadow="0 5px 20px #0000001a"
        label="头像预览"
      />
      <p>点击空白处退出</p>
      {mayEdit && (
        <footer onClick={(event) => event.stopPropagation()}>
          {picked === undefined ? (
            <AppButton height={46} fontSize={16} onTap={change}>
              修改头像
            </AppButton>
          ) : (
            <>
              <AppButton type="light" height={46} fontSize={16} onTap={change}>
                换一张
              </AppButton>
              <AppButton height={46} fontSize={16} onTap={() => apply(picked)}>
                重新上传
              </AppButton>
            </>
          )}
        </footer>
      )}
    </main>
  );
}
