import { mayOpen } from './routes.tsx';
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { signInNewPerson } from '../account/testPerson.ts';
import type { ClipboardMethods } from '../core/host/device.ts';
import { app, ChannelEnd } from '../core/host/channel.ts';
import {
  connectNavigation,
  currentLocation,
  goToLocation,
  pages,
  RouterStartupGate,
} from '../core/navigation.ts';
import { settings } from '../core/settings.ts';
import '../data/testService.ts';
import { AppScreen } from '../ui/AppScreen.tsx';
import '../ui/theme.css';
import { ClipboardLinkWatcher, findShareLink } from './clipboardLinks.tsx';

const share = `http://${settings.shareHost}`;
const copied = { text: '', count: undefined as number | undefined };
const card = () => screen.getByRole('dialog');
const comeBack = () => dispatchEvent(new Event('focus'));

/** Long enough for the next card to appear. */
const expectNoCard = async () => {
  await expect.poll(() => card().elements()).toHaveLength(0);
  comeBack();
  await new Promise((resolve) => setTimeout(resolve, 400));
  expect(card().elements()).toHaveLength(0);
};

beforeAll(() => {
  const host = new ChannelEnd();
  host.connect(app);
  app.connect(host);
  host.channel<object, ClipboardMethods>('zenva.art/clipboard').answer({
    getChangeCount: () => copied.count,
    getText: async () => copied.text,
  });
  connectNavigation({ mayOpen, router: (location) => ({ content: location }) });
  RouterStartupGate.markReady();
  ClipboardLinkWatcher.arm();
});
beforeEach(async () => {
  localStorage.clear();
  goToLocation('/');
  await render(<AppScreen />);
});
afterEach(() => pages.closeAll());

test('a copied link is offered once, and again after it was copied again', async () => {
  copied.text = `快来看 ${share}/work?id=900719925474&sid=abc 真好看`;
  copied.count = 1;
  comeBack();
  await expect.element(card()).toHaveTextContent('Zenvo 给你分享了Zenvo作品');
  await screen.getByRole('button', { name: '关闭' }).click();
  await expectNoCard();
  copied.count = 2;
  comeBack();
  await screen.getByRole('button', { name: '现在打开' }).click();
  await expect.poll(currentLocation).toBe('/work-detail/900719925474');
  // Copied again, but its page is already open.
  copied.count = 3;
  await expectNoCard();
});

test('without a change count, a dismissed link is remembered until something else is copied', async () => {
  copied.text = `${share}/role/r-7`;
  copied.count = undefined;
  comeBack();
  await expect.element(card()).toHaveTextContent('Zenvo角色');
  pages.back();
  await expect.poll(() => localStorage.getItem('zenvo.clipboard_dismissed_url')).toContain('r-7');
  await expectNoCard();
  copied.text = '别的';
  await expectNoCard();
  expect(localStorage.getItem('zenvo.clipboard_dismissed_url')).toBeNull();
});

test('the card waits while the login is open', async () => {
  goToLocation('/login');
  copied.text = `${share}/user?id=8`;
  copied.count = 9;
  await expectNoCard();
  goToLocation('/about');
  await expect.element(card()).toHaveTextContent('Zenvo用户主页');
});

test('users are not offered links that they shared themselves', async () => {
  const id = await signInNewPerson();
  copied.count = 20;
  copied.text = `${share}/work?id=900719925474&sid=${id}`;
  await expectNoCard();
  copied.count = 21;
  copied.text = `${share}/work?id=900719925474&sid=${id + 1}`;
  comeBack();
  await expect.element(card()).toHaveTextContent('Zenvo作品');
});

test.each([
  [`${share.toUpperCase()}/WORK/12`, { kind: 'work', id: '12', sid: undefined }],
  [`a${share}/role?id=a-b&sid=9&env=x`, { kind: 'role', id: 'a-b', sid: '9' }],
  ['https://other.example/work?id=12', undefined],
  [`${share}/tag?id=12`, undefined],
])('in %s', (text, target) => {
  const found = findShareLink(text);
  expect(found && { kind: found.kind, id: found.id, sid: found.sid }).toEqual(target);
});
