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

/** What the person tells in their own words, and how much room there is. */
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

/** Uploads the pictures of a form, one after another; answers their addresses. Fails where one doesn't arrive. */
export async function uploadPictures(
  paths: readonly string[],
  upload: (file: Blob) => Promise<UploadedImage>,
): Promise<readonly string[]> {
  const urls: string[] = [];
  for (const path of paths) {
    const file = await readFile(path);
    if (!file) throw new Error(`图片文件不存在: ${path}`);
    urls.push((await upload(file)).fileUrl);
  }
  return urls;
}
