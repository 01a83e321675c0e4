import { beforeEach, expect, test } from 'vitest';
import {
  connectNavigation,
  currentLocation,
  goToLocation,
  openLocation,
  pageLink,
  pages,
  redirect,
  routeLocation,
  RouterStartupGate,
  type Opening,
} from './navigation.ts';

const person = { isSignedIn: false };
const work = pageLink<string>('/work-detail/:id');
const publish = pageLink<readonly string[], string>('/publish');
const opened: [location: string, opening: Opening | undefined][] = [];

beforeEach(() => {
  person.isSignedIn = false;
  opened.length = 0;
  RouterStartupGate.markReady();
  RouterStartupGate.takePendingLocation();
  connectNavigation({
    mayOpen: (location) => person.isSignedIn || /^\/($|tag\/|role\/7|work-detail\/)/.test(location),
    router: (location, opening) => {
      opened.push([location, opening]);
      const isTab = ['/', '/mine'].includes(location);
      return { name: location, content: location, ...(isTab && { frame: 'shell' }) };
    },
  });
  goToLocation('/');
});

const signIn = () => {
  person.isSignedIn = true;
  pages.top!.close(true);
};

test.each([
  // Before start-up is over, only links are kept for later.
  [false, '/work-detail/12', '/splash', undefined],
  [false, 'zenva://work/12', '/splash', '/work-detail/12'],
  [false, '/webview?title=a&url=b', '/webview?title=a&url=b', undefined],
  // Guests
  [true, '/mine', '/login', '/mine'],
  [true, 'zenva://role-create', '/login', '/role/create'],
  [true, 'zenva://role/7', '/role/7', undefined],
  [true, '/tag/2024', '/tag/2024', undefined],
  [true, '/tag/cats?tag-id=5', '/tag/cats?tag-id=5', undefined],
])('ready: %s, %s leads to %s, and %s waits', (isReady, location, target, waiting) => {
  RouterStartupGate.isReady = isReady;
  expect(redirect(location)).toBe(target);
  expect(RouterStartupGate.pendingLocation).toBe(waiting);
});

test('after the login, guests get the page they asked for, and its caller gets the answer', async () => {
  const answer = publish.open({}, ['picture']);
  expect(currentLocation()).toBe('/login');
  signIn();
  await expect.poll(currentLocation).toBe('/publish');
  const [location, opening] = opened.at(-1)!;
  expect([location, publish.extraOf(opening), work.extraOf(opening)]).toEqual([
    '/publish',
    ['picture'],
    undefined,
  ]);
  publish.close(pages.top!, 'published');
  await expect(answer).resolves.toBe('published');
});

test('going back from the login forgets the page that was asked for', async () => {
  const answer = publish.open();
  pages.back();
  await expect(answer).resolves.toBeUndefined();
  const login = pageLink<undefined, true>('/login').open();
  signIn();
  await expect(login).resolves.toBe(true);
  expect(currentLocation()).toBe('/');
});

test('a link that arrives while the login is open waits for it', async () => {
  const login = pageLink<undefined, true>('/login').open();
  await openLocation('zenva://role-create');
  expect(pages.entries).toHaveLength(2);
  signIn();
  await expect(login).resolves.toBe(true);
  expect(currentLocation()).toBe('/role/create');
});

test('tabs replace the open pages', async () => {
  person.isSignedIn = true;
  void openLocation('/about');
  await openLocation('/mine');
  expect(pages.entries.map(({ visit }) => visit.location)).toEqual(['/mine']);
});

test('names in locations are encoded', () => {
  void pageLink('/tag/:name').open({ name: '猫/狗?#1', 'tag-id': 5 });
  void work.open({ id: 12, 'highlight-comment-id': 3, 'highlight-parent-id': undefined }, 'card');
  expect(opened.slice(-2).map(([location]) => location)).toEqual([
    `/tag/${encodeURIComponent('猫/狗?#1')}?tag-id=5`,
    '/work-detail/12?highlight-comment-id=3',
  ]);
  expect(routeLocation('/login')).toBe('/login');
  expect(routeLocation('/search', { keyword: undefined })).toBe('/search');
});
