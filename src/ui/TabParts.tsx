import type { ReactNode } from 'react';
import { SkewTabBar } from './TabBar.tsx';
import { TabPanes } from './TabPanes.tsx';

interface TabPartsProps {
  readonly parts: readonly { readonly label: string; readonly content: ReactNode }[];
  readonly selectedIndex: number;
  readonly onSelect: (index: number) => void;
}

/** What lies in a tab that has several parts. */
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
