import { expect, test } from 'vitest';
import {
  addCanvasToPortfolio,
  addMissingCanvasesToRoot,
  promoteCanvasInLayout,
  pruneOrphans,
  removeCanvasFromPortfolio,
  removeDuplicates,
  reorderRoot,
  type StudioLayout,
} from './layout.ts';

/** "A P(D,B) C" stands for canvas A, a portfolio with D and B, and canvas C. */
function layoutOf(text: string): StudioLayout {
  const items = text.split(' ').map((item) => /^(\w+)(?:\((.*)\))?$/.exec(item)!);
  const portfolios = items.flatMap(([, id = '', members]) =>
    members ? [{ id, members: members.split(',') }] : [],
  );
  return {
    rootItemKeys: items.map(([, id, members]) => `${members ? 'portfolio' : 'canvas'}:${id}`),
    portfolios: Object.fromEntries(
      portfolios.map(({ id, members }) => [id, { id, name: id, memberCanvasIds: members, createdAt: '' }]),
    ),
    nextPortfolioNumber: 1,
  };
}

function textOf({ rootItemKeys, portfolios }: StudioLayout): string {
  const shown = rootItemKeys.map((key) => {
    const id = key.split(':')[1]!;
    return key.startsWith('canvas') ? id : `${id}(${portfolios[id]!.memberCanvasIds.join()})`;
  });
  expect(Object.keys(portfolios)).toHaveLength(rootItemKeys.filter((key) => key.startsWith('port')).length);
  return shown.join(' ');
}

test.each<[string, string, (layout: StudioLayout) => StudioLayout, string]>([
  ['forwards', 'A B C D', (layout) => reorderRoot(layout, 'canvas:A', 'canvas:D'), 'B C A D'],
  ['backwards', 'A B C D', (layout) => reorderRoot(layout, 'canvas:D', 'canvas:B'), 'A D B C'],
  ['to the end', 'A B C D', (layout) => reorderRoot(layout, 'canvas:A'), 'B C D A'],
  ['to its own place', 'A B C D', (layout) => reorderRoot(layout, 'canvas:B', 'canvas:B'), 'A B C D'],
  ['into a portfolio', 'A P(D,B) E', (layout) => addCanvasToPortfolio(layout, 'E', 'P'), 'A P(D,B,E)'],
  [
    'from one portfolio to another',
    'P(D) Q(E)',
    (layout) => addCanvasToPortfolio(layout, 'D', 'Q'),
    'Q(E,D)',
  ],
  ['out of a portfolio', 'A P(D,B)', (layout) => removeCanvasFromPortfolio(layout, 'B', 'P'), 'A B P(D)'],
  [
    'out of a portfolio after another tab has done so',
    'A B P(D)',
    (layout) => removeCanvasFromPortfolio(layout, 'B', 'P'),
    'A B P(D)',
  ],
  [
    'out of a portfolio as the last one',
    'A P(D) C',
    (layout) => removeCanvasFromPortfolio(layout, 'D', 'P'),
    'A D C',
  ],
  ['to the front', 'A B C', (layout) => promoteCanvasInLayout(layout, 'C'), 'C A B'],
  [
    'to the front with its portfolio',
    'A B P(D,E)',
    (layout) => promoteCanvasInLayout(layout, 'E'),
    'P(E,D) A B',
  ],
])('moves a canvas %s', (_way, before, change, after) => {
  expect(textOf(change(layoutOf(before)))).toBe(after);
});

test('the layout follows the list of canvases', () => {
  const layout = layoutOf('P(B) A');
  expect(textOf(addMissingCanvasesToRoot(layout, ['A', 'B', 'C', 'C', 'D']))).toBe('C D P(B) A');
  expect(addMissingCanvasesToRoot(layout, ['A', 'B'])).toBe(layout);
  expect(textOf(removeDuplicates(layoutOf('A B C A P(B,D)')))).toBe('A C P(B,D)');
  expect(textOf(pruneOrphans(layoutOf('A X P(X) Q(B,X)'), new Set(['A', 'B'])))).toBe('A Q(B)');
});
