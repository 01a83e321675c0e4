import type { ComponentProps, CompositionEvent, ReactNode } from 'react';
import { MdCancel } from 'react-icons/md';
import styles from './Form.module.css';

/** The Enter key in a field taps the button that `submits`. */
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
  /** Also the placeholder. */
  readonly label: string;
  readonly value: string;
  readonly onChange: (value: string) => void;
  /** Cleans up text that is typed, pasted or autofilled. */
  readonly accept: (text: string) => string;
  /** Replaces the clear button. */
  readonly children?: ReactNode;
}

/** A single-line text field. Colour and shadow come from the form's surroundings. */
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
          // Changing the text now would disturb the input method.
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
          // Keep the focus in the field.
          onPointerDown={(event) => event.preventDefault()}
          onClick={() => onChange('')}
        >
          <MdCancel />
        </button>
      )}
    </div>
  );
}
