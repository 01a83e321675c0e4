import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { page as screen, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { pages } from '../core/navigation.ts';
import { AppScreen } from './AppScreen.tsx';
import {
  hideLoading,
  showConfirmDialog,
  showLoading,
  showUploadProgress,
  showUploadSourceSheet,
} from './dialogs.tsx';
import { showErrorToast } from './notices.tsx';
import './theme.css';

const button = (name: string) => screen.getByRole('button', { name });
const motion = { kind: 'none', in: 0, out: 0 } as const;

beforeEach(async () => {
  pages.push({ content: <button>页面</button> });
  await render(<AppScreen />);
  await button('页面').click();
});
afterEach(() => {
  hideLoading();
  pages.closeAll();
});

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

test('a dialog that must be answered stays', async () => {
  const answered = showConfirmDialog({ barrierDismissible: false, backDismissible: false });
  await expect.element(screen.getByRole('dialog')).toHaveFocus();
  await besideTheDialog();
  await userEvent.keyboard('{Escape}');
  pages.back();
  await button('确认').click();
  await expect(answered).resolves.toBe(true);
});

test('a dialog needs no page below it', async () => {
  pages.closeAll();
  const answered = showConfirmDialog({ content: '启动失败' });
  await expect.element(screen.getByRole('dialog')).toHaveFocus();
  await userEvent.keyboard('{Escape}');
  await expect(answered).resolves.toBeUndefined();
});

test('the upload sheet is gone before the chosen way starts, and can be pulled away', async () => {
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

describe('the loading overlay', () => {
  const text = (words: string) => screen.getByText(words);

  test('keeps the person from the page, and gives the focus back', async () => {
    showLoading('提交中...');
    await expect.element(text('提交中...')).toBeVisible();
    await userEvent.keyboard('{Enter}');
    expect(document.activeElement).toBe(document.body);
    hideLoading();
    await expect.element(text('提交中...')).not.toBeInTheDocument();
    await expect.element(button('页面')).toHaveFocus();
  });

  test('goes with the page that has shown it, also with one inside another, and not with a dialog', async () => {
    const shell = pages.push({ content: '外', motion });
    const inside = shell.nest().push({ content: '内', motion });
    showLoading('加载中...');
    await expect.element(text('加载中...')).toBeVisible();
    pages.push({ content: '对话框', isOpaque: false, motion }).close();
    await new Promise((resolve) => setTimeout(resolve, 300));
    await expect.element(text('加载中...')).toBeVisible();
    shell.close();
    await inside.result;
    await expect.element(text('加载中...')).not.toBeInTheDocument();
  });

  test('shows how far an upload is, until a toast takes its place', async () => {
    showUploadProgress(0.456, 2, 5);
    const progress = screen.getByRole('progressbar', { name: '上传角色素材' });
    await expect.element(progress).toHaveAttribute('aria-valuetext', '46%，已完成2个，共5个');
    showUploadProgress(1.2, 7, 5);
    await expect.element(progress).toHaveAttribute('aria-valuetext', '100%，已完成5个，共5个');
    showErrorToast('上传失败');
    await expect.element(progress).not.toBeInTheDocument();
    await expect.element(text('上传失败')).toBeVisible();
  });
});
