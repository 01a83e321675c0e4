/*
 * Carries out what users do with a role: like it, keep it in the library, or, as its owner, remove
 * it or change its privacy and co-creation. Likes and library changes hand the wanted state and
 * the request together to the shared interaction controller. Owner actions go through `askAndDo`,
 * which asks first, sends the request and then updates the controller with the role that came
 * back. Outcomes are reported to the analytics, and toasts tell the user about them.
 */
import { guardCommunityAction } from '../../account/guards.ts';
import { TrackingService } from '../../core/analytics.ts';
import { container } from '../../core/state.ts';
import { dataOf, type ApiResult } from '../../data/repository.ts';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { submit } from '../../ui/submit.ts';
import styles from './roleActions.module.css';
import { roleEditDrafts } from './roleDrafts.ts';
import { roleInteractionControllerProvider } from './roleInteractions.ts';
import { isOpenRole, isRoleGone, isUnderReview, RoleRepository, type RoleListItem } from './roles.ts';

/**
 * Looked up at each use, so no controller is held at module level.
 */
const roles = () => container.controller(roleInteractionControllerProvider);

/** Why a role can't be liked, or undefined if it can. */
function roleInteractionBlockReason(role: RoleListItem): string | undefined {
  // The first reason that applies is shown, so a role that is gone says so even if it is also
  // private.
  if (isRoleGone(role)) return '该角色当前不可互动';
  if (isUnderReview(role)) return '角色审核中，暂不可互动';
  if (role.lifecycle === 'rejected') return '角色审核未通过，暂不可互动';
  return role.isPrivate ? '私密角色暂不可互动' : undefined;
}

interface LikeOptions {
  /** Replaces the usual check that the user may act in the community. */
  readonly guard?: () => Promise<boolean>;
  /**
   * Goes into the analytics event. Without it, a failure is reported with an `error_code` instead.
   */
  readonly fromPage?: string;
}

/** Handles a tap on a role's like button. */
export async function guardedToggleRoleLike(
  role: RoleListItem,
  { guard = guardCommunityAction, fromPage }: LikeOptions = {},
): Promise<void> {
  // Checked before the guard, so nobody has to pass the guard for a role that can't be liked
  // anyway.
  const reason = roleInteractionBlockReason(role);
  if (reason !== undefined) {
    showOverlayToast(reason);
    return;
  }
  if (!(await guard())) return;
  const liked = !role.liked;
  // Liking at 5 gives 6. Unliking at 0 stays at 0, since a count can lag behind the user's own
  // like.
  const wanted = { liked, likeCount: Math.max(0, role.likeCount + (liked ? 1 : -1)) };
  const result = await roles().toggle(role.roleId, role, 'liked', wanted, () =>
    RoleRepository.setLiked(role.roleId, liked),
  );
  // Without a result the toggle was not carried out. It is then reported as 'ignored' and shows no
  // toast.
  TrackingService.track('role_like_result', {
    role_id: role.roleId,
    target_state: liked ? 'liked' : 'unliked',
    ...(fromPage !== undefined && { from_page: fromPage }),
    result: result ? (result.success ? 'success' : 'failed') : 'ignored',
    ...(result?.success === false && fromPage === undefined && { error_code: 'operation_failed' }),
  });
  if (result?.success === false) showOverlayToast(result.message || '点赞失败，请稍后重试');
}

/** Adds a role to the library, or removes it after confirmation. */
export async function toggleRoleLibrary(role: RoleListItem, fromPage: string): Promise<void> {
  const { roleId, fanCount, cocreateEnabled } = role;
  // Adding needs no question. Declining the removal ends here, before the click is reported.
  if (role.inLibrary && !(await isSureToDrop(role))) return;
  const inLibrary = !role.inLibrary;
  // The fields that depend on library membership change together. Leaving always clears
  // `canCocreate`, while joining sets it just for an open role with co-creation enabled.
  const wanted = {
    inLibrary,
    relation: inLibrary ? 'library' : 'guest',
    fanCount: Math.max(0, fanCount + (inLibrary ? 1 : -1)),
    canCocreate: inLibrary && cocreateEnabled && isOpenRole(role),
  } as const;
  const about = { role_id: roleId, from_page: fromPage };
  const action = inLibrary ? 'add' : 'remove';
  TrackingService.track(`role_library_${action}_click`, about);
  const result = await roles().toggle(roleId, role, 'inLibrary', wanted, () =>
    RoleRepository.setInLibrary(roleId, inLibrary),
  );
  // Nothing was carried out, so there is neither a result event nor a toast, though the click
  // above has been reported.
  if (!result) return;
  const isDone = result.success;
  TrackingService.track(`role_library_${action}_result`, { ...about, result: isDone ? 'success' : 'failed' });
  showOverlayToast(!isDone ? '操作失败，请重试' : inLibrary ? '已加入角色库' : '已移出角色库');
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
  /** The analytics event. */
  readonly event: string;
  /**
   * The state the action leads to, for the analytics. Removal has none.
   */
  readonly target?: string;
  readonly isDanger?: boolean;
  readonly act: () => Promise<ApiResult<RoleListItem>>;
}

/**
 * Shared course of the owner actions. Nothing is shown as changed before the service has answered,
 * unlike with likes.
 */
async function askAndDo({ roleId }: RoleListItem, action: OwnerAction): Promise<void> {
  const { title, content, done, event, target, isDanger = false, act } = action;
  if (!(await showConfirmDialog({ title, content, isDanger, cancelButtonType: 'light' }))) return;
  const role = await submit({ problem: '操作失败，请重试' }, async () => {
    // Reporting and `correctAfter` come before `dataOf`, so they also happen when the request
    // fails. A failure without a code is reported as 'operation_failed'.
    const result = await act();
    TrackingService.track(event, {
      role_id: roleId,
      ...(target !== undefined && { target_status: target }),
      result: result.success ? 'success' : 'failed',
      ...(!result.success && { error_code: String(result.code ?? 'operation_failed') }),
    });
    roles().correctAfter(result, roleId);
    return dataOf(result);
  });
  if (!role) return;
  // Uses the role from the answer and not the one passed in, so the controller gets the state the
  // service settled on.
  roles().update(role);
  showOverlayToast(done);
}

export const askToRemoveRole = (role: RoleListItem) =>
  askAndDo(role, {
    title: '确认要移除角色吗？',
    content: '已移除角色无法收回',
    done: '已移除角色',
    event: 'role_delete_result',
    isDanger: true,
    // Deleting the edit is neither awaited nor allowed to fail the action: the role is already
    // removed, and an error here must not be shown as a failed removal.
    async act() {
      const result = await RoleRepository.removeOwnRole(role.roleId);
      // An unfinished edit is useless now.
      if (result.success) void roleEditDrafts.delete(role.roleId).catch(() => undefined);
      return result;
    },
  });

/**
 * Texts, `target` and request all follow from the same `role.isPrivate`. For a private role the
 * dialog offers to lift the privacy, `target` is 'public' and the request sends false.
 */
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
    // Sends the opposite of the state the dialog was worded for, so an enabled role asks to be
    // closed and sends false.
    act: () => RoleRepository.setCocreate(role.roleId, !role.cocreateEnabled),
  });
