import { useState, type ComponentProps, type ReactNode } from 'react';

interface TabPanesProps extends Omit<ComponentProps<'div'>, 'children' | 'hidden'> {
  readonly panes: readonly { readonly label: string; readonly content: ReactNode }[];
  readonly selectedIndex: number;
}

/** The panes of a tab bar. Each one mounts when it is first opened, and stays mounted. Other props go to every pane. */
export function TabPanes({ panes, selectedIndex, ...look }: TabPanesProps) {
  const [visited, setVisited] = useState([selectedIndex]);
  if (!visited.includes(selectedIndex)) setVisited([...visited, selectedIndex]);
  return panes.map(
    ({ label, content }, index) =>
      visited.includes(index) && (
        <div key={index} role="tabpanel" aria-label={label} hidden={index !== selectedIndex} {...look}>
          {content}
        </div>
      ),
  );
}
