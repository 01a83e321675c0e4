import { expect, test } from 'vitest';
import '../../data/testService.ts';
import { signInByPhone } from '../../account/testPerson.ts';
import { container } from '../../core/state.ts';
import { searchHistoryControllerProvider as provider } from './searchHistory.ts';

const keywords = () => container.read(provider).map(({ keyword }) => keyword);

test('what was searched for stays with its person, in the order of their doing', async () => {
  await signInByPhone();
  const history = container.controller(provider);
  for (const keyword of ['cat', '!!!', '狗', 'Cat']) history.add(keyword);
  expect(keywords()).toEqual(['Cat', '狗']);
  // While they are still being written.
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
