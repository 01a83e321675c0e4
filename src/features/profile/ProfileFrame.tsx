import type { CSSProperties, ReactNode } from 'react';
import defaultBackground from '../../assets/mine-header.svg';
import { displayAuthorName } from '../../data/user.ts';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import { AvatarImage } from '../../ui/Avatar.tsx';
import { copyText } from '../../ui/copyText.ts';
import { HeaderTabsPage } from '../../ui/HeaderTabsPage.tsx';
import { showOverlayNotice } from '../../ui/notices.tsx';
import { BackButton } from '../../ui/PageFrame.tsx';
import { adaptiveValue, useLayout } from '../../ui/theme.ts';
import { useHeaderColor } from './headerColor.ts';
import styles from './ProfileFrame.module.css';

interface Person {
  readonly id: number;
  readonly nickname: string | null;
  readonly avatar: string | null;
  readonly zenvaId: string | null;
  readonly profileBackground: string;
}

interface ProfileFrameProps {
  /** Undefined while the profile loads. */
  readonly person: Person | undefined;
  readonly reloadPerson: () => Promise<unknown>;
  readonly onBackground: () => unknown;
  /** Called for the small avatar in the bar, which shows while the header is closed. */
  readonly onAvatar?: () => unknown;
  /** Replaces the back button, and hides while the header is closed. */
  readonly start?: ReactNode;
  /** At the right end of the bar. */
  readonly end?: ReactNode;
  readonly header: ReactNode;
  readonly tabs: readonly { readonly label: string; readonly content: ReactNode }[];
  readonly selectedIndex: number;
  readonly onSelect: (index: number) => void;
  readonly onRefresh: () => Promise<unknown>;
}

/** The layout of all profiles. The background picture fades into a colour of its own. */
export function ProfileFrame({
  person,
  reloadPerson,
  onBackground,
  onAvatar,
  start,
  end,
  header,
  ...tabs
}: ProfileFrameProps) {
  const background = person?.profileBackground;
  const color = useHeaderColor(background, reloadPerson);
  const size = adaptiveValue(useLayout(), 32, 44);
  return (
    <div className={styles.page} style={{ '--tone': color } as CSSProperties}>
      <HeaderTabsPage
        {...tabs}
        bar={
          <div className={styles.bar}>
            {start === undefined ? <BackButton /> : <div className={styles.start}>{start}</div>}
            <div className={styles.who} data-alone={start !== undefined || undefined} aria-hidden>
              <span onClick={onAvatar}>
                <AvatarImage url={person?.avatar ?? ''} size={size} />
              </span>
              <strong>{displayAuthorName(person)}</strong>
            </div>
            {end}
          </div>
        }
        background={
          <button
            className={styles.background}
            data-default={background === '' || undefined}
            aria-label="查看背景图"
            onClick={() => void onBackground()}
          >
            <span className={styles.picture}>
              {background === '' && <img src={defaultBackground} alt="" />}
              {background && <AppCachedImage url={background} placeholder={null} errorBackground={null} />}
            </span>
          </button>
        }
        header={<div className={styles.header}>{header}</div>}
      />
    </div>
  );
}

interface IdentityProps {
  readonly person: Person | undefined;
  readonly onAvatar: () => unknown;
  readonly onName?: (() => unknown) | undefined;
  /** After the name. */
  readonly badge?: ReactNode;
}

/** Avatar, name and Zenvo number. A tap copies the number. */
export function ProfileIdentity({ person, onAvatar, onName, badge }: IdentityProps) {
  const size = adaptiveValue(useLayout(), 64, 84);
  const number = person && (person.zenvaId || String(person.id));
  const copyNumber = async () => {
    if (await copyText(number!)) showOverlayNotice('Zenvo号复制成功');
  };
  const name = person ? displayAuthorName(person) : ' ';
  return (
    <div className={styles.identity}>
      <AvatarImage
        url={person?.avatar ?? ''}
        size={size}
        ringWidth={2}
        ringColor="#ffffff"
        shadow="0 0 10px #ffffff4d"
        onTap={() => person && void onAvatar()}
      />
      <div className={styles.names}>
        <h1>
          {onName ? <button onClick={() => void onName()}>{name}</button> : name}
          {badge}
        </h1>
        {number !== undefined && (
          <button
            className={styles.number}
            aria-label={`复制Zenvo号 ${number}`}
            onClick={() => void copyNumber()}
          >
            Zenvo号：{number}
          </button>
        )}
      </div>
    </div>
  );
}
