/*
 * Fills the app's screen with a feed of 2,000 made-up works and puts two functions on window that
 * measure it. The covers are painted and the works built before the first render, which hands them
 * to WaterfallList. One function then scrolls and times the frames, while the other likes the
 * works on the screen and counts what changed. Both work on the rendered page, and the second also
 * relies on the order of the works and on the counter in drawCard.
 */
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { signInByPhone } from '../../src/account/testPerson.ts';
import { interactionControllerProvider } from '../../src/community/works/interactions.ts';
import { WorkCard, workCardHeight } from '../../src/community/works/WorkCard.tsx';
import { parseWork, toWorkCard, type WorkViewModel } from '../../src/community/works/works.ts';
import { pages } from '../../src/core/navigation.ts';
import { container } from '../../src/core/state.ts';
import { AppScreen } from '../../src/ui/AppScreen.tsx';
import { ScrollArea } from '../../src/ui/ScrollArea.tsx';
import { currentLayout } from '../../src/ui/theme.ts';
import { WaterfallList } from '../../src/ui/WaterfallList.tsx';
import '../../src/ui/theme.css';
import { connectBrowserHost } from '../../host/browser.ts';

const count = 2000;
const titles = ['晚风里的猫', '第一次画水彩，求轻拍', '今日速写', '给朋友画的角色立绘，终于赶在生日前完成了'];
const sizes = [
  [480, 640],
  [480, 360],
  [480, 480],
] as const;

connectBrowserHost();
await signInByPhone();
/**
 * Sixty covers serve all works in turn. Sixty is a multiple of the three sizes, so a cover always
 * has the size its work claims: index 61 takes cover 1, and both 61 % 3 and 1 % 3 pick 480 × 360.
 */
const covers = await Promise.all(Array.from({ length: 60 }, (_, index) => paint(index)));
const works = Array.from({ length: count }, (_, index): WorkViewModel => {
  const [coverWidth, coverHeight] = sizes[index % sizes.length]!;
  // Ids start at 1 and follow the order of the list, which lets like() find a work at index id −
  // 1.
  const sent = { id: index + 1, userId: index % 50, type: 1, title: titles[index % titles.length] };
  const work = parseWork({ ...sent, coverUrl: '', createdAt: '', updatedAt: '', likeCount: index % 900 });
  const tag = index % 3 === 0 ? { tag: '水彩' } : {};
  return { ...toWorkCard(work), ...tag, coverUrl: covers[index % covers.length], coverWidth, coverHeight };
});

/** A cover in the size that the service sends. */
async function paint(index: number): Promise<string> {
  const [width, height] = sizes[index % sizes.length]!;
  const context = new OffscreenCanvas(width, height).getContext('2d')!;
  for (let dab = 0; dab < 1500; dab += 1) {
    // Spreads values from 0 to 996 without randomness, so every run paints the same covers. For
    // the first dab of cover 0, at(7) is 1 × 2 × 7 = 14, which is also its hue.
    const at = (step: number) => ((dab + 1) * (index + 2) * step) % 997;
    context.fillStyle = `hsl(${at(7) % 360} 70% ${30 + (at(11) % 60)}% / 0.5)`;
    context.beginPath();
    // The end angle of 7 radians exceeds a full turn of about 6.28, so the ellipse is closed.
    context.ellipse((at(31) / 997) * width, (at(53) / 997) * height, 10 + (at(3) % 40), 14, at(5), 0, 7);
    context.fill();
  }
  return URL.createObjectURL(await context.canvas.convertToBlob({ type: 'image/webp', quality: 0.8 }));
}

let drawn = 0;
const drawCard = (work: WorkViewModel, index: number) => {
  drawn += 1;
  return <WorkCard work={work} index={index} />;
};
const keyOf = ({ id }: WorkViewModel) => id;
const heightOf = (work: WorkViewModel, index: number) => workCardHeight(currentLayout(), work, index);
const feed = (
  <ScrollArea>
    <WaterfallList items={works} keyOf={keyOf} heightOf={heightOf}>
      {drawCard}
    </WaterfallList>
  </ScrollArea>
);
pages.push({ content: feed });
document.querySelector<HTMLElement>('#root')!.style.height = '100%';
createRoot(document.querySelector('#root')!).render(<AppScreen />);

const pixelsPerFrame = 45;

/** Scrolls this far; returns the duration of each frame in milliseconds. */
async function scroll(distance: number): Promise<readonly number[]> {
  const frame = () => new Promise<number>(requestAnimationFrame);
  const scroller = document.querySelector('[class*=scroller]')!;
  // The distance must fit into what is left to scroll: the browser clamps scrollTop, and the loop
  // ends only when it reaches this value.
  const end = scroller.scrollTop + distance;
  const times: number[] = [];
  let last = await frame();
  while (scroller.scrollTop < end) {
    scroller.scrollTop += pixelsPerFrame;
    const now = await frame();
    times.push(now - last);
    last = now;
  }
  return times;
}

/** Likes each work on the screen; returns how long rendering took, and how many cards were rendered. */
function like(): readonly { readonly time: number; readonly changed: number }[] {
  // The callback does nothing because like() runs without a pause and collects the records itself
  // with takeRecords().
  const changes = new MutationObserver(() => undefined);
  changes.observe(document.body, { subtree: true, childList: true, attributes: true, characterData: true });
  const names = [...document.querySelectorAll('article img')].map((image) => image.getAttribute('alt')!);
  const ids = names.flatMap((name) => /作品ID:(\d+)/.exec(name)?.[1] ?? []);
  return ids.map((id) => {
    const work = works[Number(id) - 1]!;
    drawn = 0;
    changes.takeRecords();
    const start = performance.now();
    flushSync(() => {
      // flushSync makes React update the DOM before it returns, so the time includes rendering.
      // The promise of toggleLike isn't awaited.
      const shown = { liked: work.isLiked, likeCount: work.likeCount };
      void container.controller(interactionControllerProvider).toggleLike(Number(id), shown);
    });
    const time = performance.now() - start;
    // Text nodes have no closest(), so the search for their card starts at the parent element.
    // Several changes in one card count once in the set.
    const cards = changes
      .takeRecords()
      .map(({ target }) => (target instanceof Element ? target : target.parentElement)?.closest('article'));
    return { time, changed: new Set(cards).size + drawn };
  });
}

Object.assign(window, { feed: { scroll, like } });
