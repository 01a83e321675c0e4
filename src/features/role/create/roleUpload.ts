import type { RoleForm } from '../../../community/roles/roleDrafts.ts';
import type { MediaAsset } from '../../../community/roles/roles.ts';
import { fileExtension, isLocalFile, readFile } from '../../../core/files.ts';
import type { JsonMap } from '../../../core/json.ts';
import { isOffline, networkControllerProvider } from '../../../data/network.ts';
import { container } from '../../../core/state.ts';
import { sendAll, UploadService, type RoleFile } from '../../../data/upload.ts';
import { Refusal } from '../../../ui/submit.ts';

/* What goes to the service when a role is saved. */

/** A file of the role that the storage doesn't have yet. */
interface WaitingFile {
  readonly path: string;
  readonly about: RoleFile;
  /** What changes in the form once the storage has it, under this key. */
  readonly take: (objectKey: string, form: RoleForm) => Partial<RoleForm>;
}

/** The files that are still to be sent, each once. */
function waitingFilesOf(form: RoleForm): readonly WaitingFile[] {
  const files: WaitingFile[] = [];
  const add = (path: string | null, objectKey: string | null, file: Omit<WaitingFile, 'path'>) => {
    if (path !== null && isLocalFile(path) && objectKey === null) files.push({ path, ...file });
  };
  for (const { id, type, source, objectKey, cover, coverObjectKey, durationSeconds } of form.mediaItems) {
    const change = (changes: Partial<MediaAsset>, { mediaItems }: RoleForm) => ({
      mediaItems: mediaItems.map((item) => (item.id === id ? { ...item, ...changes } : item)),
    });
    add(cover, coverObjectKey, {
      about: { kind: 'image' },
      take: (key, now) => change({ coverObjectKey: key }, now),
    });
    add(source, objectKey, {
      about: type === 'video' ? { kind: 'video', durationSeconds } : { kind: 'image' },
      take: (key, now) => change({ objectKey: key }, now),
    });
  }
  add(form.threeViewAsset, form.threeViewObjectKey, {
    about: { kind: 'three_view' },
    take: (threeViewObjectKey) => ({ threeViewObjectKey }),
  });
  add(form.avatarUrl, form.avatarObjectKey, {
    about: { kind: 'avatar' },
    take: (avatarObjectKey) => ({ avatarObjectKey }),
  });
  return files;
}

export type OnUploadProgress = (share: number, done: number, total: number) => void;

/** Sends the files of a role that aren't up yet; each changes the form as soon as it has arrived. */
export async function uploadFilesOf(
  form: RoleForm,
  onSent: (change: (form: RoleForm) => Partial<RoleForm>) => void,
  onProgress: OnUploadProgress,
): Promise<void> {
  const files = await Promise.all(
    waitingFilesOf(form).map(async (waiting) => {
      const file = await readFile(waiting.path);
      if (!file) throw new Refusal('有图片或视频已不在设备上，请重新选择');
      return { ...waiting, file: waiting.about.kind === 'video' ? typedFilm(file) : file };
    }),
  );
  const size = files.reduce((sum, { file }) => sum + file.size, 0);
  const shares = new Map<string, number>();
  let done = 0;
  let shownAt = 0;
  const show = () => {
    shownAt = performance.now();
    const sent = files.reduce((sum, { path, file }) => sum + file.size * (shares.get(path) ?? 0), 0);
    onProgress(sent / size, done, files.length);
  };
  show();
  const send = async ({ path, file, about, take }: (typeof files)[number]) => {
    const { objectKey } = await UploadService.uploadRoleFile(about, file, (share) => {
      shares.set(path, share);
      if (performance.now() - shownAt >= 100) show();
    });
    done += 1;
    onSent((now) => take(objectKey, now));
    show();
  };
  try {
    await sendAll(files, send);
  } catch (error) {
    if (!isOffline(container.read(networkControllerProvider))) throw error;
    throw new Refusal('网络连接已断开，恢复后再次保存会接着上传');
  }
}

/** Not every browser knows the films of phones by the names of their files. */
function typedFilm(file: File): Blob {
  const type = fileExtension(file.name) === '.mov' ? 'video/quicktime' : 'video/mp4';
  return file.slice(0, file.size, type);
}

/** What the service gets; all files are up. The picture that stands for the role comes first. */
export function requestBodyOf(form: RoleForm): JsonMap {
  const items = form.mediaItems.map((item) => ({
    objectKey: item.objectKey,
    ...(item.coverObjectKey !== null && { coverObjectKey: item.coverObjectKey }),
    mediaType: item.type as string,
    source: item.uploadSource,
    width: item.width || undefined,
    height: item.height || undefined,
    durationSeconds: item.durationSeconds || undefined,
  }));
  const views = form.threeViewAsset
    ? [{ objectKey: form.threeViewObjectKey, mediaType: 'three_view', source: form.threeViewSource }]
    : [];
  const main = items.find(({ mediaType }) => mediaType === 'image');
  const media = main ? [main, ...items.filter((item) => item !== main), ...views] : [...views, ...items];
  return {
    name: form.name.trim(),
    oneLiner: form.intro.trim(),
    description: form.setting.trim(),
    privacy: form.isPrivate ? 'private' : 'public',
    cocreateEnabled: form.isCocreateEnabled,
    media: media.map((item, sortOrder) => ({ ...item, sortOrder })),
    requestId: form.requestId ?? undefined,
    avatarObjectKey: form.avatarObjectKey ?? '',
  };
}
