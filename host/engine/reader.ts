import { showLife } from './alive.ts';
import { layerFiles } from './layerFile.ts';
import { offerTools, type Port } from './remote.ts';

/* A temporary worker that decodes stored layers. It is small, so that it starts fast. */

const tools = { layerFiles };
export type ReaderTools = typeof tools;

const engine = self as unknown as Port;
offerTools(engine, tools);
showLife(engine);
