import { expect, test } from 'vitest';
import { signInForTest } from '../../data/testService.ts';
import { personalRecommendation, RecommendTracker } from './recommendTracker.ts';

const requests = () =>
  performance.getEntriesByType('resource').filter(({ name }) => name.endsWith('/recommend/events')).length;

/** Opens enough works to send the events at once. */
const openWorks = () => {
  for (let workId = 1; workId <= 20; workId += 1) RecommendTracker.recordClick({ workId });
};

test('nothing is reported unless the user wants personal recommendations', async () => {
  await signInForTest();
  personalRecommendation.set(false);
  openWorks();
  personalRecommendation.set(true);
  openWorks();
  await expect.poll(requests).toBe(1);
});
