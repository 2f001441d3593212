import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { modelRoutes } from '../core-contracts/account/routes.ts';
import { conversationRoutes } from '../core-contracts/conversations/routes.ts';
import { runRoutes } from '../core-contracts/run-stream/routes.ts';
import { message, send } from '../stand-ins/core/runs/testing/turns.ts';
import { createTestDesktop } from '../stand-ins/core/testDesktop.ts';
import { setUpDesk } from './testing/desk.ts';
import { dash, notePresses } from './testing/hurry.ts';
import type { Page } from './testing/page.ts';
import { decide, openConversation, signIn, wholeAnswer } from './testing/person.ts';

type Desk = Awaited<ReturnType<typeof setUpDesk>>;
const button = (name: string) => ({ role: 'button', name });
const draft = (page: Page) =>
  page.evaluate(() => document.querySelector<HTMLTextAreaElement>('.Composer-field')?.value);

/** What Core has of the person's own words, by the first of each chat. */
function saidIn({ core }: Desk, first: string): string[] {
  const all = core.conversations.of(core.people.user.userId).map(({ conversationId }) =>
    core.conversations
      .history(conversationId)
      .messages.filter(({ role }) => role === 'user')
      .map(({ content }) => content),
  );
  return all.find(texts => texts.includes(first)) ?? [];
}
async function comesTo<T>(look: () => T, wanted: T) {
  for (let tries = 0; tries < 600 && JSON.stringify(look()) !== JSON.stringify(wanted); tries++) await pause(100);
  assert.deepEqual(look(), wanted);
}

test('who is in a hurry on a slow line finds every word where it belongs, once, and sees that each press was taken', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { core } = desk;
  const { page } = application;
  await signIn(page, core.people.user);
  const presses = await notePresses(page);
  core.runs.pace();
  core.slowDown({ fromMs: 300, toMs: 2_500 });

  // Both chats are still being made when the person is in a third one, which is there already.
  await dash(page, 'A day at the sea');
  await dash(page, 'And one in the hills');
  await page.click(button('New chat'));
  await dash(page, 'Names for a boat');
  await openConversation(page, 'Comparing two flats');
  await page.type('Which is', { role: 'textbox', name: 'Message' });
  await comesTo(() => saidIn(desk, 'A day at the sea'), ['A day at the sea', 'And one in the hills']);
  await comesTo(() => saidIn(desk, 'Names for a boat'), ['Names for a boat']);
  assert.equal(await draft(page), 'Which is');

  // Who looks at something else while their chat is being made comes back to it.
  await page.click(button('New chat'));
  await dash(page, 'Songs for the road');
  await page.press('Control+,');
  await comesTo(() => saidIn(desk, 'Songs for the road'), ['Songs for the road']);
  await page.click(button('Back to the chat'));
  await page.waitFor(() => document.querySelector('article.Question')?.textContent.includes('Songs for the road'));
  await openConversation(page, 'Comparing two flats');

  // The message is for the model that was chosen last.
  for (const name of ['GPT-6 Luna', 'MiMo V2.6 Flash']) {
    await page.click('.ModelMenu-trigger');
    await page.click({ role: 'menuitemradio', name });
  }
  await dash(page, ' nearer?');
  await comesTo(() => saidIn(desk, 'Which is nearer?').at(-1), 'Which is nearer?');
  const asked = core.requests();
  const choices = core.requests(modelRoutes.conversationPreference).filter(({ method }) => method === 'PUT');
  assert.match(choices.at(-1)!.text, /mimo/);
  assert.ok(asked.indexOf(choices.at(-1)!) < asked.indexOf(core.requests(runRoutes.create).at(-1)!));

  // Each chat that was begun in a hurry has its name.
  for (const title of ['A day at the sea', 'Names for a boat']) {
    await page.waitFor(of => document.querySelector(`[data-conversation][title^="${of}"]`) !== null, title);
  }

  // A name and a decision are what they were made, though the person goes on at once.
  await page.click(button('Packing for the coast'));
  await page.press('F2');
  await page.type('Packing');
  await page.press('Enter');
  await page.click(button('New chat'));
  await dash(page, '/decision connector');
  await decide(page, 'Allow once');
  await openConversation(page, 'Packing');
  await openConversation(page, '/decision connector');
  await page.waitForText('The message is sent.');
  const titles = () => core.conversations.of(core.people.user.userId).map(({ title }) => title);
  await comesTo(() => titles().filter(title => /^Packing(?: for the coast)?$/.test(title ?? '')), ['Packing']);
  const seen = (await presses()).map(one => one.seenAfter ?? Number.POSITIVE_INFINITY).sort((a, b) => a - b);
  // Sixty pictures are a second. No answer comes within eighteen.
  assert.ok(seen[seen.length >> 1]! < 6 && seen.at(-1)! < 18, JSON.stringify(await presses()));
});

test('what was added or chosen goes with the message that it was meant for, and Stop means what was sent before it', async () => {
  await using desk = await setUpDesk();
  const plan = join(desk.folder, 'Plan.txt');
  writeFileSync(plan, 'Two weeks by the sea');
  await using application = await desk.start();
  const { core } = desk;
  const { page } = application;
  await signIn(page, core.people.user);
  core.slowDown({ fromMs: 300, toMs: 8_000 });
  const sent = () => core.requests(runRoutes.create).map(({ text }) => JSON.parse(text));
  const withText = (text: string) => sent().filter(({ userText }) => userText === text);

  // In each new chat the person goes on at once.
  const choose = async (mode: string) => {
    await page.click('.ModelMenu-trigger');
    await page.click({ role: 'menuitemradio', name: mode });
    await page.press('Escape');
  };
  await choose('Only plan');
  await page.click(button('Add'));
  await page.click({ role: 'menuitem', name: 'Files…' });
  await page.chooseFiles('input[type=file]', [plan]);
  await dash(page, 'Is that enough?');
  await page.click(button('New chat'));
  await choose('Decide by itself');
  await dash(page, 'Names for a boat');
  const facts = (text: string) =>
    withText(text).map(({ permissionMode, attachments = [] }) => [permissionMode, attachments.length]);
  await comesTo(() => facts('Is that enough?'), [['plan', 1]]);
  await comesTo(() => facts('Names for a boat'), [['auto', 0]]);

  // A model is on its way to Core when the message is sent, and taken back.
  await openConversation(page, 'Comparing two flats');
  await page.waitForText('saves you about nine hours');
  const isTakenBack = Promise.withResolvers<void>();
  core.steer(modelRoutes.conversationPreference, {
    until: isTakenBack.promise,
    when: ({ method }) => method === 'PUT',
  });
  await page.click('.ModelMenu-trigger');
  await page.click({ role: 'menuitemradio', name: 'GPT-6 Luna' });
  await dash(page, 'Which is nearer?');
  await page.press('Escape');
  assert.equal(await draft(page), 'Which is nearer?');
  isTakenBack.resolve();
  await pause(9_000);
  assert.deepEqual([withText('Which is nearer?').length, await draft(page)], [0, 'Which is nearer?']);

  // What is sent while an answer is being stopped follows it.
  core.runs.pace(1);
  await page.press('Enter');
  await page.waitFor(() => document.querySelector('article[aria-label="Assistant"][aria-busy="true"]') !== null);
  await page.press('Escape');
  await dash(page, 'Which is quieter?');
  core.runs.pace(1_000);
  await comesTo(() => withText('Which is quieter?').length, 1);
  await comesTo(() => saidIn(desk, 'Which is nearer?').slice(-2), ['Which is nearer?', 'Which is quieter?']);
  assert.equal(await draft(page), '');
});

test('what the same person does on another device is seen here, and nothing that is written here gets lost by it', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { core } = desk;
  const { page } = application;
  await signIn(page, core.people.user);
  const phone = createTestDesktop(core);
  await phone.login();
  const comeBack = () => page.evaluate(() => void dispatchEvent(new Event('focus')));

  await dash(page, 'A day at the sea');
  await wholeAnswer(page);
  const [{ conversationId } = { conversationId: '' }] = core.conversations.of(core.people.user.userId);
  await page.type('Half a sent', { role: 'textbox', name: 'Message' });
  await send(phone, message('Written on the phone', { conversationId }));
  await comeBack();
  await page.waitForText('Written on the phone');
  await wholeAnswer(page);
  assert.equal(await draft(page), 'Half a sent');

  const { delete: gone } = conversationRoutes;
  await phone.ask(gone, gone.path({ conversationId }), { method: 'DELETE' });
  const before = core.requests(runRoutes.create).length;
  // Sent before anybody can know.
  await pause(5_000);
  const sent = Promise.withResolvers<void>();
  core.steerAll({ until: sent.promise, when: ({ path }) => path.startsWith('/api/conversations') });
  await comeBack();
  await dash(page, 'ence');
  sent.resolve();
  await page.waitForText('This chat was deleted');
  await page.waitFor(() => document.querySelector<HTMLTextAreaElement>('.Composer-field')?.value === 'Half a sentence');
  // An Enter that comes as soon as the words are back was meant for what stood there before.
  await pause(300);
  await page.click({ role: 'textbox', name: 'Message' });
  await page.press('Enter');
  await page.waitFor(() => !document.querySelector('main')?.textContent.includes('This chat was deleted'));
  assert.deepEqual([await draft(page), core.requests(runRoutes.create).length], ['Half a sentence', before]);
});

test('who has gone on elsewhere learns that a message was not sent, and finds it where it was written', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { core } = desk;
  const { page } = application;
  await signIn(page, core.people.user);
  const refusal = { status: 402, body: { ok: false, error: { code: 'credits_used_up', message: 'No credits.' } } };
  core.steer(runRoutes.create, { ...refusal, delayMs: 1_000 });

  for (const [from, text] of [
    ['Comparing two flats', 'Which is nearer?'],
    [null, 'Names for a boat'],
  ] as const) {
    if (from) await openConversation(page, from);
    else await page.click(button('New chat'));
    await dash(page, text);
    await openConversation(page, 'Packing for the coast');
    await page.click('.SideRow');
    await page.waitForText('A message wasn’t sent');
    await page.click(button(from ? 'Review' : 'View'));
    await page.waitFor(
      wanted => document.querySelector<HTMLTextAreaElement>('.Composer-field')?.value === wanted,
      text,
    );
    await page.waitForText('No credits.');
    await page.click('.SideRow');
    await page.waitFor(() => !document.body.textContent.includes('A message wasn’t sent'));
  }
});
