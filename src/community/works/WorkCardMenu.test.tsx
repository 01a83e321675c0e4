import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { WorkCardMenuHost } from './WorkCardMenu.tsx';

test('opening a menu at the bottom edge scrolls it into view', async () => {
  const screen = await render(
    <div style={{ height: 300, overflow: 'auto' }}>
      <WorkCardMenuHost items={[{ label: '编辑', act: () => undefined }]}>
        <div style={{ height: 600 }}>海边</div>
      </WorkCardMenuHost>
      <div style={{ height: 300 }} />
    </div>,
  );
  await screen.getByText('海边').click({ delay: 800, position: { x: 20, y: 20 } });
  await expect.element(screen.getByRole('menuitem', { name: '编辑' })).toBeInViewport({ ratio: 1 });
});
