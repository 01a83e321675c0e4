import { people } from './people.ts';
import type { Sample } from './samplePerson.ts';

interface Role {
  readonly by: string;
  readonly name: string;
  readonly oneLiner: string;
  readonly description: string;
  /** Pictures with their sizes. The first one is the cover. */
  readonly media: readonly (readonly [picture: string, width: number, height: number])[];
  /** The titles of the works that show it. */
  readonly works: readonly string[];
  readonly likes: number;
  readonly isClosed?: boolean;
}

/** Newest first. */
const roles: readonly Role[] = [
  {
    by: '橘子汽水',
    name: '橘子',
    oneLiner: '晒到太阳就会自动关机的橘猫。',
    description:
      '三岁，六公斤，坚称自己五公斤。\n爱好：窗台、纸箱、别人的椅子。\n弱点：一切会滚的东西。\n请把它画得瘦一点，它会看的。',
    media: [
      ['sleepingCat', 1080, 1080],
      ['catDoodles', 1080, 1440],
    ],
    works: ['下午三点的橘子', '六只猫，六种不上班'],
    likes: 7,
  },
  {
    by: '鹿野',
    name: '阿蘅',
    oneLiner: '头发里住着一个小花园，睡着的时候才开花。',
    description:
      '说话很慢，走路更慢，怕惊动头上的花。\n每朵花是一件她没有说出口的事，开过就算说过了。\n永远闭着眼睛。不是看不见，是在听。',
    media: [
      ['flowerGirl', 1080, 1350],
      ['flowerGirl-2', 1080, 1350],
      ['flowerGirl-1', 1080, 1350],
    ],
    works: ['戴花的人'],
    likes: 6,
  },
  {
    by: '鹿野',
    name: '园丁七号',
    oneLiner: '被派去寻找新家园，却先种了一圈花。',
    description: '第七位出发的宇航员，唯一带了花籽的一位。\n头盔里的星空是真的，蝴蝶也是真的。',
    media: [['gardenAstronaut', 1080, 1350]],
    works: ['花园宇航员'],
    likes: 6,
  },
  {
    by: '夜航船',
    name: '云背鲸',
    oneLiner: '背上有一间小房子，烟囱冒烟就是开饭了。',
    description: '只在有月亮的晚上经过城市。\n房子里住着谁，没有人问过。欢迎你来画。',
    media: [['whaleSky', 1440, 1080]],
    works: ['鲸鱼经过的晚上'],
    likes: 5,
  },
  {
    by: '白露',
    name: '雪团子',
    oneLiner: '学名很长，大家只记得它圆。',
    description: '冬天的时候最圆。\n一旦被夸可爱，就会把自己再吹大一圈。',
    media: [['snowBird', 1080, 1080]],
    works: ['雪团子'],
    likes: 5,
  },
  {
    by: '橘子汽水',
    name: '阿月',
    oneLiner: '屋顶巡逻员，夜班，全勤。',
    description: '橘子的邻居，从不承认认识橘子。\n月亮圆的那天不上班，只坐着。',
    media: [['moonCat', 1080, 1920]],
    works: ['月亮先看见它的'],
    likes: 4,
  },
  {
    by: '方圆',
    name: '正午',
    oneLiner: '把太阳别在脑后的人。',
    description: '由五个颜色和一条线组成，不接受第六个颜色。',
    media: [['profile', 907, 1134]],
    works: ['侧脸，五个颜色'],
    likes: 3,
    isClosed: true,
  },
  {
    by: '白露',
    name: '小灯',
    oneLiner: '住在两千米以下，负责把信送到没有光的地方。',
    description: '信写在触须上，读完就会散开。\n走得很慢，但从来没有丢过一封。',
    media: [['jellyfish', 810, 1440]],
    works: ['深海来信'],
    likes: 3,
  },
  {
    by: '鹿野',
    name: '借风',
    oneLiner: '帽子总是先她一步到海边。',
    description: '夏天出生，怕热。\n她追的不是帽子，是风。',
    media: [['seaBreeze', 1080, 1440]],
    works: ['海风把帽子借走一下'],
    likes: 2,
  },
];

const day = 24 * 3600_000;

/** Creates roles, with likes and places in libraries. */
export const addRoles: Sample = async ({ service: { store }, person }) => {
  const pictures = await Promise.all(
    roles.map(({ by, media }) =>
      Promise.all(
        media.map(async ([picture, width, height]) => {
          const { objectKey } = await person(by).upload('/community/roles', picture);
          return { objectKey, mediaType: 'image', source: 'studio', width, height };
        }),
      ),
    ),
  );
  for (const [index, role] of [...roles.entries()].toReversed()) {
    const owner = person(role.by);
    const { name, oneLiner, description, isClosed = false } = role;
    const body = {
      name,
      oneLiner,
      description,
      privacy: 'public',
      cocreateEnabled: !isClosed,
      media: pictures[index],
    };
    const { role: made } = await owner.ask<{ role: { roleId: string } }>('POST', '/community/roles', body);
    const at = Date.now() - (2 + index * 5) * day;
    store.run('update roles set created_at = ?1, updated_at = ?1 where id = ?2', at, made.roleId);
    for (const title of role.works) {
      // Dated like the works, so that the roles don't all top this week's ranking.
      store.run(
        'insert into work_roles (work_id, role_id, at) select id, ?, published_at from works where title = ?',
        made.roleId,
        title,
      );
    }
    const others = people.map(({ nickname }) => nickname).filter((nickname) => nickname !== role.by);
    for (let count = 0; count < role.likes; count += 1) {
      const fan = person(others[(index + count) % others.length]!);
      await fan.ask('POST', `/community/roles/${made.roleId}/like`, { liked: true });
      if (count % 2 === 0) await fan.ask('POST', `/community/roles/${made.roleId}/library`);
    }
  }
};
