import { showConfirmDialog } from '../ui/dialogs.tsx';
import { showOverlayNotice } from '../ui/notices.tsx';
import { submit } from '../ui/submit.ts';
import type { OpenDraft } from './drafts.ts';

/** The draft that an editor has open. */
export class EditedDraft {
  #draft: OpenDraft | undefined;
  #isOver = false;

  /** Undefined until the editor has read it, and after it is closed. */
  get current(): OpenDraft | undefined {
    return this.#draft;
  }

  /** Takes over a draft and resolves to what `read` finds in it. If `read` fails, releases the draft unchanged. */
  async begin<T>(draft: OpenDraft, read: () => Promise<T>): Promise<T> {
    try {
      const content = await read();
      await this.#keep(draft);
      return content;
    } catch (error) {
      await draft.leave();
      throw error;
    }
  }

  /** Discards unsaved changes. Another draft can be opened after that. */
  drop(): Promise<void> {
    return this.handOver((draft) => draft.close());
  }

  /** Closes the editor but keeps unsaved changes. Resolves to whether there are any. */
  async leave(): Promise<boolean> {
    this.#isOver = true;
    const draft = this.#draft;
    await draft?.leave();
    return draft !== undefined;
  }

  /** Hands the draft to a new owner. If that fails, the editor keeps it. */
  async handOver(take: (draft: OpenDraft) => Promise<void>): Promise<void> {
    const draft = this.#draft;
    if (!draft) return;
    this.#draft = undefined;
    try {
      await take(draft);
    } catch (error) {
      await this.#keep(draft);
      throw error;
    }
  }

  async #keep(draft: OpenDraft): Promise<void> {
    if (this.#isOver) await draft.leave();
    else this.#draft = draft;
  }
}

interface SaveQuestion {
  readonly question: string;
  readonly save: () => Promise<void>;
  readonly problem: string;
  /** Shown after saving. */
  readonly notice: string;
}

/** Asks whether to save an unfinished draft. Resolves to false if the user stays, or saving fails. */
export async function askToSaveDraft({ question, save, problem, notice }: SaveQuestion): Promise<boolean> {
  const saves = await showConfirmDialog({
    title: '提示',
    content: question,
    confirmText: '保存草稿',
    cancelText: '不保存',
    cancelButtonType: 'light',
    closeText: '取消',
    verticalButtons: true,
    barrierDismissible: false,
  });
  if (!saves) return saves === false;
  const isSaved = await submit({ waiting: '正在保存草稿...', problem }, () => save().then(() => true));
  if (isSaved) showOverlayNotice(notice);
  return isSaved === true;
}
