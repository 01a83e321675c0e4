import { MdTimer } from 'react-icons/md';
import { AppLogger } from '../core/log.ts';
import { isDeveloperApi } from '../data/server.ts';
import { showIconToast } from '../ui/notices.tsx';

const toastMs = 8000;

/** Measures the stages of a run, for the log and for developers. Stages may overlap. */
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
    const { total } = this;
    const stages = [...this.#stages];
    const sum = (...names: readonly string[]) =>
      stages.reduce((time, [name, taken]) => time + (names.includes(name) ? taken : 0), 0);
    const upload = sum('上传画布图', '上传遮罩');
    const waiting = sum('SSE等待结果');
    const lines = [
      '========== 生图链路耗时汇总 ==========',
      `结果：${result}`,
      ...stages.map(([stage, time]) => `  · ${stage}：${time}ms`),
      ...(upload > 0 ? [`  · 上传链路合计：${upload}ms`] : []),
      ...(waiting > 0 ? [`  · SSE 等待合计：${waiting}ms`] : []),
      `  · 各阶段合计：${sum(...this.#stages.keys())}ms`,
      `  · 总耗时（点击至结束）：${total}ms`,
      '========================================',
    ];
    AppLogger.info(lines.map((line) => `${this.#tag} ${line}\n`).join(''));
    if (!isDeveloperApi()) return;
    const short = [
      '生图耗时汇总',
      `结果：${result}`,
      ...stages.map(([stage, time]) => `${stage}：${time}ms`),
      ...(upload > 0 ? [`上传合计：${upload}ms`] : []),
      ...(waiting > 0 ? [`SSE 合计：${waiting}ms`] : []),
      `总耗时：${total}ms`,
    ];
    showIconToast(short.join('\n'), <MdTimer size={40} />, toastMs);
  }
}
