import { expect, test } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { signInByPhone } from '../../account/testPerson.ts';
import { authControllerProvider } from '../../account/session/authController.ts';
import { publishTestWork } from '../../community/works/testWork.ts';
import { pages } from '../../core/navigation.ts';
import { container } from '../../core/state.ts';
import { wait } from '../../core/wait.ts';
import '../../data/testService.ts';
import { AppScreen } from '../../ui/AppScreen.tsx';
import '../../ui/theme.css';
import { homeFeedControllerProvider } from './homeFeeds.ts';
import { HomePage } from './HomePage.tsx';

test('after a reload while a work is open, the home page is where it was, and then gets new works', async () => {
  await screen.viewport(390, 500);
  await signInByPhone();
  const names = Array.from({ length: 8 }, (_, index) => `${crypto.randomUUID().slice(0, 8)}第${index}幅`);
  for (const name of names) await publishTestWork(name);
  const start = async () => {
    pages.replaceAll({ content: <HomePage /> }, '/');
    return render(<AppScreen />);
  };
  const topOf = (name: string) => screen.getByRole('heading', { name }).element().getBoundingClientRect().top;
  const before = await start();
  const last = screen.getByRole('heading', { name: names[0]! });
  // With works of other tests between them, the last card may be too far down to be rendered.
  const heading = screen.getByRole('heading').first();
  await expect.element(heading).toBeInTheDocument();
  const scroller = heading.element().closest('[tabindex="-1"]')!;
  await expect
    .poll(() => {
      if (!last.query()) scroller.scrollBy({ top: 200, behavior: 'instant' });
      return last.query();
    })
    .not.toBeNull();
  last.element().scrollIntoView({ block: 'center' });
  const top = topOf(names[0]!);
  const openWork = () => pages.push({ content: '作品' }, '/work-detail/1');
  openWork();
  await expect.element(screen.getByText('作品', { exact: true })).toBeVisible();

  await before.unmount();
  const latest = await publishTestWork('刚刚发布');
  container.clear();
  await container.ready(authControllerProvider);
  await start();
  openWork();
  pages.back(() => undefined);
  await expect.element(last).toBeInViewport();
  // Cards further up haven't been measured yet.
  expect(Math.abs(topOf(names[0]!) - top)).toBeLessThan(20);

  // New works would move the cards, so they come at the top.
  const works = () => container.read(homeFeedControllerProvider('latest')).items.map(({ id }) => Number(id));
  expect(works()).not.toContain(latest);
  last.element().closest('[tabindex="-1"]')!.scrollTo({ top: 0 });
  await expect.poll(works).toContain(latest);
});

test('on a turned device, the chosen feed stays', async () => {
  await screen.viewport(390, 844);
  pages.replaceAll({ content: <HomePage /> }, '/');
  await render(<AppScreen />);
  const tab = screen.getByRole('tab', { name: '推荐' });
  await tab.click();
  const feed = screen.getByRole('region', { name: '推荐' });
  await expect.element(feed).toBeInViewport({ ratio: 0.99 });
  await wait(100);
  await screen.viewport(844, 390);
  await wait(100);
  await expect.element(feed).toBeInViewport({ ratio: 0.99 });
  await expect.element(tab).toHaveAttribute('aria-selected', 'true');
});
