import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { page as screen, userEvent, type Locator } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { pages } from '../core/navigation.ts';
import { AppScreen } from './AppScreen.tsx';
import { showConfirmDialog, showDialog, showUploadSourceSheet } from './dialogs.tsx';
import { doubleTap } from './testTouch.ts';
import './theme.css';

const button = (name: string) => screen.getByRole('button', { name });

beforeEach(async () => {
  pages.push({ content: <button>页面</button> });
  await render(<AppScreen />);
  await button('页面').click();
});
afterEach(() => pages.closeAll());

const besideTheDialog = () => {
  const barrier = screen.getByRole('dialog').element().previousElementSibling!;
  return userEvent.click(barrier, { position: { x: 5, y: 5 } });
};

test.for([
  ['the confirm button', () => button('确认').click(), true],
  ['the cancel button', () => button('取消').click(), false],
  ['a tap beside it', besideTheDialog, undefined],
  ['Escape', () => userEvent.keyboard('{Escape}'), undefined],
  ['the way back', () => pages.back(), undefined],
  ['its page, which goes away', () => pages.closeAll(), undefined],
] as const)(
  'a dialog closed by %s answers, and runs only the action of that answer',
  async ([, close, answer]) => {
    const actions = { onConfirm: vi.fn(), onCancel: vi.fn() };
    const answered = showConfirmDialog({ title: '删除草稿', ...actions });
    await expect.element(screen.getByRole('dialog', { name: '删除草稿' })).toHaveFocus();
    await close();
    await expect(answered).resolves.toBe(answer);
    expect(actions.onConfirm).toHaveBeenCalledTimes(answer === true ? 1 : 0);
    expect(actions.onCancel).toHaveBeenCalledTimes(answer === false ? 1 : 0);
    if (pages.top) await expect.element(button('页面')).toHaveFocus();
  },
);

async function touchTwice(target: Locator): Promise<void> {
  // `click` waits until nothing moves or covers the button.
  await target.hover();
  const { left, top, width, height } = target.element().getBoundingClientRect();
  await doubleTap([left + width / 2, top + height / 2]);
}

const doubleTaps = [
  ['of a finger', touchTwice],
  ['of a mouse', (target: Locator) => target.dblClick()],
] as const;

test.for(doubleTaps)('a double tap %s opens a dialog, and doesn’t close it again', async ([, tapTwice]) => {
  const answered = vi.fn();
  const ask = () => void showConfirmDialog({ title: '删除草稿' }).then(answered);
  pages.push({ content: <button onClick={ask}>删除</button> });
  await tapTwice(button('删除'));
  await button('确认').click();
  await expect.poll(() => answered.mock.calls).toEqual([[true]]);
});

test.for(doubleTaps)(
  'a double tap %s closes a dialog, and does nothing on the page below',
  async ([, tapTwice]) => {
    const tap = vi.fn();
    pages.push({ content: <button style={{ position: 'fixed', inset: 0 }} onClick={tap} /> });
    const answered = showConfirmDialog({ title: '删除草稿' });
    await tapTwice(button('确认'));
    await expect(answered).resolves.toBe(true);
    expect(tap).not.toHaveBeenCalled();
  },
);

test('a double tap does nothing on the page below if the dialog closes asynchronously', async () => {
  const tap = vi.fn();
  pages.push({ content: <button style={{ position: 'fixed', inset: 0 }} onClick={tap} /> });
  const answered = showDialog<true>(({ close }) => (
    <button onClick={() => void Promise.resolve().then(() => close(true))}>保存</button>
  ));
  await button('保存').dblClick();
  await expect(answered).resolves.toBe(true);
  expect(tap).not.toHaveBeenCalled();
});

test('a dialog that isn’t dismissible stays open', async () => {
  const answered = showConfirmDialog({ barrierDismissible: false, backDismissible: false });
  await expect.element(screen.getByRole('dialog')).toHaveFocus();
  await besideTheDialog();
  await userEvent.keyboard('{Escape}');
  pages.back();
  await button('确认').click();
  await expect(answered).resolves.toBe(true);

  const other = showConfirmDialog({ content: '点旁边可以关闭', backDismissible: false });
  await expect.element(screen.getByText('点旁边可以关闭')).toBeVisible();
  // The first dialog is still fading out.
  await expect.poll(() => screen.getByRole('dialog').elements()).toHaveLength(1);
  pages.back();
  await besideTheDialog();
  await expect(other).resolves.toBeUndefined();
});

test('a dialog opens without a page below it', async () => {
  pages.closeAll();
  const answered = showConfirmDialog({ content: '启动失败' });
  await expect.element(screen.getByRole('dialog')).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect(answered).resolves.toBeUndefined();
});

test('an error in a dialog doesn’t affect the page below', async () => {
  const Broken = () => {
    throw new Error('Broken on purpose');
  };
  const answered = showDialog(<Broken />);
  await button('返回').click();
  await expect(answered).resolves.toBeUndefined();
  await expect.element(button('页面')).toBeVisible();
});

test('the upload sheet closes before it calls the source, and can be pulled down', async () => {
  const onAlbum = vi.fn(() => pages.entries.length);
  const onStudio = vi.fn();
  const chosen = showUploadSourceSheet({ onAlbum, onStudio });
  await button('从相册上传').click();
  await chosen;
  expect(onAlbum).toHaveReturnedWith(1);

  const pulled = showUploadSourceSheet({ onAlbum, onStudio });
  await expect.element(screen.getByRole('dialog')).toHaveFocus();
  await userEvent.dragAndDrop(button('从工作室上传'), button('取消'));
  await pulled;
  expect(onStudio).not.toHaveBeenCalled();
});
