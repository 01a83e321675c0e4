const chinese = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]`;
const letter = String.raw`(?:(?!${chinese})[\p{L}\p{N}])`;
/** What the app leaves out of a keyword. */
const sign = String.raw`(?:(?!${chinese})[^\s\p{L}\p{N}])`;
const signs = new RegExp(sign, 'gu');
const run = new RegExp(`(${chinese}(?:${sign}*${chinese})*)|${letter}+`, 'gu');
const words = new RegExp(`${letter}+(?:${sign}+${letter}+)*`, 'gu');

/** Marks that are heaped upon one letter: to put them in order takes longer than everything else together. */
const heaps = /(\p{M}{8})\p{M}+/gu;
/** More than a work can hold, but for characters that stand for whole sentences. */
const longestText = 100_000;
/** More than anybody looks for; each takes its time where many texts hold it. */
const mostRuns = 10;

const normalize = (text: string) =>
  text.replace(heaps, '$1').normalize('NFKC').toLowerCase().slice(0, longestText);

/** The runs of a text as its index has them: pairs of neighbouring characters, or a word or number as it is. */
function runsOf(text: string): readonly (readonly string[])[] {
  return Array.from(normalize(text).matchAll(run), ([whole, pairs]) => {
    if (pairs === undefined) return [whole];
    const characters = Array.from(pairs.replaceAll(signs, ''));
    return characters.map((character, index) => character + (characters[index + 1] ?? ''));
  });
}

/**
 * A text as the full-text index takes it. Chinese has no spaces to tell its words by, and most have two characters.
 * "K-ON" is found by each of its words, and by "kon".
 */
export function searchTokens(text: string): string {
  const compounds = Array.from(normalize(text).matchAll(words), ([given]) => {
    const whole = given.replaceAll(signs, '');
    return whole === given ? [] : whole;
  });
  return [...runsOf(text), ...compounds].flat().join(' ');
}

/**
 * What finds all runs of a keyword in the index; nothing where it has neither letters nor digits. One character finds
 * each pair that begins with it, and the beginning of a word the word.
 */
export function searchMatch(keyword: string): string | undefined {
  const phrases = runsOf(keyword)
    .slice(0, mostRuns)
    .map((tokens) => {
      const whole = tokens.length > 1 ? tokens.slice(0, -1) : tokens;
      return `"${whole.join(' ')}"${tokens.length > 1 ? '' : ' *'}`;
    });
  return phrases.length > 0 ? phrases.join(' AND ') : undefined;
}
