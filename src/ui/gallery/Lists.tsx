import { useState } from 'react';
import { MdArrowBackIosNew, MdMenu } from 'react-icons/md';
import { pages } from '../../core/navigation.ts';
import { settings } from '../../core/settings.ts';
import { controllerProvider, container } from '../../core/state.ts';
import { wait } from '../../core/wait.ts';
import { PagedListController } from '../../data/pagedList.ts';
import type { ApiResult, Cursor, CursorPage } from '../../data/repository.ts';
import { AppButton } from '../AppButton.tsx';
import { AppCachedImage } from '../AppImage.tsx';
import { AvatarImage } from '../Avatar.tsx';
import { HeaderTabsPage } from '../HeaderTabsPage.tsx';
import { HighlightedKeywordText } from '../HighlightedText.tsx';
import { PressScaleWrapper } from '../PressScaleWrapper.tsx';
import { AppTopBar } from '../PageFrame.tsx';
import { EmptyView, NetworkErrorView, PagedList, usePagedList } from '../PagedList.tsx';
import { usePage } from '../PageStackView.tsx';
import { ScrollArea } from '../ScrollArea.tsx';
import { feedItemWidth, currentLayout } from '../theme.ts';
import { AppWebViewPage } from '../WebViewPage.tsx';
import styles from './Lists.module.css';

/* Lists and pictures, with made-up works. */

interface Card {
  readonly id: number;
  readonly title: string;
  readonly cover: string;
  readonly ratio: number;
}

const titles = [
  '晚风里的猫',
  '第一次画水彩，求轻拍',
  '今日速写',
  '给朋友画的角色立绘，终于赶在生日前完成了',
  '雨后',
];
const ratios = [1.33, 0.75, 1, 1.2, 0.9];
const colors = ['#72b3ff', '#ffb88c', '#b9a6ff', '#8fe0c8'];
const covers = await Promise.all(
  ratios.flatMap((ratio) => colors.map((color, index) => drawCover(ratio, color, index + ratio * 10))),
);

async function drawCover(ratio: number, color: string, seed: number): Promise<string> {
  const canvas = new OffscreenCanvas(400, 400 * ratio);
  const context = canvas.getContext('2d')!;
  context.fillStyle = color;
  context.fillRect(0, 0, 400, 600);
  context.fillStyle = '#ffffff66';
  for (let circle = 0; circle < 6; circle += 1) {
    context.beginPath();
    context.arc((circle * 97 + seed * 53) % 400, (circle * 151 + seed * 31) % 500, 30 + circle * 14, 0, 7);
    context.fill();
  }
  return URL.createObjectURL(await canvas.convertToBlob({ type: 'image/webp' }));
}

const makeCard = (id: number): Card => ({
  id,
  title: titles[id % titles.length]!,
  cover: covers[id % covers.length]!,
  ratio: ratios[Math.floor((id % covers.length) / 4)]!,
});

class WorksController extends PagedListController<Card> {
  readonly #pageSize: number;

  constructor(pageSize: number) {
    super({ tag: '组件', name: 'WorksController' });
    this.#pageSize = pageSize;
  }

  protected override async fetchPage(cursor: Cursor = 0): Promise<ApiResult<CursorPage<Card>>> {
    await wait(800);
    if (!navigator.onLine) {
      return { success: false, message: '网络连接失败，请检查网络设置', errorKind: 'connection' };
    }
    const start = Number(cursor);
    const items = Array.from({ length: this.#pageSize }, (_, index) => makeCard(start + index));
    const nextCursor = start + this.#pageSize;
    return { success: true, data: { items, nextCursor: nextCursor < 1000 ? nextCursor : 0, body: {} } };
  }

  protected override itemsOf = ({ items }: CursorPage<Card>) => items;
  protected override keyOf = ({ id }: Card) => id;
}

const worksProvider = controllerProvider('galleryWorks', () => new WorksController(20));
const manyWorksProvider = controllerProvider('galleryManyWorks', () => new WorksController(1000));

const coverHeight = ({ ratio }: Card) => feedItemWidth(currentLayout()) * ratio;
const drawCard = (card: Card) => (
  <PressScaleWrapper label={card.title} onTap={() => pages.push({ content: <Pictures /> })}>
    <div className={styles.card}>
      <div style={{ height: coverHeight(card) }}>
        <AppCachedImage url={card.cover} fadeInDuration={0} label={card.title} />
      </div>
      <p>{card.title}</p>
      <footer>
        <AvatarImage url={card.cover} size={20} /> 画画的人{card.id}
      </footer>
    </div>
  </PressScaleWrapper>
);

function Works({ provider }: { readonly provider: typeof worksProvider }) {
  return (
    <PagedList
      {...usePagedList(provider)}
      keyOf={({ id }) => id}
      heightOf={(card) => coverHeight(card) + 74}
      empty={<EmptyView message="还没有作品" />}
    >
      {drawCard}
    </PagedList>
  );
}

function WorksPage({ provider }: { readonly provider: typeof worksProvider }) {
  return (
    <div className={styles.page}>
      <AppTopBar title="瀑布流" />
      <ScrollArea onRefresh={() => container.controller(provider).refresh()}>
        <Works provider={provider} />
      </ScrollArea>
    </div>
  );
}

function ProfilePage() {
  const page = usePage();
  const [selected, setSelected] = useState(0);
  return (
    <HeaderTabsPage
      onRefresh={() => container.controller(worksProvider).refresh()}
      bar={
        <div className={styles.profileBar}>
          <button aria-label="返回" onClick={() => page.close()}>
            <MdArrowBackIosNew />
          </button>
          <button aria-label="菜单">
            <MdMenu />
          </button>
        </div>
      }
      background={<AppCachedImage url={covers[5]!} />}
      header={
        <div className={styles.profile}>
          <AvatarImage url={covers[2]} size={60} ringWidth={2} ringColor="#ffffff" onTap={() => undefined} />
          <h2>画画的人</h2>
          <p>点击简介，留下痕迹...</p>
        </div>
      }
      selectedIndex={selected}
      onSelect={setSelected}
      tabs={[
        { label: '已发布', content: <Works provider={worksProvider} /> },
        {
          label: '草稿箱',
          content: <EmptyView message="还没有草稿" actionLabel="去发布" onAction={() => undefined} />,
        },
        { label: '赞过', content: <Works provider={manyWorksProvider} /> },
      ]}
    />
  );
}

function Pictures() {
  const missing = `${location.origin}/missing.png`;
  return (
    <div className={styles.page}>
      <AppTopBar title="图片" />
      <ScrollArea>
        <div className={styles.pictures}>
          <AppCachedImage url={covers[0]!} width={160} height={120} borderRadius={12} />
          <AppCachedImage url={missing} width={160} height={120} borderRadius={12} />
          <AppCachedImage url={missing} width={160} height={120} borderRadius={12} showReloadButton />
          <AppCachedImage url={missing} width={100} height={100} borderRadius={12} showReloadButton />
          <AppCachedImage url="/documents/missing.png" width={100} height={100} borderRadius={12} />
          <AvatarImage url="" size={50} />
          <AvatarImage url={missing} size={50} />
          <AvatarImage url={covers[3]} size={50} ringWidth={2} ringColor="#72b3ff" />
          <HighlightedKeywordText text="Cat 和 cat，还有一只猫" keyword="CAT" prefix="@" maxLines={1} />
          <AppCachedImage url={covers[7]!} borderRadius={12} />
        </div>
      </ScrollArea>
    </div>
  );
}

const examples = {
  瀑布流: () => <WorksPage provider={worksProvider} />,
  一千张: () => <WorksPage provider={manyWorksProvider} />,
  主页: () => <ProfilePage />,
  图片: () => <Pictures />,
  网络错误: () => <NetworkErrorView onRetry={() => undefined} />,
  网页: () => (
    <AppWebViewPage title="用户协议" url={`${settings.webPagesUrl}/announce/user_agreement.html`} />
  ),
  外站: () => <AppWebViewPage title="外站" url="https://example.com/" />,
};

export function ListExamples() {
  return Object.entries(examples).map(([name, draw]) => (
    <AppButton
      key={name}
      width={104}
      height={44}
      fontSize={14}
      type="outlineDark"
      onTap={() => pages.push({ content: draw() })}
    >
      {name}
    </AppButton>
  ));
}
