import { afterEach, beforeEach, expect, test } from 'vitest';
import { page as screen, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { pages } from '../core/navigation.ts';
import { AppScreen } from './AppScreen.tsx';
import { hideLoading, showLoading, showUploadProgress } from './loading.tsx';
import { showErrorToast } from './notices.tsx';
import './theme.css';

const text = (words: string) => screen.getByText(words);
const pageButton = screen.getByRole('button', { name: '页面' });
const motion = { kind: 'none', in: 0, out: 0 } as const;

beforeEach(async () => {
  pages.push({ content: <button>页面</button> });
  await render(<AppScreen />);
  await pageButton.click();
});
afterEach(() => {
  hideLoading();
  pages.closeAll();
});

test('the loading overlay blocks the page, and restores the focus', async () => {
  showLoading('提交中...');
  await expect.element(text('提交中...')).toBeVisible();
  await userEvent.keyboard('{Enter}');
  expect(document.activeElement).toBe(document.body);
  hideLoading();
  await expect.element(text('提交中...')).not.toBeInTheDocument();
  await expect.element(pageButton).toHaveFocus();
});

test('it disappears with the page that showed it, also with a nested one, but not with a dialog', async () => {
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

test('it shows the progress of an upload until a toast replaces it', async () => {
  showUploadProgress(0.456, 2, 5);
  const progress = screen.getByRole('progressbar', { name: '上传角色素材' });
  await expect.element(progress).toHaveAttribute('aria-valuetext', '46%，已完成2个，共5个');
  showUploadProgress(1.2, 7, 5);
  await expect.element(progress).toHaveAttribute('aria-valuetext', '100%，已完成5个，共5个');
  showErrorToast('上传失败');
  await expect.element(progress).not.toBeInTheDocument();
  await expect.element(text('上传失败')).toBeVisible();
});
