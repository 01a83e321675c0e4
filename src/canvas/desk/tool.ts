import { createContext, useContext, type ComponentType } from 'react';
import type { Provider } from '../../core/container.ts';
import { controllerProvider, type Controller } from '../../core/state.ts';
import type { Drawing } from './drawing.ts';

/**
 * A tool is one module with everything it shows and does. The desk puts the parts in their places, so tools needn't
 * know each other. Each drawing page gets its list of tools.
 */
export interface DeskTool {
  /** Also names its panel. */
  readonly name: string;
  /** One or more `ToolButton`s in the bar above the canvas. */
  readonly Button?: ComponentType;
  /** The button is a `RoundButton` beside the bar. */
  readonly isSeparate?: boolean;
  /** A `FloatingPanel`. It is mounted only while it is open. */
  readonly Panel?: ComponentType<PanelFrame>;
  /** At the left edge. The canvas and the other controls make room for it. */
  readonly Side?: ComponentType;
  /** Above the picture and below all controls. */
  readonly Overlay?: ComponentType;
  /** Other controls around the picture. */
  readonly Controls?: ComponentType;
  /** Rows in the settings panel. */
  readonly settings?: readonly SettingsEntry[];
}

export interface SettingsEntry {
  /** The heading above the row. */
  readonly group: '设置' | '导出';
  readonly label: string;
  /** Makes the row a switch. */
  readonly useIsOn?: () => boolean;
  /** Unless the row is a switch, the panel closes first. */
  readonly act: (drawing: Drawing) => void;
}

/** Props from the desk for the tool's `FloatingPanel`. */
export interface PanelFrame {
  readonly isPinned: boolean;
  readonly onTogglePinned: () => void;
  readonly onClose: () => void;
}

interface DeskContextValue {
  readonly drawing: Drawing;
  readonly tools: readonly DeskTool[];
}

/** Tools for the app's own drawing page. */
let loadTools: () => Promise<readonly DeskTool[]> = async () => [];

/** Called once, at startup. */
export function connectDeskTools(load: typeof loadTools): void {
  loadTools = load;
}

export const loadDeskTools = (): Promise<readonly DeskTool[]> => loadTools();

export const DeskContext = createContext<DeskContextValue | undefined>(undefined);

function useDesk(): DeskContextValue {
  const desk = useContext(DeskContext);
  if (!desk) throw new Error('Only a desk has tools and a drawing');
  return desk;
}

export const useDrawing = (): Drawing => useDesk().drawing;

/** The settings of all tools. */
export const useSettings = (): readonly SettingsEntry[] =>
  useDesk().tools.flatMap(({ settings }) => settings ?? []);

/** State that the parts of a tool share for one open canvas. It is dropped with the canvas. */
export function perDrawing<T, C extends Controller<T>>(
  name: string,
  make: (drawing: Drawing) => C & Controller<T>,
): (drawing: Drawing) => Provider<T, C> {
  const made = new WeakMap<Drawing, Provider<T, C>>();
  return (drawing) => {
    const provider =
      made.get(drawing) ?? controllerProvider<T, C>(name, () => make(drawing), { lifetime: 'watched' });
    made.set(drawing, provider);
    return provider;
  };
}
