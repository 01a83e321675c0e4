/*
 * Tests the list of liked works against the test service: a like must survive a first page that
 * was fetched before it, and adding the liked card must not raise the view count.
 */
import { expect, test } from 'vitest';
import '../../data/testService.ts';
import { signInByPhone } from '../../account/testPerson.ts';
import { interactionControllerProvider } from '../../community/works/interactions.ts';
import { publishTestWork } from '../../community/works/testWork.ts';
import { WorkRepository } from '../../community/works/works.ts';
import { container } from '../../core/state.ts';
import { mineLikedControllerProvider } from './myWorks.ts';

test('the liked works include one that was liked while their first page was loading', async () => {
  await signInByPhone();
  const id = await publishTestWork('海边');
  // A slow connection to the real service.
  const fetchLikedWorks = WorkRepository.fetchLikedWorks.bind(WorkRepository);
  // Each entry releases one held page. The service has already answered by then, so the page lacks
  // a work liked afterwards.
  const arrivals: (() => void)[] = [];
  WorkRepository.fetchLikedWorks = async (...asked) => {
    const result = await fetchLikedWorks(...asked);
    await new Promise<void>((resolve) => arrivals.push(resolve));
    return result;
  };
  const list = () => container.read(mineLikedControllerProvider);
  // The first read creates the controller, which then listens for likes and starts loading.
  list();
  await expect.poll(() => arrivals.length).toBe(1);
  const ids = () => list().items.map((work) => work.id);
  await container.controller(interactionControllerProvider).toggleLike(id, { liked: false, likeCount: 0 });
  await expect.poll(ids).toEqual([String(id)]);
  arrivals[0]!();
  await expect.poll(() => list().isLoading).toBe(false);
  // The late page neither drops the work nor lists it twice.
  expect(ids()).toEqual([String(id)]);
});

test('a like doesn’t count as a view', async () => {
  await signInByPhone();
  const id = await publishTestWork('山上');
  await signInByPhone();
  const ids = () => container.read(mineLikedControllerProvider).items.map((work) => work.id);
  ids();
  await container.controller(interactionControllerProvider).toggleLike(id, { liked: false, likeCount: 0 });
  await expect.poll(ids).toEqual([String(id)]);
  // This is the first fetch marked as a view, so a count of 1 proves that loading the card added
  // none.
  const opened = await WorkRepository.fetchWorkDetail(id, { isView: true });
  expect(opened).toMatchObject({ data: { work: { viewCount: 1 } } });
});
