import { useState } from 'react';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { HeaderTabsPage } from './HeaderTabsPage.tsx';
import './theme.css';

function Profile() {
  const [selected, setSelected] = useState(0);
  return (
    <HeaderTabsPage
      bar="栏"
      background=""
      header={<p style={{ height: 300 }}>头</p>}
      selectedIndex={selected}
      onSelect={setSelected}
      tabs={['作品', '角色', '收藏'].map((label) => ({
        label,
        content: <p style={{ height: label === '收藏' ? 10 : 3000 }}>{label}的内容</p>,
      }))}
    />
  );
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));

test('each tab keeps its scroll position, and the header stays closed for a new one', async () => {
  await render(
    <div style={{ height: '100dvh' }}>
      <Profile />
    </div>,
  );
  let scroller = page.getByText('头').element().parentElement!;
  while (getComputedStyle(scroller).overflowY !== 'auto') scroller = scroller.parentElement!;
  const openTab = async (name: string) => {
    await page.getByRole('tab', { name }).click();
    await expect.element(page.getByText(`${name}的内容`)).toBeVisible();
  };
  const scrollTo = async (top: number) => {
    scroller.scrollTo(0, top);
    await expect.poll(() => scroller.scrollTop).toBe(top);
    await nextFrame();
  };

  await scrollTo(100);
  await openTab('角色');
  expect(scroller.scrollTop).toBe(100);
  await scrollTo(1500);
  // The header is closed, and this short list starts right below it.
  await openTab('收藏');
  expect(scroller.scrollTop).toBe(300);
  // Its first page loads only now.
  page
    .getByText('收藏的内容')
    .element()
    .insertAdjacentHTML('beforebegin', '<p style="height: 3000px; overflow-anchor: none"></p>');
  await nextFrame();
  await nextFrame();
  expect(scroller.scrollTop).toBe(300);
  await openTab('作品');
  await openTab('收藏');
  expect(scroller.scrollTop).toBe(300);
  await openTab('角色');
  expect(scroller.scrollTop).toBe(1500);
});
