import { roleCreatePage } from '../../../community/pageLinks.ts';
import type { MediaAsset } from '../../../community/roles/roles.ts';
import { TrackingService } from '../../../core/analytics.ts';
import type { Entry } from '../../../core/pageStack.ts';
import { hideLoading, showLoading, showUploadProgress } from '../../../ui/loading.tsx';
import { showOverlayToast } from '../../../ui/notices.tsx';
import { submit } from '../../../ui/submit.ts';
import { unfocus } from '../../../ui/theme.ts';
import type { RoleEditor, RoleEditorState } from './roleEditor.ts';
import { countCharacters } from './RoleText.tsx';

const hasCover = ({ type, cover }: MediaAsset) => type === 'image' || cover !== '';

export function problemOf(state: RoleEditorState): string | undefined {
  const { mediaItems, maximumMediaCount, nameMaximumLength, introMaximumLength, settingMaximumLength } =
    state;
  const [name, intro, setting] = [state.name.trim(), state.intro.trim(), state.setting.trim()];
  if (state.isMediaProcessing) return '图片处理中，请稍等';
  if (!mediaItems.every(hasCover)) return '请为每个视频设置视频封面';
  if (name === '') return '请输入角色名称';
  if (countCharacters(name) > nameMaximumLength) return `角色名称不能超过${nameMaximumLength}个字`;
  if (intro === '') return '请输入角色简介';
  if (countCharacters(intro) > introMaximumLength) return `角色简介不能超过${introMaximumLength}个字`;
  if (countCharacters(setting) > settingMaximumLength) return `角色设定不能超过${settingMaximumLength}个字`;
  if (!state.avatarUrl) return '请添加角色头像';
  if (mediaItems.length === 0) return '请至少上传一张角色形象图';
  if (mediaItems.length > maximumMediaCount) {
    return `当前最多可上传${maximumMediaCount}个媒体，请删除超出项后保存`;
  }
  return state.threeViewAsset ? undefined : '请上传人设三视图';
}

/** Sends the role and closes the page, or shows what is wrong. */
export async function saveRole(editor: RoleEditor, page: Entry): Promise<void> {
  unfocus();
  const { state, roleId } = editor;
  const isNew = roleId === undefined;
  const problem = problemOf(state);
  if (problem !== undefined) {
    showOverlayToast(problem);
    return;
  }
  TrackingService.track('role_submit_click', {
    media_count: state.mediaItems.length,
    has_intro: true,
    has_setting: state.setting.trim() !== '',
    has_three_view: true,
    cocreate_status: state.isCocreateEnabled ? 'enabled' : 'disabled',
    privacy_status: state.isPrivate ? 'private' : 'public',
  });
  const role = await submit({ waiting: '正在准备上传...', problem: '保存失败，请重试' }, () =>
    editor.submit(showProgress).finally(hideLoading),
  );
  TrackingService.track(isNew ? 'role_create_result' : 'role_edit_result', {
    ...((role || !isNew) && { role_id: role?.roleId ?? roleId }),
    ...(role
      ? { result: 'success', ...(isNew ? { draft_saved: false } : { changed_field_types: ['pending_form'] }) }
      : { result: 'failed', error_code: 'save_failed', draft_saved: await editor.isKept() }),
    ...(!isNew && { version_conflict: false }),
  });
  if (role) roleCreatePage.close(page, role.roleId);
}

function showProgress(share: number, done: number, total: number): void {
  if (done < total) showUploadProgress(share, done, total);
  else showLoading('正在保存角色...');
}
