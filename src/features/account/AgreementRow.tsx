import { AgreementLink } from '../../ui/AgreementLink.tsx';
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
    <label className={styles.row}>
      <input type="checkbox" checked={agreed} onChange={() => onChanged(!agreed)} />
      <span>
        我已阅读并同意
        <AgreementLink title={terms} page="user_agreement" />和
        <AgreementLink title={privacy} page="privacy_policy" />
      </span>
    </label>
  );
}
