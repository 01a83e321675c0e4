import { expect, test } from 'vitest';
import { signInForTest } from '../../data/testService.ts';
import { personalRecommendation, RecommendTracker } from './recommendTracker.ts';

const requests = () =>
  performance.getEntriesByType('resource').filter(({ name }) => name.endsWith('/recommend/events')).length;

/** So many that they go out at once. */
const openWorks = () => {
  for (let workId = 1; workId <= 20; workId += 1) RecommendTracker.recordClick({ workId });
};

test('nobody hears what is looked at without the wish for recommendations', async () => {
  await signInForTest();
  personalRecommendation.set(false);
  openWorks();
  personalRecommendation.set(true);
  openWorks();
  await expect.poll(requests).toBe(1);
});
