import assert from 'node:assert/strict';
import { test } from 'node:test';
import { NOTHING } from '../stand-ins/core/projects/projects.ts';
import { opening, reply, type Turn } from '../stand-ins/core/runs/script.ts';
import { setUpDesk } from './testing/desk.ts';
import { say, signIn, wholeAnswer } from './testing/person.ts';

test('a chat opens at the message that was found in it, and is carried on in a new one', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await say(page, 'Where does the ferry to Lindau leave?');
  await wholeAnswer(page);
  await page.click({ role: 'button', name: 'New chat' });
  await page.type('ferry to lindau', { role: 'searchbox', name: 'Search chats' });
  await page.waitForText('In messages');
  await page.click({ role: 'button', name: 'Search the web' });
  await page.waitForText('Pictures on the web');
  await page.click('.FoundRows button');
  await page.waitFor(() => /ferry to Lindau/.test(document.querySelector('.Transcript-scroller')?.textContent ?? ''));
  await page.click('main header button[aria-haspopup="menu"]');
  await page.click({ role: 'menuitem', name: 'Continue in a new chat' });
  await page.waitForText('Continued: Where does the ferry to Lindau leave?');

  await page.click({ role: 'button', name: 'Clear search' });
  await page.type('heating', { role: 'searchbox', name: 'Search chats' });
  const areFound = (count: number) =>
    page.waitFor(wanted => document.querySelectorAll('.FoundRows button').length === wanted, count);
  await areFound(20);
  await page.click({ role: 'button', name: 'Show more messages' });
  await areFound(40);
  await page.click({ role: 'searchbox', name: 'Search chats' });
  await page.press('ArrowDown');
  await page.press('Enter');
  await page.waitFor(() => !document.querySelector('main')?.textContent?.includes('Continued: Where'));
  await page.press('a');
  await page.waitFor(() => document.querySelector('textarea')?.value === 'a');
});

test('whoever opens a message from the search sees its words, wherever they stand in it', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page } = application;
  await signIn(page, desk.core.people.user);
  const filling = Array.from({ length: 40 }, (_, at) => `Line ${at} says nothing about it.`);
  const answer = [
    ...filling,
    'At nine **the ferry** to *Lindau* leaves.',
    'It takes $\\text{gait}$ hours.',
    '```ts',
    `${'x'.repeat(200)} = pier7;`,
    '```',
  ];
  desk.core.runs.playNext(function* (turn: Turn) {
    yield* opening(turn);
    yield* reply([...answer, ...filling].join('\n\n'));
  });
  await page.click({ role: 'textbox', name: 'Message' });
  await page.protocol('Input.insertText', { text: [...filling, 'And a bicycle with two wheels'].join('\n') });
  await page.press('Enter');
  await wholeAnswer(page);

  /** What is marked, and how far below the top the first of it is in sight. */
  const marked = () => {
    const ranges = [...(CSS.highlights.get('found-words') ?? [])] as Range[];
    const view = document.querySelector('.Transcript-scroller')!.getBoundingClientRect();
    const { top, left } = ranges[0]?.getBoundingClientRect() ?? { top: -1, left: -1 };
    const isInSight = left > view.left && left < view.right;
    return ranges.length > 0 && { words: ranges.map(String), top: isInSight ? Math.round(top - view.top) : -1 };
  };
  for (const [searched, words, inRow = words] of [
    ['ferry to lindau', 'ferry to Lindau'],
    ['leaves ferry nine', 'leaves'],
    ['pier7', 'pier7'],
    ['gait', 'gait$\\text{gait}$', 'gait'],
    ['two wheels', 'two wheels'],
  ] as [string, string, string?][]) {
    await page.click({ role: 'searchbox', name: 'Search chats' });
    await page.press('Control+a');
    await page.type(searched);
    await page.waitFor(
      wanted => document.querySelector('.FoundRows[aria-busy="false"]')?.textContent.toLowerCase().includes(wanted),
      inRow.toLowerCase(),
    );
    await page.click('.FoundRows button');
    assert.deepEqual(await page.waitFor(marked), { words: [words], top: 160 });
  }
  await page.type('Thanks', { role: 'textbox', name: 'Message' });
  assert.equal(await page.evaluate(marked), false);
});

test('a chat is found by its title among thousands, and none of them holds up who types', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { core } = desk;
  const { page } = application;
  const { userId } = core.people.user;
  const [one] = core.conversations.of(userId);
  const { projectId } = core.projects.create({ userId, title: 'Boats', binding: { ...NOTHING, domain: 'assistant' } });
  for (let at = 0; at < 4_000; at++) {
    const updatedAt = new Date(Date.parse('2020-01-01') - at * 1_000).toISOString();
    core.conversations.put({
      ...one!,
      conversationId: `old-${at}`,
      title: `Boat ${at}`,
      updatedAt,
      madeUp: 1,
      ...(at === 500 && { projectId }),
    });
  }
  await signIn(page, core.people.user);
  await page.click({ role: 'button', name: 'Projects' });
  await page.waitForText('Boats');
  await page.click('.Row-press');
  await page.waitForText('No recent chats here.');
  await page.click('main .Button[data-kind="quiet"]');
  await page.waitFor(() => document.querySelector('main')?.textContent?.includes('Boat 500'));

  await page.type('Boat 3999', { role: 'searchbox', name: 'Search chats' });
  await page.waitForText('No title with “Boat 3999”');
  await page.click({ role: 'button', name: 'Search older chats' });
  await page.waitFor(() => !!document.querySelector('[data-conversation="old-3999"]'));
  await page.click('[type="search"]');
  await page.press('Escape');
  await page.waitFor(() => document.querySelectorAll('[data-conversation]').length > 4_000);
  const worked = await page.countWork();
  await page.type('Boat');
  await page.waitFor(() => document.querySelectorAll('[data-conversation]').length === 4_000);
  // One or two seconds; it took more than ten.
  const ms = await worked();
  assert.ok(ms < 9_000, `${ms} ms`);
});
