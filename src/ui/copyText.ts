import { clipboard } from '../core/host/device.ts';
import { AppLogger } from '../core/log.ts';
import { showOverlayToast } from './notices.tsx';

/** Resolves to whether the text was copied. Shows a message if not. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await clipboard.call('setText', text);
    return true;
  } catch (error) {
    AppLogger.warning(`[剪贴板][copyText] 复制失败: ${String(error)}`);
    showOverlayToast('复制失败，请重试');
    return false;
  }
}
