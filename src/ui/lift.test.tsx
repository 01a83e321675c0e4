import { useRef } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { useLift } from './lift.ts';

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
