import { expect, inject, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { writeFile } from '../core/files.ts';
import { AppCachedImage } from './AppImage.tsx';
import { evictLocalImageFromCache } from './usePicture.ts';

const shownSource = () => (page.getByRole('img').element() as HTMLImageElement).src;
const isOpen = (src: string) =>
  fetch(src).then(
    () => true,
    () => false,
  );

test('a tap reloads a failed picture, without opening the card around it', async () => {
  const openCard = vi.fn();
  const url = `${inject('serviceUrl')}/api/v1/test/pictures/later/later/${crypto.randomUUID()}.png`;
  await render(
    <div onClick={openCard}>
      <AppCachedImage url={url} width={200} height={100} label="封面" showReloadButton />
    </div>,
  );
  await page.getByRole('button', { name: '重新加载图片' }).click();
  await expect.element(page.getByRole('img', { name: '封面' })).toBeVisible();
  expect(openCard).not.toHaveBeenCalled();
});

test('a changed file is shown again, and released at the end', async () => {
  const path = '/temporary/picture-test.svg';
  const drawing = (size: number) =>
    `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}"/>`;
  await writeFile(path, drawing(10));
  const screen = await render(<AppCachedImage url={path} label="草稿" />);
  await expect.element(page.getByRole('img')).toBeVisible();
  const first = shownSource();
  expect(await isOpen(first)).toBe(true);

  await writeFile(path, drawing(20));
  evictLocalImageFromCache(`file://${path}`);
  await expect.poll(() => shownSource()).not.toBe(first);
  const second = shownSource();
  expect([await isOpen(first), await isOpen(second)]).toEqual([false, true]);
  await screen.unmount();
  expect(await isOpen(second)).toBe(false);
});
