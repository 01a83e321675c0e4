import { zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { openZip, writeZip } from './zip.ts';

const text = (value: string) => new TextEncoder().encode(value);
const noise = Uint8Array.from({ length: 20_000 }, (_, i) => Math.imul(i, 2654435761) >>> 13);

test('files are read back unchanged, from our own archives and from others', async () => {
  const own = await writeZip([
    { name: 'a/名.json', isPacked: false, read: async () => text('{}') },
    { name: 'noise', isPacked: true, read: async () => noise },
    { name: 'empty', isPacked: false, read: async () => new Uint8Array() },
  ]);
  const other = new Blob([
    zipSync({
      'a/': new Uint8Array(),
      'a/名.json': text('{}'),
      noise: [noise, { level: 0 }],
      empty: text(''),
    }) as Uint8Array<ArrayBuffer>,
  ]);
  for (const file of [own, other]) {
    const entries = await openZip(file);
    expect([...entries.keys()]).toEqual(['a/名.json', 'noise', 'empty']);
    expect(new TextDecoder().decode(await entries.get('a/名.json')!.read())).toBe('{}');
    expect(await entries.get('noise')!.read()).toEqual(noise);
    expect((await entries.get('empty')!.read()).length).toBe(0);
  }
});

const archive = zipSync({ noise: [noise, { level: 0 }], 'text.json': text('{"a":1}'.repeat(500)) });
/** The start of the list of files. */
const list = archive.findIndex((_, i) => [80, 75, 1, 2].every((byte, k) => archive[i + k] === byte));
const changed = (at: number, ...bytes: number[]) => {
  const copy = new Uint8Array(archive);
  copy.set(bytes, at);
  return copy;
};

test.each([
  ['cut off', archive.slice(0, -40), '损坏'],
  ['no archive', noise, '损坏'],
  ['empty', new Uint8Array(), '损坏'],
  ['with one wrong byte', changed(5000, noise[5000]! ^ 1), '损坏'],
  ['encrypted', changed(list + 8, 1), '加密'],
  ['larger than it says', changed(list + 24, 9, 0, 0, 0), '损坏'],
  ['larger than anything', changed(list + 24, 255, 255, 255, 127), '过大'],
])('an archive that is %s is refused', async (_, bytes, problem) => {
  const read = async () => {
    for (const entry of (await openZip(new Blob([bytes]))).values()) await entry.read();
  };
  await expect(read()).rejects.toThrow(problem);
});
