// What the window, the last process and the phone leave to be sent, where it comes to an end in different ways.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { attachmentRoutes } from '../../core-contracts/attachments/routes.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { TestClock } from '../../shared/testClock.ts';
import { until } from '../../shared/testing/until.ts';
import { startTestChat, type TestChat } from './testing/testChat.ts';

const chat = 'conversation-1';
const ids = { clientMessageId: 'm', runId: 'run-of-m', assistantMessageId: 'answer-of-m' };
const left = { ...ids, sessionId: chat, text: 'Hello', attachments: [], choices: {} };
const ofPhone = { ...left, origin: 'ios' };
const created = ({ core }: TestChat) => core.requests(runRoutes.create).map(({ text }) => JSON.parse(text));

async function atCore({ desktop }: TestChat, runId: string): Promise<string | null> {
  const { status, body } = await desktop.ask(runRoutes.get, runRoutes.get.path({ runId }));
  return status === 200 ? body.run.status : null;
}

test('a message of the phone whose request reaches Core only after the Stop begins no answer', async t => {
  const clock = new TestClock();
  const hub = await startTestChat(t, { clock });
  hub.core.runs.pace(0);
  hub.core.steer(runRoutes.create, { drop: true, times: 1 });
  const sent = hub.chat.sending.deliver(ofPhone);
  await (await hub.core.requestTo(runRoutes.create)).end;
  await hub.handlers['chat:cancel'](null, chat, 'stop_button');
  const [late] = hub.core.requests(runRoutes.create);
  await hub.desktop.ask(runRoutes.create, late!.path, { method: 'POST', body: JSON.parse(late!.text) });
  assert.equal(await atCore(hub, ids.runId), 'queued');
  assert.equal((await clock.runUntil(sent)).answer.success, false);
  assert.equal(await atCore(hub, ids.runId), 'cancelled');
});

test('a message of the last process that makes way for a newer one leaves no answer that nobody follows', async t => {
  const clock = new TestClock();
  const hub = await startTestChat(t, { clock });
  hub.core.runs.pace(0);
  hub.core.steer(runRoutes.create, { lose: 'cut', times: 1 });
  hub.chat.unsent.keep(left);
  hub.chat.start();
  await until('Core has its run', async () => (await atCore(hub, ids.runId)) !== null);
  const newer = hub.handlers['chat:send'](null, 'Rather this', chat, [], {});
  await clock.runUntil(newer);
  await until('Its run is stopped', async () => (await atCore(hub, ids.runId)) === 'cancelled');
});

test('nothing is asked for again in a chat that was deleted meanwhile', async t => {
  const hub = await startTestChat(t);
  const deleted = Promise.withResolvers<void>();
  hub.core.steer(runRoutes.create, { lose: 'cut', times: 1 });
  hub.core.steer(runRoutes.cancel, { body: { ok: true, terminalAlready: true }, until: deleted.promise, times: 1 });
  const sent = hub.handlers['chat:send'](null, 'Hello', chat, [], {});
  await hub.core.requestTo(runRoutes.cancel);
  hub.chat.held.forget(chat);
  deleted.resolve();
  assert.deepEqual([(await sent).success, created(hub).length], [false, 1]);
});

test('what was refused of the phone is not sent at the next start, unasked', async t => {
  const hub = await startTestChat(t);
  hub.chat.unsent.keep({ ...ofPhone, refusal: { errorCode: 'credits_used_up' } });
  hub.chat.unsent.keep({ ...left, clientMessageId: 'own', runId: 'run-of-own', sessionId: 'conversation-2' });
  hub.chat.start();
  await until('What was left here is sent', () => created(hub).length > 0 && hub.chat.unsent.messages().length === 1);
  assert.deepEqual(
    created(hub).map(({ clientMessageId }) => clientMessageId),
    ['own'],
  );
});

test('a message of the phone waits for an answer that only Core knows of', async t => {
  const clock = new TestClock();
  const hub = await startTestChat(t, { clock });
  const error = { code: 'assistant_conversation_run_active', message: 'An answer is being written.' };
  hub.core.steer(runRoutes.create, { status: 409, body: { ok: false, error }, times: 1 });
  const { answer } = await clock.runUntil(hub.chat.sending.deliver(ofPhone));
  assert.deepEqual([answer.success, created(hub).length], [true, 2]);
});

test('a message of the phone whose files are lost on the way takes them to Core again', async t => {
  const clock = new TestClock();
  const hub = await startTestChat(t, { clock });
  hub.core.steer(attachmentRoutes.register, { drop: true, times: 4 });
  const { answer } = await clock.runUntil(hub.chat.sending.deliver({ ...ofPhone, text: 'word '.repeat(20_000) }));
  assert.deepEqual([answer.success, created(hub).length], [true, 1]);
});

test('a message that Core has, though its answer was lost, is stopped also where the network went before the Stop', async t => {
  const clock = new TestClock();
  const hub = await startTestChat(t, { clock });
  hub.core.runs.pace(0);
  hub.core.steer(runRoutes.create, { lose: 'cut', times: 1 });
  const sent = hub.chat.sending.deliver(ofPhone);
  await until('Core has its run', async () => (await atCore(hub, ids.runId)) !== null);
  const cause = Object.assign(new Error('no address'), { code: 'ENOTFOUND' });
  const { mock } = t.mock.method(globalThis, 'fetch', () => Promise.reject(new TypeError('fetch failed', { cause })));
  await until('It is sent again', async () => {
    await clock.advance(1_000);
    return mock.callCount() > 0;
  });
  await hub.handlers['chat:cancel'](null, chat, 'stop_button');
  const { answer } = await clock.runUntil(sent);
  assert.deepEqual([answer.success, answer.unsettled], [false, true]);
  mock.restore();
  await until('Its run is stopped', async () => {
    await clock.advance(1_000);
    return (await atCore(hub, ids.runId)) === 'cancelled';
  });
});
