import { currentUserIdProvider } from '../../../account/session/authController.ts';
import type { OpenDraft } from '../../../community/drafts.ts';
import { EditedDraft } from '../../../community/editedDraft.ts';
import {
  emptyRoleForm,
  newRoleDrafts,
  roleEditDrafts,
  roleFormOf,
  type RoleForm,
} from '../../../community/roles/roleDrafts.ts';
import { roleInteractionControllerProvider } from '../../../community/roles/roleInteractions.ts';
import {
  roleConfigControllerProvider,
  RoleRepository,
  rolesClosed,
  type RoleConfig,
  type RoleListItem,
} from '../../../community/roles/roles.ts';
import { TrackingService } from '../../../core/analytics.ts';
import { AppLogger } from '../../../core/log.ts';
import { userMessage } from '../../../core/problem.ts';
import { isEqual } from '../../../core/isEqual.ts';
import { container, Controller, controllerProvider, family } from '../../../core/state.ts';
import { showOverlayToast } from '../../../ui/notices.tsx';
import { dataOf, Refusal } from '../../../ui/submit.ts';
import { formOfRole, renewed, withoutLostFiles } from './roleForms.ts';
import { requestBodyOf, uploadFilesOf, type OnUploadProgress } from './roleUpload.ts';

/** What is edited: a role that exists, or the draft of a new one. */
export interface RoleEditorKey {
  readonly roleId?: string | undefined;
  readonly draftId?: string | undefined;
}

export interface RoleEditorState extends RoleForm {
  readonly isLoading: boolean;
  /** Why it couldn't be opened. */
  readonly errorMessage?: string | undefined;
  readonly isSubmitting: boolean;
  /** Pictures or films are still being taken in. */
  readonly isMediaProcessing: boolean;
  /** Whether leaving now would lose something. */
  readonly hasSessionChanges: boolean;
  readonly maximumMediaCount: number;
  readonly nameMaximumLength: number;
  readonly introMaximumLength: number;
  readonly settingMaximumLength: number;
}

/** What counts where the service doesn't say. */
const usualLimits = {
  maximumMediaCount: 5,
  nameMaximumLength: 20,
  introMaximumLength: 50,
  settingMaximumLength: 200,
};

/** A page that has just closed may still be letting go of its draft; in milliseconds. */
const draftPatience = 1000;

/** The role that somebody is making or changing. It is kept as a draft with every change. */
class RoleEditorController extends Controller<RoleEditorState> {
  readonly #key: RoleEditorKey;
  readonly #draft = new EditedDraft();
  /** What is left where the changes are dropped: the role as the service has it, or the draft as it was saved. */
  #saved = emptyRoleForm;
  #loading = Promise.resolve();

  constructor(key: RoleEditorKey) {
    super();
    this.#key = key;
  }

  override build(): RoleEditorState {
    const { ref } = this;
    const userId = ref.watch(currentUserIdProvider);
    // Who goes without a word finds it again.
    ref.onDispose(() => void this.#draft.leave());
    // Without an account, the page is about to go.
    this.#loading = Promise.resolve().then(() => (userId === undefined ? undefined : this.#load()));
    return {
      ...emptyRoleForm,
      ...usualLimits,
      isLoading: true,
      isSubmitting: false,
      isMediaProcessing: false,
      hasSessionChanges: false,
    };
  }

  /** Nothing while the role doesn't exist yet. */
  get roleId(): string | undefined {
    return this.#key.roleId;
  }

  /** Puts a new role among the drafts; changes to one that exists are kept until it is saved. */
  async saveDraft(): Promise<void> {
    const { ref } = this;
    await this.#loading;
    const draft = this.#draft.current;
    if (!ref.isCurrent || !draft) throw new Error('There is nothing to save');
    if (this.#key.roleId === undefined) {
      const form = roleFormOf(this.state);
      await draft.save(form);
      this.#saved = form;
      // Drops the working copy, unless more has changed meanwhile.
      if (ref.isCurrent) this.change({});
    }
    await draft.flush();
  }

  /** Whether all that was changed is kept on the device. */
  async isKept(): Promise<boolean> {
    try {
      await this.#draft.current?.flush();
      return this.#draft.current !== undefined;
    } catch {
      return false;
    }
  }

  /** Ends the editing: what isn't saved goes, unless the person hasn't seen it yet. */
  discardSessionChanges(): Promise<void> {
    return this.#draft.drop();
  }

  /**
   * Sends the role, and answers it as the service then has it; nothing where the editor has ended meanwhile. What a failed
   * attempt has sent isn't sent again.
   */
  async submit(onProgress: OnUploadProgress): Promise<RoleListItem | undefined> {
    const { ref } = this;
    const draft = this.#draft.current;
    this.state = { ...this.state, isSubmitting: true };
    try {
      const onSent = (change: (form: RoleForm) => Partial<RoleForm>) =>
        ref.isCurrent && this.change(change(this.state));
      await uploadFilesOf(this.state, onSent, onProgress);
      const role = ref.isCurrent && draft ? await this.#send(draft) : undefined;
      if (!role || !ref.isCurrent) return undefined;
      container.controller(roleInteractionControllerProvider).update(role);
      await this.#draft.handOn((sent) =>
        sent
          .remove()
          .catch((error: unknown) => AppLogger.error('[角色编辑][RoleEditorController] 清理草稿失败', error)),
      );
      return role;
    } finally {
      if (ref.isCurrent) this.state = { ...this.state, isSubmitting: false };
    }
  }

  async #send(draft: OpenDraft): Promise<RoleListItem> {
    const { roleId } = this.#key;
    const wasSentBefore = this.state.requestId !== null;
    if (roleId === undefined && !wasSentBefore) this.change({ requestId: crypto.randomUUID() });
    // The service must know the request again, also after this tab has ended.
    await draft.flush();
    const body = requestBodyOf(this.state);
    const role = dataOf(await RoleRepository.saveRole(roleId, body));
    // What the service has already may be older than the form.
    return wasSentBefore ? dataOf(await RoleRepository.saveRole(role.roleId, body)) : role;
  }

  change(changes: Partial<RoleForm>): void {
    const state = { ...this.state, ...changes };
    const form = roleFormOf(state);
    const hasSessionChanges = !isEqual(form, this.#saved);
    this.state = { ...state, hasSessionChanges };
    this.#draft.current?.write(hasSessionChanges ? form : undefined);
  }

  setMediaProcessing(isMediaProcessing: boolean): void {
    this.state = { ...this.state, isMediaProcessing };
  }

  /** Copies a file to the draft, so that nothing can take it away; nothing where the editor has ended meanwhile. */
  async keepFile(path: string): Promise<string | undefined> {
    const { ref } = this;
    await this.#loading;
    const kept = await this.#draft.current?.keepFile(path);
    return ref.isCurrent && this.#draft.current ? kept : undefined;
  }

  async #load(): Promise<void> {
    const { ref } = this;
    const { roleId } = this.#key;
    try {
      const config = await configOrUsual();
      if (config?.enabled === false) throw new Refusal(rolesClosed);
      const role = roleId === undefined ? undefined : dataOf(await RoleRepository.fetchRole(roleId));
      if (role?.canEdit === false) throw new Refusal('只能编辑自己创建的角色');
      if (!ref.isCurrent) return;
      const found = await this.#openDraft();
      if (!ref.isCurrent) return;
      if (role) this.#saved = formOfRole(role);
      else if (found.saved) this.#saved = found.saved;
      this.state = { ...this.state, ...(config && limitsOf(config)), isLoading: false };
      this.change(found.unfinished ? renewed(found.unfinished, this.#saved) : this.#saved);
      if (found.missing > 0) showOverlayToast('部分草稿图片已失效，请重新选择');
    } catch (error) {
      AppLogger.error('[角色编辑][RoleEditorController] 加载角色与草稿异常', error);
      if (!ref.isCurrent) return;
      const errorMessage = userMessage(error) ?? '角色信息加载失败，请重试';
      this.state = { ...this.state, isLoading: false, errorMessage };
    }
  }

  /** Answers what the draft holds, as it was saved, and as it was when its tab ended. */
  async #openDraft() {
    const { roleId, draftId } = this.#key;
    const drafts = roleId === undefined ? newRoleDrafts : roleEditDrafts;
    const draft = await drafts.open(roleId ?? draftId, draftPatience);
    if (!draft) throw new Refusal('这个角色正在别处编辑，请稍后再打开');
    return this.#draft.begin(draft, async () => {
      const [saved, missing] = await withoutLostFiles(await drafts.read(draft.id));
      const [unfinished, missingToo] = await withoutLostFiles(await draft.unfinished());
      // Nobody needs to hear of it again.
      if (saved && missing > 0) await draft.save(saved);
      if (saved || unfinished) {
        TrackingService.track('role_draft_restore', { source: 'local', conflict: false, result: 'success' });
      }
      return { saved, unfinished, missing: unfinished ? missingToo : missing };
    });
  }
}

const editors = {
  ofRole: family((roleId: string) => editorProvider({ roleId })),
  ofDraft: family((draftId: string) => editorProvider({ draftId })),
};

function editorProvider(key: RoleEditorKey) {
  const name = `roleEditorControllerProvider(${key.roleId ?? key.draftId})`;
  return controllerProvider(name, () => new RoleEditorController(key), { lifetime: 'watched' });
}

export const roleEditorControllerProvider = ({ roleId, draftId = '' }: RoleEditorKey) =>
  roleId === undefined ? editors.ofDraft(draftId) : editors.ofRole(roleId);

export type RoleEditor = RoleEditorController;

/** Nothing where the service doesn't answer. Unless roles are open, it is asked again the next time. */
async function configOrUsual(): Promise<RoleConfig | undefined> {
  try {
    const config = await container.ready(roleConfigControllerProvider);
    if (!config.enabled) container.invalidate(roleConfigControllerProvider);
    return config;
  } catch (error) {
    AppLogger.error('[角色配置][RoleEditorController] 配置加载失败，使用本地默认限制', error);
    container.invalidate(roleConfigControllerProvider);
    return undefined;
  }
}

const limitsOf = (config: RoleConfig) => ({
  maximumMediaCount: config.maxMediaCount,
  nameMaximumLength: config.nameMaxLength || usualLimits.nameMaximumLength,
  introMaximumLength: config.oneLinerMaxLength || usualLimits.introMaximumLength,
  settingMaximumLength: config.descriptionMaxLength || usualLimits.settingMaximumLength,
});
