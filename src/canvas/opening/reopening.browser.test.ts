import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { rememberOpenCanvas, takeCanvasToReopen } from './reopening.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.for([
  ['own', '/', { canvasId: 'open', pageKind: 'own' }],
  ['host', '/', { canvasId: 'open', pageKind: 'host' }],
  ['own', '/canvas/other', { canvasId: 'other', pageKind: 'own' }],
  ['host', '/canvas/other', { canvasId: 'other', pageKind: 'own' }],
] as const)(
  'after a reload with a canvas open on the page "%s" and the address %s, the right canvas opens',
  ([pageKind, path, first]) => {
    rememberOpenCanvas('open', pageKind);
    vi.advanceTimersByTime(5000);
    expect(takeCanvasToReopen(path)).toEqual(first);
    expect(takeCanvasToReopen('/')).toBeUndefined();
  },
);

test('a canvas that crashes its tab is reopened only once', () => {
  const crashAfter = (time: number) => {
    rememberOpenCanvas('crashing', 'host');
    vi.advanceTimersByTime(time);
    return takeCanvasToReopen('/')?.canvasId;
  };
  expect([0, 5000, 4000].map(crashAfter)).toEqual(['crashing', 'crashing', undefined]);
});

test('a canvas stays open however quickly its tab is reloaded', () => {
  const reload = () => {
    dispatchEvent(new Event('pagehide'));
    return takeCanvasToReopen('/')?.canvasId;
  };
  const close = rememberOpenCanvas('open', 'own');
  // The second reload comes before the canvas is open again.
  expect([reload(), reload()]).toEqual(['open', 'open']);
  rememberOpenCanvas('open', 'own');
  expect(reload()).toBe('open');
  close();
  expect(reload()).toBeUndefined();
});
