import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import '../../data/testService.ts';
import { TestDevice } from '../../../scripts/testDevice.ts';
import { signInByPhone } from '../../account/testPerson.ts';
import { container } from '../../core/state.ts';
import { apiBaseUrl } from '../../data/server.ts';
import { nextRevision } from '../revisions.ts';
import { collectionControllerProvider } from './collections.ts';
import { InteractionRepository } from './interactionCalls.ts';
import { interactionControllerProvider } from './interactions.ts';
import { publishTestWork } from './testWork.ts';
import { WorkRepository, type Work } from './works.ts';

const onLine = vi.spyOn(navigator, 'onLine', 'get');
function connect(isOnline: boolean): void {
  onLine.mockReturnValue(isOnline);
  dispatchEvent(new Event(isOnline ? 'online' : 'offline'));
}

let work: Work;
const controller = () => container.controller(interactionControllerProvider);
const entry = () => container.read(interactionControllerProvider).get(work.id);
const toggleLike = () => controller().toggleLike(work.id, work);
/** The service's view of the work. */
const load = async () => {
  const detail = await WorkRepository.fetchWorkDetail(work.id);
  if (!detail.success) throw new Error(detail.message);
  return { ...detail.data.work, liked: detail.data.liked };
};

beforeEach(async () => {
  connect(true);
  await signInByPhone();
  work = { id: await publishTestWork() } as Work;
  work = await load();
});
afterAll(() => onLine.mockRestore());

test('after several quick taps, the last one counts', async () => {
  const taps = [toggleLike(), toggleLike(), toggleLike()];
  expect(entry()).toMatchObject({ liked: true, likeCount: 1 });
  expect(await Promise.all(taps)).toContainEqual({ confirmed: true, applied: true });
  expect(await load()).toMatchObject({ liked: true, likeCount: 1 });
  await Promise.all([toggleLike(), toggleLike()]);
  expect(entry()).toMatchObject({ liked: true, likeCount: 1, likeSyncPhase: 'idle' });
  expect(await load()).toMatchObject({ liked: true, likeCount: 1 });
});

test('a like waits for the connection, also in a new tab, and isn’t reversed if another device liked meanwhile', async () => {
  const device = new TestDevice(apiBaseUrl(), 'android-pad');
  connect(false);
  expect(await toggleLike()).toMatchObject({ confirmed: false, applied: true });
  expect(entry()).toMatchObject({ liked: true, likeCount: 1, likeSyncPhase: 'uncertain' });
  expect(await load()).toMatchObject({ liked: false });
  // Like a new tab.
  container.invalidate(interactionControllerProvider);
  await expect.poll(entry).toMatchObject({ liked: true, likeCount: 1 });
  connect(true);
  await expect.poll(load).toMatchObject({ liked: true, likeCount: 1 });
  await expect.poll(entry).toMatchObject({ likeSyncPhase: 'idle' });

  connect(false);
  await toggleLike();
  await device.signIn({ id: work.userId });
  await device.call('/community/interactions/like', { targetId: work.id, targetType: 1 });
  connect(true);
  await expect.poll(entry).toMatchObject({ liked: false, likeCount: 0, likeSyncPhase: 'idle' });
  expect(await load()).toMatchObject({ liked: false, likeCount: 0 });
});

test('a page requested before a tap changes nothing, a later one does', async () => {
  const earlier = nextRevision();
  const liking = toggleLike();
  controller().seedFromWorks([work], earlier);
  expect(entry()).toMatchObject({ liked: true, likeCount: 1 });
  await liking;
  controller().seedFromWorks([{ ...work, liked: true, likeCount: 8 }], nextRevision());
  expect(entry()).toMatchObject({ liked: true, likeCount: 8 });
});

test('a refused like is undone, with the service’s reason', async () => {
  await WorkRepository.deleteOwnWork(work.id);
  const answer = await toggleLike();
  expect(answer).toMatchObject({ applied: false });
  expect(answer.message).toMatch(/作品/);
  expect(entry()).toMatchObject({ liked: false, likeCount: 0 });
});

test('a double tap collects a work once, and the next account starts clean', async () => {
  const collections = container.controller(collectionControllerProvider);
  const known = () => container.read(collectionControllerProvider).get(work.id)?.value;
  controller().seedFromWorks([work], nextRevision());
  const taps = [collections.toggleCollect(work.id, work), collections.toggleCollect(work.id, work)];
  expect(await Promise.all(taps)).toEqual([true, undefined]);
  expect(known()).toEqual({ collected: true, collectCount: 1 });
  expect(await load()).toMatchObject({ collected: true, collectCount: 1 });

  // Another device has removed it already, which is also what this user wants.
  await InteractionRepository.collect(work.id);
  expect(await collections.toggleCollect(work.id, known()!)).toBe(false);
  expect(known()).toEqual({ collected: false, collectCount: 0 });
  expect(await load()).toMatchObject({ collected: false, collectCount: 0 });
  await signInByPhone();
  expect(known()).toBeUndefined();
  // Like a guest's tap: the work was loaded before they signed in.
  await container.controller(collectionControllerProvider).toggleCollect(work.id, work);
  expect(known()).toMatchObject({ collected: true, collectCount: 1 });
});

test('a recently loaded work comes from the cache until its author changes it', async () => {
  const asked = WorkRepository.fetchWorkDetailCached(work.id);
  expect(WorkRepository.fetchWorkDetailCached(work.id)).toBe(asked);
  expect(await asked).toMatchObject({ success: true });
  await WorkRepository.deleteOwnWork(work.id);
  expect(await WorkRepository.fetchWorkDetailCached(work.id)).toMatchObject({ success: false });
});
