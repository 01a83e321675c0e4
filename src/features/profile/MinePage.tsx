import { MdContentCopy, MdMenu } from 'react-icons/md';
import comingPicture from '../../assets/coming-soon.svg';
import { AvatarImage } from '../../ui/Avatar.tsx';
import { copyText } from '../../ui/copyText.ts';
import { useSelected } from '../../ui/hooks.ts';
import { showOverlayNotice } from '../../ui/notices.tsx';
import { EmptyView } from '../../ui/PagedList.tsx';
import { adaptiveValue, useLayout } from '../../ui/theme.ts';
import { authControllerProvider } from '../../account/session/authController.ts';
import styles from './MinePage.module.css';

/** The tab of whoever is signed in. */
export function MinePage({ onMenu }: { readonly onMenu: () => void }) {
  const user = useSelected(authControllerProvider, ({ value }) => value?.user);
  const avatarSize = adaptiveValue(useLayout(), 72, 96);
  if (!user) return null;
  const number = user.zenvaId || String(user.id);
  const copyNumber = async () => {
    if (await copyText(number)) showOverlayNotice('Zenvo号复制成功');
  };
  return (
    <main className={styles.page}>
      <header className={styles.header}>
        <button className={styles.menu} aria-label="设置" onClick={onMenu}>
          <MdMenu />
        </button>
        <div className={styles.identity}>
          <AvatarImage
            url={user.avatar}
            size={avatarSize}
            ringWidth={3}
            ringColor="#ffffff"
            shadow="0 4px 12px #1d2b4f1f"
          />
          <div className={styles.names}>
            <h1>{user.nickname || 'Zenvo创作者'}</h1>
            <button aria-label={`复制Zenvo号 ${number}`} onClick={() => void copyNumber()}>
              Zenvo号：{number}
              <MdContentCopy />
            </button>
          </div>
        </div>
      </header>
      <EmptyView picture={comingPicture} message="你的作品和角色卡，很快就在这里展开" top="10vh" />
    </main>
  );
}
