const chinese = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]`;
const run = new RegExp(`(${chinese}+)|(?:(?!${chinese})[\\p{L}\\p{N}])+`, 'gu');

/** The runs of a text as its index has them: pairs of neighbouring characters, or a word or number as it is. */
function runsOf(text: string): readonly (readonly string[])[] {
  const normal = text.normalize('NFKC').toLowerCase();
  return Array.from(normal.matchAll(run), ([whole, pairs]) => {
    if (pairs === undefined) return [whole];
    const characters = Array.from(whole);
    return characters.map((character, index) => character + (characters[index + 1] ?? ''));
  });
}

/** A text as the full-text index takes it. Chinese has no spaces to tell its words by, and most have two characters. */
export const searchTokens = (text: string | null) =>
  runsOf(text ?? '')
    .flat()
    .join(' ');

/**
 * What finds all runs of a keyword in the index; nothing where it has neither letters nor digits. One character finds
 * each pair that begins with it, and the beginning of a word the word.
 */
export function searchMatch(keyword: string): string | undefined {
  const phrases = runsOf(keyword).map((tokens) => {
    const whole = tokens.length > 1 ? tokens.slice(0, -1) : tokens;
    return `"${whole.join(' ')}"${tokens.length > 1 ? '' : ' *'}`;
  });
  return phrases.length > 0 ? phrases.join(' AND ') : undefined;
}
