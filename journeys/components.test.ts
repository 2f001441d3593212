import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { say, signIn, wholeAnswer } from './testing/person.ts';

test('what stands in an answer can be used, and stays as it was left', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  core.runs.pace(1_000);
  const before = await desk.start();
  await signIn(before.page, core.people.user);
  await say(before.page, '/components calc checklist');
  await wholeAnswer(before.page);
  await before.page.waitForText('910.00 EUR');
  await before.page.click({ role: 'button', name: 'More: People' });
  await before.page.waitForText('1365.00 EUR');
  await before.page.click('.Lists-item input');
  await before.page.waitForText('1 of 5 done');
  await before.close();

  await using after = await desk.start();
  const { page } = after;
  await page.waitForText('1365.00 EUR');
  await page.waitForText('1 of 5 done');
  // The button of the calculator sends its figures as the next message.
  await page.click({ role: 'button', name: 'Plan it like this' });
  await page.waitForText('Plan it for 3 people and 7 days, for 1365.00 EUR at most.');
  await wholeAnswer(page);

  await say(page, '/components chart table');
  await wholeAnswer(page);
  await page.waitFor(() => document.querySelector<HTMLImageElement>('.Chart img')?.naturalWidth);
  await page.click('.DataTable th:nth-child(4) button');
  await page.waitFor(() => document.querySelector('.DataTable td:nth-child(4)')?.textContent === '60.00 EUR');
});

/** Clicks a place in the frame of the widget, whose page nobody outside can look into. */
async function clickInWidget(page: Page, x: number, y: number) {
  const { left, top } = await page.waitFor(() => {
    const frame = document.querySelector('.Component-widget');
    frame?.scrollIntoView();
    return frame?.getBoundingClientRect().toJSON() as { left: number; top: number } | undefined;
  });
  const place = { x: left + x, y: top + y, button: 'left', clickCount: 1 } as const;
  await page.protocol('Input.dispatchMouseEvent', { ...place, type: 'mousePressed' });
  await page.protocol('Input.dispatchMouseEvent', { ...place, type: 'mouseReleased' });
}

test('a widget works in its frame, and what it asks for waits for the person', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  core.runs.pace(1_000);
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, core.people.user);
  await say(page, '/components widget');
  await wholeAnswer(page);
  const states = () => core.requests().filter(one => one.path.endsWith('/state') && one.method === 'PUT');
  while (states().length === 0) await clickInWidget(page, 60, 110);
  await clickInWidget(page, 200, 110);
  await page.waitForText('The widget wants to send: “What will the weather be like?”');
  await page.click('.Component-asked button');
  await page.waitFor(() =>
    [...document.querySelectorAll('.Question')].some(one =>
      one.textContent?.includes('What will the weather be like?'),
    ),
  );
});

test('a calculator is saved as a tool, which is listed below it', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  core.runs.pace(1_000);
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, core.people.user);
  await say(page, '/components calc');
  await wholeAnswer(page);
  await page.click({ role: 'button', name: 'Save as a tool' });
  await page.waitForText('What it costs.html');
});
