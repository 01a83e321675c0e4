import { useEffect, useLayoutEffect, useRef, type RefObject } from 'react';
import type { Size } from '../../core/pixels/geometry.ts';
import { usePanelsAreSheets } from '../../ui/FloatingPanel.tsx';
import { useValue } from '../../ui/hooks.ts';
import { useLayout } from '../../ui/theme.ts';
import { Panels } from './panels.ts';
import { fingertip, besideOrBelow } from './placeDocument.ts';
import styles from './Desk.module.css';
import type { Drawing } from './drawing.ts';
import type { ToolboxController } from './toolbox.ts';

/* Measures the space that panels take from the canvas. */

/** Space between panels, and between them and the edge of the screen. */
const panelGap = 12;
/** While the side panel is being resized, wait until its width has settled. */
const resizeRestMs = 368;

/** The panels that this screen has room for. */
export function useShownPanels({ toolbox }: Pick<Drawing, 'toolbox'>): Panels {
  const { panels } = useValue(toolbox);
  return usePanelsAreSheets() ? Panels.asSheets(panels) : panels;
}

/** Measures the pinned panels, so that the canvas makes room for them. */
export function usePinnedPanelInset(
  { open, pinned }: Panels,
  toolbox: ToolboxController,
): RefObject<HTMLDivElement | null> {
  const place = useRef<HTMLDivElement>(null);
  const names = open.filter((name) => pinned.includes(name)).join();
  useEffect(() => {
    const panels = place.current!.querySelectorAll(':scope > [data-pinned]:not([data-leaving])');
    const measure = () => {
      // Ignore menus beside a panel, or the document would move whenever one opens.
      const widths = Array.from(panels, (panel) => panel.querySelector('section')!.offsetWidth + panelGap);
      toolbox.setPanelInsets({
        right: widths.reduce((sum, width) => sum + width, widths.length > 0 ? fingertip : 0),
      });
    };
    measure();
    const resized = new ResizeObserver(measure);
    for (const panel of panels) resized.observe(panel);
    return () => resized.disconnect();
  }, [names, toolbox]);
  return place;
}

/** Measures the side panel. The tools make room for it at once, the canvas only when the width has settled. */
export function useSidePanelInset(
  document: Size,
  toolbox: ToolboxController,
): RefObject<HTMLDivElement | null> {
  const place = useRef<HTMLDivElement>(null);
  const layout = useLayout();
  useLayoutEffect(() => {
    const side = place.current!;
    const page = side.closest(`.${styles.controls}`)!.parentElement!;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const measure = () => {
      // The notch of a phone in landscape takes space, too.
      const notch = side.offsetLeft - 10;
      const width = notch + (side.offsetWidth && side.offsetWidth + panelGap);
      const { left, top } = besideOrBelow(layout, document, width);
      page.style.setProperty('--side', `${width}px`);
      page.style.setProperty('--beside', `${left}px`);
      page.style.setProperty('--above', `${top}px`);
      page.dataset.above = String(top > 0);
      return width;
    };
    // The document must be in its place before people see the tools and begin to draw.
    toolbox.setPanelInsets({ left: measure() });
    const resized = new ResizeObserver(() => {
      const width = measure();
      clearTimeout(timer);
      const isSwitched = (width === 0) !== (toolbox.state.panelInsets.left === 0);
      timer = setTimeout(() => toolbox.setPanelInsets({ left: width }), isSwitched ? 0 : resizeRestMs);
    });
    resized.observe(side);
    return () => {
      clearTimeout(timer);
      resized.disconnect();
    };
  }, [document, layout, toolbox]);
  return place;
}
