import comingPicture from '../assets/coming-soon.svg';
import { popOrGoHome } from '../core/navigation.ts';
import { AppPageFrame } from '../ui/PageFrame.tsx';
import { EmptyView } from '../ui/PagedList.tsx';

/** Stands where a page is still to be built. */
export function ComingPage({ title }: { readonly title: string }) {
  return (
    <AppPageFrame title={title}>
      <EmptyView picture={comingPicture} message="这里正在精心准备，很快就和你见面" top="22vh" />
    </AppPageFrame>
  );
}

/** Where a location leads nowhere, or carries what can't be read. */
export function NoSuchPage() {
  return (
    <AppPageFrame title="页面打不开">
      <EmptyView
        message="没有找到这个页面，链接可能不完整，或者内容已经不在了"
        actionLabel="返回"
        onAction={popOrGoHome}
      />
    </AppPageFrame>
  );
}
