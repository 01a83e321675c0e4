import { expect, test, vi } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { HashtagText, splitHashtags } from './HashtagText.tsx';

test.for([
  ['画#猫 和 #狗#狐', ['猫', '狗', '狐']],
  ['##重影', ['重影']],
  ['# 空 #', []],
  ['没有标签', []],
  ['', []],
] as const)('the tags of "%s"', ([text, tags]) => {
  const parts = splitHashtags(text);
  expect(parts.flatMap(({ tag }) => tag ?? [])).toEqual(tags);
  expect(parts.map((part) => part.text).join('')).toBe(text);
});

test('a tap on a tag opens the tag, not the card below it', async () => {
  const openTag = vi.fn();
  const openCard = vi.fn();
  await render(
    <div onClick={openCard}>
      <HashtagText text="一起来 #画画 吧" onTag={openTag} />
    </div>,
  );
  await screen.getByRole('link', { name: '#画画' }).click();
  expect(openTag).toHaveBeenCalledExactlyOnceWith('画画');
  expect(openCard).not.toHaveBeenCalled();
});
