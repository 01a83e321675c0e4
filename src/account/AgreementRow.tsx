import type { ReactNode } from 'react';
import { AgreementLink } from '../ui/AgreementLink.tsx';
import styles from './AgreementRow.module.css';

interface AgreementRowProps {
  readonly agreed: boolean;
  readonly onChanged: (agreed: boolean) => void;
  /** The names of the two texts. */
  readonly terms: string;
  readonly privacy: string;
}

/** Has the person agree to the legal texts, which open from it. */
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

/** Has the person say yes to what it says. */
export function ConsentRow({ agreed, onChanged, children }: ConsentRowProps) {
  return (
    <label className={styles.row}>
      <input type="checkbox" checked={agreed} onChange={() => onChanged(!agreed)} />
      <span>{children}</span>
    </label>
  );
}
