import type { CSSProperties } from 'react';
import styles from './TabBar.module.css';

interface TabBarProps {
  readonly labels: readonly string[];
  readonly selectedIndex: number;
  readonly onSelect: (index: number) => unknown;
}

/** Tabs of equal width, with a pill that slides to the selected one. */
export function AppTabBar(tabs: TabBarProps) {
  const pill = { '--index': tabs.selectedIndex, '--count': tabs.labels.length } as CSSProperties;
  return (
    <div className={styles.tabs} role="tablist" style={pill}>
      <Tabs {...tabs} />
    </div>
  );
}

interface SkewTabBarProps extends TabBarProps {
  /** Sizes are in pixels. Without a width, each chip is as wide as its text. */
  readonly chipWidth?: number;
  readonly chipHeight?: number;
}

/** A row of tabs whose selected one has a slanted background. */
export function SkewTabBar({ chipWidth, chipHeight, ...tabs }: SkewTabBarProps) {
  const size = {
    '--chip-width': chipWidth && `${chipWidth}px`,
    '--chip-height': chipHeight && `${chipHeight}px`,
  } as CSSProperties;
  return (
    <div className={styles.chips} role="tablist" style={size}>
      <Tabs {...tabs} />
    </div>
  );
}

function Tabs({ labels, selectedIndex, onSelect }: TabBarProps) {
  return labels.map((label, index) => (
    <button key={label} role="tab" aria-selected={index === selectedIndex} onClick={() => onSelect(index)}>
      <span>{label}</span>
    </button>
  ));
}
