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
import { roleTool } from '../features/role/roleTool.tsx';

/** The tools of the drawing page, in the order of their buttons. */
export const deskTools: readonly DeskTool[] = [
  colorTool,
  brushTool,
  selectionTool,
  transformTool,
  layerTool,
  aiTool,
  roleTool,
  insertPictureTool,
  exportTool,
  settingsTool,
  // These two are used in between, so they lie on top of the other tools' overlays.
  eyedropperTool,
  viewTool,
];
