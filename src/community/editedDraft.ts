import { showConfirmDialog } from '../ui/dialogs.tsx';
import { showOverlayNotice } from '../ui/notices.tsx';
import { submit } from '../ui/submit.ts';
import type { OpenDraft } from './drafts.ts';

/** The draft in an editor, from its opening until it is dropped, left or handed on. */
export class EditedDraft {
  #draft: OpenDraft | undefined;
  /** The editor has ended. */
  #isOver = false;

  /** Nothing before the editor has read it, and after it has gone. */
  get current(): OpenDraft | undefined {
    return this.#draft;
  }

  /** Begins with a draft, and answers what `read` finds in it. One that can't be read stays as it is, for others to open. */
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

  /** What isn't saved goes; another one can be begun. */
  drop(): Promise<void> {
    return this.handOn((draft) => draft.close());
  }

  /** Ends it without a word of the person, who finds it as it is. Answers whether there is something to find. */
  async leave(): Promise<boolean> {
    this.#isOver = true;
    const draft = this.#draft;
    await draft?.leave();
    return draft !== undefined;
  }

  /** Gives it to whoever takes care of it from now on. Where that fails, the person stays and goes on with it. */
  async handOn(take: (draft: OpenDraft) => Promise<void>): Promise<void> {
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
  /** What the person reads when it is saved. */
  readonly notice: string;
}

/** Asks whoever leaves something unfinished whether it becomes a draft. False where they stay, or it can't be saved. */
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
