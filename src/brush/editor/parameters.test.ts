import { expect, test } from 'vitest';
import { readStrokeSettings } from '../../../host/engine/brush/settings.ts';
import { completeBrush, engineSettings, type Brush } from '../model/brush.ts';
import { sections, type Row } from './parameters.ts';

/** Some settings only count together with these. */
const brush = completeBrush({ minSize: 10, taperHS: 50, taperTS: 50, checkRef: true });

/** The same brush with another value for each setting in the row, by the setting's key. */
function changesOf(row: Row): readonly (readonly [key: string, changed: Brush])[] {
  const change = (key: string, value: unknown) => [[key, { ...brush, [key]: value }] as const];
  switch (row.kind) {
    case 'switch':
      return change(row.key, !brush[row.key]);
    case 'choice':
      return change(row.key, row.options.find(([value]) => value !== brush[row.key])![0]);
    case 'slider': {
      const [min, max] = row.rangeFor(brush);
      const middle = (min + max) / 2;
      return change(row.key, middle === brush[row.key] ? max : middle);
    }
    case 'picture':
      return row.switches.flatMap(changesOf);
    default:
      return [];
  }
}

test('every setting that people can edit changes how the engine draws', () => {
  const sent = engineSettings(brush);
  const strokeOf = (changed: Brush) => JSON.stringify(readStrokeSettings(engineSettings(changed)));
  const ignored = sections
    .flatMap(({ rows }) => rows.flatMap(changesOf))
    // The others are baked into the brush's pictures.
    .filter(([key]) => key in sent)
    .filter(([, changed]) => strokeOf(changed) === strokeOf(brush));
  expect(ignored.map(([key]) => key)).toEqual([]);
});
