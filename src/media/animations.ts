import { readFile } from '../core/files.ts';
import { maxUntouchedBytes } from '../data/uploadLimits.ts';
import { showOverlayToast } from '../ui/notices.tsx';

/** Animated GIF, WebP and PNG files say so near their beginning. */
const animation = /^(GIF8.*NETSCAPE2\.0|RIFF.{4}WEBPVP8X.*ANIM|.PNG.*acTL)/s;
const beginning = 4096;

/** Tells the user about chosen animations that others will see as still pictures. */
export async function tellStillPictures(paths: readonly string[], isCropped = false): Promise<void> {
  for (const path of paths) {
    const file = await readFile(path);
    if (!file || (!isCropped && file.size < maxUntouchedBytes)) continue;
    const start = await file.slice(0, beginning).arrayBuffer();
    if (!animation.test(new TextDecoder('latin1').decode(start))) continue;
    showOverlayToast(isCropped ? '动图裁剪后会变为静态图片' : '超过1MB的动图会变为静态图片');
    return;
  }
}
