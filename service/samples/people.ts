import type { Ticket } from '../uploads.ts';
import type { Sample } from './samplePerson.ts';

interface Person {
  readonly nickname: string;
  readonly bio: string;
  readonly avatar: string;
  readonly background: string;
}

export const people: readonly Person[] = [
  {
    nickname: '林小满',
    bio: '周末背着水粉箱出门。云和风都不等人，所以我画得很快。',
    avatar: 'avatarField',
    background: 'canolaField',
  },
  {
    nickname: '老墨',
    bio: '退休教师。学墨三十年，学平板三个月。',
    avatar: 'avatarInk',
    background: 'mistyMountains',
  },
  {
    nickname: '夜航船',
    bio: '白天写代码，晚上画灯。回复比较慢，多半在等图层合并。',
    avatar: 'avatarNight',
    background: 'eveningSkyline',
  },
  {
    nickname: '橘子汽水',
    bio: '画吃的，画猫，画正在吃东西的猫！',
    avatar: 'avatarSoda',
    background: 'sleepingCat',
  },
  {
    nickname: '白露',
    bio: '水彩。颜料干掉之前，什么都有可能。',
    avatar: 'avatarDew',
    background: 'poppies',
  },
  {
    nickname: '铅笔头',
    bio: '美术生，离联考还有很多张素描。欢迎挑毛病，轻一点。',
    avatar: 'avatarPencil',
    background: 'windowPlants',
  },
  {
    nickname: '方圆',
    bio: '平面设计师，下班以后只画没有用的东西。',
    avatar: 'avatarSquare',
    background: 'paperCanyon',
  },
  {
    nickname: '鹿野',
    bio: '画人，也画人心里的花园。约稿暂停，聊天随时。',
    avatar: 'avatarDeer',
    background: 'gardenAstronaut',
  },
];

const day = 24 * 3600_000;

/** Creates the people, with profiles and follows. */
export const addPeople: Sample = async ({ service, person }) => {
  for (const [index, { nickname, bio, avatar, background }] of people.entries()) {
    const one = person(nickname);
    await one.ask('POST', '/users/profile', {
      bio,
      avatar: (await one.upload('/users/avatar', avatar)).fileUrl,
    });
    const { objectKey }: Ticket = await one.upload('/users/profile-background', background);
    await one.ask('POST', '/users/profile-background', { profileBackground: objectKey });
    const since = new Date(Date.now() - (70 + index * 23) * day).toISOString();
    service.store.run('update users set created_at = ? where id = ?', since, one.id);
  }
  for (const [index, { nickname }] of people.entries()) {
    for (const step of [1, 2, 4, 5].slice(index % 2)) {
      const other = people[(index + step) % people.length]!;
      await person(nickname).ask('POST', '/community/users/follow', {
        targetUserId: person(other.nickname).id,
      });
    }
  }
};
