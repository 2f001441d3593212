import assert from 'node:assert/strict';
import { test } from 'node:test';
import { opening, reply } from '../stand-ins/core/runs/script.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { isIn, say, sayHalfway, signIn, wholeAnswer } from './testing/person.ts';

const mark = (page: Page, wanted: string | null, id: string) =>
  page.waitFor(
    (what, of) => document.querySelector(`[data-conversation="${of}"]`)?.getAttribute('aria-description') === what,
    wanted,
    id,
  );

test('who is elsewhere sees that it is their turn, and that an answer has come, and finds all as they left it', async () => {
  await using desk = await setUpDesk();
  const before = await desk.start();
  const { page, electron } = before;
  await signIn(page, desk.core.people.user);
  await say(page, '/question');
  await page.waitFor(() => document.querySelector('[placeholder^="Write your answer"]') !== null);
  const asking = await page.waitFor(
    () => document.querySelector<HTMLElement>('[data-conversation][aria-current]')?.dataset['conversation'],
  );
  await electron.clickApplicationMenu('New Chat');
  await mark(page, 'Your turn', asking);

  await electron.clickApplicationMenu('Go to Pending Items');
  await page.waitFor(() => document.activeElement?.matches('[placeholder^="Write your answer"]') === true);
  await say(page, 'Four');
  await wholeAnswer(page);

  const { runs } = desk.core;
  runs.playNext(function* (turn) {
    yield* opening(turn);
    yield* reply('One more word. '.repeat(200));
  });
  await sayHalfway(page, desk.core, 'Tell me more', 20);
  await page.waitForText('One more word. One more word.');
  await electron.clickApplicationMenu('New Chat');
  await mark(page, 'Answering', asking);
  runs.pace(100);
  await mark(page, 'New', asking);

  await page.click(`[data-conversation="${asking}"]`);
  await mark(page, null, asking);
  await electron.clickApplicationMenu('Toggle Side Pane');
  await page.waitFor(() => document.querySelector('.PaneBar') !== null);
  await before.close();

  await using after = await desk.start();
  await isIn(after.page);
  await mark(after.page, null, asking);
  assert.ok(await after.page.evaluate(() => document.querySelector('.PaneBar') !== null), 'the pane is open again');
});

test('after a restart a chat that was left with a question still says so, until it is answered', async () => {
  await using desk = await setUpDesk();
  const before = await desk.start();
  await signIn(before.page, desk.core.people.user);
  await say(before.page, '/question');
  await before.page.waitFor(() => document.querySelector('[placeholder^="Write your answer"]') !== null);
  const asking = await before.page.waitFor(
    () => document.querySelector<HTMLElement>('[data-conversation][aria-current]')?.dataset['conversation'],
  );
  await before.electron.clickApplicationMenu('New Chat');
  await mark(before.page, 'Your turn', asking);
  await before.close();

  await using after = await desk.start();
  const { page } = after;
  await isIn(page);
  await mark(page, 'Your turn', asking);
  await page.click('.SideRow:has(.SideRow-badge)');
  await page.waitFor(() => document.querySelector('.PlacePage .Rows')?.textContent?.includes('For how many people?'));
  await page.click(`[data-conversation="${asking}"]`);
  await page.waitFor(() => document.querySelector('[placeholder^="Write your answer"]') !== null);
  await say(page, 'Four');
  await wholeAnswer(page);
  await mark(page, null, asking);
});
