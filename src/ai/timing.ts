import { AppLogger } from '../core/log.ts';

/** How long the stages of one run take, for the log. Some go on side by side. */
export class AiGenTiming {
  readonly #tag = `[AiGenTiming][${Date.now()}]`;
  readonly #start = performance.now();
  readonly #stages = new Map<string, number>();

  get total(): number {
    return Math.round(performance.now() - this.#start);
  }

  async measure<T>(stage: string, work: () => Promise<T>): Promise<T> {
    const start = performance.now();
    AppLogger.info(`${this.#tag} 阶段开始：${stage}`);
    try {
      return await work();
    } finally {
      const time = Math.round(performance.now() - start);
      this.#stages.set(stage, time);
      AppLogger.info(`${this.#tag} 阶段结束：${stage}，耗时 ${time}ms`);
    }
  }

  logSummary(result: string): void {
    const lines = [
      '========== 生图链路耗时汇总 ==========',
      `结果：${result}`,
      ...Array.from(this.#stages, ([stage, time]) => `  · ${stage}：${time}ms`),
      `  · 总耗时（点击至结束）：${this.total}ms`,
      '========================================',
    ];
    AppLogger.info(lines.map((line) => `${this.#tag} ${line}\n`).join(''));
  }
}
