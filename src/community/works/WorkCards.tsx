import type { ReactNode } from 'react';
import { workCardHeight } from './WorkCard.tsx';
import type { WorkViewModel } from './works.ts';
import { PagedList, usePagedList, type PagedListProvider } from '../../ui/PagedList.tsx';
import { useLayout } from '../../ui/theme.ts';

interface WorkCardsProps {
  readonly provider: PagedListProvider<WorkViewModel>;
  readonly empty: ReactNode;
  /** Draws one card. Must be the same function on every render, or all cards render again. */
  readonly children: (work: WorkViewModel, index: number) => ReactNode;
}

const keyOf = ({ id }: WorkViewModel) => id;

/** Shows a list of works as cards and loads more while the user scrolls. Belongs in a `ScrollArea`. */
export function WorkCards({ provider, empty, children }: WorkCardsProps) {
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
