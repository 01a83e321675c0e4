import { useRef } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { useLift } from './lift.ts';
import { touch } from './testTouch.ts';

test('an item that moves away from under the finger is not picked up', async () => {
  const onLift = vi.fn(() => true);
  function Area() {
    const area = useRef<HTMLDivElement>(null);
    useLift(area, true, { onLift, onMove: () => undefined, onEnd: () => undefined });
    return (
      <div ref={area}>
        <button data-key="1" onPointerDown={() => (area.current!.style.marginTop = '200px')}>
          图片
        </button>
      </div>
    );
  }
  await render(<Area />);
  await userEvent.click(page.getByText('图片'));
  await new Promise((resolve) => setTimeout(resolve, 400));
  expect(onLift).not.toHaveBeenCalled();
});

test('a palm that comes down beside the pen does not end a drag', async () => {
  const onEnd = vi.fn();
  function Area() {
    const area = useRef<HTMLDivElement>(null);
    useLift(area, true, { onLift: () => true, onMove: () => undefined, onEnd });
    return (
      <div ref={area}>
        <button data-key="1">图片</button>
      </div>
    );
  }
  await render(<Area />);
  const button = page.getByText('图片').element();
  const pen = { pointerId: 9, pointerType: 'pen', isPrimary: true, bubbles: true };
  // Only real pointers can be captured.
  vi.spyOn(Element.prototype, 'setPointerCapture').mockReturnValue();
  button.dispatchEvent(new PointerEvent('pointerdown', pen));
  await new Promise((resolve) => setTimeout(resolve, 400));
  await touch('touchStart', [[innerWidth / 2, innerHeight - 50]]);
  await touch('touchEnd');
  button.dispatchEvent(new PointerEvent('pointerup', pen));
  expect(onEnd.mock.calls).toEqual([[true]]);
});
