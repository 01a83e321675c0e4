import type { CSSProperties } from 'react';
import { pages } from '../../../core/navigation.ts';
import { clamp, type Point } from '../../../core/pixels/geometry.ts';
import { usePage } from '../../../ui/PageStackView.tsx';
import { ignoreNextClick } from '../../../ui/taps.ts';
import styles from './bubbleMenu.module.css';

interface BubbleAction {
  readonly label: string;
  readonly act: () => unknown;
}

const height = 40;
const edge = 16;

/** Shows a small menu next to the finger. */
export async function showBubbleMenu(actions: readonly BubbleAction[], point: Point): Promise<void> {
  const menu = pages.push({
    content: <BubbleMenu actions={actions} point={point} />,
    isOpaque: false,
    motion: { kind: 'none', in: 0, out: 0 },
  });
  const action = (await menu.result) as BubbleAction | undefined;
  await action?.act();
}

function BubbleMenu({
  actions,
  point,
}: {
  readonly actions: readonly BubbleAction[];
  readonly point: Point;
}) {
  const page = usePage();
  const dismiss = (button: number) => {
    // A right click opens the next comment's menu.
    if (button === 0) ignoreNextClick();
    page.close();
  };
  // Assumes two characters per label.
  const width = 8 + 53 * actions.length;
  const left = clamp(point.x - width / 2, edge, innerWidth - width - edge);
  const isAbove = point.y - height - 15 >= edge;
  const look = {
    left,
    top: isAbove ? point.y - height - 15 : point.y + 25,
    transformOrigin: isAbove ? 'bottom' : 'top',
    '--arrow': `${clamp(point.x - left - 6, 12, width - 24)}px`,
  } as CSSProperties;
  return (
    <div
      className={styles.ground}
      onPointerDown={(event) => event.target === event.currentTarget && dismiss(event.button)}
    >
      <div className={styles.menu} style={look} role="menu" data-above={isAbove || undefined}>
        {actions.map((action) => (
          <button key={action.label} role="menuitem" onClick={() => page.close(action)}>
            {action.label}
          </button>
        ))}
      </div>
    </div>
  );
}
