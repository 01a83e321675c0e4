import { MdCheckCircle, MdError, MdImage, MdPlayArrow } from 'react-icons/md';
import { threeViewPage } from '../../../community/pageLinks.ts';
import type { MediaAsset, MediaOrigin } from '../../../community/roles/roles.ts';
import { TrackingService } from '../../../core/analytics.ts';
import { readFile } from '../../../core/files.ts';
import { cropAvatarImage, cropRoleImage } from '../../../media/cropImage.tsx';
import { chooseImages, pickFromAlbum } from '../../../media/pickMedia.ts';
import { pickFromStudio } from '../../../media/studioPicks.ts';
import { AppCachedImage } from '../../../ui/AppImage.tsx';
import { showConfirmDialog, showUploadSourceSheet } from '../../../ui/dialogs.tsx';
import { showFailure, showOverlayToast } from '../../../ui/notices.tsx';
import { unfocus } from '../../../ui/theme.ts';
import { checkMedia, newMedia, readPictureFacts, type CheckedMedia } from './mediaRules.ts';
import styles from './pickRoleMedia.module.css';
import type { RoleEditor } from './roleEditor.ts';
import { addMedia, applyThreeViewImage, freeMediaSlots, setAvatar, setVideoCover } from './roleMediaEdits.ts';
import { picturesIn } from './threeView.ts';

/* Lets the user add pictures and videos to a role. */

/** Blocks saving the role while media are being added. */
async function whileProcessing(editor: RoleEditor, action: () => Promise<unknown>): Promise<void> {
  editor.setMediaProcessing(true);
  try {
    await action();
  } catch (error) {
    showFailure('素材没有添加', error);
  } finally {
    editor.setMediaProcessing(false);
  }
}

const tellFull = ({ state }: RoleEditor) =>
  showOverlayToast(`当前最多可上传${state.maximumMediaCount}个媒体`);

export async function addRoleMedia(editor: RoleEditor): Promise<void> {
  unfocus();
  if (freeMediaSlots(editor) === 0) tellFull(editor);
  else {
    await showUploadSourceSheet({
      onStudio: () => addFromStudio(editor),
      onAlbum: () => addFromAlbum(editor),
    });
  }
}

async function addFromStudio(editor: RoleEditor): Promise<void> {
  const picks = await pickFromStudio({ maxCount: freeMediaSlots(editor) });
  const items = picks.map(({ path, width, height }) => ({ ...newMedia(path, 'studio'), width, height }));
  if (items.length > 0) await whileProcessing(editor, () => addAll(editor, items));
}

async function addFromAlbum(editor: RoleEditor): Promise<void> {
  const files = await pickFromAlbum(freeMediaSlots(editor), true);
  if (files.length === 0) return;
  let choosesAgain = false;
  await whileProcessing(editor, async () => {
    const checked: CheckedMedia[] = [];
    for (const file of files) checked.push(await checkMedia(file));
    const items = checked.flatMap(({ item }) => item ?? []);
    if (items.length < files.length && !(await confirmChecked(checked))) return;
    if (items.length > 0) await addAll(editor, items);
    else choosesAgain = true;
  });
  if (choosesAgain) await addFromAlbum(editor);
}

/** The first picture becomes the cover of the role, so the user crops it first. */
async function addAll(editor: RoleEditor, items: readonly MediaAsset[]): Promise<void> {
  const main = items.find(({ type }) => type === 'image');
  const isFirst = !editor.state.mediaItems.some(({ type }) => type === 'image');
  let taken = items;
  if (main && isFirst) {
    const source = await cropRoleImage(main.source);
    if (source === undefined) return;
    const cropped = { ...main, source, ...(await readPictureFacts((await readFile(source))!)) };
    taken = items.map((item) => (item === main ? cropped : item));
  }
  const isAll = await addMedia(editor, taken);
  if (!isAll) tellFull(editor);
  const kind = items.some(({ type }) => type === 'video') ? 'mixed' : 'image';
  report(items.length, kind, isAll ? undefined : 'media_limit');
}

function report(count: number, mediaType: 'mixed' | 'image' | 'three_view', errorCode?: string): void {
  for (let sent = 0; sent < count; sent += 1) {
    TrackingService.track('role_media_upload_result', {
      media_type: mediaType,
      file_size_bucket: 'unknown',
      duration_bucket: 'not_applicable',
      result: errorCode ? 'partial' : 'success',
      error_code: errorCode ?? null,
    });
  }
}

export async function chooseThreeView(editor: RoleEditor): Promise<void> {
  unfocus();
  const take = (path: string, origin: MediaOrigin) =>
    whileProcessing(editor, async () => {
      await applyThreeViewImage(editor, path, origin);
      report(1, 'three_view');
    });
  await showUploadSourceSheet({
    async onStudio() {
      const [pick] = await pickFromStudio({ maxCount: 1, isSingle: true });
      if (pick) await take(pick.path, 'studio');
    },
    async onAlbum() {
      const path = await pickPicture();
      if (path) await take(path, 'upload');
    },
    async onGenerate() {
      const { name, mediaItems } = editor.state;
      if (picturesIn(mediaItems).length === 0) return showOverlayToast('请先添加角色形象图片');
      const path = await threeViewPage.open({ 'role-name': name.trim() }, mediaItems);
      if (path) await take(path, 'generated');
    },
  });
}

export async function chooseCover(editor: RoleEditor, { id }: MediaAsset): Promise<void> {
  unfocus();
  const path = await pickPicture({ allowsSmall: true });
  if (path) await whileProcessing(editor, () => setVideoCover(editor, id, path));
}

async function pickPicture(rules?: Parameters<typeof checkMedia>[1]): Promise<string | undefined> {
  const [file] = await pickFromAlbum(1);
  const checked = file && (await checkMedia(file, rules));
  if (checked?.reason) showOverlayToast(checked.reason);
  return checked?.item?.source;
}

export async function chooseAvatar(editor: RoleEditor): Promise<void> {
  unfocus();
  const [path] = await chooseImages(1);
  const cropped = path && (await cropAvatarImage(path));
  if (cropped) await whileProcessing(editor, () => setAvatar(editor, cropped));
}

/** Shows why files were refused. Resolves to whether to continue with the others, or to choose again if none are left. */
async function confirmChecked(checked: readonly CheckedMedia[]): Promise<boolean> {
  const passed = checked.filter(({ item }) => item).length;
  const isConfirmed = await showConfirmDialog({
    title: '素材检查结果',
    contentView: (
      <div className={styles.checks}>
        <p>
          <b>{passed}个通过</b> · <b data-failed="">{checked.length - passed}个不合格</b>
        </p>
        <ul>
          {checked.map((entry, index) => (
            <CheckedRow key={index} {...entry} />
          ))}
        </ul>
      </div>
    ),
    confirmText: passed > 0 ? `添加${passed}个素材` : '重新选择',
    cancelButtonType: 'light',
    maxWidth: 340,
    barrierDismissible: false,
  });
  return isConfirmed === true;
}

function CheckedRow({ name, detail, isVideo, picture, item, reason }: CheckedMedia) {
  return (
    <li>
      <span className={styles.picture}>
        {picture ? <AppCachedImage url={picture} decodeWidth={160} /> : <MdImage />}
        {isVideo && picture && <MdPlayArrow />}
      </span>
      <span className={styles.about}>
        <span>{name}</span>
        <small>{detail}</small>
        {reason && <small data-failed="">{reason}</small>}
      </span>
      <b data-failed={item ? undefined : ''}>
        {item ? <MdCheckCircle /> : <MdError />}
        {item ? '通过' : '不合格'}
      </b>
    </li>
  );
}
