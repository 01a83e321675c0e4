import { useEffect, useState } from 'react';
import { pages } from '../core/navigation.ts';
import type { Entry, PageStack } from '../core/pageStack.ts';
import { clamp } from '../core/pixels/geometry.ts';
import { container, Controller, controllerProvider } from '../core/state.ts';
import { useValue } from './hooks.ts';
import styles from './loading.module.css';
import { LoadingSpinner } from './LoadingSpinner.tsx';
import { ProgressBar } from './ProgressBar.tsx';

interface UploadProgress {
  /** From 0 to 1. */
  readonly fraction: number;
  readonly done: number;
  readonly total: number;
}

interface Loading {
  readonly text?: string | undefined;
  /** The clear mask blocks touches without dimming the page. */
  readonly mask: 'black' | 'clear';
  readonly progress?: UploadProgress;
}

class LoadingController extends Controller<Loading | undefined> {
  #owner: Entry | undefined;

  override build(): Loading | undefined {
    return undefined;
  }

  show(loading: Loading): void {
    this.state = loading;
    const owner = currentPage();
    if (owner === this.#owner) return;
    this.#owner = owner;
    // Pages may forget to hide it when they close.
    void owner?.result.then(() => owner === this.#owner && this.hide());
  }

  hide(shown = this.state): void {
    if (shown !== this.state) return;
    this.#owner = undefined;
    this.state = undefined;
  }
}

export const loadingProvider = controllerProvider('loadingProvider', () => new LoadingController());

/** The topmost page, without dialogs. */
export function currentPage(stack: PageStack = pages): Entry | undefined {
  const entry = stack.entries.findLast(({ page }) => page.isOpaque !== false);
  return (entry?.inner && currentPage(entry.inner)) ?? entry;
}

/**
 * Blocks the whole screen until `hideLoading`, or until the current page closes. The returned function ends only this
 * call. For actions of the user, call `submit` (`submit.ts`) instead, which uses it.
 */
export function showLoading(text?: string, mask: Loading['mask'] = 'black'): () => void {
  const loading = { text, mask };
  const controller = container.controller(loadingProvider);
  controller.show(loading);
  return () => controller.hide(loading);
}

export function hideLoading(): void {
  container.controller(loadingProvider).hide();
}

/** Call it for every step of an upload, and `hideLoading` at the end. */
export function showUploadProgress(fraction: number, done: number, total: number): void {
  const progress = {
    fraction: clamp(fraction, 0, 1),
    done: clamp(done, 0, total),
    total,
  };
  container.controller(loadingProvider).show({ mask: 'black', progress });
}

const fadeTime = 200;

export function LoadingOverlay() {
  const loading = useValue(loadingProvider);
  // Keep the last content while it fades out.
  const [last, setLast] = useState(loading);
  if (loading && loading !== last) setLast(loading);
  useEffect(() => {
    if (loading) return undefined;
    const timer = setTimeout(() => setLast(undefined), fadeTime);
    return () => clearTimeout(timer);
  }, [loading]);
  return (
    <div className={styles.loading} data-mask={last?.mask} data-shown={loading && ''} role="status">
      {last && (
        <div className={styles.loadingBox}>
          {last.progress ? (
            <UploadProgressPanel {...last.progress} />
          ) : (
            <>
              <LoadingSpinner size={36} color="currentColor" label={last.text ? '' : '正在加载'} />
              {last.text}
            </>
          )}
        </div>
      )}
    </div>
  );
}

function UploadProgressPanel({ fraction, done, total }: UploadProgress) {
  const percentage = Math.round(fraction * 100);
  return (
    <div className={styles.upload}>
      上传角色素材
      <ProgressBar
        label="上传角色素材"
        value={fraction}
        text={`${percentage}%，已完成${done}个，共${total}个`}
      />
      <div className={styles.uploadCounts}>
        <span>
          正在上传 {done}/{total}
        </span>
        <span>{percentage}%</span>
      </div>
    </div>
  );
}
