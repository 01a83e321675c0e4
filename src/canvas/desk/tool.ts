import { createContext, useContext, type ComponentType } from 'react';
import type { Provider } from '../../core/container.ts';
import { controllerProvider, type Controller } from '../../core/state.ts';
import type { Drawing } from './drawing.ts';

/**
 * One tool of the desk: all that it shows, hears from the engine and does on a key. The desk puts the parts in their
 * places, and no tool has to know another. Each page is handed its list of tools.
 */
export interface DeskTool {
  /** Also names its panel. */
  readonly name: string;
  /** In the bar above the canvas: a `ToolButton`, or several. */
  readonly Button?: ComponentType;
  /** The button stands beside the bar: a `RoundButton`. */
  readonly isSeparate?: boolean;
  /** A `FloatingPanel`, for as long as it is open. */
  readonly Panel?: ComponentType<PanelFrame>;
  /** At the left edge, as long as the canvas is open. The picture and all else make room for what it shows. */
  readonly Side?: ComponentType;
  /** Over the picture and below all controls, as long as the canvas is open. */
  readonly Overlay?: ComponentType;
  /** Around the picture, as long as the canvas is open. */
  readonly Controls?: ComponentType;
  /** Its rows in the panel of the settings. */
  readonly settings?: readonly SettingsEntry[];
}

export interface SettingsEntry {
  /** Rows of a group stand together below its name. */
  readonly group: '设置' | '导出';
  readonly label: string;
  /** Makes the row a switch. */
  readonly useIsOn?: () => boolean;
  /** The panel has closed, unless this is a switch. */
  readonly act: (drawing: Drawing) => void;
}

/** What a `FloatingPanel` needs of the desk. */
export interface PanelFrame {
  readonly isPinned: boolean;
  readonly onTogglePinned: () => void;
  readonly onClose: () => void;
}

interface DeskContextValue {
  readonly drawing: Drawing;
  readonly tools: readonly DeskTool[];
}

/** The tools of the pages that the app shows itself. */
let loadTools: () => Promise<readonly DeskTool[]> = async () => [];

/** Set once, at the start. */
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

/** The canvas that is open on this desk. */
export const useDrawing = (): Drawing => useDesk().drawing;

/** What all tools of this desk have to be set. */
export const useSettings = (): readonly SettingsEntry[] =>
  useDesk().tools.flatMap(({ settings }) => settings ?? []);

/** What a tool keeps for each canvas: the same for all its parts, and gone with the canvas. */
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
