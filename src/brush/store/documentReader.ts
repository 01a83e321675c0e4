import { answerTask } from '../../core/task.ts';
import { readBrushDocument } from './brushDocument.ts';

/* A worker that reads a brush file, and ends: it looks at each picture whole, and there may be hundreds. */

answerTask(readBrushDocument);
