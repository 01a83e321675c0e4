import { MdContentCopy } from 'react-icons/md';
import { openUserProfile } from '../../../community/pageLinks.ts';
import { avatarUrlOf, type RoleListItem } from '../../../community/roles/roles.ts';
import { formatCount } from '../../../core/format.ts';
import { AvatarImage } from '../../../ui/Avatar.tsx';
import { copyText } from '../../../ui/copyText.ts';
import { showOverlayToast } from '../../../ui/notices.tsx';
import { adaptiveValue, useLayout } from '../../../ui/theme.ts';
import styles from './RoleIdentityCard.module.css';
import { openRoleMediaPreview } from './sharing.ts';

interface RoleIdentityCardProps {
  readonly role: RoleListItem;
  /** The picture that the pager shows. */
  readonly mediaIndex: number;
}

export function RoleIdentityCard({ role, mediaIndex }: RoleIdentityCardProps) {
  const { name, roleId, ownerId, ownerNickname, media } = role;
  const size = adaptiveValue(useLayout(), 72, 96);
  const copyRoleId = async () => {
    if (await copyText(roleId)) showOverlayToast('已复制');
  };
  const avatar = avatarUrlOf(role);
  return (
    <div className={styles.header}>
      <section className={styles.card}>
        {media.length > 0 && (
          <span className={styles.page}>
            {Math.min(mediaIndex, media.length - 1) + 1}/{media.length}
          </span>
        )}
        <div className={styles.avatar}>
          <AvatarImage
            url={avatar}
            size={size}
            ringWidth={3}
            ringColor="#ffffff"
            label="角色头像"
            onTap={() => avatar !== '' && openRoleAvatarPreview(role, avatar)}
          />
        </div>
        <div className={styles.names}>
          <h1>{name}</h1>
          <button aria-label={`查看${ownerNickname}的主页`} onClick={() => void openUserProfile(ownerId)}>
            @{ownerNickname}
          </button>
          <button aria-label="复制角色ID" onClick={() => void copyRoleId()}>
            ID:{roleId}
            <MdContentCopy />
          </button>
        </div>
        <div className={styles.stats}>
          {statsOf(role).map(([label, count, meaning]) => (
            <button key={label} onClick={() => showOverlayToast(meaning)}>
              <strong>{formatCount(count)}</strong>
              {label}
            </button>
          ))}
        </div>
      </section>
    </div>
  );
}

/** Each with its label, count, and the explanation that a tap shows. */
function statsOf({ name, fanCount, creationCount, heatScore }: RoleListItem) {
  const exact = (count: number) => (count < 10_000 ? `${count} ` : `${(count / 10_000).toFixed(1)} 万`);
  const heat = exact(heatScore).replaceAll(' ', '');
  return [
    ['粉丝', fanCount, `${exact(fanCount)}粉丝关注了“${name}”`],
    ['创作数', creationCount, `${exact(creationCount)}${creationCount < 10_000 ? '个' : ''}共创作品`],
    ['热度', heatScore, `“${name}”累计获得${heat}热度`],
  ] as const;
}

/** If the avatar is among the role's media, the viewer shows all of them. */
function openRoleAvatarPreview(role: RoleListItem, url: string): void {
  const index = role.media.findIndex(({ source, cover }) => [source, cover].includes(url));
  if (index >= 0) openRoleMediaPreview(role, index);
  else {
    openRoleMediaPreview({ ...role, media: [{ type: 'image', source: url, cover: '', objectKey: null }] }, 0);
  }
}
