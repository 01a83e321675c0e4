import { popOrGoHome } from '../core/navigation.ts';
import { AppPageFrame } from '../ui/PageFrame.tsx';
import { EmptyView } from '../ui/PagedList.tsx';

/** Shown for unknown locations, and for locations with invalid parameters. */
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
