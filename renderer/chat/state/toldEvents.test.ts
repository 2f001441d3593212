import assert from 'node:assert/strict';
import { test } from 'node:test';
import { reduceAssistantRunState } from '../../../core-adapter/run-stream/assistantRunReducer.ts';
import { createAssistantRunState } from '../../../core-adapter/run-stream/state/runState.ts';
import { stepAt } from '../../../core-adapter/run-stream/testing/runState.ts';
import { createHeldConversations } from '../../../main/chat/heldConversations.ts';
import { settle, TestClock } from '../../../shared/testClock.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { createChats } from './chats.ts';

/** The hub as it answers pages, one of which is open. Core answers when `answer` is called. */
function startHub() {
  const clock = new TestClock();
  const waiting: (() => void)[] = [];
  const sizes: number[] = [];
  let page = openPage();
  const held = createHeldConversations({
    clock,
    send(channel, payload) {
      const copy = structuredClone(payload);
      if ('run' in copy) sizes.push(copy.run.events.length);
      page.fake.emit(channel, copy as never);
    },
  });
  const conversation = held.of('c1');
  const { updates } = conversation;
  conversation.state = createAssistantRunState('c1');

  function openPage() {
    const fake = createFakeApi({
      async 'conversation:loadMessages'() {
        updates.startOver();
        await new Promise<void>(resolve => waiting.push(resolve));
        updates.startOver();
        updates.run('r1');
        updates.flush();
        return [];
      },
    });
    const chats = createChats({ api: fake.api, clock });
    chats.start();
    return { fake, chats };
  }

  return {
    sizes,
    open: () => page.chats.open('c1'),
    /** What the last page knew is gone. */
    reload() {
      page = openPage();
    },
    async answer() {
      for (const resolve of waiting.splice(0)) resolve();
      await settle();
    },
    bring(seq: number) {
      const frame = { kind: 'event' as const, event: stepAt(seq, 'tool.project.read_file') };
      conversation.state = reduceAssistantRunState(conversation.state!, { type: 'streamFrame', frame });
      updates.run('r1');
      updates.flush();
    },
    known: () =>
      page.chats
        .of('c1')
        .runs.get('r1')
        ?.run?.events.map(({ seq }) => seq),
  };
}

test('the page is told each event once, and one that fills a gap stands in its place', async () => {
  const hub = startHub();
  hub.open();
  await hub.answer();
  for (const seq of [1, 2, 5, 3, 4, 6]) hub.bring(seq);
  assert.deepEqual(hub.known(), [1, 2, 3, 4, 5, 6]);
  assert.deepEqual(hub.sizes, [1, 1, 1, 1, 1, 1]);
});

test('a page that loads anew gets all events, whenever they cross its questions', async () => {
  // At each of these places the page is reloaded, opens the chat, or Core answers it.
  for (const [reload, open, answer] of [
    [2, 3, 5],
    [2, 2, 2],
    [3, 5, 5],
    [2, 3, 99],
  ]) {
    const hub = startHub();
    hub.open();
    await hub.answer();
    for (let seq = 1; seq <= 6; seq++) {
      hub.bring(seq);
      if (seq === reload) hub.reload();
      if (seq === open) hub.open();
      if (seq === answer) await hub.answer();
    }
    assert.deepEqual(
      hub.known(),
      [1, 2, 3, 4, 5, 6],
      `reloaded at ${reload}, opened at ${open}, answered at ${answer}`,
    );
  }
});
