import { createContext, useContext, type ComponentType } from 'react';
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
  /** A `FloatingPanel`, for as long as it is open. */
  readonly Panel?: ComponentType<PanelFrame>;
  /** Over the picture and below all controls, as long as the canvas is open. */
  readonly Overlay?: ComponentType;
  /** Around the picture, as long as the canvas is open. */
  readonly Controls?: ComponentType;
}

/** What a `FloatingPanel` needs of the desk. */
export interface PanelFrame {
  readonly isPinned: boolean;
  readonly onTogglePinned: () => void;
  readonly onClose: () => void;
}

export const DrawingContext = createContext<Drawing | undefined>(undefined);

/** The canvas that is open on this desk. */
export function useDrawing(): Drawing {
  const drawing = useContext(DrawingContext);
  if (!drawing) throw new Error('Only a desk has a drawing');
  return drawing;
}
