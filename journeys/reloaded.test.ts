import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { subtaskRoutes } from '../core-contracts/conversations/routes.ts';
import { runRoutes } from '../core-contracts/run-stream/routes.ts';
import { until } from '../shared/testing/until.ts';
import { setUpDesk } from './testing/desk.ts';
import { dash } from './testing/hurry.ts';
import type { Page } from './testing/page.ts';
import { addFiles, isIn, openConversation, signIn, wholeAnswer } from './testing/person.ts';

const draft = (page: Page) =>
  page.evaluate(() => document.querySelector<HTMLTextAreaElement>('.Composer-field')?.value);
const shows = (page: Page, text: string) =>
  page.waitFor(wanted => document.querySelector<HTMLTextAreaElement>('.Composer-field')?.value === wanted, text);

test('what is on its way when the window begins anew arrives once, or comes back once', async () => {
  await using desk = await setUpDesk();
  const plan = join(desk.folder, 'Plan.txt');
  writeFileSync(plan, 'Two weeks by the sea');
  await using application = await desk.start();
  const { core } = desk;
  const { page } = application;
  await signIn(page, core.people.user);
  const sent = () => core.requests(runRoutes.create).map(({ text }) => JSON.parse(text));
  const questions = (text: string) =>
    core.conversations
      .of(core.people.user.userId)
      .flatMap(({ conversationId }) => core.conversations.history(conversationId).messages)
      .filter(({ role, content }) => role === 'user' && content === text).length;
  async function reload() {
    await page.evaluate(() => location.reload());
    await isIn(page);
  }
  const isAnswering = () =>
    page.waitFor(() => document.querySelector('article[aria-label="Assistant"][aria-busy="true"]') !== null);

  const refusal = { status: 402, body: { ok: false, error: { code: 'credits_used_up', message: 'No credits.' } } };
  for (const [text, how] of [
    ['Is that enough?', {}],
    ['Which is nearer?', refusal],
  ] as const) {
    await openConversation(page, 'Comparing two flats');
    const before = sent().length;
    const answered = Promise.withResolvers<void>();
    core.steer(runRoutes.create, { until: answered.promise, ...how, times: 1 });
    await addFiles(page, [plan]);
    await dash(page, text);
    await until('It is on its way', () => sent().length === before + 1);
    await reload();
    await openConversation(page, 'Comparing two flats');
    await page.waitForText(text);
    assert.equal(await draft(page), '');
    answered.resolve();
    if (how === refusal) await shows(page, text);
    else await wholeAnswer(page);
    assert.deepEqual([sent().length, questions(text)], [before + 1, how === refusal ? 0 : 1]);
    assert.equal(await draft(page), how === refusal ? text : '');
  }

  // Taken back in the new window.
  await page.click({ role: 'button', name: 'New chat' });
  const answered = Promise.withResolvers<void>();
  core.steer(runRoutes.create, { until: answered.promise, times: 1 });
  const before = sent().length;
  await dash(page, 'Names for a boat');
  await until('It is on its way', () => sent().length === before + 1);
  await reload();
  await page.waitForText('Names for a boat');
  await page.press('Escape');
  answered.resolve();
  const runs = () => core.runs.of(core.people.user.userId).map(({ run }) => run.status);
  await until('It is stopped', () => runs()[0] === 'cancelled');
  assert.equal(sent().length, before + 1);

  // Words on their way to an answer that is being worked on.
  core.runs.pace(0);
  await page.click({ role: 'button', name: 'New chat' });
  await dash(page, '/slow');
  await until('It is being worked on', () => sent().length === before + 2);
  core.runs.play(sent().at(-1).runId, 3);
  await isAnswering();
  const taken = Promise.withResolvers<void>();
  core.steer(subtaskRoutes.interject, { until: taken.promise, times: 1 });
  await dash(page, 'And boots');
  await core.requestTo(subtaskRoutes.interject);
  await reload();
  await isAnswering();
  taken.resolve();
  await core.requestTo(subtaskRoutes.interjections);
  core.runs.play(sent().at(-1).runId);
  await wholeAnswer(page);
  assert.deepEqual([await draft(page), core.requests(subtaskRoutes.interject).length], ['', 1]);
});
