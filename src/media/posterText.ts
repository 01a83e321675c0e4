/** Text that must stay on one line: a Latin word, or a character with the punctuation that follows. */
const pieces = /[\p{Script=Latin}\d'’-]+|\s+|.[，。！？、；：”’）》…]*/gsu;

/** Wraps text: between any two Chinese characters, and between words in other languages. */
export function wrapText(
  widthOf: (text: string) => number,
  text: string,
  width: number,
  maxLines = Infinity,
): readonly string[] {
  const lines: string[] = [];
  for (const paragraph of text.split('\n')) {
    let line = '';
    for (const piece of paragraph.match(pieces) ?? []) {
      for (const part of widthOf(piece) > width ? piece : [piece]) {
        if (line !== '' && widthOf(line + part) > width) {
          lines.push(line.trimEnd());
          line = part.trimStart();
        } else line += part;
      }
    }
    lines.push(line.trimEnd());
  }
  if (lines.length <= maxLines) return lines;
  const kept = lines.slice(0, maxLines);
  return [...kept.slice(0, -1), ellipsis(widthOf, `${kept.at(-1)}…`, width)];
}

/** Shortens text to the width, ending in "…". */
export function ellipsis(widthOf: (text: string) => number, text: string, width: number): string {
  if (widthOf(text) <= width) return text;
  const characters = Array.from(
    new Intl.Segmenter().segment(text.replace(/…$/, '')),
    ({ segment }) => segment,
  );
  while (characters.length > 0 && widthOf(`${characters.join('')}…`) > width) characters.pop();
  return `${characters.join('')}…`;
}
