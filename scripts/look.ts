import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright';
import { browserPath, quietBrowserArgs } from './browser.ts';
import { signIn } from './bench/pages.ts';
import { placeOf } from './mainRoad/person.ts';

/*
 * Uses the running app like a person and takes screenshots, on a phone and on a tablet:
 *
 *   [SETTING=…] npx tsx scripts/look.ts NAME [STEP …]
 *
 *   PERSON=anna npx tsx scripts/look.ts liked "tap 推荐" "tap 点赞.*" "shot heart" "tap 我的"
 *   PERSON=anna SIZE=844x390 npx tsx scripts/look.ts stroke "tap 工作室" "tap 创建画布" "tap 2048 x 1536" \
 *     "tap 开始创作" "see 画笔" "draw 300,150 400,250 500,150"
 *
 * Steps:
 *   /PATH              opens an address, such as /kit.html; without one, the run starts at /
 *   tap PLACE          PLACE is the whole text, label or placeholder of something on the screen (a regular
 *                      expression, so "画布 1，.*" works too), or a point: 100,300
 *   hold PLACE         keeps the pointer down until "release"
 *   release
 *   draw X,Y X,Y …     draws a stroke through these points
 *   see PLACE          waits up to 30 s until it is on the screen, such as "see 画笔" while a canvas opens
 *   type PLACE=TEXT    replaces the text of a field
 *   choose FILE        answers the next request for a file, so it comes before the tap that asks
 *   key KEY            presses a key, such as Escape or Control+z
 *   scroll DY          turns the wheel over the middle of the screen
 *   back, reload, offline, online
 *   size WxH           resizes the window, as when a phone is rotated
 *   wait MS            steps already wait up to 5 s for their PLACE, and half a second afterwards
 *   shot NAME          takes a screenshot in between
 * The last screenshot is NAME. When a step fails, NAME-failed shows the screen, and the terminal lists what is on it.
 *
 * Settings:
 *   PERSON  signs somebody in, with a phone number. The session and the drawings stay for the next run. Each size has
 *           its own account and device, so that the same steps work on all of them. Without PERSON: a new guest
 *   SIZE    phone, tablet, or a size like 844x390; several with commas (default: phone,tablet)
 *   TEXT    the browser's text size (default: 16)
 *   COLOURS forced, or more for more contrast
 *   APP     address of the app (default: http://localhost:3000)
 *   OUT     folder for the screenshots (default: /tmp/look)
 *   FRESH   1 shows the privacy terms and the question about notifications, which are otherwise answered already
 */
const {
  APP = 'http://localhost:3000',
  SIZE = 'phone,tablet',
  OUT = '/tmp/look',
  TEXT = '16',
  COLOURS,
  PERSON,
  FRESH,
} = process.env;
const sizes: Readonly<Record<string, string>> = { phone: '390x844', tablet: '1180x820' };
const [name = 'look', ...steps] = process.argv.slice(2);

function viewportOf(size: string) {
  const [width, height] = (sizes[size] ?? size).split('x').map(Number);
  if (!width || !height) throw new Error(`Not a size: ${size}`);
  return { width, height };
}

async function find(page: Page, place: string, timeoutMs = 5000): Promise<{ x: number; y: number }> {
  const [, x, y] = /^(\d+),(\d+)$/.exec(place) ?? [];
  if (x && y) return { x: Number(x), y: Number(y) };
  const end = Date.now() + timeoutMs;
  let last: { x: number; y: number } | undefined;
  while (Date.now() < end) {
    const found = await page.evaluate(placeOf, place);
    // Wait until it has stopped moving.
    if (found && found.x === last?.x && found.y === last.y) return found;
    last = found;
    await page.waitForTimeout(100);
  }
  throw new Error(`Not on the screen: ${place}`);
}

async function tap(page: Page, place: string): Promise<void> {
  const { x, y } = await find(page, place);
  await page.mouse.click(x, y);
}

async function type(page: Page, place: string, text: string): Promise<void> {
  await tap(page, place);
  await page.keyboard.press('ControlOrMeta+a');
  await page.keyboard.insertText(text);
}

async function draw(page: Page, points: readonly string[]): Promise<void> {
  for (const [i, point] of points.entries()) {
    const { x, y } = await find(page, point);
    await page.mouse.move(x, y, { steps: i === 0 ? 1 : 10 });
    if (i === 0) await page.mouse.down();
  }
  await page.mouse.up();
}

async function signInOnce(page: Page, phone: string): Promise<void> {
  const login = page.getByText('手机登录');
  const openProfile = async () => {
    await page.goto(APP);
    await tap(page, '我的');
    await login.or(page.getByText('Zenvo号')).first().waitFor({ timeout: 10_000 });
  };
  // A newly started development server reloads the first page, and the tap is lost.
  await openProfile().catch(openProfile);
  if (await login.isVisible()) await signIn(page, phone);
}

/** The same number each time for the same person. */
function phoneOf(person: string): string {
  let hash = 0;
  for (const letter of person) hash = (hash * 31 + letter.codePointAt(0)!) % 1e8;
  return `139${String(hash).padStart(8, '0')}`;
}

async function take(page: Page, step: string): Promise<void> {
  const [verb = '', ...words] = step.split(' ');
  const text = words.join(' ');
  if (step.startsWith('/')) await page.goto(APP + step);
  else if (verb === 'tap') await tap(page, text);
  else if (verb === 'hold') {
    const { x, y } = await find(page, text, 30_000);
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.waitForTimeout(500);
  } else if (verb === 'release') await page.mouse.up();
  else if (verb === 'see') await find(page, text, 30_000);
  else if (verb === 'draw') await draw(page, words);
  else if (verb === 'type') {
    const [field = '', value = ''] = text.split(/=(.*)/s);
    await type(page, field, value);
  } else if (verb === 'choose') page.once('filechooser', (chooser) => void chooser.setFiles(text));
  else if (verb === 'key') await page.keyboard.press(text);
  else if (verb === 'scroll') {
    const { width, height } = page.viewportSize()!;
    await page.mouse.move(width / 2, height / 2);
    await page.mouse.wheel(0, Number(text));
  } else if (verb === 'back') await page.goBack();
  else if (verb === 'reload') await page.reload();
  else if (verb === 'offline' || verb === 'online') await page.context().setOffline(verb === 'offline');
  else if (verb === 'size') await page.setViewportSize(viewportOf(text));
  else if (verb === 'wait') await page.waitForTimeout(Number(text));
  else throw new Error(`Unknown step: ${step}`);
  await page.waitForTimeout(500);
}

/** Names of what can be tapped now. */
function namesOnScreen(): string {
  const names = [...document.querySelectorAll('button, a, input, textarea, [role], [aria-label]')]
    .filter((element) => {
      const { left, top, width, height } = element.getBoundingClientRect();
      const hit = document.elementFromPoint(left + width / 2, top + height / 2);
      return hit && (element.contains(hit) || hit.contains(element));
    })
    .map((element) => element.ariaLabel ?? (element as HTMLInputElement).placeholder ?? element.textContent);
  return [...new Set(names.map((text) => text?.trim()).filter((text) => text && text.length < 40))].join(
    ' | ',
  );
}

async function look(size: string): Promise<void> {
  const profile = PERSON && join(OUT, 'people', `${PERSON}-${size}-${new URL(APP).host.replace(':', '-')}`);
  const context = await chromium.launchPersistentContext(profile ?? '', {
    executablePath: browserPath(),
    args: [...quietBrowserArgs, `--blink-settings=defaultFontSize=${TEXT}`],
    ...(COLOURS === 'forced' && { forcedColors: 'active' }),
    ...(COLOURS === 'more' && { contrast: 'more' }),
    viewport: viewportOf(size),
    hasTouch: true,
    locale: 'zh-CN',
  });
  // tsx wraps functions in this, also those that run in the page.
  await context.addInitScript('globalThis.__name = (f) => f');
  if (!FRESH) {
    await context.addInitScript(() => {
      localStorage.setItem('zenvo.has_agreed_privacy', 'true');
      localStorage.setItem('zenvo.notification_permission_prompt_shown_v1', 'true');
    });
  }
  const page = context.pages()[0] ?? (await context.newPage());
  page.on('pageerror', (error) => console.log(`[${size}] uncaught`, error.message));
  page.on('console', (message) => {
    if (message.type() === 'error') console.log(`[${size}]`, message.text().slice(0, 400));
  });
  const shoot = async (label: string) => {
    const path = join(OUT, `${label}-${size}.png`);
    await page.screenshot({ path });
    console.log(path);
  };
  let current = 'signing in';
  try {
    if (PERSON) await signInOnce(page, phoneOf(PERSON + size));
    for (current of steps[0]?.startsWith('/') ? steps : ['/', ...steps]) {
      if (current.startsWith('shot ')) await shoot(current.slice(5));
      else await take(page, current);
    }
    await shoot(name);
  } catch (error) {
    process.exitCode = 1;
    console.error(`[${size}] "${current}" failed. ${(error as Error).message}`);
    await shoot(`${name}-failed`);
    console.error(`On the screen: ${await page.evaluate(namesOnScreen)}`);
  } finally {
    await context.close();
  }
}

mkdirSync(OUT, { recursive: true });
for (const size of SIZE.split(',')) await look(size);
