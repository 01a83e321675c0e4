import type { ReactNode } from 'react';
import { MdBolt, MdClose, MdErrorOutline } from 'react-icons/md';
import { showDialog, type DialogProps } from '../../ui/dialogs.tsx';
import styles from './NoticeCard.module.css';

interface NoticeAction {
  readonly label: string;
  /** Highlights the recommended action. */
  readonly isPrimary?: boolean;
  readonly act: () => void;
}

interface NoticeCardProps {
  readonly title: string;
  readonly message: string;
  readonly icon: ReactNode;
  /** The colour of the border and the icon. */
  readonly color: string;
  readonly actions: readonly NoticeAction[];
  readonly onClose: () => void;
}

function NoticeCard({ title, message, icon, color, actions, onClose }: NoticeCardProps) {
  return (
    <div className={styles.card} style={{ borderColor: color }} role="alert">
      <header>
        <span style={{ color }}>{icon}</span>
        <h3>{title}</h3>
        <button aria-label="关闭" onClick={onClose}>
          <MdClose />
        </button>
      </header>
      {message && <p>{message}</p>}
      <footer>
        {actions.map(({ label, isPrimary, act }) => (
          <button key={label} data-primary={isPrimary || undefined} onClick={act}>
            {label}
          </button>
        ))}
      </footer>
    </div>
  );
}

interface FailureCardProps {
  readonly message: string;
  readonly onClose: () => void;
}

export function FailureCard({ message, onClose }: FailureCardProps) {
  return (
    <NoticeCard
      title="生成失败"
      message={message}
      icon={<MdErrorOutline />}
      color="#ff6b6b"
      actions={[{ label: '知道了', act: onClose }]}
      onClose={onClose}
    />
  );
}

/**
 * Asks whether realtime drawing should abort the current run or wait for it. Resolves to `undefined` if the user
 * cancels.
 */
export const askWhenToSwitch = () => showDialog(SwitchCard, { barrier: '#00000099' });

function SwitchCard({ close }: DialogProps<'now' | 'afterwards'>) {
  return (
    <NoticeCard
      title="正在启动实时绘制"
      message="当前有生成任务进行中，请选择切换方式。"
      icon={<MdBolt />}
      color="var(--accent)"
      actions={[
        { label: '中止任务并切换', isPrimary: true, act: () => close('now') },
        { label: '任务完成后切换', act: () => close('afterwards') },
      ]}
      onClose={() => close()}
    />
  );
}
