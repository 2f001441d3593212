import assert from 'node:assert/strict';
import test from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import { TestClock } from '../../../shared/testClock.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { fakeDrafts } from '../../testing/fakeDrafts.ts';
import { createChats } from './chats.ts';
import { createDrafts } from './drafts.ts';
import { createInterjections } from './interjections.ts';

/** Core and the main process, which outlive each page. */
function restartable() {
  const states = new Map<string, string>();
  /** What the next answers wait for. */
  const slow: Promise<void>[] = [];
  const answers = {
    ...fakeDrafts(),
    'orchestrator:request': async (_path: string, init?: { body?: { clientMessageId: string } }) => {
      if (init?.body) states.set(init.body.clientMessageId, 'pending');
      const interjections = [...states].map(([clientMessageId, state]) => ({ clientMessageId, state }));
      await slow.shift();
      return { success: true, status: 200, payload: { interjections } };
    },
  };
  return {
    states,
    slow,
    async open({ isRunning = true } = {}) {
      const clock = new TestClock();
      const fake = createFakeApi(answers as never);
      const chats = createChats({ api: fake.api, clock });
      chats.start();
      chats.change('c', () => ({ isLoaded: true }));
      const drafts = createDrafts({ api: fake.api, clock });
      const told = new Set<string>();
      const ongoing = {
        put: (one: { id: string }) => void told.add(one.id),
        drop: (id: string) => void told.delete(id),
      };
      const interjections = createInterjections({ api: fake.api, chats, drafts, ongoing, clock });
      const run = (pending: boolean) => {
        const run = { runId: 'r', pending, events: [] } as never;
        fake.emit('runtime:run', { sessionId: 'c', runId: 'r', messageId: 'a', requestId: 'q', run });
      };
      if (isRunning) run(true);
      drafts.enter('lena');
      await drafts.ready();
      return {
        told,
        drafts,
        interjections,
        async add(text: string) {
          const id = `id of ${text}`.replaceAll(' ', '_');
          drafts.write('c', text);
          drafts.hold('c', id);
          assert.equal(await interjections.add('c', { id, text }), true);
          drafts.added(id);
        },
        begin: () => run(true),
        async end() {
          run(false);
          for (let turns = 0; turns < 5; turns++) await turn();
        },
      };
    },
  };
}

test('what was added to an answer comes back when it was too late for it, also where the page has ended since', async () => {
  for (const how of ['the same page', 'another page', 'a page after the answer'] as const) {
    const { states, open } = restartable();
    let page = await open();
    for (const text of ['Taken', 'Late', 'Later']) await page.add(text);
    assert.equal(page.drafts.textOf('c'), '');
    if (how !== 'the same page') {
      page.drafts.flush();
      if (how === 'a page after the answer') states.set('id_of_Taken', 'consumed');
      page = await open({ isRunning: how === 'another page' });
      await page.interjections.settleLeft('c', () => false);
    }
    if (how !== 'a page after the answer') {
      assert.deepEqual([page.drafts.textOf('c'), page.told.size], ['', 3], how);
      states.set('id_of_Taken', 'consumed');
      await page.end();
    }
    assert.deepEqual([page.drafts.textOf('c'), page.told.size], ['Late\n\nLater', 0], how);
    assert.deepEqual(page.drafts.get().get('c')?.onTheWay, [], how);
  }
});

test('what was settled while the chat was read a second time is not told again with the next answer', async () => {
  const { states, slow, open } = restartable();
  const before = await open();
  await before.add('Taken');
  before.drafts.flush();
  const page = await open();
  const { promise, resolve } = Promise.withResolvers<void>();
  slow.push(promise);
  const late = page.interjections.settleLeft('c', () => false);
  await turn();
  await page.interjections.settleLeft('c', () => false);
  states.set('id_of_Taken', 'consumed');
  await page.end();
  page.begin();
  resolve();
  await late;
  assert.deepEqual([page.drafts.textOf('c'), page.told.size], ['', 0]);
});
