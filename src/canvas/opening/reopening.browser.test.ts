import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { rememberOpenCanvas, takeCanvasToReopen } from './reopening.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test.for([
  ['own', '/', { canvasId: 'open', place: 'own' }],
  ['host', '/', { canvasId: 'open', place: 'host' }],
  ['own', '/canvas/other', { canvasId: 'other', place: 'own' }],
  ['host', '/canvas/other', { canvasId: 'other', place: 'own' }],
] as const)(
  'after a reload with a canvas open on the page "%s" and the address %s, the right canvas opens',
  ([place, path, first]) => {
    rememberOpenCanvas('open', place);
    vi.advanceTimersByTime(5000);
    expect(takeCanvasToReopen(path)).toEqual(first);
    expect(takeCanvasToReopen('/')).toBeUndefined();
  },
);
