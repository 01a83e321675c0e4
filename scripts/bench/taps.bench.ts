import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright';
import { servePage, signIn, withBrowser } from './pages.ts';

/** How long the screen may take to settle after a tap. */
const settleMs = 900;

const back = 'back';

/** One screen of each kind. */
const tour: readonly (string | readonly [screen: string, button: string | RegExp])[] = [
  ['a feed', '推荐'],
  ['a work', '云比山还高的那天'],
  ['comments', /^评论，/],
  back,
  ['a like', /^点赞/],
  ['sharing', '分享'],
  back,
  ['a profile', /^[^，]+林小满$/],
  ['a follow', /^关注/],
  back,
  back,
  ['search', '搜索'],
  ['what is found', /插画$/],
  back,
  back,
  ['messages', '消息'],
  ['notifications', '获赞'],
  back,
  ['my page', '我的'],
  ['my roles', '角色卡'],
  ['settings', '设置'],
  back,
  ['posts and canvases', '发布'],
  ['a new post', '发布作品'],
  back,
  ['the studio', '工作室'],
  ['a new canvas', '创建画布'],
  ['its size', /^3:4/],
  ['the drawing page', '开始创作'],
  ['brushes', '画笔'],
  ['layers', '图层'],
];

type TapWindow = Window & { slowestAnswer?: number };

/** Time from a tap to the first change on the screen, for the slowest taps of a tour through the app. */
export default async function measureTaps() {
  const app = await servePage();
  try {
    const figures: Record<string, string> = {};
    for (const slowdown of [1, 4]) {
      const answers = await withBrowser(async (browser) => {
        const viewport = { width: 390, height: 844 };
        const tab = await browser.newPage({
          viewport,
          deviceScaleFactor: 2,
          hasTouch: true,
          locale: 'zh-CN',
        });
        await tab.addInitScript(watchAnswers);
        await tab.goto(app.url);
        await signIn(tab, `1380000000${slowdown}`);
        await wait(settleMs);
        const session = await tab.context().newCDPSession(tab);
        await session.send('Emulation.setCPUThrottlingRate', { rate: slowdown });
        return takeTour(tab);
      });
      const machine = slowdown === 1 ? '' : `, with a CPU ${slowdown} times slower`;
      for (const [screen, time] of answers.toSorted((a, b) => b[1] - a[1]).slice(0, 5)) {
        figures[`from the tap to ${screen}${machine}`] = `${time} ms`;
      }
    }
    return figures;
  } finally {
    app.stop();
  }
}

function watchAnswers(): void {
  localStorage.setItem('zenvo.has_agreed_privacy', 'true');
  localStorage.setItem('zenvo.notification_permission_prompt_shown_v1', 'true');
  new PerformanceObserver((list) => {
    const own = window as TapWindow;
    for (const { duration } of list.getEntries()) {
      own.slowestAnswer = Math.max(own.slowestAnswer ?? 0, duration);
    }
  }).observe({ type: 'event', durationThreshold: 16 } as PerformanceObserverInit);
}

/** Times are in milliseconds; the browser rounds them to 8. */
async function takeTour(tab: Page): Promise<readonly (readonly [screen: string, time: number])[]> {
  const answers: [string, number][] = [];
  for (const step of tour) {
    if (typeof step === 'string') {
      await tab.goBack();
      await wait(settleMs);
      continue;
    }
    const [screen, name] = step;
    await tab.evaluate(() => delete (window as TapWindow).slowestAnswer);
    await tapOn(tab, name);
    await wait(settleMs);
    const time = await tab.evaluate(() => (window as TapWindow).slowestAnswer ?? 0);
    answers.push([screen, time]);
  }
  return answers;
}

/** Taps the button that is on the screen: covered pages and other tabs have buttons of the same name. */
async function tapOn(tab: Page, name: string | RegExp): Promise<void> {
  const [button, link, part] = (['button', 'link', 'tab'] as const).map((role) =>
    tab.getByRole(role, { name, exact: true }),
  );
  const buttons = button!.or(link!).or(part!);
  await buttons.last().waitFor();
  const { width, height } = tab.viewportSize()!;
  for (const button of (await buttons.all()).toReversed()) {
    const box = await button.boundingBox();
    const [x, y] = box ? [box.x + box.width / 2, box.y + box.height / 2] : [-1, -1];
    if (x < 0 || x > width || y < 0 || y > height) continue;
    await tab.touchscreen.tap(x, y);
    return;
  }
  throw new Error(`Not on the screen: ${String(name)}`);
}
