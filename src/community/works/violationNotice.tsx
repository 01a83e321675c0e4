import warningPicture from '../../assets/dialog-warning.svg';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { openPublishEditor } from '../pageLinks.ts';
import styles from './violationNotice.module.css';

/** Tells the author why a work is hidden, with a link to the editor. */
export async function showViolationNotice(workId: number): Promise<void> {
  const mayEdit = await showConfirmDialog({
    title: '违规提醒',
    picture: warningPicture,
    contentView: (
      <div className={styles.letter}>
        <p>尊敬的用户</p>
        <p>您好！</p>
        <p>
          您的作品内容涉嫌违反社区公约（违反国家相关法律法规、生成违规内容、被他人多次举报等），您可修改后再进行提交。若您的作品累计违规次数过多，账号将面临封禁风险。
        </p>
        <p>——Zenvo</p>
      </div>
    ),
    confirmText: '去修改',
    verticalButtons: true,
    cancelButtonType: 'text',
    maxWidth: 328,
  });
  if (mayEdit) await openPublishEditor({ workId });
}
