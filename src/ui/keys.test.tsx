import { useState } from 'react';
import { expect, onTestFinished, test } from 'vitest';
import { page as screen, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { PageStack } from '../core/pageStack.ts';
import { chooseTabsWithKeys, scrollWithKeys } from './keys.ts';
import { PageStackView } from './PageStackView.tsx';
import { ScrollArea } from './ScrollArea.tsx';
import { AppTabBar } from './TabBar.tsx';
import './theme.css';

test('the keyboard scrolls a page that has just opened, but fields and buttons keep their keys', async () => {
  onTestFinished(scrollWithKeys());
  const stack = new PageStack();
  stack.push({
    content: (
      <div style={{ display: 'flex', flexDirection: 'column', height: '100%' }}>
        <input aria-label="搜索" />
        <button onClick={({ currentTarget }) => (currentTarget.textContent = '已发布')}>发布</button>
        <ScrollArea>
          <div data-testid="content" style={{ height: 5000 }} />
        </ScrollArea>
      </div>
    ),
  });
  await render(<PageStackView stack={stack} />);
  const top = () => screen.getByTestId('content').element().getBoundingClientRect().top;
  const start = top();

  await userEvent.type(screen.getByRole('textbox'), '一 二');
  await userEvent.keyboard('{Tab} {PageDown}');
  await expect.element(screen.getByRole('button', { name: '已发布' })).toBeVisible();
  await expect.poll(top).toBeLessThan(start - 100);
  expect(screen.getByRole('textbox').element()).toHaveProperty('value', '一 二');
});

test('arrow keys choose the next tab, and go round at the ends', async () => {
  onTestFinished(chooseTabsWithKeys());
  function Tabs() {
    const [index, setIndex] = useState(0);
    return <AppTabBar labels={['热门', '最新', '关注']} selectedIndex={index} onSelect={setIndex} />;
  }
  await render(<Tabs />);
  const selected = () => screen.getByRole('tab', { selected: true });
  await userEvent.keyboard('{Tab}{ArrowRight}');
  await expect.element(selected()).toHaveTextContent('最新');
  await expect.element(selected()).toHaveFocus();
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}');
  await expect.element(selected()).toHaveTextContent('关注');
});
