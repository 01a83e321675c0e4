import { useEffect } from 'react';
import { NotificationRepository } from '../../community/messages/notifications.ts';
import { refreshUnreadCount } from '../../community/messages/unreadCounts.ts';
import { parseIntLenient } from '../../core/json.ts';
import { AppLogger } from '../../core/log.ts';
import { container } from '../../core/state.ts';
import type { PushEnvelope } from './envelope.ts';
import { foregroundPushControllerProvider } from './foregroundPush.ts';
import { pushReceipts } from './receipts.ts';
import { remotePush } from './remotePush.ts';
import { openPushTarget } from './targets.ts';
import { TopPushBanner } from './TopPushBanner.tsx';

/** Receives push messages while it is mounted, and shows them above all pages. */
export function AppPushOverlayHost() {
  useEffect(() => {
    remotePush.start();
    return container.listen(foregroundPushControllerProvider, () => undefined);
  }, []);
  return (
    <TopPushBanner
      onOpen={openPushTarget}
      onDisplayed={(envelope) => pushReceipts.add(envelope, 'displayed')}
      onClicked={(envelope) => {
        pushReceipts.add(envelope, 'clicked');
        void markReadAndRefresh(envelope);
      }}
    />
  );
}

async function markReadAndRefresh({ payload }: PushEnvelope): Promise<void> {
  const id = parseIntLenient(payload.notification_id) ?? 0;
  if (id > 0) {
    const result = await NotificationRepository.markNotificationsRead({ ids: [id] });
    if (!result.success) {
      AppLogger.warning(`[前台推送已读][markReadAndRefresh] 标记已读失败，通知业务ID=${id}`);
    }
  }
  await refreshUnreadCount();
}
