import { MdEdit, MdLink } from 'react-icons/md';
import { openRoleEdit } from '../../../community/pageLinks.ts';
import type { RoleListItem } from '../../../community/roles/roles.ts';
import { roleShareUrl } from '../../../media/shareContent.ts';
import { showEntrySheet } from '../../../media/ShareSheet.tsx';
import { copyText } from '../../../ui/copyText.ts';
import { showOverlayToast } from '../../../ui/notices.tsx';

/** Actions of the owner, for a role that isn't public. */
export async function manageRole({ roleId, isPrivate }: RoleListItem): Promise<void> {
  const edit = () => openRoleEdit(roleId);
  if (!isPrivate) await edit();
  else {
    await showEntrySheet('私密角色', [
      { icon: <MdLink />, label: '复制自用链接', onTap: () => copySelfUseLink(roleId) },
      { icon: <MdEdit />, label: '编辑角色', onTap: edit },
    ]);
  }
}

/** The link only works for the owner. */
async function copySelfUseLink(roleId: string): Promise<void> {
  if (await copyText(roleShareUrl(roleId))) showOverlayToast('链接已复制');
}
