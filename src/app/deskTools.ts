import type { DeskTool } from '../canvas/desk/tool.ts';
import { brushTool } from '../canvas/desk/tools/brushTool.tsx';
import { colorTool } from '../canvas/desk/tools/colorTool.tsx';
import { exportTool } from '../canvas/desk/tools/exportTool.ts';
import { eyedropperTool } from '../canvas/desk/tools/eyedropperTool.tsx';
import { insertPictureTool } from '../canvas/desk/tools/insertPictureTool.ts';
import { layerTool } from '../canvas/desk/tools/layerTool.tsx';
import { selectionTool } from '../canvas/desk/tools/selectionTool.tsx';
import { settingsTool } from '../canvas/desk/tools/settingsTool.tsx';
import { transformTool } from '../canvas/desk/tools/transformTool.tsx';
import { viewTool } from '../canvas/desk/tools/viewTool.tsx';
import { aiTool } from '../features/ai/aiTool.tsx';

/** What people draw with, in the order of the buttons above the canvas. */
export const deskTools: readonly DeskTool[] = [
  colorTool,
  brushTool,
  selectionTool,
  transformTool,
  layerTool,
  aiTool,
  insertPictureTool,
  exportTool,
  settingsTool,
  // Taken up in between, they lie over what the others have on the canvas.
  eyedropperTool,
  viewTool,
];
