import dialogPicture from '../../assets/dialog-warning.svg';
import { AppEventBus } from '../../core/events.ts';
import { dataOf, isNotFound, showTruth } from '../../data/repository.ts';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { submit } from '../../ui/submit.ts';
import { workDeleted, WorkRepository } from './works.ts';

/** Deletes a work of the signed-in user after confirmation. Resolves to whether it is deleted. */
export async function askToDeleteWork(id: number): Promise<boolean> {
  const isSure = await showConfirmDialog({
    picture: dialogPicture,
    title: '确认要删除吗？',
    content: '作品不满意可以重新编辑~删除后将无法找回\n(｡•́︿•̀｡)',
    confirmText: '删除',
    cancelButtonType: 'light',
    isDanger: true,
  });
  if (!isSure) return false;
  const isDone = await submit({ waiting: '删除中...', problem: '删除失败，请重试' }, async () => {
    const result = await WorkRepository.deleteOwnWork(id);
    void showTruth(
      result,
      () => WorkRepository.fetchWorkDetail(id),
      (truth) => isNotFound(truth) && AppEventBus.fire(workDeleted, id),
    );
    return dataOf(result);
  });
  if (!isDone) return false;
  AppEventBus.fire(workDeleted, id);
  showOverlayToast('已删除');
  return true;
}
