import { expect, test } from 'vitest';
import { splitByKeyword } from './HighlightedText.tsx';

test.each([
  ['Cat和cat', 'CAT', ['', 'Cat', '和', 'cat', '']],
  ['aaa', 'aa', ['', 'aa', 'a']],
  ['猫', '', ['猫']],
  ['猫', '狗', ['猫']],
  ['1+1=2 (对)', '(对', ['1+1=2 ', '(对', ')']],
])('"%s" searched for "%s"', (text, keyword, parts) => {
  expect(splitByKeyword(text, keyword)).toEqual(parts);
});
