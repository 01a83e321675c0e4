import { useState, type ReactNode } from 'react';
import { SkewTabBar } from './TabBar.tsx';

interface TabPartsProps {
  readonly parts: readonly { readonly label: string; readonly content: ReactNode }[];
  readonly selectedIndex: number;
  readonly onSelect: (index: number) => void;
}

/** What lies in a tab. Each part is built when it is first opened, and stays then. */
export function TabParts({ parts, selectedIndex, onSelect }: TabPartsProps) {
  const [visited, setVisited] = useState([selectedIndex]);
  if (!visited.includes(selectedIndex)) setVisited([...visited, selectedIndex]);
  return (
    <>
      {parts.length > 1 && (
        <SkewTabBar
          labels={parts.map(({ label }) => label)}
          selectedIndex={selectedIndex}
          onSelect={onSelect}
        />
      )}
      {parts.map(
        ({ label, content }, index) =>
          visited.includes(index) && (
            <div key={label} hidden={index !== selectedIndex}>
              {content}
            </div>
          ),
      )}
    </>
  );
}
