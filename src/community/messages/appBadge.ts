import { device } from '../../core/device.ts';
import { AppLogger } from '../../core/log.ts';

/** The number on the app's icon, where the system shows one. */
class AppBadge {
  #wanted = 0;
  #shown: number | undefined;
  #updating: Promise<void> | undefined;

  /** Numbers that come faster than the system takes them are skipped, but for the last. */
  setBadgeCount(count: number): Promise<void> {
    this.#wanted = Math.max(0, count);
    this.#updating ??= this.#update().finally(() => (this.#updating = undefined));
    return this.#updating;
  }

  async #update(): Promise<void> {
    while (this.#wanted !== this.#shown) {
      const count = this.#wanted;
      try {
        if (await device.call('isBadgeSupported')) await device.call('updateBadge', count);
        this.#shown = count;
      } catch (error) {
        AppLogger.error(
          `[桌面角标][AppBadgeService.updateBadgeCount] 更新桌面角标失败 (目标数: ${count})`,
          error,
        );
        // The next number tries again.
        if (count === this.#wanted) return;
      }
    }
  }
}

export const AppBadgeService = new AppBadge();
