import type { CSSProperties } from 'react';
import styles from './HighlightedText.module.css';

interface HighlightedKeywordTextProps {
  readonly text: string;
  /** The text to highlight. Ignores case. */
  readonly keyword: string;
  /** Comes before the text and is never highlighted. */
  readonly prefix?: string;
  /** Cuts the text with an ellipsis after this many lines. */
  readonly maxLines: number;
}

/** Text with the search keyword highlighted. Inherits its font, colour and alignment. */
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

/** Splits the text into alternating parts: no match, match, no match … */
export function splitByKeyword(text: string, keyword: string): readonly string[] {
  if (keyword === '') return [text];
  const literally = keyword.replaceAll(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`);
  return text.split(new RegExp(`(${literally})`, 'iu'));
}
