/*
 * Fixes in tables how links from outside turn into locations of the app, which locations outsiders
 * may open, and what counts as a web address. The first two differ in what they take:
 * `parseDeepLink` reads public forms such as `/work/8` and answers internal ones such as
 * `/work-detail/8`, while `isAllowedFromOutside` judges the internal ones.
 */
import { expect, test } from 'vitest';
import { isAllowedFromOutside, isHttpUrl, parseDeepLink } from './links.ts';
import { settings } from './settings.ts';

const share = `https://${settings.shareHost}`;

// Undefined means that the link leads nowhere. A comment id that isn't a number is dropped, but
// the work still opens. A tag without a name uses its id as the name, and names are encoded again
// so that a slash or question mark stays inside one path segment. A `path` parameter replaces the
// rest of the link: `work/8%3Fcomment_id%3D2` decodes to `work/8?comment_id=2`, so comment 2 wins
// over the outer 3. Links to other sites count only with such a path.
test.each([
  // Shared links
  [`${share}/work?id=123&comment_id=9`, '/work-detail/123?highlight-comment-id=9'],
  [
    `${share}/work?id=123&commentId=9&parentCommentId=4`,
    '/work-detail/123?highlight-comment-id=9&highlight-parent-id=4',
  ],
  [`${share}/work?id=123&comment_id=abc&sid=7&env=x`, '/work-detail/123'],
  [`${share.toUpperCase()}/WORK/?id=12`, '/work-detail/12'],
  [`${share}/user?id=8`, '/user-profile/8'],
  [`${share}/role?id=a-b`, '/role/a-b'],
  [`${share}/tag?id=5&name=cats`, '/tag/cats?tag-id=5'],
  [`${share}/tag?id=5`, '/tag/5?tag-id=5'],
  [`${share}/tag?id=5&name=${encodeURIComponent('猫/狗?')}`, `/tag/${encodeURIComponent('猫/狗?')}?tag-id=5`],
  [`${share}/search?keyword=cats`, '/search?keyword=cats'],
  [`${share}/user-profile?id=8`, undefined],
  [`${share}/work`, undefined],
  [`${share}/mine`, undefined],
  [share, undefined],
  // The app's own scheme
  ['zenva://work/123?comment_id=9', '/work-detail/123?highlight-comment-id=9'],
  ['zenva:///work/123', '/work-detail/123'],
  ['zenva://search?keyword=cats', '/search?keyword=cats'],
  ['zenva://search', '/search'],
  ['zenva://composition', '/composition'],
  ['zenva://Role-Rank', '/role-rank'],
  ['zenva://role/create', '/role/create'],
  ['zenva://role-create', '/role/create'],
  ['zenva://role/7', '/role/7'],
  ['zenva://tag/5?name=cats', '/tag/cats?tag-id=5'],
  [
    `zenva://tag/${encodeURIComponent('猫/狗?')}`,
    `/tag/${encodeURIComponent('猫/狗?')}?tag-id=${encodeURIComponent('猫/狗?')}`,
  ],
  ['zenva://open?path=%2Fwork%2F8', '/work-detail/8'],
  ['zenva://x?path=work/8%3Fcomment_id%3D2&comment_id=3', '/work-detail/8?highlight-comment-id=2'],
  ['zenva://work', undefined],
  ['zenva://mine', undefined],
  ['zenva://', undefined],
  // Links to other sites
  ['https://other.example/open?path=%2Fwork%2F8', '/work-detail/8'],
  ['https://other.example/open', undefined],
  ['https://other.example/search?keyword=cats', undefined],
  ['javascript:alert(1)', undefined],
  // Plain paths
  ['/work/8', '/work-detail/8'],
  ['/role/7', '/role/7'],
  ['/role/create', undefined],
  ['/role/7/edit', undefined],
  ['/tag/cats?tag-id=5', undefined],
  ['/work-detail/8', undefined],
  ['', undefined],
])('the link %s leads to %s', (link, location) => {
  expect(parseDeepLink(link)).toBe(location);
});

// A matching start isn't enough: profiles need a number above 0, `%2E%2E` is refused like the `..`
// it encodes, and `//other.example/` begins with a slash although browsers read it as another
// host.
test.each([
  ['/', true],
  ['/message/like', true],
  ['/search?keyword=猫', true],
  ['/work-detail/8?highlight-comment-id=2', true],
  ['/tag/cats?tag-id=5', true],
  ['/user-profile/8', true],
  ['/role/a-b', true],
  ['/user-profile/0', false],
  ['/user-profile/me', false],
  ['/work-detail/..', false],
  ['/work-detail/%2E%2E', false],
  ['/role/create', false],
  ['/role/7/edit', false],
  ['/mine', false],
  ['/account-deletion-risk?verification-token=x', false],
  ['/webview?title=a&url=https://other.example', false],
  ['//other.example/', false],
  ['zenva://mine', false],
  ['mine', false],
])('%s may be opened from outside: %s', (location, isAllowed) => {
  expect(isAllowedFromOutside(location)).toBe(isAllowed);
});

// Spaces around the address are tolerated, but the scheme must be written out, so `//a.example`
// doesn't count.
test.each([
  ['https://a.example/x', true],
  [' http://a.example ', true],
  ['ftp://a.example', false],
  ['javascript:alert(1)', false],
  ['//a.example', false],
  ['', false],
  [null, false],
])('%s is a web address: %s', (text, isHttp) => {
  expect(isHttpUrl(text)).toBe(isHttp);
});
