/*
 * Checks in a browser that an unfinished report survives closing its page and stays with its own
 * target. Work 5 gets a reason and details, work 6 must then open empty, and reopening 5 must
 * bring both back.
 */
import { expect, test } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { PageStack } from '../../core/pageStack.ts';
import { PageStackView } from '../../ui/PageStackView.tsx';
import { ReportPage } from './ReportPage.tsx';

test('an unfinished report is restored, with its reason', async () => {
  const stack = new PageStack();
  await render(<PageStackView stack={stack} />);
  const details = screen.getByRole('textbox');
  const open = (targetId: string) =>
    stack.push({ content: <ReportPage targetId={targetId} targetType="work" /> });
  const first = open('5');
  await screen.getByRole('radio', { name: '垃圾广告' }).click();
  await details.fill('每幅作品下都有');
  first.close();
  // The locator matches any textbox, so the closed page has to be gone before another one opens.
  await expect.poll(() => details.elements().length).toBe(0);

  const other = open('6');
  await expect.element(details).toHaveValue('');
  other.close();
  await expect.poll(() => details.elements().length).toBe(0);

  open('5');
  await expect.element(details).toHaveValue('每幅作品下都有');
  await expect.element(screen.getByRole('radio', { name: '垃圾广告' })).toBeChecked();
});
