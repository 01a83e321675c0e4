/*
 * Draws a consent checkbox beside a line of text. The caller owns the state: a tap reports the
 * opposite of `agreed`, and the box changes only when the new value comes back as a prop.
 * `AgreementRow` passes its sentence and links to the general `ConsentRow`.
 */
import type { ReactNode } from 'react';
import { AgreementLink } from '../ui/AgreementLink.tsx';
import styles from './AgreementRow.module.css';

interface AgreementRowProps {
  readonly agreed: boolean;
  readonly onChanged: (agreed: boolean) => void;
  /** The link texts. */
  readonly terms: string;
  readonly privacy: string;
}

/** A checkbox for agreeing to the legal texts, with links to them. */
export function AgreementRow({ agreed, onChanged, terms, privacy }: AgreementRowProps) {
  return (
    <ConsentRow agreed={agreed} onChanged={onChanged}>
      我已阅读并同意
      <AgreementLink title={terms} page="user_agreement" />和
      <AgreementLink title={privacy} page="privacy_policy" />
    </ConsentRow>
  );
}

interface ConsentRowProps extends Pick<AgreementRowProps, 'agreed' | 'onChanged'> {
  readonly children: ReactNode;
}

export function ConsentRow({ agreed, onChanged, children }: ConsentRowProps) {
  // The label encloses the input, so tapping plain text toggles it too: with `agreed` false, that
  // calls `onChanged(true)`.
  return (
    <label className={styles.row}>
      <input type="checkbox" checked={agreed} onChange={() => onChanged(!agreed)} />
      <span>{children}</span>
    </label>
  );
}
