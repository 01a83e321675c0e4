import { showLife } from './alive.ts';
import { BrushTool } from './brushTool.ts';
import { DocumentTool } from './documentTool.ts';
import { FillTool } from './fillTool.ts';
import { LayerTool } from './layerTool.ts';
import type { PictureTools } from './pictures.ts';
import { PlaybackTool } from './playbackTool.ts';
import { offerTools, RemoteTools, type Port } from './remote.ts';
import { SelectionTool } from './selectionTool.ts';
import { EngineState } from './engineState.ts';
import { ViewTool } from './viewTool.ts';
import { WarpTool } from './warpTool.ts';

export interface EngineTools {
  readonly document: DocumentTool;
  readonly layers: LayerTool;
  readonly brush: BrushTool;
  readonly selection: SelectionTool;
  readonly warp: WarpTool;
  readonly fill: FillTool;
  readonly playback: PlaybackTool;
  readonly view: ViewTool;
}

const page = self as unknown as Port;
let state: EngineState | undefined;

function begin(pictures: RemoteTools<PictureTools>): EngineState {
  const begun = new EngineState(pictures, (event) => page.postMessage({ event }, []));
  const tools: EngineTools = {
    document: new DocumentTool(begun),
    layers: new LayerTool(begun),
    brush: new BrushTool(begun),
    selection: new SelectionTool(begun),
    warp: new WarpTool(begun),
    fill: new FillTool(begun),
    playback: new PlaybackTool(begun),
    view: new ViewTool(begun),
  };
  offerTools(page, tools);
  return begun;
}

// The page first sends a port to the other worker, and a new one when the old one is dead.
self.addEventListener('message', ({ data }: MessageEvent<unknown>) => {
  if (!(data instanceof MessagePort)) return;
  const pictures = new RemoteTools<PictureTools>(data, true);
  data.start();
  if (state) state.pictures = pictures;
  else state = begin(pictures);
});
showLife(page);
