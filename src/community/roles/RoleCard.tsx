/*
 * Draws a role as a card with cover, avatar, texts, status and a corner element. `RoleCard`
 * connects the card to the app: it takes the role's current state from `useRole`, and adds the
 * long-press menu, the like button and the way to the detail page. `RoleTile` does the drawing
 * from its props alone, so it can be used with another corner or tap action. `roleStatusLabel`
 * picks the status text that the card hands to the tile.
 */
import type { ReactNode } from 'react';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import { AvatarImage } from '../../ui/Avatar.tsx';
import { HighlightedKeywordText } from '../../ui/HighlightedText.tsx';
import { PressScaleWrapper } from '../../ui/PressScaleWrapper.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { adaptiveValue, feedItemWidth, useLayout, type Layout } from '../../ui/theme.ts';
import { openRoleDetail } from '../pageLinks.ts';
import { LikeButton } from '../works/LikeButton.tsx';
import { WorkCardMenuHost, type CardMenuItem } from '../works/WorkCardMenu.tsx';
import styles from './RoleCard.module.css';
import { guardedToggleRoleLike } from './roleActions.tsx';
import { useRole } from './roleInteractions.ts';
import { avatarUrlOf, coverUrlOf, isRoleGone, isUnderReview, type RoleListItem } from './roles.ts';

/** Role cards have an aspect ratio of 3:4. */
export const roleCardHeight = (layout: Layout) => (feedItemWidth(layout) * 4) / 3;

interface RoleCardProps {
  readonly role: RoleListItem;
  /** Menu items for a long press. */
  readonly menu?: (role: RoleListItem) => readonly CardMenuItem[];
  /** Highlighted in the texts. */
  readonly keyword?: string;
  /**
   * When false, the labels for a review in progress and for a rejection are left out, but the
   * other labels can still appear.
   */
  readonly showReviewStatus?: boolean;
  /**
   * Runs just before the detail page opens, and not at all for a role that is gone.
   */
  readonly onTap?: () => unknown;
}

/**
 * Stands in for an absent `menu`, so the card can call it without a check.
 */
const noItems = (): readonly CardMenuItem[] => [];

export function RoleCard({
  role: given,
  menu = noItems,
  keyword,
  showReviewStatus = true,
  onTap,
}: RoleCardProps) {
  // Everything below uses this role and not the given one, so the menu, label, status and like
  // button agree with each other after a change.
  const role = useRole(given);
  const isGone = isRoleGone(role);
  const open = () => {
    // A gone role keeps its card and stays tappable, but the tap just explains why nothing opens.
    if (isGone) {
      showOverlayToast('该角色已被隐藏或删除');
      return;
    }
    onTap?.();
    void openRoleDetail(role.roleId, role);
  };
  return (
    <WorkCardMenuHost items={menu(role)}>
      <RoleTile
        role={role}
        label={isGone ? '该角色已被隐藏或删除' : `${role.name}，${role.oneLiner}`}
        status={roleStatusLabel(role, showReviewStatus)}
        isVeiled={isGone}
        keyword={keyword}
        corner={<RoleLike role={role} />}
        onTap={open}
      />
    </WorkCardMenuHost>
  );
}

/** Why others can't see a role, in a few words. */
export function roleStatusLabel(role: RoleListItem, showReviewStatus = true): string | undefined {
  // The order decides which label wins when several apply. A rejected private role reads '未通过', or
  // '私密' if `showReviewStatus` is false. An open role with co-creation enabled has no label.
  if (isRoleGone(role)) return '角色无法查看';
  if (showReviewStatus && isUnderReview(role)) return '审核中';
  if (showReviewStatus && role.lifecycle === 'rejected') return '未通过';
  if (role.isPrivate) return '私密';
  return role.cocreateEnabled ? undefined : '共创关闭';
}

function RoleLike({ role }: { readonly role: RoleListItem }) {
  const layout = useLayout();
  return (
    <span className={styles.like}>
      <LikeButton
        isActive={role.liked}
        count={role.likeCount}
        iconSize={adaptiveValue(layout, 16, 20)}
        countFontSize={adaptiveValue(layout, 12, 14)}
        countColor="#ffffff"
        onTap={() => guardedToggleRoleLike(role, { fromPage: 'mine_role_card' })}
      />
    </span>
  );
}

interface RoleTileProps {
  readonly role: RoleListItem;
  readonly label: string;
  /**
   * Undefined draws no badge.
   */
  readonly status: string | undefined;
  /**
   * Lays a veil over the tile. It doesn't disable the tap, so `onTap` has to handle that case
   * itself.
   */
  readonly isVeiled: boolean;
  /**
   * False is turned into undefined for `data-selected`, because React would otherwise write the
   * attribute as "false" and a plain `[data-selected]` selector would still match.
   */
  readonly isSelected?: boolean;
  readonly keyword?: string | undefined;
  /** Shown in the top right corner. */
  readonly corner: ReactNode;
  readonly onTap: () => unknown;
}

export function RoleTile({
  role,
  label,
  status,
  isVeiled,
  isSelected = false,
  keyword = '',
  corner,
  onTap,
}: RoleTileProps) {
  // Also sets the decode width of the cover, in device pixels rounded up: a card 180 wide at a
  // pixel ratio of 2.625 gives 472.5, so 473.
  const layout = useLayout();
  // May be empty. The cover box is then drawn without a picture, so the tile keeps its structure.
  const cover = coverUrlOf(role);
  return (
    <article className={styles.tile} data-selected={isSelected || undefined}>
      <PressScaleWrapper label={label} onTap={onTap}>
        <div className={styles.cover}>
          {cover !== '' && (
            <AppCachedImage
              url={cover}
              decodeWidth={Math.ceil(feedItemWidth(layout) * devicePixelRatio)}
              placeholder={null}
            />
          )}
        </div>
        <div className={styles.texts}>
          <div className={styles.chip}>
            <AvatarImage
              url={avatarUrlOf(role)}
              size={adaptiveValue(layout, 32, 40)}
              ringWidth={1}
              ringColor="#ffffff"
              label="角色头像"
            />
            <strong>
              <HighlightedKeywordText text={role.name || '未命名角色'} keyword={keyword} maxLines={1} />
            </strong>
          </div>
          {role.oneLiner.trim() !== '' && (
            <p>
              <HighlightedKeywordText text={role.oneLiner} keyword={keyword} maxLines={2} />
            </p>
          )}
        </div>
        {isVeiled && <div className={styles.veil} />}
        {status !== undefined && <span className={styles.status}>{status}</span>}
        {corner}
      </PressScaleWrapper>
    </article>
  );
}
