import { MdCheckCircle, MdClose, MdErrorOutline } from 'react-icons/md';
import { container } from '../../core/state.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { useValue } from '../../ui/hooks.ts';
import { LoadingSpinner } from '../../ui/LoadingSpinner.tsx';
import { showFailure, showOverlayNotice } from '../../ui/notices.tsx';
import { publishStatusText, publishTaskManagerProvider } from './publishing.ts';
import { ProgressBar } from '../../ui/ProgressBar.tsx';
import styles from './PublishProgressCard.module.css';

const manager = () => container.controller(publishTaskManagerProvider);

/** The upload progress of the post being published, if there is one. */
export function PublishProgressCard() {
  const task = useValue(publishTaskManagerProvider);
  if (!task) return null;
  const { status, progress, errorMessage, canClose } = task;
  const isRunning = status === 'uploading' || status === 'publishing';
  const isHalted = status === 'waiting' || status === 'failed';
  const close = async () => {
    try {
      await manager().dismiss();
      if (isHalted) showOverlayNotice('已存入草稿箱');
    } catch (error) {
      showFailure('草稿未能保存', error);
    }
  };
  return (
    <section className={styles.card} role="status" data-status={status}>
      <header>
        {isRunning && <LoadingSpinner size={18} label="作品发布中" />}
        {status === 'success' && <MdCheckCircle />}
        {isHalted && <MdErrorOutline />}
        <strong>
          {publishStatusText(task)}
          {status === 'success' && ' 🎉'}
        </strong>
        {canClose && (
          <button aria-label="关闭" onClick={() => void close()}>
            <MdClose />
          </button>
        )}
      </header>
      {isRunning && (
        <footer>
          <ProgressBar label="发布进度" value={status === 'uploading' ? progress : undefined} />
          {status === 'uploading' && `${Math.floor(progress * 100)}%`}
        </footer>
      )}
      {isHalted && (
        <footer>
          <p>{errorMessage || '未知错误'}</p>
          <AppButton width={64} height={30} fontSize={13} onTap={() => manager().retry()}>
            重试
          </AppButton>
        </footer>
      )}
    </section>
  );
}
