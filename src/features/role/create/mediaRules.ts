import type { MediaAsset } from '../../../community/roles/roles.ts';
import { fileExtension, readFile, writeFile } from '../../../core/files.ts';
import { formatByteSize } from '../../../core/format.ts';
import type { PickedFile } from '../../../core/host/gallery.ts';
import { AppLogger } from '../../../core/log.ts';
import { readVideoInfo } from '../../../media/videoInfo.ts';
import { isReadable, temporaryFolder } from '../../../media/pickMedia.ts';

/* Checks pictures and videos before they are added to a role. */

const megabyte = 1024 ** 2;
const rules = {
  image: {
    endings: ['.jpg', '.jpeg', '.png', '.webp'],
    types: ['image/jpeg', 'image/png', 'image/webp'],
    formatText: '图片仅支持 JPG、JPEG、PNG、WebP 格式',
    size: 20 * megabyte,
    sizeText: '单张图片不能超过20MB',
  },
  video: {
    endings: ['.mp4', '.mov'],
    types: ['video/mp4', 'video/quicktime'],
    formatText: '视频仅支持 MP4、MOV 格式',
    size: 100 * megabyte,
    sizeText: '单个视频不能超过100MB',
  },
};
const minSidePx = 720;
const coverSize = { width: 720, height: 960 };

/** Contains either an `item` to add, or the `reason` why the file was refused. */
export interface CheckedMedia {
  readonly name: string;
  /** File size and dimensions, for display. */
  readonly detail: string;
  readonly isVideo: boolean;
  /** The path of a preview, if the file is readable. */
  readonly picture?: string;
  readonly item?: MediaAsset;
  readonly reason?: string;
}

/** `allowsSmall` is for video covers. */
export async function checkMedia(
  { path, name, type }: PickedFile,
  { allowsSmall = false } = {},
): Promise<CheckedMedia> {
  const ending = fileExtension(name);
  const isVideo = type.startsWith('video/') || rules.video.endings.includes(ending);
  const rule = isVideo ? rules.video : rules.image;
  const about = { name, isVideo };
  try {
    const file = await readFile(path);
    if (!file) return { ...about, detail: '', reason: '媒体文件读取失败，请重试' };
    const size = formatByteSize(file.size);
    const refusal = refusalOf(file, type, ending, rule);
    const reading = isVideo ? readVideoFacts(file) : readPictureFacts(file);
    // Refused files show a preview too, if the browser can open them.
    const facts = refusal ? await reading.catch(() => undefined) : await reading;
    if (!facts) return { ...about, detail: size, reason: refusal! };
    const { width, height } = facts;
    const known = { ...about, detail: `${size} · ${width}×${height}`, picture: facts.cover || path };
    const problem = refusal ?? problemOf(facts, isVideo, allowsSmall);
    const reason = problem ?? (isVideo || (await isReadable(file)) ? undefined : '无法读取图片');
    return reason ? { ...known, reason } : { ...known, item: { ...newMedia(path, 'upload'), ...facts } };
  } catch (error) {
    AppLogger.error('[角色媒体选择][checkMedia] 校验媒体失败', error);
    return { ...about, detail: '', reason: '媒体处理失败，请重试' };
  }
}

/** Checks what is known without opening the file. */
function refusalOf(
  { size }: Blob,
  type: string,
  ending: string,
  rule: (typeof rules)['image'],
): string | undefined {
  if (type !== '' && !/^(image|video)\//.test(type)) return '仅支持上传图片或视频';
  if (!rule.endings.includes(ending) && !rule.types.includes(type)) return rule.formatText;
  return size > rule.size ? rule.sizeText : undefined;
}

export function newMedia(source: string, uploadSource: MediaAsset['uploadSource']): MediaAsset {
  return {
    id: crypto.randomUUID(),
    type: 'image',
    source,
    uploadSource,
    cover: '',
    objectKey: null,
    coverObjectKey: null,
    width: 0,
    height: 0,
    durationSeconds: 0,
  };
}

type Facts = Pick<MediaAsset, 'type' | 'cover' | 'width' | 'height' | 'durationSeconds'>;

function problemOf({ width, height, durationSeconds }: Facts, isVideo: boolean, allowsSmall: boolean) {
  const isSmall = Math.min(width, height) < minSidePx;
  if (!isVideo) return isSmall && !allowsSmall ? '图片最短边不能低于720px' : undefined;
  if (durationSeconds < 1 || durationSeconds > 15) return '视频时长需为1-15秒';
  return isSmall ? '视频分辨率不能低于720p' : undefined;
}

/** An `img` element reads the size without decoding the pixels, which matters for a dozen large photos at once. */
export async function readPictureFacts(file: Blob): Promise<Facts> {
  const url = URL.createObjectURL(file);
  try {
    const { naturalWidth: width, naturalHeight: height } = await new Promise<HTMLImageElement>(
      (resolve, reject) => {
        const picture = new Image();
        picture.addEventListener('load', () => resolve(picture));
        picture.addEventListener('error', () => reject(new Error('The picture does not open')));
        picture.src = url;
      },
    );
    return { type: 'image', cover: '', width, height, durationSeconds: 0 };
  } finally {
    URL.revokeObjectURL(url);
  }
}

async function readVideoFacts(file: Blob): Promise<Facts> {
  const { width, height, duration, picture } = await readVideoInfo(file, coverSize);
  const cover = `${await temporaryFolder()}/cover_${crypto.randomUUID()}.jpg`;
  await writeFile(cover, picture);
  return { type: 'video', cover, width, height, durationSeconds: Math.floor(duration) };
}
