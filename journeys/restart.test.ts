import assert from 'node:assert/strict';
import { test } from 'node:test';
import { opening, reply } from '../stand-ins/core/runs/script.ts';
import { setUpDesk } from './testing/desk.ts';
import { answerText, sayHalfway, signIn, wholeAnswer } from './testing/person.ts';

const text = Array.from({ length: 60 }, (_, at) => `Sentence ${at + 1} of the answer.`).join(' ');

test('after a restart during an answer the person is where they were, and the answer goes on', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  const before = await desk.start();
  await signIn(before.page, core.people.user);
  core.runs.playNext(function* (turn) {
    yield* opening(turn);
    yield* reply(text);
  });
  await sayHalfway(before.page, core, 'Tell me more', 60);
  await before.page.waitForText('Sentence 10 of');
  await before.page.type('And then?');
  await before.close();

  await using after = await desk.start();
  const { page } = after;
  await page.waitForText('Sentence 10 of');
  assert.ok((await answerText(page)).length < text.length);
  await page.waitFor(draft => document.querySelector('textarea')?.value === draft, 'And then?');
  core.runs.pace(100);
  assert.equal(await wholeAnswer(page), text);
});
