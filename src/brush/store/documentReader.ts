import { answerTask } from '../../core/task.ts';
import { readBrushDocument } from './brushDocument.ts';

/* A worker that reads one brush file. A file can have hundreds of pictures, and each must be decoded to check it. */

answerTask(readBrushDocument);
