import type { OpenDraft } from '../../community/drafts.ts';
import { isImage, type Post, type PublishBlock } from '../../community/works/post.ts';
import { isLocalFile, openTemporaryFolder, readFile, writeFile } from '../../core/files.ts';
import { AppLogger } from '../../core/log.ts';
import { containsAigcMetadata } from '../../media/aigcReader.ts';
import { fetchPicture, imageExtensionOf } from '../../media/pictureBytes.ts';

/** In bytes; the service takes no more. */
const largestPicture = 50 * 1024 ** 2;

/** An address that doesn't answer stays in the draft; in milliseconds. */
const downloadTime = 15_000;

/** What keeps a picture from being published, or how large it is and whether an AI has made it. */
export async function examine(path: string, needsSize: boolean) {
  const file = await readFile(path);
  if (!file) return { problem: '图片已丢失' };
  if (file.size > largestPicture) return { problem: '图片超过50MB' };
  if (!needsSize) return {};
  const picture = await createImageBitmap(file).catch(() => undefined);
  if (!picture) return { problem: '无法识别的图片' };
  const { width: coverWidth, height: coverHeight } = picture;
  picture.close();
  return { size: { coverWidth, coverHeight }, isAi: await containsAigcMetadata(file) };
}

/** The post with its pictures in the draft, as far as they can be had. */
export async function withOwnPictures(post: Post, draft: OpenDraft): Promise<Post> {
  const bring = async (block: PublishBlock) =>
    isImage(block) && !isLocalFile(block.imagePath)
      ? { ...block, imagePath: await download(block.imagePath, draft) }
      : block;
  return { ...post, blocks: await Promise.all(post.blocks.map(bring)) };
}

/** Brings a picture to the draft; its address stays where that fails. */
async function download(url: string, draft: OpenDraft): Promise<string> {
  const folder = await openTemporaryFolder();
  try {
    const picture = await fetchPicture(url, downloadTime);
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
