import assert from 'node:assert/strict';
import { test } from 'node:test';
import { conversationRoutes } from '../core-contracts/conversations/routes.ts';
import { until } from '../shared/testing/until.ts';
import { opening, write } from '../stand-ins/core/runs/script.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { openConversation, say, signIn, wholeAnswer } from './testing/person.ts';

const TITLE = 'Everything about the house';
const LIST = '[aria-label="Messages"]';

/** The messages that can be seen, each with its place. */
const inView = (page: Page) =>
  page.evaluate(selector => {
    const list = document.querySelector(selector)!.getBoundingClientRect();
    return [...document.querySelectorAll(`${selector} article`)].flatMap(message => {
      const { top, bottom } = message.getBoundingClientRect();
      return bottom > list.top && top < list.bottom ? { text: message.textContent, top } : [];
    });
  }, LIST);
type View = Awaited<ReturnType<typeof inView>>;

/** Another message may have come into sight beside them. */
function assertStillThere(now: View, before: View) {
  for (const { text, top } of before) {
    const isThere = now.some(one => one.text === text && Math.abs(one.top - top) < 2);
    assert.ok(isThere, `“${text}” was at ${top}. Now there is: ${JSON.stringify(now)}`);
  }
}

const turnWheel = (page: Page, deltaY: number) =>
  page.protocol('Input.dispatchMouseEvent', { type: 'mouseWheel', x: 700, y: 400, deltaX: 0, deltaY });

/** Waits until the list has not moved for a moment: only then is its place remembered. */
const standsStill = (page: Page) =>
  page.waitFor(async selector => {
    const list = document.querySelector(selector)!;
    const { scrollTop, scrollHeight } = list;
    await new Promise(resolve => setTimeout(resolve, 250));
    return list.scrollTop === scrollTop && list.scrollHeight === scrollHeight;
  }, LIST);

const distances = (page: Page) =>
  page.waitFor(selector => {
    const { scrollTop, scrollHeight, clientHeight, childElementCount } = document.querySelector(selector)!;
    return childElementCount > 0 ? { above: scrollTop, below: scrollHeight - clientHeight - scrollTop } : null;
  }, LIST);

test('a conversation of 2,000 messages opens at its end, and what comes above moves nothing', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { core } = desk;
  const { page } = application;
  await signIn(page, core.people.user);
  await openConversation(page, TITLE);
  const { conversationId } = core.conversations.of(core.people.user.userId).find(({ title }) => title === TITLE)!;
  const questions = core.conversations.history(conversationId).messages.filter(({ role }) => role === 'user');
  assert.equal(questions.length, 1_000);
  await page.waitForText(questions.at(-1)!.content);
  assert.ok((await distances(page)).below < 2);

  // Older messages come when the person has already reached the first of those that are there.
  const { promise: later, resolve: answer } = Promise.withResolvers<void>();
  core.steer(conversationRoutes.messages, { until: later, times: 1 });
  const isAtTop = async () => (await distances(page)).above <= 0;
  await until('The first message that is there is in sight', isAtTop, () => turnWheel(page, -2_000));
  const top = await inView(page);
  answer();
  await page.waitFor(selector => document.querySelector(selector)!.scrollTop > 0, LIST);
  assertStillThere(await inView(page), top);

  await until(
    'Older messages were asked for three times',
    () => core.requests(conversationRoutes.messages).length >= 4,
    () => turnWheel(page, -2_000),
  );
  await standsStill(page);
  const left = await inView(page);
  await openConversation(page, 'Comparing two flats');
  await page.waitForText('Help me compare the two flats');
  await openConversation(page, TITLE);
  await page.waitFor(selector => document.querySelector(`${selector} [data-placed]`) !== null, LIST);
  assertStillThere(await inView(page), left);
});

test('a list of any length holds up nothing while it is written', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  core.runs.pace(1_000_000);
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, core.people.user);
  const list = Array.from(
    { length: 1_500 },
    (_, at) => `${at + 1}. Bring **water**, a [map](https://a.b) and \`code\`.`,
  );
  core.runs.playNext(function* (turn) {
    yield* opening(turn);
    yield* write(list.join('\n\n'), 'answer', 8);
  });
  const worked = await page.countWork();
  await say(page, 'All that we need');
  await wholeAnswer(page, { waits: 4 });
  // A few seconds; it took more than a minute, in which the window stood still.
  const ms = await worked();
  assert.ok(ms < 20_000, `${ms} ms`);
});
