import { KilledJob, runPictureJob } from '../pictureJobs.ts';
import { TaskProblem, type Maker } from './tasks.ts';

/** The slowest effect takes half of this for the largest picture. */
const maxSeconds = 60;

/** Makes pictures by arithmetic on this machine. */
export const localMaker: Maker = async (job, _, signal) => {
  const painting = await runPictureJob('paint', job, { seconds: maxSeconds, signal }).catch(
    (error: unknown) => {
      throw error instanceof KilledJob ? new TaskProblem('图片无法处理，请换一张') : error;
    },
  );
  if ('problem' in painting) throw new TaskProblem(painting.problem);
  return painting.png;
};
