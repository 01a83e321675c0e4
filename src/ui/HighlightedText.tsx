import type { CSSProperties } from 'react';
import styles from './HighlightedText.module.css';

interface HighlightedKeywordTextProps {
  readonly text: string;
  /** What is marked, in any letter case. */
  readonly keyword: string;
  /** Stands before the text and is never marked. */
  readonly prefix?: string;
  /** After this many lines comes an ellipsis. */
  readonly maxLines: number;
}

/** A text with what was searched for marked in it. Size, colour and alignment come from around it. */
export function HighlightedKeywordText({
  text,
  keyword,
  prefix = '',
  maxLines,
}: HighlightedKeywordTextProps) {
  const look = { '--lines': maxLines } as CSSProperties;
  return (
    <span className={styles.text} style={look}>
      {prefix}
      {splitByKeyword(text, keyword.trim()).map((part, index) =>
        // Every second part is a match.
        index % 2 === 0 ? part : <mark key={index}>{part}</mark>,
      )}
    </span>
  );
}

/** The texts between the matches and the matches, in turns. */
export function splitByKeyword(text: string, keyword: string): readonly string[] {
  if (keyword === '') return [text];
  const literally = keyword.replaceAll(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`);
  return text.split(new RegExp(`(${literally})`, 'iu'));
}
