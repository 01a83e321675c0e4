import type { ReactNode } from 'react';
import type { WorkListController } from './workList.ts';
import { workCardHeight } from './WorkCard.tsx';
import type { WorkViewModel } from './works.ts';
import type { Provider } from '../../core/container.ts';
import { container } from '../../core/state.ts';
import type { PagedListState } from '../../data/pagedList.ts';
import { useValue } from '../../ui/hooks.ts';
import { PagedList } from '../../ui/PagedList.tsx';
import { useLayout } from '../../ui/theme.ts';

interface WorksTabProps {
  readonly provider: Provider<PagedListState<WorkViewModel>, WorkListController>;
  readonly empty: ReactNode;
  /** Stays the same between renders, so that only what has changed is drawn. */
  readonly children: (work: WorkViewModel, index: number) => ReactNode;
}

const keyOf = ({ id }: WorkViewModel) => id;

/** Works in a tab of a page, which has the `ScrollArea`. */
export function WorksTab({ provider, empty, children }: WorksTabProps) {
  const layout = useLayout();
  const works = container.controller(provider);
  return (
    <PagedList
      list={useValue(provider)}
      onRefresh={() => works.refresh()}
      onLoadMore={() => works.loadMore()}
      keyOf={keyOf}
      heightOf={(work, index) => workCardHeight(layout, work, index)}
      empty={empty}
    >
      {children}
    </PagedList>
  );
}
