import { sendRequest } from '../../data/http.ts';
import { UploadService } from '../../data/upload.ts';

/** Publishes a small work as the signed-in user. Resolves to its id. */
export async function publishTestWork(title = '晚风', visibility = 1): Promise<number> {
  const canvas = new OffscreenCanvas(40, 30);
  canvas.getContext('2d')!.fillRect(0, 0, 20, 30);
  const { fileUrl } = await UploadService.uploadWorkImage(await canvas.convertToBlob());
  const body = {
    title,
    contentBlocks: [{ type: 2, sort: 0, id: 1, imageUrl: fileUrl }],
    visibility,
    aiUsed: false,
    originalityType: 1,
    allowAiTraining: false,
    allowDownload: true,
    downloadWatermark: true,
    sourceDeclared: false,
  };
  const work = await sendRequest({ method: 'POST', path: '/api/v1/community/works/publish', body });
  return (work as { id: number }).id;
}
