import { expect, test } from 'vitest';
import '../../data/testService.ts';
import { signInByPhone } from '../../account/testPerson.ts';
import { container } from '../../core/state.ts';
import { searchHistoryControllerProvider as provider } from './searchHistory.ts';

const keywords = () => container.read(provider).map(({ keyword }) => keyword);

test('each user has their own history, latest first', async () => {
  await signInByPhone();
  const history = container.controller(provider);
  for (const keyword of ['cat', '!!!', '狗', 'Cat']) history.add(keyword);
  expect(keywords()).toEqual(['Cat', '狗']);
  // The entries are still being written.
  history.remove('CAT');
  expect(keywords()).toEqual(['狗']);
  container.invalidate(provider);
  await expect.poll(keywords).toEqual(['狗']);
  for (let index = 0; index < 30; index += 1) container.controller(provider).add(`第${index}个`);
  await expect.poll(() => keywords().length).toBe(20);

  await signInByPhone();
  expect(keywords()).toEqual([]);
  container.controller(provider).add('鸟');
  await expect.poll(keywords).toEqual(['鸟']);
});
