import { showOverlayToast } from '../ui/notices.tsx';
import { submit } from '../ui/submit.ts';
import { ensurePhotoPermission, ShareImageService } from './album.ts';
import { openMediaViewer } from './MediaViewer.tsx';

interface ImageViewerOptions {
  /** Whether the author lets others save the pictures. */
  readonly allowDownload?: boolean;
  readonly showDownload?: boolean;
  /** The author's public id, for the watermark. */
  readonly authorPublicId?: string | null;
  readonly addWatermark?: boolean;
  /** For each picture, whether it was made with AI. */
  readonly aiFlags?: readonly boolean[];
}

/** Shows pictures full-screen. */
export function openImageViewer(
  images: readonly string[],
  initialIndex: number,
  options: ImageViewerOptions = {},
): void {
  const { allowDownload = true, showDownload = true } = options;
  openMediaViewer({
    media: images.map((source) => ({ type: 'image', source })),
    initialIndex,
    onSave: showDownload ? (index) => save(images[index]!, index, options) : undefined,
    isSaveDimmed: !allowDownload,
    loadingLabel: '作品图片加载中',
  });
}

async function save(url: string, index: number, options: ImageViewerOptions): Promise<void> {
  const { allowDownload = true, authorPublicId, addWatermark = true, aiFlags = [] } = options;
  if (!allowDownload) {
    showOverlayToast('作者已关闭下载权限，无法保存');
    return;
  }
  if (!url.startsWith('http')) {
    showOverlayToast('本地图片无需保存');
    return;
  }
  if (!(await ensurePhotoPermission())) return;
  const problem = '保存失败，请稍后重试';
  const marks = {
    watermark: addWatermark && authorPublicId ? { label: 'Zenvo号', value: authorPublicId } : undefined,
    isAi: aiFlags[index] ?? false,
  };
  const isSaved = await submit({ waiting: '保存中...', problem }, () =>
    ShareImageService.saveNetworkImage(url, marks),
  );
  if (isSaved !== undefined) showOverlayToast(isSaved ? '已保存至本地相册' : problem);
}
