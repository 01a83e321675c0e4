import { layerBox } from '../core/canvasRecords.ts';
import {
  fileExtension,
  fileExists,
  joinPath,
  readFile,
  removeFile,
  resolveStoredPath,
  writeFile,
} from '../core/files.ts';
import { textOrEmpty } from '../core/json.ts';
import { logTaggedError } from '../core/log.ts';
import { Controller, controllerProvider, family } from '../core/state.ts';
import { prepareForUpload } from '../data/upload.ts';
import { aiKeyOf, loadAiState, referenceFolderOf } from './aiState.ts';
import { uploadComfyImage } from './comfy.ts';
import { AiFailure } from './failure.ts';
import { hashOf } from './uploads.ts';

export const maxReferences = 9;

export interface ReferenceImage {
  readonly id: string;
  /** An absolute path. */
  readonly localPath: string;
  /** Set once the picture is uploaded. */
  readonly objectKey: string | undefined;
  /** 0 to 1 during the upload. */
  readonly uploadProgress: number | undefined;
  readonly uploadError: string | undefined;
}

interface References {
  readonly images: readonly ReferenceImage[];
  readonly isRestoring: boolean;
}

const tag = 'AI参考图';

/** Copies a picture into the canvas's folder. The same picture always gets the same id. */
export async function cacheReferenceImage(
  canvasId: string,
  file: Blob,
): Promise<Pick<ReferenceImage, 'id' | 'localPath'>> {
  // Converts formats that the service doesn't accept to JPEG.
  const picture = await prepareForUpload(file, { mayMove: false });
  const id = `${picture.size}_${hashOf(new Uint8Array(await picture.arrayBuffer())).padStart(8, '0')}`;
  const extension = picture.type.replace('image/', '').replace('jpeg', 'jpg');
  const localPath = joinPath(referenceFolderOf(canvasId), `${id}.${extension}`);
  // Don't overwrite a file that may be uploading.
  if (!(await fileExists(localPath))) await writeFile(localPath, picture);
  return { id, localPath };
}

/** The reference pictures of a canvas. They are copies, so the originals can be deleted. */
class ReferenceController extends Controller<References> {
  readonly #canvasId: string;
  readonly #uploads = new Map<string, Promise<void>>();
  #restoring: Promise<void> = Promise.resolve();

  constructor(canvasId: string) {
    super();
    this.#canvasId = canvasId;
  }

  override build(): References {
    this.#restoring = Promise.resolve().then(() => this.#restore());
    return { images: [], isRestoring: true };
  }

  async #restore(): Promise<void> {
    const { ref } = this;
    const images: ReferenceImage[] = [];
    try {
      const { referenceImages } = await loadAiState(this.#canvasId);
      for (const stored of referenceImages.slice(0, maxReferences)) {
        const [id, path] = [textOrEmpty(stored.id), textOrEmpty(stored.localPath)];
        const localPath = path && resolveStoredPath(path);
        if (!id || !localPath || !(await fileExists(localPath))) continue;
        const objectKey = textOrEmpty(stored.objectKey) || undefined;
        images.push({ id, localPath, objectKey, uploadProgress: undefined, uploadError: undefined });
      }
    } catch (error) {
      logTaggedError(tag, 'restore', `恢复参考图失败 canvasId=${this.#canvasId}`, error);
    }
    if (!ref.isCurrent) return;
    this.state = { images, isRestoring: false };
    for (const image of images) if (!image.objectKey) void this.#upload(image);
  }

  /** Adds as many pictures as there is room for, and returns how many couldn't be read. */
  async add(paths: readonly string[]): Promise<number> {
    const { ref } = this;
    await this.#restoring;
    let failed = 0;
    for (const path of paths.slice(0, maxReferences - this.state.images.length)) {
      try {
        const file = await readFile(path);
        if (!file?.size) throw new Error(`${path} is not there`);
        const { id, localPath } = await cacheReferenceImage(this.#canvasId, file);
        if (!ref.isCurrent) return failed;
        if (this.state.images.some((image) => image.id === id)) continue;
        const image = { id, localPath, objectKey: undefined, uploadProgress: 0, uploadError: undefined };
        this.#set([...this.state.images, image]);
        void this.#upload(image);
      } catch (error) {
        failed += 1;
        logTaggedError(tag, 'addFiles', `缓存参考图失败 canvasId=${this.#canvasId}`, error);
      }
    }
    return failed;
  }

  async remove(id: string): Promise<void> {
    const image = this.state.images.find((one) => one.id === id);
    if (!image) return;
    this.#set(this.state.images.filter((one) => one !== image));
    await removeFile(image.localPath).catch(() => undefined);
  }

  /** Returns the service's keys of all pictures. Waits for running uploads, and retries failed ones. */
  async keys(): Promise<readonly string[]> {
    await this.#restoring;
    for (const image of this.state.images) if (!image.objectKey) void this.#upload(image);
    await Promise.all(this.#uploads.values());
    return this.state.images.map(({ objectKey }) => {
      if (!objectKey) throw new AiFailure('仍有参考图未上传成功，请删除后重新添加');
      return objectKey;
    });
  }

  /** Called when the service has lost the pictures. The next run uploads them again. */
  forgetKeys(): void {
    this.#set(this.state.images.map((image) => ({ ...image, objectKey: undefined })));
  }

  #upload(image: ReferenceImage): Promise<void> {
    const running = this.#uploads.get(image.id);
    if (running) return running;
    const upload = this.#send(image).finally(() => this.#uploads.delete(image.id));
    this.#uploads.set(image.id, upload);
    return upload;
  }

  async #send({ id, localPath }: ReferenceImage): Promise<void> {
    const { ref } = this;
    const change = (change: Partial<ReferenceImage>) => {
      if (!ref.isCurrent) return;
      const images = this.state.images.map((image) => (image.id === id ? { ...image, ...change } : image));
      if (change.objectKey) this.#set(images);
      else this.state = { ...this.state, images };
    };
    change({ uploadProgress: 0, uploadError: undefined });
    try {
      const file = await readFile(localPath);
      if (!file) throw new Error(`${localPath} is not there`);
      const extension = fileExtension(localPath);
      const type = /png|webp/.exec(extension)?.[0] ?? 'jpeg';
      const picture = file.slice(0, file.size, `image/${type}`);
      const objectKey = await uploadComfyImage(picture, `reference_${id}.${type}`, {
        onProgress: (uploadProgress) => change({ uploadProgress }),
      });
      change({ objectKey, uploadProgress: undefined, uploadError: undefined });
    } catch (error) {
      logTaggedError(tag, 'upload', `参考图上传失败 imageId=${id}`, error);
      change({ uploadProgress: undefined, uploadError: '上传失败' });
    }
  }

  #set(images: readonly ReferenceImage[]): void {
    this.state = { ...this.state, images };
    const stored = images.map(({ id, localPath, objectKey }) => ({
      id,
      localPath,
      ...(objectKey && { objectKey }),
    }));
    layerBox
      .put(aiKeyOf(this.#canvasId, 'referenceImages'), stored)
      .catch((error: unknown) =>
        logTaggedError(tag, 'save', `保存参考图失败 canvasId=${this.#canvasId}`, error),
      );
  }
}

export const referenceImagesProvider = family((canvasId: string) =>
  controllerProvider('aiReferenceImages', () => new ReferenceController(canvasId)),
);
