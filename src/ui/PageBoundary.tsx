import { Component, type ReactNode } from 'react';
import { AppPageFrame } from './PageFrame.tsx';
import { EmptyView } from './PagedList.tsx';

/** An error boundary for a page or a dialog, so that the rest of the app keeps running. */
export class PageBoundary extends Component<{ readonly children: ReactNode }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override render() {
    if (!this.state.hasFailed) return this.props.children;
    return (
      <AppPageFrame title="出错了">
        <EmptyView
          message="这个页面出了点问题"
          actionLabel="再试一次"
          onAction={() => this.setState({ hasFailed: false })}
        />
      </AppPageFrame>
    );
  }
}
