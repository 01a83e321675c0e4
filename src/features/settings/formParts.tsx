import { readFile } from '../../core/files.ts';
import type { UploadedImage } from '../../data/upload.ts';
import styles from './form.module.css';

interface DetailsFieldProps {
  readonly title: string;
  readonly hint: string;
  readonly rows: number;
  readonly maxLength: number;
  readonly text: string;
  readonly onChange: (text: string) => void;
}

/** A text area with a character count. */
export function DetailsField({ title, hint, rows, maxLength, text, onChange }: DetailsFieldProps) {
  return (
    <section className={styles.card}>
      <h2>{title}</h2>
      <textarea
        className={styles.text}
        rows={rows}
        maxLength={maxLength > 0 ? maxLength : undefined}
        aria-label={title}
        placeholder={hint}
        value={text}
        onChange={({ target }) => onChange(target.value)}
      />
      <p className={styles.count}>{maxLength > 0 ? `${text.length}/${maxLength}` : text.length}</p>
    </section>
  );
}

/** Resolves to the pictures' addresses. Throws if one of them can't be uploaded. */
export async function uploadPictures(
  paths: readonly string[],
  upload: (file: Blob) => Promise<UploadedImage>,
): Promise<readonly string[]> {
  const urls: string[] = [];
  for (const path of paths) {
    const file = await readFile(path);
    if (!file) throw new Error(`图片文件不存在: ${path}`);
    const { fileUrl } = await upload(file).catch((cause: unknown) => {
      // Hides the reason, since the forms have their own message for any failed upload.
      throw new Error('The upload has failed', { cause });
    });
    urls.push(fileUrl);
  }
  return urls;
}
