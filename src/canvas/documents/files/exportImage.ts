import { authControllerProvider } from '../../../account/session/authController.ts';
import type { ExportFormat, ExportMarks, ExportRequests } from '../../../core/host/drawingPage/pictures.ts';
import { joinPath, readFile, removeFile, writePassingFile } from '../../../core/files.ts';
import { userMessage } from '../../../core/problem.ts';
import { AppLogger, logTaggedError } from '../../../core/log.ts';
import { container } from '../../../core/state.ts';
import { drawShareMarks, type ShareMarks } from '../../../media/marks.ts';
import { imageExtensionOf } from '../../../media/pictureBytes.ts';
import { temporaryFolder } from '../../../media/pickMedia.ts';
import { embedAigc, queryAigcInfo } from './aigcLabel.ts';

const kinds = {
  png: { label: 'PNG', extension: 'png', type: 'image/png' },
  jpeg: { label: 'JPEG', extension: 'jpg', type: 'image/jpeg' },
} as const;

const jpegQuality = 0.95;

export const exportRequests: Pick<ExportRequests, 'exportCanvasToAlbum'> = {
  async exportCanvasToAlbum({ canvasId, format: wanted, imagePath, ...marks }) {
    const format = wanted?.toLowerCase() === 'jpeg' ? 'jpeg' : 'png';
    const { label, extension } = kinds[format];
    const source = await readFile(imagePath);
    if (!source) return { ok: false, error: '导出源图不存在' };
    if (source.size === 0) return { ok: false, error: '未获取到画布图像' };
    try {
      let picture: Blob = await composeExportWatermarks(source, format, marks);
      // Even if the user has turned off the visible mark.
      const aigc = marks.hasAiContent ? await queryAigcInfo(canvasId, format) : undefined;
      if (aigc) picture = new Blob([embedAigc(new Uint8Array(await picture.arrayBuffer()), aigc)]);
      const outputPath = joinPath(await temporaryFolder(), `nc_export_out_${Date.now()}.${extension}`);
      await writePassingFile(outputPath, picture);
      // Awaited, since the page removes the whole folder next.
      await removeFile(imagePath).catch(() => undefined);
      return { ok: true, outputPath, message: `导出${label}成功，已保存到本机` };
    } catch (error) {
      logTaggedError('原生设置业务桥', 'exportCanvasToAlbum', `导出失败 format=${label}`, error);
      return { ok: false, error: userMessage(error) ?? `导出${label}失败` };
    }
  },
};

/** Converts the picture and draws the marks. Returns it unchanged if it needs neither. */
async function composeExportWatermarks(
  source: Blob,
  format: ExportFormat,
  wanted: ExportMarks,
): Promise<Blob> {
  const { extension, type } = kinds[format];
  const marks = marksOf(wanted);
  const isMarked = Object.values(marks).some(Boolean);
  if (!isMarked && (await imageExtensionOf(source)) === extension) return source;
  const picture = await createImageBitmap(source);
  const context = new OffscreenCanvas(picture.width, picture.height).getContext('2d')!;
  if (format === 'jpeg') {
    // JPEG has no transparency, and would turn it black.
    context.fillStyle = '#fff';
    context.fillRect(0, 0, picture.width, picture.height);
  }
  context.drawImage(picture, 0, 0);
  picture.close();
  try {
    await drawShareMarks(context, marks);
  } catch (error) {
    AppLogger.warning(`[CanvasExportService] draw watermark failed error=${String(error)}`);
  }
  return context.canvas.convertToBlob({ type, quality: jpegQuality });
}

/** The "no AI" mark comes with the author's number, but never on a drawing made with AI. */
export function marksOf({
  hasAiContent,
  showAiWatermark = true,
  showAuthorWatermark,
}: ExportMarks): ShareMarks {
  return {
    ai: hasAiContent && showAiWatermark,
    noAi: showAuthorWatermark && !hasAiContent,
    number: showAuthorWatermark ? watermarkUserLabel() : '',
  };
}

/** The number by which others can find the signed-in user. */
function watermarkUserLabel(): string {
  const user = container.read(authControllerProvider).value?.user;
  return user?.zenvaId.trim() || (user?.id ? String(user.id) : '');
}
