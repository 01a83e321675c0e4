import { fileExtension, readFile } from '../src/core/files.ts';
import type { GalleryMethods, PickedFile, PickRequest } from '../src/core/gallery.ts';
import { formatDateTime } from '../src/core/format.ts';
import type { ChannelEnd } from '../src/core/host.ts';
import { chooseFiles, keepCopy } from './chooseFiles.ts';
import { offerDownload } from './download.ts';

/** The album of a browser: its file chooser, and the downloads. */
export function answerGallery(host: ChannelEnd): void {
  host.channel<object, GalleryMethods>('zenva.art/gallery').answer({
    requestAccess: () => true,
    pick,
    putImage: ({ path }) => save(path),
    putVideo: ({ path }) => save(path),
    openSettings: () => undefined,
  });
}

async function save(path: string): Promise<void> {
  const file = await readFile(path);
  if (!file) throw new Error(`${path} is not there`);
  await offerDownload(file, `Zenvo_${timeStamp(new Date())}${fileExtension(path)}`);
}

/** As cameras name their pictures. */
function timeStamp(date: Date): string {
  const [day, time] = formatDateTime(date).split(/[T ]/) as [string, string];
  return `${day}_${time.slice(0, 8)}`.replaceAll(/[-:]/g, '');
}

async function pick({ maxCount, allowsVideos, folder }: PickRequest): Promise<readonly PickedFile[]> {
  const chosen = (await chooseFiles(maxCount, allowsVideos ? 'image/*,video/*' : 'image/*')).slice(
    0,
    maxCount,
  );
  const picked: PickedFile[] = [];
  for (const file of chosen) picked.push(await keepCopy(file, folder));
  return picked;
}
