import type { ReactNode } from 'react';
import { SkewTabBar } from './TabBar.tsx';
import { TabPanes } from './TabPanes.tsx';

interface TabPartsProps {
  readonly parts: readonly { readonly label: string; readonly content: ReactNode }[];
  readonly selectedIndex: number;
  readonly onSelect: (index: number) => void;
}

/** The content of a tab that has sub-tabs. */
export function TabParts({ parts, selectedIndex, onSelect }: TabPartsProps) {
  return (
    <>
      {parts.length > 1 && (
        <SkewTabBar
          labels={parts.map(({ label }) => label)}
          selectedIndex={selectedIndex}
          onSelect={onSelect}
        />
      )}
      <TabPanes panes={parts} selectedIndex={selectedIndex} />
    </>
  );
}
