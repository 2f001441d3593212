import { test } from 'node:test';
import { setUpDesk } from './testing/desk.ts';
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
