import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { subtaskRoutes } from '../core-contracts/conversations/routes.ts';
import { runRoutes } from '../core-contracts/run-stream/routes.ts';
import { agentTaskRoutes } from '../core-contracts/tasks/routes.ts';
import { until } from '../shared/testing/until.ts';
import { setUpDesk } from './testing/desk.ts';
import { decide, say, signIn, wholeAnswer } from './testing/person.ts';

type Bridge = { veskbrell: { minimizeWindow(): Promise<void>; notifications: { refresh(): Promise<unknown> } } };
const button = (name: string) => ({ role: 'button', name });

test('a long task that stops for its budget reminds once, leads back to its chat, and is answered and looked up under Tasks', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  await say(page, 'Hello');
  await wholeAnswer(page);
  desk.core.runs.pace(4);
  await say(page, '/budget');
  await page.waitForText('Read the notes');
  await electron.clickApplicationMenu('New Chat');
  await page.evaluate(() => (window as unknown as Bridge).veskbrell.minimizeWindow());
  desk.core.runs.pace(100);
  const title = 'A task has used up its budget';
  await until('A notification', async () => (await electron.notifications()).length > 0);
  // Core reminds of the same.
  for (let times = 0; times < 2; times++) {
    await page.evaluate(async () => void (await (window as unknown as Bridge).veskbrell.notifications.refresh()));
  }
  assert.deepEqual(
    (await electron.notifications()).map(one => one.title),
    [title],
  );
  await electron.clickNotification(title);
  await page.waitForText('Add 50 credits');
  await page.waitForText('/budget');

  await page.click('.SideRow');
  await decide(page, 'Add 50 credits');
  await page.waitForText('Finished');
  await page.waitFor(() => !document.querySelector('.AskRow')?.textContent?.includes('Add 50 credits'));
  await page.click('.TasksPart .Row-press');
  assert.match(await wholeAnswer(page), /packing list is written/);

  desk.core.runs.pace(4);
  await say(page, '/task');
  await page.waitFor(() => document.querySelector('[placeholder^="Write your next"]') !== null);
  await say(page, 'and boots');
  await page.waitForText('Added: and boots');
  // It came too late for the answer.
  const { clientMessageId } = JSON.parse(desk.core.requests(subtaskRoutes.interject).at(-1)!.text);
  const interjections = [{ clientMessageId, state: 'pending' }];
  desk.core.steer(subtaskRoutes.interjections, { body: { ok: true, interjections } });
  desk.core.runs.pace(200);
  assert.match(await wholeAnswer(page), /14 things/);
  await page.waitFor(() => document.querySelector('textarea')?.value === 'and boots');

  await page.click({ role: 'textbox', name: 'Message' });
  await page.press('Control+a');
  await page.press('Backspace');
  desk.core.runs.pace(1);
  await say(page, '/away');
  await page.waitForText('Read the notes');
  await page.click('.SideRow');
  await page.waitForText('Waits for a computer to come online');
  desk.core.runs.pace(200);
  desk.core.runs.play(desk.core.runs.of(desk.core.people.user.userId)[0]!.run.runId);
  await page.waitFor(() => document.querySelector('.Row[data-is="new"]') !== null);
  await page.click(button('Mark all as seen'));
  await page.waitFor(() => document.querySelector('.Row[data-is="new"]') === null);
  await page.press('Escape');
  assert.match(await wholeAnswer(page), /came back/);

  await say(page, '/stuck');
  await page.waitForText('Working on it');
  await page.click('.SideRow');
  await page.waitForText('Seems to be stuck');
  await page.click('.Row[data-is="turn"] .IconButton');
  await page.click({ role: 'menuitem', name: 'Details' });
  await page.waitForText('Tried 5 times');
  await page.click('.TaskView-actions button');
  await page.waitFor(() => document.querySelector('.TaskView-actions button')?.textContent === 'Go on');
  // It has come in the place of another one: nobody presses it sooner than they have seen it.
  await pause(500);
  // Core has begun, and its answer is lost: that work is stopped, and the next press begins another.
  desk.core.steer(runRoutes.create, { lose: 'error', times: 1 });
  await page.click('.TaskView-actions button');
  await page.waitForText('This task can’t go on now.');
  await page.click('.TaskView-actions button');
  await page.waitForText('Please go on with this task.');
  assert.match(await wholeAnswer(page), /14 things/);

  // Core's list of tasks leaves out what a connector asks.
  await say(page, '/decision connector');
  await page.waitForText('Use events.create of “Calendar”?');
  await page.waitForText('Adds “Boat at 9:40”');
  await decide(page, 'Allow once');
  await page.waitForText('The message is sent.');
});

test('what waits for the person still does after a restart, and stands there once', async () => {
  await using desk = await setUpDesk();
  {
    await using application = await desk.start();
    const { page } = application;
    await signIn(page, desk.core.people.user);
    await say(page, '/budget');
    await page.waitForText('Add 50 credits');
    await application.electron.clickApplicationMenu('New Chat');
    await say(page, '/goal Pack for the coast');
    await page.waitForText('Start on this goal?');
    await application.electron.clickApplicationMenu('New Chat');
  }
  await using application = await desk.start();
  const { page } = application;
  // The third is whether it may use this computer.
  await page.waitForText('3 waiting for you');
  const asked = () => desk.core.requests(agentTaskRoutes.backgroundTasks).length;
  const before = asked();
  await page.click('.SideRow');
  await page.waitForText('Start on this goal?');
  await page.waitForText('Add 50 credits');
  await until('Core was asked what goes on in the newest chats', () => asked() - before >= 12);
  assert.doesNotMatch(await page.text(), /waits for you/);
});
