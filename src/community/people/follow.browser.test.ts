import { expect, test, vi } from 'vitest';
import { TestDevice } from '../../../scripts/testDevice.ts';
import { signInByPhone } from '../../account/testPerson.ts';
import { container } from '../../core/state.ts';
import { apiBaseUrl } from '../../data/server.ts';
import { breakRequests } from '../../data/testService.ts';
import { nextRevision } from '../revisions.ts';
import { followControllerProvider } from './follow.ts';
import { PeopleRepository } from './people.ts';

test('a tap on follow ends in following, even if another device followed first', async () => {
  await signInByPhone();
  const { id } = await new TestDevice(apiBaseUrl()).signIn();
  await PeopleRepository.toggleUserFollow(id);
  expect(await container.controller(followControllerProvider).toggleFollow(id, false)).toBe(true);
  expect(await PeopleRepository.getUserProfile(id)).toMatchObject({ data: { following: true } });
});

test('after a lost answer, a follow is sent again; after an outage, the screen shows what is true', async () => {
  await signInByPhone();
  const { id } = await new TestDevice(apiBaseUrl()).signIn();
  const follows = container.controller(followControllerProvider);
  const isFollowed = () => container.read(followControllerProvider).get(id)?.value.following;
  breakRequests('POST', /follow/, true);
  const toggled = follows.toggleFollow(id, false);
  vi.unstubAllGlobals();
  expect(await toggled).toBe(true);

  // The network goes while the answer is on its way.
  const isOnline = vi.spyOn(navigator, 'onLine', 'get');
  const setOnline = (now: boolean) => {
    isOnline.mockReturnValue(now);
    dispatchEvent(new Event(now ? 'online' : 'offline'));
  };
  breakRequests('POST', /follow/, true);
  setOnline(false);
  expect(await follows.toggleFollow(id, true)).toBeUndefined();
  expect(isFollowed()).toBe(true);
  vi.unstubAllGlobals();
  setOnline(true);
  await expect.poll(isFollowed).toBe(false);
});

test('a newer record shows what another device did; an older one doesn’t undo a tap', async () => {
  await signInByPhone();
  const { id } = await new TestDevice(apiBaseUrl()).signIn();
  const follows = container.controller(followControllerProvider);
  const isFollowed = () => container.read(followControllerProvider).get(id)?.value.following;
  const before = nextRevision();
  await follows.toggleFollow(id, false);
  follows.seedFromPeople([{ id, followState: 'none' }], before);
  expect(isFollowed()).toBe(true);
  follows.seedFromPeople([{ id, followState: 'none' }], nextRevision());
  expect(isFollowed()).toBe(false);
});
