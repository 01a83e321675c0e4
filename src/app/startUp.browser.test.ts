import { afterEach, beforeEach, expect, test } from 'vitest';
import { page, type Locator } from 'vitest/browser';

/* Runs the whole app in a frame. It starts slowly here, because it isn't bundled. */

const expectShown = (locator: Locator) => expect.element(locator, { timeout: 60_000 }).toBeVisible();
/** Each test starts the app several times. */
const patience = { timeout: 240_000 };

const frame = document.createElement('iframe');
frame.title = 'Zenvo';
Object.assign(frame.style, { position: 'fixed', inset: '0', width: '100%', height: '100%', border: '0' });
const app = page.frameLocator(page.getByTitle('Zenvo'));

async function openApp(address: string): Promise<void> {
  frame.src = address;
  document.body.append(frame);
  await new Promise((resolve) => frame.addEventListener('load', resolve, { once: true }));
}

async function deleteDatabase(): Promise<void> {
  await new Promise((resolve) => (indexedDB.deleteDatabase('zenvo').onsuccess = resolve));
}

beforeEach(async () => {
  localStorage.clear();
  await deleteDatabase();
});
afterEach(async () => {
  frame.remove();
  localStorage.clear();
  await deleteDatabase();
});

test(
  'new users must agree to the privacy terms; then the link that brought them opens',
  patience,
  async () => {
    const firstStep = app.getByRole('dialog', { name: '个人信息保护提示' });
    await openApp('/');
    await expectShown(firstStep);
    frame.contentWindow!.history.back();
    await app.getByRole('button', { name: '不同意' }).click();
    await app.getByRole('button', { name: '放弃使用' }).click();
    await app.getByRole('button', { name: '重新打开' }).click();
    await expectShown(firstStep);

    await openApp('/work?id=12');
    await app.getByRole('button', { name: '不同意' }).click();
    await app.getByRole('button', { name: '同意并继续' }).click();
    await expectShown(app.getByRole('button', { name: '返回' }));
    expect(localStorage.getItem('zenvo.has_agreed_privacy')).toBe('true');
    expect(localStorage.getItem('zenvo.marketing_install_classification_v1')).toBe('"new_install"');
    expect(frame.contentWindow!.location.pathname).toBe('/');
    frame.contentWindow!.history.back();
    await expectShown(app.getByRole('navigation', { name: '主导航' }));
  },
);

test('a failed start shows an error, and can be retried', patience, async () => {
  localStorage.setItem('zenvo.has_agreed_privacy', 'true');
  // A database from a newer version can't be opened.
  const opening = indexedDB.open('zenvo', 99);
  await expect.poll(() => opening.readyState).toBe('done');
  opening.result.close();
  await openApp('/');
  await expectShown(app.getByText('Zenvo没能打开'));
  await deleteDatabase();
  await app.getByRole('button', { name: '重试' }).click();
  await expectShown(app.getByRole('navigation', { name: '主导航' }));
});
