import { useEffect, useState } from 'react';
import * as v from 'valibot';
import { useFormKeys, usePersistedText } from '../account/persistedText.ts';
import {
  fileExtension,
  fileName,
  isLocalFile,
  joinPath,
  readBytes,
  writePassingFile,
} from '../core/files.ts';
import { StorageBox } from '../core/storage.ts';
import { temporaryFolder } from './pickMedia.ts';

/** A picture as records keep it: its URL, or the file itself, since chosen files are deleted with their tab. */
export const storedPicture = v.union([v.string(), v.instance(File)]);

type StoredPicture = v.InferOutput<typeof storedPicture>;

export function packPictures(images: readonly string[]): Promise<StoredPicture[]> {
  return Promise.all(
    images.map(async (image) => {
      const bytes = isLocalFile(image) ? await readBytes(image) : undefined;
      // A record would only refer to the file itself, and lose it with the tab.
      return bytes ? new File([bytes], fileName(image)) : image;
    }),
  );
}

/** Resolves to URLs and file paths. */
export function unpackPictures(pictures: readonly StoredPicture[]): Promise<string[]> {
  return Promise.all(
    pictures.map(async (picture) => {
      if (typeof picture === 'string') return picture;
      const name = `${crypto.randomUUID()}${fileExtension(picture.name)}`;
      const path = joinPath(await temporaryFolder(), name);
      await writePassingFile(path, picture);
      return path;
    }),
  );
}

const box = new StorageBox('unsent_pictures');

/** Reads and writes one after the other: reading the files takes a while. */
let lastAccess: Promise<unknown> = Promise.resolve();

function inOrder<T>(access: () => Promise<T>): Promise<T | undefined> {
  const result = lastAccess.then(access).catch(() => undefined);
  lastAccess = result;
  return result;
}

const maxAgeMs = 30 * 24 * 60 * 60_000;

/** Deletes old pictures of other forms. */
async function removeOld(openForm: readonly string[]): Promise<void> {
  const isOld = (picture: unknown) => picture instanceof File && Date.now() - picture.lastModified > maxAgeMs;
  const old = (await box.entries()).filter(
    ([key, pictures]) => !openForm.includes(key) && Array.isArray(pictures) && pictures.some(isOld),
  );
  await box.change(Object.fromEntries(old.map(([key]) => [key, undefined])));
}

/**
 * The text and pictures of a form. Both stay on the device until `forget`, however the form closes; pictures for a
 * month.
 */
export function usePersistedForm(form: string) {
  const [own, guest] = useFormKeys(form);
  const [text, setText, forgetText] = usePersistedText(form);
  const [images, setImages] = useState<readonly string[]>([]);
  useEffect(() => {
    let isOpen = true;
    void inOrder(async () => {
      const stored = (await box.getAll([own, guest])).find((pictures) => pictures !== undefined);
      const restored = await unpackPictures(v.parse(v.array(storedPicture), stored ?? []));
      if (isOpen && restored.length > 0) setImages((chosen) => [...restored, ...chosen]);
    });
    void inOrder(() => removeOld([own, guest]));
    return () => void (isOpen = false);
    // Only the form's first keys count: after a login, its pictures are already here.
    // oxlint-disable-next-line react/exhaustive-deps
  }, []);
  const store = (pictures: readonly string[]) =>
    void inOrder(async () => {
      const packed = pictures.length > 0 ? await packPictures(pictures) : undefined;
      await box.change({ [guest]: undefined, [own]: packed });
    });
  return {
    text,
    setText,
    images,
    setImages: (next: readonly string[]) => {
      setImages(next);
      store(next);
    },
    forget: () => {
      forgetText();
      store([]);
    },
  };
}
