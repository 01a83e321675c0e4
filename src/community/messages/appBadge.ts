import { device } from '../../core/host/device.ts';
import { AppLogger } from '../../core/log.ts';

async function isSupported(): Promise<boolean> {
  try {
    return await device.call('isBadgeSupported');
  } catch (error) {
    AppLogger.warning(
      `[桌面角标][DefaultAppBadgePlusAdapter.isSupported] 检测设备角标能力失败: ${String(error)}`,
    );
    return false;
  }
}

class AppBadge {
  #wanted = 0;
  #shown: number | undefined;
  #updating: Promise<void> | undefined;

  /** Skips numbers that arrive while the system is busy, except the last. */
  setBadgeCount(count: number): Promise<void> {
    this.#wanted = Math.max(0, count);
    this.#updating ??= this.#update().finally(() => (this.#updating = undefined));
    return this.#updating;
  }

  async #update(): Promise<void> {
    while (this.#wanted !== this.#shown) {
      const count = this.#wanted;
      try {
        if (await isSupported()) await device.call('updateBadge', count);
        this.#shown = count;
      } catch (error) {
        AppLogger.error(
          `[桌面角标][AppBadgeService.updateBadgeCount] 更新桌面角标失败 (目标数: ${count})`,
          error,
        );
        // The next call tries again.
        if (count === this.#wanted) return;
      }
    }
  }
}

export const AppBadgeService = new AppBadge();
