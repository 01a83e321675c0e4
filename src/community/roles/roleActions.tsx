import { TrackingService } from '../../core/analytics.ts';
import { AppEventBus } from '../../core/events.ts';
import type { ApiResult } from '../../data/repository.ts';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { dataOf, submit } from '../../ui/submit.ts';
import styles from './roleActions.module.css';
import { roleEditDrafts } from './roleDrafts.ts';
import { isOpenRole, RoleRepository, roleUpdated, type RoleListItem } from './roles.ts';

/** Roles whose change is on its way: until it is done, taps on their button are left out. */
const changing = new Set<string>();

/**
 * Takes a role into the library, or out of it. That shows at once, and no longer where the service refuses it. Answers
 * whether it is done; nothing where whoever asked has signed out.
 */
async function setInLibrary(role: RoleListItem, inLibrary: boolean): Promise<boolean | undefined> {
  const { roleId } = role;
  changing.add(roleId);
  const fanCount = Math.max(0, role.fanCount + (inLibrary ? 1 : -1));
  AppEventBus.fire(roleUpdated, {
    ...role,
    inLibrary,
    relation: inLibrary ? 'library' : 'guest',
    fanCount,
    canCocreate: inLibrary && role.cocreateEnabled && isOpenRole(role),
  });
  const result = await RoleRepository.setInLibrary(roleId, inLibrary);
  changing.delete(roleId);
  if (!result.success && result.errorKind === 'cancelled') return undefined;
  AppEventBus.fire(roleUpdated, result.success ? result.data : role);
  return result.success;
}

/** What a tap on the button does that takes a role into the library: taking it out again is asked about first. */
export async function toggleRoleLibrary(role: RoleListItem, fromPage: string): Promise<void> {
  if (changing.has(role.roleId) || (role.inLibrary && !(await isSureToDrop(role)))) return;
  const action = role.inLibrary ? 'remove' : 'add';
  const about = { role_id: role.roleId, from_page: fromPage };
  TrackingService.track(`role_library_${action}_click`, about);
  const isDone = await setInLibrary(role, !role.inLibrary);
  if (isDone === undefined) return;
  TrackingService.track(`role_library_${action}_result`, { ...about, result: isDone ? 'success' : 'failed' });
  showOverlayToast(!isDone ? '操作失败，请重试' : role.inLibrary ? '已移出角色库' : '已加入角色库');
}

const isSureToDrop = ({ name }: RoleListItem) =>
  showConfirmDialog({
    titleView: (
      <>
        确认要将{' '}
        <span>
          “<strong className={styles.name}>{name}</strong>”
        </span>{' '}
        移出角色库吗？
      </>
    ),
    content: '角色移除后无法及时收到动态',
    cancelButtonType: 'light',
  });

interface OwnerAction {
  readonly title: string;
  readonly content: string;
  readonly done: string;
  /** Names the event that reports it. */
  readonly event: string;
  readonly target?: string;
  readonly act: () => Promise<ApiResult<RoleListItem>>;
}

async function askAndDo({ roleId }: RoleListItem, action: OwnerAction): Promise<void> {
  const { title, content, done, event, target, act } = action;
  if (!(await showConfirmDialog({ title, content, cancelButtonType: 'light' }))) return;
  const role = await submit({ problem: '操作失败，请重试' }, async () => {
    const result = await act();
    TrackingService.track(event, {
      role_id: roleId,
      ...(target !== undefined && { target_status: target }),
      result: result.success ? 'success' : 'failed',
      ...(!result.success && { error_code: String(result.code ?? 'operation_failed') }),
    });
    return dataOf(result);
  });
  if (!role) return;
  AppEventBus.fire(roleUpdated, role);
  showOverlayToast(done);
}

export const askToRemoveRole = (role: RoleListItem) =>
  askAndDo(role, {
    title: '确认要移除角色吗？',
    content: '已移除角色无法收回',
    done: '已移除角色',
    event: 'role_delete_result',
    async act() {
      const result = await RoleRepository.removeOwnRole(role.roleId);
      // Nobody can go on with changes to it.
      if (result.success) void roleEditDrafts.delete(role.roleId).catch(() => undefined);
      return result;
    },
  });

export const askToTogglePrivacy = (role: RoleListItem) =>
  askAndDo(role, {
    ...(role.isPrivate
      ? { title: '确认要取消私密吗？', content: '取消后，角色将对所有人可见', done: '已取消私密' }
      : { title: '确认要将角色设为私密吗？', content: '设为私密后，仅你自己可见', done: '已设为私密' }),
    event: 'role_privacy_toggle_result',
    target: role.isPrivate ? 'public' : 'private',
    act: () => RoleRepository.setPrivate(role.roleId, !role.isPrivate),
  });

export const askToToggleCocreate = (role: RoleListItem) =>
  askAndDo(role, {
    ...(role.cocreateEnabled
      ? {
          title: '确认要关闭角色共创吗？',
          content: '关闭后，角色部分功能将限制，原有角色共创内容保留',
          done: '已关闭共创',
        }
      : {
          title: '确认要开启角色共创吗？',
          content: '开启后，其他用户可以使用该角色进行共创',
          done: '已开启共创',
        }),
    event: 'role_cocreate_toggle_result',
    target: role.cocreateEnabled ? 'disabled' : 'enabled',
    act: () => RoleRepository.setCocreate(role.roleId, !role.cocreateEnabled),
  });
