import type { ReactNode } from 'react';
import comingPicture from '../assets/coming-soon.svg';
import emptyPicture from '../assets/empty-list.svg';
import { popOrGoHome } from '../core/navigation.ts';
import { AppButton } from '../ui/AppButton.tsx';
import { AppPageFrame } from '../ui/PageFrame.tsx';
import styles from './ComingPage.module.css';

interface MessageProps {
  readonly picture: string;
  readonly title: string;
  readonly text: string;
  readonly children?: ReactNode;
}

function Message({ picture, title, text, children }: MessageProps) {
  return (
    <section className={styles.message}>
      <img src={picture} alt="" />
      <h2>{title}</h2>
      <p>{text}</p>
      {children}
    </section>
  );
}

/** Stands where a page is still to be built. */
export function ComingPage({ title }: { readonly title: string }) {
  return (
    <AppPageFrame title={title}>
      <Message picture={comingPicture} title="即将开放" text="这里正在精心准备，很快就和大家见面" />
    </AppPageFrame>
  );
}

/** The same for a tab of the shell, which has no way back. */
export function ComingTab({ title, text }: { readonly title: string; readonly text: string }) {
  return (
    <main className={styles.tab}>
      <h1>{title}</h1>
      <Message picture={comingPicture} title="即将开放" text={text} />
    </main>
  );
}

/** Where a location leads nowhere, or carries what can't be read. */
export function NoSuchPage() {
  return (
    <AppPageFrame title="页面打不开">
      <Message picture={emptyPicture} title="没有找到这个页面" text="链接可能不完整，或者内容已经不在了">
        <AppButton width={160} onTap={popOrGoHome}>
          返回
        </AppButton>
      </Message>
    </AppPageFrame>
  );
}
