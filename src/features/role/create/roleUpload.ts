import type { RoleForm } from '../../../community/roles/roleDrafts.ts';
import type { MediaAsset } from '../../../community/roles/roles.ts';
import { fileExtension, isLocalFile, readFile } from '../../../core/files.ts';
import type { JsonMap } from '../../../core/json.ts';
import { Problem } from '../../../core/problem.ts';
import { isOffline, networkControllerProvider } from '../../../data/network.ts';
import { container } from '../../../core/state.ts';
import { sendAll, UploadService, type RoleFile } from '../../../data/upload.ts';

/* Sends a role and its files to the service. */

interface PendingFile {
  readonly path: string;
  readonly about: RoleFile;
  /** Adds the key of the uploaded file to the form. */
  readonly apply: (objectKey: string, form: RoleForm) => Partial<RoleForm>;
}

function pendingFilesOf(form: RoleForm): readonly PendingFile[] {
  const files: PendingFile[] = [];
  const add = (path: string | null, objectKey: string | null, file: Omit<PendingFile, 'path'>) => {
    if (path !== null && isLocalFile(path) && objectKey === null) files.push({ path, ...file });
  };
  for (const { id, type, source, objectKey, cover, coverObjectKey, durationSeconds } of form.mediaItems) {
    const change = (changes: Partial<MediaAsset>, { mediaItems }: RoleForm) => ({
      mediaItems: mediaItems.map((item) => (item.id === id ? { ...item, ...changes } : item)),
    });
    add(cover, coverObjectKey, {
      about: { kind: 'image' },
      apply: (key, now) => change({ coverObjectKey: key }, now),
    });
    add(source, objectKey, {
      about: type === 'video' ? { kind: 'video', durationSeconds } : { kind: 'image' },
      apply: (key, now) => change({ objectKey: key }, now),
    });
  }
  add(form.threeViewAsset, form.threeViewObjectKey, {
    about: { kind: 'three_view' },
    apply: (threeViewObjectKey) => ({ threeViewObjectKey }),
  });
  add(form.avatarUrl, form.avatarObjectKey, {
    about: { kind: 'avatar' },
    apply: (avatarObjectKey) => ({ avatarObjectKey }),
  });
  return files;
}

/** Forgets the keys of all files that are still on this device, so that they are uploaded again. */
export function withoutUploads(form: RoleForm): Partial<RoleForm> {
  const keyOf = (path: string | null, key: string | null) => (path && isLocalFile(path) ? null : key);
  return {
    mediaItems: form.mediaItems.map((item) => ({
      ...item,
      objectKey: keyOf(item.source, item.objectKey),
      coverObjectKey: keyOf(item.cover, item.coverObjectKey),
    })),
    threeViewObjectKey: keyOf(form.threeViewAsset, form.threeViewObjectKey),
    avatarObjectKey: keyOf(form.avatarUrl, form.avatarObjectKey),
  };
}

export type OnUploadProgress = (share: number, done: number, total: number) => void;

/** Uploads the missing files. Reports each one at once, so that a retry can skip it. */
export async function uploadFilesOf(
  form: RoleForm,
  onSent: (change: (form: RoleForm) => Partial<RoleForm>) => void,
  onProgress: OnUploadProgress,
): Promise<void> {
  const files = await Promise.all(
    pendingFilesOf(form).map(async (pending) => {
      const file = await readFile(pending.path);
      if (!file) throw new Problem('有图片或视频已不在设备上，请重新选择');
      return { ...pending, file: pending.about.kind === 'video' ? withVideoType(file) : file };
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
  const send = async ({ path, file, about, apply }: (typeof files)[number]) => {
    const { objectKey } = await UploadService.uploadRoleFile(about, file, (share) => {
      shares.set(path, share);
      if (performance.now() - shownAt >= 100) show();
    });
    done += 1;
    onSent((now) => apply(objectKey, now));
    show();
  };
  try {
    await sendAll(files, send);
  } catch (error) {
    if (!isOffline(container.read(networkControllerProvider))) throw error;
    throw new Problem('网络连接已断开，恢复后再次保存会接着上传');
  }
}

/** Some browsers don't recognise ".mov" files. */
function withVideoType(file: File): Blob {
  const type = fileExtension(file.name) === '.mov' ? 'video/quicktime' : 'video/mp4';
  return file.slice(0, file.size, type);
}

/** Needs the keys of all files. The service uses the first picture as the cover. */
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
