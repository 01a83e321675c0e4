import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { chromium } from 'playwright';
import { findBrowser, quietBrowserArgs } from './browser.ts';

/*
 * Takes pictures of the running app on a phone and a tablet, after doing what a person would:
 *
 *   npx tsx scripts/look.ts NAME [STEP …]
 *
 * Steps: "/path" opens an address, "tap TEXT" taps what has this text or accessible name, "type NAME=TEXT" fills
 * a field, "wait MS", "back", "offline", "online", "reload", "shot NAME" takes a picture in between.
 * Settings: APP (address of the app), SIZE (phone or tablet), OUT (folder for the pictures), FRESH=1 (leaves the
 * privacy terms and the question about notifications to the steps; else they count as answered).
 */
const { APP = 'http://localhost:3000', SIZE, OUT = '/tmp/look', FRESH } = process.env;
const sizes = { phone: { width: 390, height: 844 }, tablet: { width: 1180, height: 820 } };
const [name = 'look', ...steps] = process.argv.slice(2);

mkdirSync(OUT, { recursive: true });
const executablePath = findBrowser();
if (!executablePath) throw new Error('No browser found');
const browser = await chromium.launch({ executablePath, args: quietBrowserArgs });
for (const [size, viewport] of Object.entries(sizes)) {
  if (SIZE && SIZE !== size) continue;
  const context = await browser.newContext({ viewport, hasTouch: true, locale: 'zh-CN' });
  const page = await context.newPage();
  page.on('pageerror', (error) => console.log(`[${size}] uncaught`, error.message));
  page.on('console', (message) => {
    if (message.type() === 'error') console.log(`[${size}]`, message.text().slice(0, 400));
  });
  if (!FRESH) {
    await page.addInitScript(() => {
      localStorage.setItem('zenvo.has_agreed_privacy', 'true');
      localStorage.setItem('zenvo.notification_permission_prompt_shown_v1', 'true');
    });
  }
  const shoot = async (label: string) => {
    const file = join(OUT, `${label}-${size}.png`);
    await page.screenshot({ path: file });
    console.log(file);
  };
  if (!steps[0]?.startsWith('/')) steps.unshift('/');
  for (const step of steps) {
    const [verb = '', ...words] = step.split(' ');
    const text = words.join(' ');
    if (step.startsWith('/')) await page.goto(APP + step);
    else if (verb === 'tap') {
      const named = page
        .getByRole('button', { name: text })
        .or(page.getByLabel(text))
        .or(page.getByText(text));
      await named.filter({ visible: true }).last().click({ timeout: 5000 });
    } else if (verb === 'type') {
      const [field = '', value = ''] = text.split('=');
      await page.getByLabel(field).or(page.getByPlaceholder(field)).last().fill(value);
    } else if (verb === 'wait') await page.waitForTimeout(Number(text));
    else if (verb === 'back') await page.goBack();
    else if (verb === 'reload') await page.reload();
    else if (verb === 'offline' || verb === 'online') await context.setOffline(verb === 'offline');
    else if (verb === 'shot') await shoot(text);
    else throw new Error(`Unknown step: ${step}`);
    await page.waitForTimeout(500);
  }
  await shoot(name);
  await context.close();
}
await browser.close();
