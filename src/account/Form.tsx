import type { ComponentProps, CompositionEvent, ReactNode } from 'react';
import { MdCancel } from 'react-icons/md';
import styles from './Form.module.css';

/** Fields and their button. The Enter key in a field taps the button that `submits`. */
export function Form({ children }: { readonly children: ReactNode }) {
  return (
    <form className={styles.form} noValidate onSubmit={(event) => event.preventDefault()}>
      {children}
    </form>
  );
}

type InputProps = Pick<
  ComponentProps<'input'>,
  'ref' | 'type' | 'inputMode' | 'autoComplete' | 'autoCapitalize' | 'disabled' | 'onBlur'
>;

interface FormFieldProps extends InputProps {
  /** Stands in the empty field, and names it. */
  readonly label: string;
  readonly value: string;
  readonly onChange: (value: string) => void;
  /** What becomes of a text that is typed, pasted or filled in. */
  readonly accept: (text: string) => string;
  /** Stands at its end, in place of the button that empties it. */
  readonly children?: ReactNode;
}

/** A line of text. What is around the form gives it colour and shadow. */
export function FormField({ label, value, onChange, accept, children, ...input }: FormFieldProps) {
  const take = (element: HTMLInputElement) => {
    const text = accept(element.value);
    if (text !== element.value) {
      const caret = accept(element.value.slice(0, element.selectionStart ?? undefined)).length;
      element.value = text;
      element.setSelectionRange(caret, caret);
    }
    onChange(text);
  };
  return (
    <div className={styles.field}>
      <input
        {...input}
        aria-label={label}
        placeholder={label}
        value={value}
        onChange={({ target, nativeEvent }) => {
          // An input method that is still at work must find its text as it has left it.
          if ((nativeEvent as InputEvent).isComposing) onChange(target.value);
          else take(target);
        }}
        onCompositionEnd={({ currentTarget }: CompositionEvent<HTMLInputElement>) => take(currentTarget)}
      />
      {children ?? (
        <button
          type="button"
          className={styles.clear}
          aria-label="清空"
          tabIndex={-1}
          // The field keeps the focus.
          onPointerDown={(event) => event.preventDefault()}
          onClick={() => onChange('')}
        >
          <MdCancel />
        </button>
      )}
    </div>
  );
}
