import { MdClose, MdImage } from 'react-icons/md';
import background from '../assets/clipboard-share.svg';
import { AppCachedImage } from '../ui/AppImage.tsx';
import { AvatarImage } from '../ui/Avatar.tsx';
import type { DialogProps } from '../ui/dialogs.tsx';
import { adaptiveValue, useLayout } from '../ui/theme.ts';
import styles from './ClipboardShareCard.module.css';
import type { SharedContent } from './sharedContent.ts';

type ClipboardShareCardProps = SharedContent & DialogProps<true>;

/** Previews what a copied link leads to. Closes with true if the user wants to open it. */
export function ClipboardShareCard({ kind, title, imageUrl, name, avatar, close }: ClipboardShareCardProps) {
  const avatarSize = adaptiveValue(useLayout(), 36, 44);
  return (
    <div className={styles.place}>
      <section
        className={styles.card}
        style={kind === 'user' ? {} : { backgroundImage: `url("${background}")` }}
      >
        <header className={styles.header}>
          <AvatarImage url={avatar ?? ''} size={avatarSize} shadow="0 4px 10px #1111111a" />
          <h2>
            {name}
            <span> 给你分享了</span>
          </h2>
        </header>
        {kind === 'user' ? (
          <div className={styles.avatar}>
            <AvatarImage url={imageUrl} size={88} shadow="0 4px 10px #1111111a" />
          </div>
        ) : (
          <div className={styles.cover}>
            {imageUrl ? (
              <AppCachedImage url={imageUrl} decodeWidth={350} />
            ) : (
              <MdImage className={styles.noCover} aria-hidden />
            )}
          </div>
        )}
        <p className={styles.title}>{title}</p>
        <button className={styles.open} onClick={() => close(true)}>
          现在打开
        </button>
      </section>
      <button className={styles.close} aria-label="关闭" onClick={() => close()}>
        <MdClose />
      </button>
    </div>
  );
}
