import { people } from './people.ts';
import type { Sample, SamplePerson } from './samplePerson.ts';

/** A comment with its replies. */
type Remark = readonly [
  who: string,
  content: string,
  ...replies: (readonly [who: string, content: string])[],
];

interface Work {
  readonly by: string;
  readonly title: string;
  readonly summary: string;
  readonly tags: readonly string[];
  /** Pictures, by their names, and texts between them. */
  readonly content: readonly ({ readonly picture: string } | { readonly text: string })[];
  /** A film of the picture growing, by its name. */
  readonly film?: string;
  readonly likes: number;
  readonly remarks: readonly Remark[];
}

const picture = (name: string) => ({ picture: name });
const text = (words: string) => ({ text: words });

/** Newest first. */
const works: readonly Work[] = [
  {
    by: '林小满',
    title: '云比山还高的那天',
    summary: '在坡上坐了一下午。云一直在长，我一直在改，最后谁也没追上谁。树下那个是我妹妹，她嫌我画得太小。',
    tags: ['风景', '水粉', '夏天'],
    content: [picture('summerClouds')],
    likes: 4,
    remarks: [
      [
        '白露',
        '云底那一点点蓝紫好舒服，像能闻到下午的风。',
        ['林小满', '那里其实是偷懒，直接用了天空的颜色🤫'],
        ['白露', '那以后我也这样偷懒～'],
      ],
      ['橘子汽水', '妹妹：我人呢？？', ['林小满', '她原话一字不差。']],
      [
        '铅笔头',
        '请问云是先铺暗部还是先铺亮部呀？我一画就成棉花糖。',
        ['林小满', '先铺一个灰灰的大形，最后才点最白的地方，白色留给阳光直接照到的几块就好。'],
        ['铅笔头', '记下了，今晚就试！'],
      ],
    ],
  },
  {
    by: '鹿野',
    title: '戴花的人',
    summary: '给一位爱花的朋友画的。她总说自己不上相，我说，那就闭上眼睛。',
    tags: ['人物', '插画', '过程图'],
    content: [
      picture('flowerGirl'),
      text('草稿只用两支铅笔。先找头的倾斜，再画别的，歪一点点人就活了。'),
      picture('flowerGirl-1'),
      text('铺色的时候不急着画五官。眯起眼睛，看大形像不像她。'),
      picture('flowerGirl-2'),
    ],
    likes: 7,
    remarks: [
      ['橘子汽水', '毛衣！！是一针一针画的吗！！', ['鹿野', '是的，画完以后我觉得自己会织毛衣了。']],
      ['铅笔头', '谢谢鹿野姐放过程！原来铺色这么平也没关系。', ['鹿野', '越平越好改，光影交给剪贴图层。']],
      [
        '方圆',
        '第二张单独拿出来也是一张好海报。',
        ['鹿野', '没有脸的那张？'],
        ['方圆', '对，谁看都像自己认识的人。'],
      ],
    ],
  },
  {
    by: '夜航船',
    title: '下班，雨',
    summary: '没带伞的人会发现，地上比天上亮。',
    tags: ['夜景', '城市', '雨天'],
    content: [picture('rainyStreet')],
    likes: 5,
    remarks: [
      [
        '林小满',
        '倒影的笔触好大胆，近看是乱的，远看全是霓虹。',
        ['夜航船', '近看确实是乱的，和我的代码一样。'],
      ],
      ['方圆', '整张冷的，只有一把红伞。舒服。'],
      ['老墨', '年轻人夜里早些回家，伞要带。画是好画。', ['夜航船', '好的墨老师，已经把伞放进包里了。']],
    ],
  },
  {
    by: '橘子汽水',
    title: '下午三点的橘子',
    summary: '它叫橘子，晒到太阳就会自动关机。毛是一根一根画的，画到一半它醒了，换了个姿势，我没有换。',
    tags: ['猫咪', '动物'],
    content: [picture('sleepingCat')],
    likes: 7,
    remarks: [
      ['白露', '鼻子那一点粉色！想轻轻碰一下。', ['橘子汽水', '可以碰！但它会打你！']],
      ['夜航船', '请问它的关机按钮在哪，我也想要。'],
      ['鹿野', '胡子再长一点点就要戳到我了。'],
    ],
  },
  {
    by: '老墨',
    title: '墨竹',
    summary: '竹叶宜少不宜多，下笔宜快不宜悔。平板上也是一样，只是多了一个撤销，我尽量不用。',
    tags: ['水墨', '国画', '毛笔'],
    content: [picture('bamboo')],
    film: 'bamboo',
    likes: 3,
    remarks: [
      [
        '铅笔头',
        '墨爷爷，竹节那两笔是怎么压出来的？',
        ['老墨', '起笔重，行笔轻，收笔再一顿。不用画得齐，竹子自己也长不齐。'],
      ],
      ['方圆', '左边那块空白，是全画最贵的地方。', ['老墨', '小友懂画。']],
    ],
  },
  {
    by: '夜航船',
    title: '鲸鱼经过的晚上',
    summary: '小时候坚信云的背面有人住。现在也没有证据说没有。',
    tags: ['插画', '星空', '治愈'],
    content: [picture('whaleSky')],
    likes: 7,
    remarks: [
      ['橘子汽水', '背上的小房子几点开饭！我搬过去！', ['夜航船', '烟囱冒烟的时候就是。']],
      ['鹿野', '它的肚子里也有星星，这个细节我很喜欢。'],
    ],
  },
  {
    by: '白露',
    title: '雪团子',
    summary: '学名很长，我只记得它圆。在窗外的枝头站了三分钟，画了三个晚上。',
    tags: ['动物', '小鸟', '冬天'],
    content: [picture('snowBird')],
    likes: 6,
    remarks: [
      ['橘子汽水', '啊啊啊啊这是糯米团子成精了吧！！', ['白露', '画的时候也一直觉得饿～']],
      [
        '林小满',
        '我这边山上也有，从来没有一只肯停三分钟。',
        ['白露', '可能是因为我没有动，连呼吸都很小声。'],
      ],
    ],
  },
  {
    by: '林小满',
    title: '柠檬和蓝水壶',
    summary: '阴天画不了云，就在厨房里摆了几个柠檬。画完做成了柠檬水，一点没浪费。',
    tags: ['静物', '水粉', '过程图'],
    content: [
      picture('lemonsAndJug'),
      text('第一步，用铅笔把光从哪边来想清楚。'),
      picture('lemonsAndJug-1'),
      text('第二步，最大号的笔，只管冷暖，不管边缘。这一步最好看，差点就停在这里了。'),
      picture('lemonsAndJug-2'),
    ],
    likes: 4,
    remarks: [
      [
        '铅笔头',
        '第二步我也觉得最好看！我的老师总说“再等等，别抠”。',
        ['林小满', '你的老师说得对，我每次都没等住。'],
      ],
      ['白露', '壶上的高光只有一笔，真干脆。'],
    ],
  },
  {
    by: '方圆',
    title: '纸峡谷',
    summary: '八张纸，每张比上一张多剪掉一点。站在边上的人没有名字，谁愿意站过去都可以。',
    tags: ['抽象', '剪纸', '色彩'],
    content: [picture('paperCanyon')],
    likes: 7,
    remarks: [
      ['夜航船', '阴影是图层还是真的纸？我凑近屏幕看了半天。', ['方圆', '八个图层，正片叠底。纸在心里。']],
      ['鹿野', '我站过去了，风很大。'],
    ],
  },
  {
    by: '鹿野',
    title: '花园宇航员',
    summary: '他离家太久，花园就自己跟来了。',
    tags: ['插画', '人物', '太空'],
    content: [picture('gardenAstronaut')],
    likes: 5,
    remarks: [
      [
        '林小满',
        '面罩里的那颗小行星是他家吗？',
        ['鹿野', '是他正在看的地方。家在围巾的位置，就是那些花。'],
        ['林小满', '突然有点想哭。'],
      ],
      ['橘子汽水', '蝴蝶也是坐飞船来的吗！'],
    ],
  },
  {
    by: '橘子汽水',
    title: '加蛋！再加蛋！',
    summary: '画之前很饿，画完以后更饿。葱花一共七十二圈，数过了。',
    tags: ['美食', '插画'],
    content: [picture('ramen')],
    likes: 7,
    remarks: [
      ['夜航船', '凌晨一点刷到这张，报警了。', ['橘子汽水', '警察叔叔也会饿的！']],
      ['铅笔头', '食堂要是长这样，我就不点外卖了。'],
      ['白露', '碗边的花纹也好认真。'],
    ],
  },
  {
    by: '林小满',
    title: '十月的白桦林',
    summary: '叶子落下来的声音很轻，很多片一起落，就像有人在小声说话。',
    tags: ['风景', '秋天', '水粉'],
    content: [picture('birchForest')],
    likes: 7,
    remarks: [
      ['老墨', '一点红，满纸秋。'],
      ['鹿野', '穿红衣服的人是要走进去，还是刚走出来？', ['林小满', '我画的时候也没想好，你觉得呢？']],
    ],
  },
  {
    by: '白露',
    title: '深海来信',
    summary: '水母没有心脏，也没有大脑，却漂得那么认真。',
    tags: ['海洋', '动物', '光'],
    content: [picture('jellyfish')],
    likes: 6,
    remarks: [
      ['方圆', '很适合做手机壁纸，已经换上了。', ['白露', '好开心～画的时候就是照着手机的比例裁的。']],
      ['夜航船', '没有大脑也能活得这么好看，我有信心了。'],
    ],
  },
  {
    by: '夜航船',
    title: '银河露营',
    summary: '关掉头灯，等十分钟，天就会慢慢亮起来。',
    tags: ['星空', '夜景', '风景'],
    content: [picture('starCamp')],
    likes: 6,
    remarks: [
      ['林小满', '帐篷的光把草边照亮了一点点，好真。'],
      ['橘子汽水', '旁边两个人带零食了吗？', ['夜航船', '带了，吃完才抬的头。']],
    ],
  },
  {
    by: '铅笔头',
    title: '石膏几何体，第四十七张',
    summary: '圆锥终于站稳了。老师说暗部还是太闷，求大家帮忙看看。',
    tags: ['素描', '练习', '铅笔'],
    content: [picture('plasterSolids')],
    likes: 5,
    remarks: [
      [
        '老墨',
        '排线已有耐心。暗部里留一点反光，物体便能呼吸。',
        ['铅笔头', '“能呼吸”我写在画板背面了，谢谢墨爷爷！'],
      ],
      [
        '林小满',
        '球的那条明暗交界线很漂亮，比四十六张的时候松多了。',
        ['铅笔头', '您居然还记得第四十六张😭'],
      ],
      ['方圆', '构图可以再往下压一点，其他不用动。'],
    ],
  },
  {
    by: '橘子汽水',
    title: '六只猫，六种不上班',
    summary: '吐司型、生气型、纸箱型、拉伸型、翻倒型、看蝴蝶型。你是哪一种？',
    tags: ['猫咪', '线稿', '涂鸦'],
    content: [picture('catDoodles')],
    likes: 7,
    remarks: [
      ['夜航船', '周一是生气型，周五是翻倒型。'],
      ['白露', '颜色故意涂到线外面，好轻松呀。', ['橘子汽水', '不是故意的！是猫在旁边推我的手！']],
      ['鹿野', '纸箱型，并且箱子偏小。'],
    ],
  },
  {
    by: '老墨',
    title: '江南旧居',
    summary: '儿时住在桥东，外婆住在桥西。如今桥还在。',
    tags: ['江南', '风景', '水乡'],
    content: [picture('canalTown')],
    likes: 6,
    remarks: [
      ['鹿野', '最后一句看了好几遍。'],
      [
        '林小满',
        '墨老师第一次用水粉笔刷吧？水里的倒影好沉静。',
        ['老墨', '第一次。孙女教我的，她说不许只用黑色。'],
      ],
    ],
  },
  {
    by: '方圆',
    title: '风的路线',
    summary: '两千三百笔，没有一笔是直的。',
    tags: ['抽象', '色彩', '笔触'],
    content: [picture('windLines')],
    likes: 5,
    remarks: [['铅笔头', '手不酸吗……', ['方圆', '酸。所以第二千三百零一笔没有画。']]],
  },
  {
    by: '鹿野',
    title: '海风把帽子借走一下',
    summary: '她说再站五分钟就回去。这是四十分钟以前的事。',
    tags: ['人物', '海边', '夏天'],
    content: [picture('seaBreeze')],
    likes: 6,
    remarks: [
      ['白露', '裙摆和浪花的方向是一样的，好细心。'],
      ['橘子汽水', '想去海边！想吃烤鱿鱼！'],
    ],
  },
  {
    by: '白露',
    title: '绣球的颜色由泥土决定',
    summary: '酸一点就蓝，碱一点就粉。我家的那盆大概拿不定主意。',
    tags: ['水彩', '花卉'],
    content: [picture('hydrangea')],
    likes: 6,
    remarks: [
      ['林小满', '每一小朵都有水痕的边，太耐心了。', ['白露', '画到第六十朵的时候，心就静下来了～']],
      ['老墨', '设色清润。'],
    ],
  },
  {
    by: '林小满',
    title: '雪山醒来的五分钟',
    summary: '日照金山只有五分钟，手冻得握不住笔，回来凭记忆补完了湖。',
    tags: ['风景', '雪山', '水粉'],
    content: [picture('snowLake')],
    likes: 5,
    remarks: [
      ['夜航船', '五点起床看这个，值得。平时五点我还没睡。'],
      ['方圆', '山是三角形，倒影也是三角形，中间一条线。好看的东西都很简单。'],
    ],
  },
  {
    by: '橘子汽水',
    title: '草莓蛋糕切一块给你',
    summary: '最上面那颗草莓先说好是我的。',
    tags: ['美食', '甜点', '插画'],
    content: [picture('strawberryCake')],
    likes: 5,
    remarks: [
      ['鹿野', '那我要叉子旁边那颗。', ['橘子汽水', '……好吧！！']],
      ['白露', '今天也是被橘子喂饱的一天。'],
    ],
  },
  {
    by: '方圆',
    title: '侧脸，五个颜色',
    summary: '给自己出的题：只用五个颜色，不许加灰。',
    tags: ['人物', '平面', '色彩'],
    content: [picture('profile')],
    likes: 5,
    remarks: [
      ['鹿野', '发髻上插的是画笔！同行。'],
      [
        '铅笔头',
        '五个颜色怎么够用的啊，我一个苹果就用了十二个。',
        ['方圆', '不够用的时候，形状会出来帮忙。'],
      ],
    ],
  },
  {
    by: '老墨',
    title: '双鲤',
    summary: '红白者性缓，黄者性急。画了半日，它们始终没有碰面。',
    tags: ['国画', '锦鲤', '水墨'],
    content: [picture('koi')],
    likes: 6,
    remarks: [
      ['橘子汽水', '荷叶下面是不是还藏了一条！', ['老墨', '小友眼尖，没有。但你这样一说，就有了。']],
      ['方圆', '一个S形走完全图，漂亮。'],
    ],
  },
  {
    by: '夜航船',
    title: '二十四小时的灯',
    summary: '楼下的便利店。店员记得我，猫也记得我。',
    tags: ['城市', '夜景', '插画'],
    content: [picture('cornerShop')],
    likes: 6,
    remarks: [
      ['橘子汽水', '货架上每个小格子都有颜色！！我要放大看！！'],
      ['林小满', '路灯下面那一小块光，让人很想走过去。'],
    ],
  },
  {
    by: '白露',
    title: '虞美人',
    summary: '花瓣薄得像一口气。先湿后干，红色自己会找到边。',
    tags: ['水彩', '花卉'],
    content: [picture('poppies')],
    likes: 5,
    remarks: [
      [
        '铅笔头',
        '叠在一起的地方变深了，是换颜色了吗？',
        ['白露', '没有换，是同一个红又走了一遍。水彩笔刷自己会叠。'],
      ],
    ],
  },
  {
    by: '铅笔头',
    title: '眼睛（彩铅）',
    summary: '对着镜子画的，画到后来不敢和它对视。虹膜画了九百九十根线。',
    tags: ['彩铅', '人物', '练习'],
    content: [picture('greenEye')],
    likes: 6,
    remarks: [
      ['鹿野', '高光里的窗户是神来之笔。', ['铅笔头', '真的有窗户！画室的！']],
      ['夜航船', '它在看我的屏幕。'],
    ],
  },
  {
    by: '林小满',
    title: '落日收网',
    summary: '船慢慢地走，太阳快快地落。最后十分钟全在画水里的光。',
    tags: ['风景', '海边', '落日'],
    content: [picture('sunsetSea')],
    likes: 7,
    remarks: [
      ['老墨', '帆影一点，便知水阔。'],
      ['白露', '紫色的云压着橘色的天，太会了～'],
    ],
  },
  {
    by: '方圆',
    title: '夜里的花窗',
    summary: '画一瓣，得十六瓣。适合睡不着的时候。',
    tags: ['图案', '对称', '抽象'],
    content: [picture('nightMandala')],
    likes: 5,
    remarks: [['橘子汽水', '看着看着就困了！有效！', ['方圆', '晚安。']]],
  },
  {
    by: '橘子汽水',
    title: '冰块要多，橘子要更多',
    summary: '我的名字就是这么来的。',
    tags: ['美食', '夏天', '插画'],
    content: [picture('orangeSoda')],
    likes: 5,
    remarks: [
      ['夜航船', '气泡画出了声音。'],
      ['林小满', '原来本尊长这样！'],
    ],
  },
  {
    by: '老墨',
    title: '远山独钓',
    summary: '山不必画完，雾会替你画完。',
    tags: ['水墨', '国画', '山水'],
    content: [picture('mistyMountains')],
    likes: 6,
    remarks: [
      ['夜航船', '想把这句话贴在需求文档上。', ['老墨', '何为需求文档？'], ['夜航船', '也是一种雾。']],
    ],
  },
  {
    by: '林小满',
    title: '花田尽头有三间白房子',
    summary: '蜜蜂比游客多。画完站起来，裤子全黄了。',
    tags: ['风景', '春天', '水粉'],
    content: [picture('canolaField')],
    likes: 5,
    remarks: [['橘子汽水', '远看像一大块蛋黄酥！', ['林小满', '你看什么都像吃的。']]],
  },
  {
    by: '夜航船',
    title: '对岸',
    summary: '每扇亮着的窗户里，都有一个还没说晚安的人。',
    tags: ['城市', '夜景', '落日'],
    content: [picture('eveningSkyline')],
    likes: 5,
    remarks: [
      ['鹿野', '有一扇是我的。'],
      ['方圆', '楼顶的形状排得有节奏。'],
    ],
  },
  {
    by: '白露',
    title: '雨后的小房客',
    summary: '下了一周的雨，院子里多了七户人家，还有一位邻居，走得很慢。',
    tags: ['水彩', '自然', '手账'],
    content: [picture('mushrooms')],
    likes: 5,
    remarks: [['橘子汽水', '哪个能吃！', ['白露', '都只能看哦。红的那位尤其。']]],
  },
  {
    by: '橘子汽水',
    title: '月亮先看见它的',
    summary: '隔壁的黑猫，每到十五就上房。我怀疑它在开会。',
    tags: ['猫咪', '夜景', '月亮'],
    content: [picture('moonCat')],
    likes: 6,
    remarks: [
      ['夜航船', '会议纪要能发我一份吗。'],
      ['老墨', '瓦当画得用心，屋脊有弧，是老房子的样子。'],
    ],
  },
  {
    by: '铅笔头',
    title: '阳台植物点名',
    summary: '钢笔线稿加一点点绿。最下面那位不是植物，但它每天都在。',
    tags: ['线稿', '植物', '练习'],
    content: [picture('windowPlants')],
    likes: 5,
    remarks: [
      ['白露', '那串珍珠一样的叶子，一颗一颗的好可爱。'],
      ['橘子汽水', '吐司猫！是我家橘子的同事！'],
    ],
  },
  {
    by: '方圆',
    title: '十二个太阳',
    summary: '试了十二种配色，哪一个是今天的心情，自己挑。',
    tags: ['抽象', '水彩', '色彩'],
    content: [picture('twelveSuns')],
    likes: 4,
    remarks: [
      ['白露', '第三行左边那个～'],
      ['林小满', '右上角，像下过雨的操场。'],
    ],
  },
  {
    by: '老墨',
    title: '墙角数枝',
    summary: '今年头一幅。花开得比往年早，人也起得早。',
    tags: ['国画', '梅花', '毛笔'],
    content: [picture('plumBlossom')],
    likes: 5,
    remarks: [
      [
        '白露',
        '花瓣是水彩笔刷吗？透透的。',
        ['老墨', '是。看了你的花，学来的。'],
        ['白露', '墨老师……（脸红）'],
      ],
    ],
  },
  {
    by: '鹿野',
    title: '早班气球',
    summary: '送给第一个起床的人。',
    tags: ['插画', '风景', '清晨'],
    content: [picture('balloonMorning')],
    likes: 5,
    remarks: [
      ['林小满', '收到，我已经在山上了。'],
      ['夜航船', '送给最后一个睡觉的人，行吗。', ['鹿野', '也行，你们俩在天上碰一下。']],
    ],
  },
];

const hour = 3600_000;
const statement = {
  aiUsed: false,
  originalityType: 1,
  allowAiTraining: false,
  allowDownload: true,
  downloadWatermark: true,
  sourceDeclared: false,
};

/** Publishes works over some weeks, with likes and comments. */
export const addWorks: Sample = async ({ service: { store }, person }) => {
  const contents = await Promise.all(
    works.map(({ by, content }) =>
      Promise.all(
        content.map(async (block, place) => {
          const head = { id: place + 1, sort: place + 1 };
          if ('text' in block) return { type: 1, ...head, text: block.text };
          const { objectKey } = await person(by).upload('/community/works', block.picture);
          return { type: 2, ...head, objectKey };
        }),
      ),
    ),
  );
  const start = Date.now();
  for (const [index, work] of [...works.entries()].toReversed()) {
    const author = person(work.by);
    const { title, summary } = work;
    const tags = work.tags.map((name) => ({ name }));
    const film = work.film && (await author.upload('/community/works', work.film, 'mp4'));
    const body = {
      ...statement,
      title,
      summary,
      contentBlocks: contents[index],
      ...(film && { videoUrl: film.fileUrl }),
      tags,
      visibility: 1,
    };
    const { id } = await author.ask<{ id: number }>('POST', '/community/works/publish', body);
    // Recent works are closer together, as in a growing community.
    const at = start - (3 + index * 2 + index ** 2 * 0.4) * hour;
    const views = work.likes * 9 + index;
    store.run(
      'update works set published_at = ?1, updated_at = ?1, crowd = 0, view_count = ?2 where id = ?3',
      at,
      views,
      id,
    );

    const others = people.map(({ nickname }) => nickname).filter((name) => name !== work.by);
    for (let count = 0; count < work.likes; count += 1) {
      const fan = person(others[(index + count) % others.length]!);
      await fan.ask('POST', '/community/interactions/like', { targetId: id, targetType: 1 });
      if (count < work.likes - 3) await fan.ask('POST', '/community/interactions/collect', { targetId: id });
    }

    let minutes = 9 + index;
    const say = async (who: string, content: string, replyToCommentId?: number) => {
      const remark = { workId: id, content, replyToCommentId };
      const said = await person(who).ask<{ id: number }>('POST', '/community/comments', remark);
      store.run('update comments set created_at = ? where id = ?', at + minutes * 60_000, said.id);
      minutes += 7 + (said.id % 13);
      return said.id;
    };
    const like = (fan: SamplePerson, targetId: number) =>
      fan.ask('POST', '/community/interactions/like', { targetId, targetType: 2 });
    for (const [who, content, ...replies] of work.remarks) {
      const thread = await say(who, content);
      await like(author, thread);
      for (const fan of others.slice(0, thread % 4)) if (fan !== who) await like(person(fan), thread);
      let last = thread;
      for (const [other, answer] of replies) last = await say(other, answer, last);
    }
  }
};
