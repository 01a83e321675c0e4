import { currentUserIdProvider } from '../../account/session/authController.ts';
import { asJsonMap, textOrEmpty, type JsonMap } from '../../core/json.ts';
import { formatDateTime } from '../../core/format.ts';
import { AppLogger } from '../../core/log.ts';
import { Controller, controllerProvider } from '../../core/state.ts';
import { StorageBox } from '../../core/storage.ts';
import { cleanSearchKeyword } from './searchApi.ts';

interface SearchHistoryEntry {
  readonly keyword: string;
  readonly createdAt: string | null;
}

type History = readonly SearchHistoryEntry[];

const maxEntries = 20;

/** The signed-in user's searches on this device, latest first. */
class SearchHistoryController extends Controller<History> {
  #box: StorageBox | undefined;
  #steps = 0;

  override build(): History {
    const userId = this.ref.watch(currentUserIdProvider);
    this.#box = userId ? new StorageBox(`search_history_${userId}`) : undefined;
    void this.#change((entries) => entries);
    return [];
  }

  add(given: string): void {
    const keyword = cleanSearchKeyword(given);
    if (keyword === '') return;
    const entry = { keyword, createdAt: formatDateTime(new Date()) };
    void this.#change((entries) => [entry, ...without(entries, keyword)].slice(0, maxEntries));
  }

  remove(keyword: string): void {
    void this.#change((entries) => without(entries, keyword));
  }

  clear(): void {
    void this.#change(() => []);
  }

  /** Shows a change at once, then the stored result, which may include changes from other tabs. */
  async #change(change: (entries: History) => History): Promise<void> {
    const { ref } = this;
    const box = this.#box;
    if (!box) return;
    this.#steps += 1;
    const step = this.#steps;
    if (step > 1) this.state = change(this.state);
    let stored: History = [];
    try {
      await box.update('keywords', (value) => {
        stored = change(readHistory(value));
        return stored;
      });
    } catch (error) {
      AppLogger.error('[搜索存储][SearchHistoryController] 保存搜索历史异常', error);
      return;
    }
    // Skip this if a later change is still being stored.
    if (ref.isCurrent && step === this.#steps) this.state = stored;
  }
}

export const searchHistoryControllerProvider = controllerProvider(
  'searchHistoryControllerProvider',
  () => new SearchHistoryController(),
);

const without = (entries: History, keyword: string) =>
  entries.filter((entry) => entry.keyword.toLowerCase() !== keyword.toLowerCase());

/** Earlier versions stored plain strings. */
export function readHistory(value: unknown): History {
  if (!Array.isArray(value)) return [];
  return value.flatMap((item) => {
    const entry: JsonMap = asJsonMap(item) ?? { keyword: item };
    const keyword = typeof entry.keyword === 'string' ? cleanSearchKeyword(entry.keyword) : '';
    return keyword === '' ? [] : [{ keyword, createdAt: textOrEmpty(entry.createdAt) || null }];
  });
}
