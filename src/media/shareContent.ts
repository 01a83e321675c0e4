import tagCover from '../assets/share-tag-cover.svg';
import { settings } from '../core/settings.ts';
import { isProductionApi } from '../data/server.ts';

/** Something to share, in a form that suits all channels. */
export interface ShareContent {
  readonly type: 'work' | 'role' | 'user' | 'tag';
  readonly title: string;
  readonly description: string;
  /** Text with the link in it, for apps that only accept text. */
  readonly shareText: string;
  readonly url: string;
  /** A URL, or the path of a file on the device; may be empty. */
  readonly thumbnail: string;
}

/** The origin of shared links. */
export const shareSite =
  settings.shareHost === location.host ? location.origin : `https://${settings.shareHost}`;

/** Marks links from a test server, where the same ids belong to other content. */
function appendEnvQuery(link: string): string {
  if (isProductionApi()) return link;
  return `${link}${link.includes('?') ? '&' : '?'}env=staging`;
}

type Id = number | string;

const withSharer = (link: string, sharerId: Id | undefined) =>
  appendEnvQuery(sharerId === undefined ? link : `${link}&sid=${sharerId}`);

export const workShareUrl = (workId: Id, sharerId?: Id) =>
  withSharer(`${shareSite}/work?id=${workId}`, sharerId);

export const roleShareUrl = (roleId: Id) => appendEnvQuery(`${shareSite}/role?id=${roleId}`);

const userShareUrl = (userId: Id, sharerId?: Id) => withSharer(`${shareSite}/user?id=${userId}`, sharerId);

/** With the tag's name, which the app can't look up by the id. */
const tagShareUrl = (tagId: Id, name: string) =>
  appendEnvQuery(`${shareSite}/tag?id=${tagId}&name=${encodeURIComponent(name)}`);

export function workShareContent(work: {
  readonly id: Id;
  readonly title: string;
  readonly authorName: string;
  readonly thumbnail: string;
  readonly sharerId?: Id | undefined;
}): ShareContent {
  const title = work.title || 'Zenvo作品';
  const url = workShareUrl(work.id, work.sharerId);
  return {
    type: 'work',
    title,
    description: `来自 ${work.authorName} 的创作`,
    shareText: `复制打开Zenvo，查看"${title}"${url}`,
    url,
    thumbnail: work.thumbnail,
  };
}

export function roleShareContent(role: {
  readonly id: Id;
  readonly name: string;
  readonly imageUrl: string;
}): ShareContent {
  const url = roleShareUrl(role.id);
  return {
    type: 'role',
    title: role.name,
    description: '和我一起共创吧！',
    shareText: `我在【Zenvo】找到了一位超有意思的伙伴【${role.name}】，点击${url}和我一起共创吧！`,
    url,
    thumbnail: role.imageUrl,
  };
}

export function userShareContent(user: {
  readonly id: Id;
  readonly nickname: string | null;
  readonly followerCount: number;
  readonly avatar: string;
  readonly sharerId?: Id | undefined;
}): ShareContent {
  const url = userShareUrl(user.id, user.sharerId);
  return {
    type: 'user',
    title: `@${user.nickname || 'Zenvo用户'} 的个人主页`,
    description: `粉丝数：${user.followerCount}`,
    shareText: `发现了一位超厉害的绘师！快来查看 Ta 的主页~ ${url}`,
    url,
    thumbnail: user.avatar,
  };
}

export function tagShareContent(tag: {
  readonly id: Id;
  readonly name: string;
  readonly viewCount: number;
}): ShareContent {
  const url = tagShareUrl(tag.id, tag.name);
  return {
    type: 'tag',
    title: `#${tag.name}`,
    description: `有${tag.viewCount}个浏览，来发表你的看法吧`,
    shareText: `发现了Zenvo上的热门标签 #${tag.name}，快来看看~ ${url}`,
    url,
    thumbnail: new URL(tagCover, location.href).href,
  };
}
