import { useRef, type CSSProperties } from 'react';
import styles from './RoleText.module.css';

const segmenter = new Intl.Segmenter();
/** As people see them: an emoji made of several parts is one. */
export const countCharacters = (text: string): number => [...segmenter.segment(text)].length;

/** What was typed, without the part at the caret that is too much. */
function cut(text: string, caret: number, limit: number): string {
  const after = text.slice(caret);
  const room = Math.max(0, limit - countCharacters(after));
  const before = [...segmenter.segment(text.slice(0, caret))].slice(0, room);
  return before.map(({ segment }) => segment).join('') + after;
}

interface RoleTextProps {
  readonly label: string;
  readonly hint: string;
  readonly text: string;
  readonly limit: number;
  readonly onChange: (text: string) => void;
  /** The fewest that are shown; one that takes a single line has none. */
  readonly lines?: number;
}

/** A text of the role, which takes no more characters than it may have. */
export function RoleText({ label, hint, text, limit, onChange, lines }: RoleTextProps) {
  const Field = lines === undefined ? 'input' : 'textarea';
  const length = countCharacters(text);
  /** How much there was before the word that is being composed. */
  const composedFrom = useRef(0);
  const take = ({ value, selectionEnd }: HTMLInputElement | HTMLTextAreaElement, before = length) => {
    // What has been too long already can be made shorter.
    const isTooLong = countCharacters(value) > Math.max(limit, before);
    onChange(isTooLong ? cut(value, selectionEnd ?? value.length, limit) : value);
  };
  return (
    <label
      className={styles.field}
      style={{ '--lines': lines, '--length': Math.max(1, length) } as CSSProperties}
    >
      {lines !== undefined && <span className={styles.title}>{label}</span>}
      <span className={lines === undefined ? styles.name : styles.card}>
        <Field
          aria-label={label}
          placeholder={hint}
          value={text}
          {...(lines === undefined && { enterKeyHint: 'done' })}
          // Letters that are still to become a Chinese word may go beyond the limit.
          onChange={({ target, nativeEvent }) =>
            (nativeEvent as InputEvent).isComposing ? onChange(target.value) : take(target)
          }
          onCompositionStart={() => (composedFrom.current = length)}
          onCompositionEnd={({ currentTarget }) => take(currentTarget, composedFrom.current)}
        />
        {lines !== undefined && (
          <small data-over={length > limit || undefined}>
            {length}/{limit}
          </small>
        )}
      </span>
    </label>
  );
}
