import { useRef, type KeyboardEvent } from 'react';
import { MdAdd, MdAddAPhoto, MdClose, MdPlayArrow } from 'react-icons/md';
import type { MediaAsset } from '../../../community/roles/roles.ts';
import { openMediaViewer } from '../../../media/MediaViewer.tsx';
import { AppButton } from '../../../ui/AppButton.tsx';
import { AppCachedImage } from '../../../ui/AppImage.tsx';
import { useSelected } from '../../../ui/hooks.ts';
import { useLineSorting } from '../../../ui/lineSorting.ts';
import { LoadingSpinner } from '../../../ui/LoadingSpinner.tsx';
import { openRoleMediaPreview } from '../detail/sharing.ts';
import { newMedia } from './mediaRules.ts';
import { addRoleMedia, chooseAvatar, chooseCover, chooseThreeView } from './pickRoleMedia.tsx';
import {
  roleEditorControllerProvider,
  type RoleEditor,
  type RoleEditorKey,
  type RoleEditorState,
} from './roleEditor.ts';
import { clearThreeView, moveMedia, removeMedia } from './roleMediaEdits.ts';
import styles from './RoleMedia.module.css';

interface SectionProps {
  readonly target: RoleEditorKey;
  readonly editor: RoleEditor;
}

const avatarOf = ({ avatarUrl }: RoleEditorState) => avatarUrl;
const mediaOf = ({ mediaItems }: RoleEditorState) => mediaItems;
const maxCountOf = ({ maximumMediaCount }: RoleEditorState) => maximumMediaCount;
const isBusy = ({ isMediaProcessing }: RoleEditorState) => isMediaProcessing;
const threeViewOf = ({ threeViewAsset }: RoleEditorState) => threeViewAsset;

export function AvatarSection({ target, editor }: SectionProps) {
  const url = useSelected(roleEditorControllerProvider(target), avatarOf);
  const choose = () => void chooseAvatar(editor);
  const show = () => url && openMediaViewer({ media: [{ type: 'image', source: url }] });
  return (
    <div className={styles.avatar}>
      <button
        className={styles.portrait}
        aria-label={url ? '预览角色头像' : '选择角色头像'}
        onClick={url ? show : choose}
      >
        {url ? <AppCachedImage key={url} url={url} decodeWidth={360} /> : <MdAdd />}
      </button>
      <button className={styles.badge} aria-label={url ? '修改角色头像' : '选择角色头像'} onClick={choose}>
        <MdAddAPhoto />
      </button>
    </div>
  );
}

export function MediaSection({ target, editor }: SectionProps) {
  const provider = roleEditorControllerProvider(target);
  const media = useSelected(provider, mediaOf);
  const maxCount = useSelected(provider, maxCountOf);
  const isProcessing = useSelected(provider, isBusy);
  const strip = useRef<HTMLDivElement>(null);
  useLineSorting(strip, { axis: 'x', onMove: (id, to) => moveMedia(editor, id, to) });
  /** Sorts with Alt and the arrow keys. */
  const moveByKey = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    const id = (event.target as Element).closest<HTMLElement>('[data-key]')?.dataset.key;
    if (!event.altKey || step === undefined || id === undefined) return;
    event.preventDefault();
    const to = media.findIndex((item) => item.id === id) + step;
    if (to >= 0 && to < media.length) moveMedia(editor, id, to);
  };
  const main = media.find(({ type }) => type === 'image');
  return (
    <section>
      <h2 className={styles.title}>
        {`角色形象图（${media.length}/${maxCount}）`}
        {media.length > 1 && <small>长按拖动排序</small>}
      </h2>
      <div className={styles.card}>
        <p className={styles.hint}>可上传图片或视频，视频时长不超过15s</p>
        <div ref={strip} className={styles.strip} onKeyDown={moveByKey}>
          {media.map((item, index) => (
            <div key={item.id} className={styles.tile} data-key={item.id}>
              <button
                className={styles.open}
                aria-label={`查看第${index + 1}个素材`}
                onClick={() => openRoleMediaPreview({ roleId: target.roleId, media }, index)}
              >
                <MediaPicture item={item} />
              </button>
              {item === main && <span className={styles.main}>主图</span>}
              {item.type === 'video' && (
                <button
                  className={styles.cover}
                  aria-label={item.cover ? '更换视频封面' : '设置视频封面'}
                  disabled={isProcessing}
                  onClick={() => void chooseCover(editor, item)}
                >
                  {item.cover ? '更换封面' : '设置封面'}
                </button>
              )}
              <RemoveButton onTap={() => removeMedia(editor, item.id)} />
            </div>
          ))}
          {(media.length < maxCount || isProcessing) && (
            <button
              className={styles.add}
              aria-label="添加角色形象图"
              disabled={isProcessing}
              onClick={() => void addRoleMedia(editor)}
            >
              {isProcessing ? <LoadingSpinner label="图片处理中" /> : <MdAdd />}
            </button>
          )}
        </div>
      </div>
    </section>
  );
}

function MediaPicture({ item: { type, source, cover, durationSeconds } }: { readonly item: MediaAsset }) {
  const picture = type === 'video' ? cover : source;
  return (
    <>
      {picture !== '' && <AppCachedImage url={picture} decodeWidth={420} />}
      {type === 'video' && (
        <span className={styles.video}>
          <MdPlayArrow />
          {durationSeconds > 0 && `${durationSeconds}s`}
        </span>
      )}
    </>
  );
}

const RemoveButton = ({ onTap }: { readonly onTap: () => void }) => (
  <button className={styles.remove} aria-label="删除" data-stays onClick={onTap}>
    <MdClose />
  </button>
);

interface ThreeViewProps extends SectionProps {
  /** Opens a canvas where the AI draws the views. */
  readonly onGenerate: () => unknown;
}

/** One picture that shows the role from the front, the side and the back. */
export function ThreeViewSection({ target, editor, onGenerate }: ThreeViewProps) {
  const provider = roleEditorControllerProvider(target);
  const url = useSelected(provider, threeViewOf);
  const media = useSelected(provider, mediaOf);
  const isProcessing = useSelected(provider, isBusy);
  const show = (source: string) =>
    openRoleMediaPreview({ roleId: target.roleId, media: [newMedia(source, 'upload')] }, 0);
  return (
    <section>
      <h2 className={styles.title}>人设三视图</h2>
      <div className={styles.card}>
        <p className={styles.hint}>提交角色前必须上传标准正面、侧面和背面设定图</p>
        {url ? (
          <div className={styles.views}>
            <button className={styles.open} aria-label="查看人设三视图" onClick={() => show(url)}>
              <AppCachedImage key={url} url={url} fit="contain" />
            </button>
            {!media.some(({ type }) => type === 'image') && <span className={styles.main}>主图</span>}
            <RemoveButton onTap={() => clearThreeView(editor)} />
          </div>
        ) : (
          <button
            className={`${styles.views} ${styles.add}`}
            aria-label="添加人设三视图"
            disabled={isProcessing}
            onClick={() => void chooseThreeView(editor)}
          >
            <MdAdd />
          </button>
        )}
        <div className={styles.generate}>
          <span>由ZenvoAI生成三视图</span>
          <AppButton width={92} height={36} fontSize={14} enabled={!isProcessing} onTap={onGenerate}>
            去生成
          </AppButton>
        </div>
      </div>
    </section>
  );
}
