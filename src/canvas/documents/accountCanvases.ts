import { canvasListBox, CanvasStorage, isIntactList, listKey } from './canvasList.ts';

/** Switches to the canvases of an account that has signed in. A missing or damaged list is repaired first. */
export async function openAccountCanvases(userId: number): Promise<void> {
  if (userId === CanvasStorage.currentUserId) return;
  CanvasStorage.bindAccount(userId);
  if (isIntactList(await canvasListBox(userId).get(listKey))) return;
  const { repairCanvasList } = await import('./repairCanvasList.ts');
  await repairCanvasList(userId);
}
