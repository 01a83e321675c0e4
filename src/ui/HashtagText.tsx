import type { KeyboardEvent, MouseEvent } from 'react';
import styles from './HashtagText.module.css';

/** A piece of the text. A tag also has its name, without the "#". */
interface TextPart {
  readonly text: string;
  readonly tag?: string;
}

/** A tag is "#" and a name, up to white space or the next "#". */
export function splitHashtags(text: string): readonly TextPart[] {
  const parts: TextPart[] = [];
  let end = 0;
  for (const match of text.matchAll(/#([^\s#]+)/g)) {
    if (match.index > end) parts.push({ text: text.slice(end, match.index) });
    parts.push({ text: match[0], tag: match[1]! });
    end = match.index + match[0].length;
  }
  if (end < text.length) parts.push({ text: text.slice(end) });
  return parts;
}

interface KnownTag {
  readonly name: string;
  readonly isTrending?: boolean;
}

export function isTrendingTag(name: string, tags: readonly KnownTag[] = []): boolean {
  return tags.find((tag) => tag.name === name)?.isTrending === true;
}

interface HashtagTextProps {
  readonly text: string;
  readonly tags?: readonly KnownTag[];
  readonly onTag: (name: string) => unknown;
}

/** Text with tappable tags. Inherits its font and line clamp. */
export function HashtagText({ text, tags, onTag }: HashtagTextProps) {
  return splitHashtags(text).map(({ text: part, tag }, index) => {
    if (tag === undefined) return part;
    const open = (event: MouseEvent | KeyboardEvent) => {
      // The text may be inside a card that opens something else.
      event.stopPropagation();
      onTag(tag);
    };
    const start = 1 + new Intl.Segmenter().segment(tag).containing(0)!.segment.length;
    return (
      <span
        key={index}
        className={styles.tag}
        data-trending={isTrendingTag(tag, tags) || undefined}
        role="link"
        tabIndex={0}
        onClick={open}
        onKeyDown={(event) => event.key === 'Enter' && open(event)}
      >
        {/* A line may end within a tag, but not after its "#". */}
        <span className={styles.start}>{part.slice(0, start)}</span>
        {part.slice(start)}
      </span>
    );
  });
}
