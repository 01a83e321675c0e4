import { expect, test } from 'vitest';
import { TestDevice } from '../../../scripts/testDevice.ts';
import { signInByPhone } from '../../account/testPerson.ts';
import { container } from '../../core/state.ts';
import { apiBaseUrl } from '../../data/server.ts';
import '../../data/testService.ts';
import { nextRevision } from '../revisions.ts';
import { followControllerProvider } from './follow.ts';
import { PeopleRepository } from './people.ts';

test('who taps to follow somebody does, also where another device was quicker', async () => {
  await signInByPhone();
  const { id } = await new TestDevice(apiBaseUrl()).signIn();
  await PeopleRepository.toggleUserFollow(id);
  expect(await container.controller(followControllerProvider).toggleFollow(id, false)).toBe(true);
  expect(await PeopleRepository.getUserProfile(id)).toMatchObject({ data: { following: true } });
});

test('what another device has changed is known with the next record, but no older one takes a tap back', async () => {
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
