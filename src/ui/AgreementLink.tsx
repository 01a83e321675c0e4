import type { ReactNode } from 'react';
import { announcementUrl, openAnnouncement } from './pageLinks.ts';

interface AgreementLinkProps {
  readonly title: string;
  readonly page: 'user_agreement' | 'privacy_policy';
  readonly children?: ReactNode;
}

/** Opens one of the legal texts. Inherits its style from the surrounding text. */
export function AgreementLink({ title, page, children = title }: AgreementLinkProps) {
  return (
    <a
      href={announcementUrl(page)}
      onClick={(event) => {
        event.preventDefault();
        void openAnnouncement(title, page);
      }}
    >
      《{children}》
    </a>
  );
}
