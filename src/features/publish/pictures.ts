import type { OpenDraft } from '../../community/drafts.ts';
import { isImage, type Post, type PublishBlock } from '../../community/works/post.ts';
import { isLocalFile, openTemporaryFolder, readFile, writeFile } from '../../core/files.ts';
import { AppLogger } from '../../core/log.ts';
import { containsAigcMetadata } from '../../media/aigcReader.ts';
import { fetchPicture, imageExtensionOf } from '../../media/pictureBytes.ts';

/** The limit of the service. */
const maxBytes = 50 * 1024 ** 2;

const downloadTimeoutMs = 15_000;

/** Finds what is wrong with a picture, or else its size and whether an AI made it. */
export async function inspectPicture(path: string, needsSize: boolean) {
  const file = await readFile(path);
  if (!file) return { problem: '图片已丢失' };
  if (file.size > maxBytes) return { problem: '图片超过50MB' };
  if (!needsSize) return {};
  const picture = await createImageBitmap(file).catch(() => undefined);
  if (!picture) return { problem: '无法识别的图片' };
  const { width: coverWidth, height: coverHeight } = picture;
  picture.close();
  return {
    size: { coverWidth, coverHeight },
    isAi: await containsAigcMetadata(file),
  };
}

/** Copies pictures from the web into the draft, so that it outlives their URLs. */
export async function withDownloadedPictures(post: Post, draft: OpenDraft): Promise<Post> {
  const downloaded = async (block: PublishBlock) =>
    isImage(block) && !isLocalFile(block.imagePath)
      ? { ...block, imagePath: await download(block.imagePath, draft) }
      : block;
  return { ...post, blocks: await Promise.all(post.blocks.map(downloaded)) };
}

/** Resolves to the path in the draft, or to the URL if the download fails. */
async function download(url: string, draft: OpenDraft): Promise<string> {
  const folder = await openTemporaryFolder();
  try {
    const picture = await fetchPicture(url, downloadTimeoutMs);
    const path = `${folder.path}/picture.${await imageExtensionOf(picture)}`;
    await writeFile(path, picture);
    return await draft.keepFile(path);
  } catch (error) {
    AppLogger.warning(`[草稿图片][DraftImageService] 网络图片下载失败，将降级保留原 URL: ${String(error)}`);
    return url;
  } finally {
    await folder.release();
  }
}
