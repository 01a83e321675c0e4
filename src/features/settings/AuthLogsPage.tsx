import type { ReactNode } from 'react';
import { MdContentCopy, MdDeleteOutline } from 'react-icons/md';
import { parseDateTime, twoDigits } from '../../core/format.ts';
import { asyncProvider, container } from '../../core/state.ts';
import { copyText } from '../../ui/copyText.ts';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { useValue } from '../../ui/hooks.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { AppTopBar } from '../../ui/PageFrame.tsx';
import { EmptyView, LoadingView } from '../../ui/PagedList.tsx';
import {
  clearAuthTrace,
  readAuthTraceEntries,
  type AuthTraceEntry,
} from '../../account/session/authTrace.ts';
import styles from './AuthLogsPage.module.css';

/** Newest first. */
const authLogsProvider = asyncProvider(
  'authLogsProvider',
  async () => (await readAuthTraceEntries()).toReversed(),
  { lifetime: 'watched' },
);

/** For developers: a log of token refreshes and logouts. */
export function AuthLogsPage() {
  const { value: entries = [], isLoading } = useValue(authLogsProvider);
  const isEmpty = entries.length === 0;
  const copy = async () => {
    if (await copyText(authLogTable(entries, new Date()))) showOverlayToast('日志已复制到剪贴板');
  };
  return (
    <div className={styles.page}>
      <AppTopBar
        title="查看日志"
        actions={
          <>
            <Action label="复制全部" icon={<MdContentCopy />} enabled={!isEmpty} onTap={copy} />
            <Action label="清空日志" icon={<MdDeleteOutline />} enabled={!isEmpty} onTap={clear} />
          </>
        }
      />
      <main>
        {entries.map((entry, index) => (
          <article key={index}>
            <header>
              <time>{timeText(parseDateTime(entry.timestamp))}</time>
              <b>{entry.action || 'UNKNOWN'}</b>
            </header>
            {entry.detail && <p>{entry.detail}</p>}
          </article>
        ))}
        {isEmpty && (isLoading ? <LoadingView /> : <EmptyView message="暂无本地日志" />)}
      </main>
    </div>
  );
}

interface ActionProps {
  readonly label: string;
  readonly icon: ReactNode;
  readonly enabled: boolean;
  readonly onTap: () => Promise<void>;
}

function Action({ label, icon, enabled, onTap }: ActionProps) {
  return (
    <button
      className={styles.action}
      aria-label={label}
      title={label}
      disabled={!enabled}
      onClick={() => void onTap()}
    >
      {icon}
    </button>
  );
}

async function clear(): Promise<void> {
  const isConfirmed = await showConfirmDialog({
    title: '提示',
    content: '确认清空所有本地日志吗？清空后将无法找回。',
    cancelButtonType: 'light',
  });
  if (!isConfirmed) return;
  await clearAuthTrace();
  container.invalidate(authLogsProvider);
}

/** A Markdown table for bug reports. */
export function authLogTable(entries: readonly AuthTraceEntry[], now: Date): string {
  const cell = (text: string) => text.replaceAll('|', String.raw`\|`).replaceAll(/\s*\n\s*/g, ' ');
  const rows = entries.map(({ timestamp, action, detail }) =>
    [timeText(parseDateTime(timestamp)), cell(action || 'UNKNOWN'), cell(detail)].join(' | '),
  );
  return [
    '# 退登日志监控记录',
    `导出时间: ${timeText(now).slice(0, 19)}`,
    '',
    '| 时间戳 (Local) | 动作类型 | 详细上下文 |',
    '| --- | --- | --- |',
    ...rows.map((row) => `| ${row} |`),
    '',
  ].join('\n');
}

/** Local time with milliseconds. */
function timeText(time: Date | undefined): string {
  if (!time) return '未知时间';
  const date = [time.getFullYear(), twoDigits(time.getMonth() + 1), twoDigits(time.getDate())].join('-');
  const clock = [time.getHours(), time.getMinutes(), time.getSeconds()].map(twoDigits).join(':');
  return `${date} ${clock}.${String(time.getMilliseconds()).padStart(3, '0')}`;
}
