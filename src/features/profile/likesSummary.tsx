/*
 * Shows the number of likes received in a dialog without a cancel button; the promise resolves
 * when the dialog's does, and the user's answer is dropped.
 */
import likesPicture from '../../assets/likes-summary.svg';
import { formatCompactCount } from '../../core/format.ts';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import styles from './MyProfile.module.css';

export async function showLikesSummary(count: number): Promise<void> {
  await showConfirmDialog({
    picture: likesPicture,
    titleView: (
      <span className={styles.likes}>
        在Zenvo一共获得<strong>{formatCompactCount(count)}</strong>个喜欢
      </span>
    ),
    content: '统计已发布作品和角色的喜欢数',
    confirmText: '我知道啦～',
    showCancel: false,
  });
}
