import { requireLogin } from '../../../account/guards.ts';
import { openRoleEdit } from '../../../community/pageLinks.ts';
import { coverUrlOf, type MediaAsset, type RoleListItem } from '../../../community/roles/roles.ts';
import { TrackingService } from '../../../core/analytics.ts';
import { ensurePhotoPermission, ShareImageService } from '../../../media/album.ts';
import { openMediaViewer } from '../../../media/MediaViewer.tsx';
import type { SharePosterData } from '../../../media/poster.ts';
import { saveVideo } from '../../../media/saveVideo.ts';
import { roleShareContent, roleShareUrl } from '../../../media/shareContent.ts';
import { showShareSheet } from '../../../media/ShareSheet.tsx';
import { showOverlayToast } from '../../../ui/notices.tsx';
import { submit } from '../../../ui/submit.ts';

/* Sharing a role, and viewing and saving its media. */

const contentOf = (role: RoleListItem) =>
  roleShareContent({ id: role.roleId, name: role.name, imageUrl: coverUrlOf(role) });

const editOf = ({ canEdit, roleId }: RoleListItem) =>
  canEdit ? { onEdit: () => openRoleEdit(roleId), editLabel: '编辑角色' } : {};

export async function shareRole(role: RoleListItem): Promise<void> {
  if (!(await requireLogin())) return;
  await showShareSheet({ content: contentOf(role), poster: posterOf(role), ...editOf(role) });
}

export async function inviteToRoleCocreation(role: RoleListItem): Promise<void> {
  if (role.isPrivate) showOverlayToast('私密角色无法发起共创');
  else await showShareSheet({ content: contentOf(role), ...editOf(role) });
}

function posterOf(role: RoleListItem): SharePosterData {
  return {
    kind: 'role',
    id: role.roleId,
    title: role.name,
    description: role.oneLiner,
    secondText: role.description,
    authorName: role.ownerNickname,
    authorAvatar: role.ownerAvatar,
    images: [coverUrlOf(role)],
    fanCount: role.fanCount,
    creationCount: role.creationCount,
    heat: role.heatScore,
    date: role.createdAt,
    link: roleShareUrl(role.roleId),
  };
}

interface ShownRole {
  /** Undefined for a new role. */
  readonly roleId?: string | undefined;
  readonly media: readonly Pick<MediaAsset, 'type' | 'source' | 'cover' | 'objectKey'>[];
}

export function openRoleMediaPreview({ roleId, media }: ShownRole, index: number): void {
  const about = (position: number) => ({ role_id: roleId, media_id: `position_${position + 1}` });
  TrackingService.track('role_media_preview', {
    ...about(index),
    media_type: media[index]?.type,
    position: index,
  });
  const save = async (position: number) => {
    const { type, source, objectKey } = media[position]!;
    if (!(await ensurePhotoPermission())) return;
    const isSaved = await submit({ waiting: '保存中...', problem: '保存失败，请稍后重试' }, () =>
      type === 'video'
        ? saveVideo({ source, objectKey: objectKey ?? undefined })
        : ShareImageService.saveNetworkImage(
            source,
            roleId === undefined ? {} : { watermark: { label: '角色ID', value: roleId } },
          ),
    );
    if (isSaved === undefined) return;
    const result = isSaved ? 'success' : 'failed';
    TrackingService.track('role_media_save_result', {
      ...about(position),
      result,
      ...(!isSaved && { error_code: result }),
    });
    showOverlayToast(isSaved ? '已保存至相册' : '保存失败，请稍后重试');
  };
  openMediaViewer({
    media: media.map((item) => ({ ...item, objectKey: item.objectKey ?? undefined })),
    initialIndex: index,
    onSave: save,
  });
}
