/*
 * Checks how layer names are chosen, numbered and copied, and that a layer record survives
 * storage, even with older keys or damaged fields.
 */
import { expect, test } from 'vitest';
import { bestLayerName, LayerInfo } from './layerRecord.ts';
import { copyLayerName, nextDefaultLayerName } from '../../core/drawing/layerNames.ts';

// A name is garbled only if it has a question mark and otherwise just digits and blanks, so '怎么?'
// is kept.
test.each([
  [['图层', '', '背景图层'], '背景图层'],
  [['图层', '', '图层'], '图层'],
  [['?? 3', '天空'], '天空'],
  [['  ', '?? 2', undefined], '图层'],
  [['怎么?', '天空'], '怎么?'],
])('the best of the names %j is %s', (names, best) => {
  expect(bestLayerName(...names)).toBe(best);
});

test('new layers get the first free number, copies one suffix', () => {
  // The garbled '?? 2' still takes up number 2, so 3 is the first free one.
  expect(nextDefaultLayerName(['图层 1', '?? 2', '图层4', '背景图层', '图层 0'])).toBe('图层 3');
  expect(['天空', '天空 副本 2', ' 副本', ''].map(copyLayerName)).toEqual([
    '天空 副本',
    '天空 副本',
    '图层 副本',
    '图层 副本',
  ]);
});

test('a stored record reads back unchanged; older keys still work, and damaged fields get defaults', () => {
  const layer = {
    ...LayerInfo.createDefault(2),
    imagePath: 'a.png',
    offsetY: 7,
    clipMask: true,
    opacity: 0.25,
  };
  expect(LayerInfo.fromJson(structuredClone(LayerInfo.toJson(layer)))).toMatchObject(layer);
  const old = {
    _id: 42,
    title: '天空',
    visible: false,
    created_at: '2024-05-06T07:08:09Z',
    opacity: 'half',
    offsetX: 2.5,
  };
  // 'half' isn't a finite number, so the opacity falls back to 1, while 2.5 is cut to 2.
  expect(LayerInfo.fromJson(old)).toMatchObject({
    id: '42',
    name: '天空',
    isHidden: true,
    createdAt: new Date('2024-05-06T07:08:09Z'),
    opacity: 1,
    offsetX: 2,
  });
});
