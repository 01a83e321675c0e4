import { useEffect, useRef, type RefObject } from 'react';
import { usePanelsAreSheets } from '../../ui/FloatingPanel.tsx';
import { useValue } from '../../ui/hooks.ts';
import { Panels } from './panels.ts';
import styles from './Desk.module.css';
import type { Drawing } from './drawing.ts';
import type { ToolboxController } from './toolbox.ts';

/* The room that panels take from the canvas. */

/** Beside each panel, and between them and the edge of the screen. */
const panelGap = 12;
/** In milliseconds: who pulls a panel wider does so in many steps. */
const restTime = 368;

/** The panels as this screen has room for them. */
export function useShownPanels({ toolbox }: Pick<Drawing, 'toolbox'>): Panels {
  const { panels } = useValue(toolbox);
  return usePanelsAreSheets() ? Panels.asSheets(panels) : panels;
}

/** The canvas makes room for panels that stay. */
export function usePinnedPanelInset(
  { open, pinned }: Panels,
  toolbox: ToolboxController,
): RefObject<HTMLDivElement | null> {
  const place = useRef<HTMLDivElement>(null);
  const names = open.filter((name) => pinned.includes(name)).join();
  useEffect(() => {
    const panels = place.current!.querySelectorAll<HTMLElement>(':scope > [data-pinned]:not([data-leaving])');
    const measure = () => {
      const widths = Array.from(panels, ({ offsetWidth }) => offsetWidth + panelGap);
      toolbox.setPanelInsets({
        right: widths.reduce((sum, width) => sum + width, widths.length > 0 ? panelGap : 0),
      });
    };
    measure();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const resized = new ResizeObserver(() => {
      clearTimeout(timer);
      timer = setTimeout(measure, restTime);
    });
    for (const panel of panels) resized.observe(panel);
    return () => {
      clearTimeout(timer);
      resized.disconnect();
    };
  }, [names, toolbox]);
  return place;
}

/** Controls at the left edge move aside at once, the canvas when the panel has its width. */
export function useSidePanelInset(toolbox: ToolboxController): RefObject<HTMLDivElement | null> {
  const place = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const side = place.current!;
    const page = side.closest(`.${styles.controls}`)!.parentElement!;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const resized = new ResizeObserver(() => {
      const left = side.offsetWidth && side.offsetWidth + panelGap;
      page.style.setProperty('--side', `${left}px`);
      clearTimeout(timer);
      const isSwitched = (left === 0) !== (toolbox.state.panelInsets.left === 0);
      timer = setTimeout(() => toolbox.setPanelInsets({ left }), isSwitched ? 0 : restTime);
    });
    resized.observe(side);
    return () => {
      clearTimeout(timer);
      resized.disconnect();
    };
  }, [toolbox]);
  return place;
}
