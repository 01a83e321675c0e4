import type { ReactNode } from 'react';
import { openWebViewPage } from '../core/navigation.ts';
import { settings } from '../core/settings.ts';

interface AgreementLinkProps {
  readonly title: string;
  readonly page: 'user_agreement' | 'privacy_policy';
  readonly children?: ReactNode;
}

/** Opens one of the legal texts. It looks as the text around it says. */
export function AgreementLink({ title, page, children = title }: AgreementLinkProps) {
  const url = `${settings.webPagesUrl}/announce/${page}.html`;
  return (
    <a
      href={url}
      onClick={(event) => {
        event.preventDefault();
        void openWebViewPage(title, url);
      }}
    >
      《{children}》
    </a>
  );
}
