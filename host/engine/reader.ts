import { layerFiles } from './layerFile.ts';
import { offerTools, type Port } from './remote.ts';

/* A temporary worker that decodes stored layers. It is small, so that it starts fast. */

const tools = { layerFiles };
export type ReaderTools = typeof tools;

offerTools(self as unknown as Port, tools);
