import type { ReactNode } from 'react';
import { workCardHeight } from './WorkCard.tsx';
import type { WorkViewModel } from './works.ts';
import { PagedList, usePagedList, type PagedListProvider } from '../../ui/PagedList.tsx';
import { useLayout } from '../../ui/theme.ts';

interface WorksTabProps {
  readonly provider: PagedListProvider<WorkViewModel>;
  readonly empty: ReactNode;
  /** Stays the same between renders, so that only what has changed is drawn. */
  readonly children: (work: WorkViewModel, index: number) => ReactNode;
}

const keyOf = ({ id }: WorkViewModel) => id;

/** Works in a tab of a page, which has the `ScrollArea`. */
export function WorksTab({ provider, empty, children }: WorksTabProps) {
  const layout = useLayout();
  return (
    <PagedList
      {...usePagedList(provider)}
      keyOf={keyOf}
      heightOf={(work, index) => workCardHeight(layout, work, index)}
      empty={empty}
    >
      {children}
    </PagedList>
  );
}
