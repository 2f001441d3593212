// Sends to the local Core over real connections.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  applyAssistantRunTextSegmentsUpdate,
  assistantRunAnswerText,
} from '../../core-adapter/conversation-facts/progress/assistantRunTextSegments.ts';
import { attachmentRoutes } from '../../core-contracts/attachments/routes.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { TestClock } from '../../shared/testClock.ts';
import { until } from '../../shared/testing/until.ts';
import { openTestStore } from '../account/testing/openTestStore.ts';
import type { PrepareAttachments } from '../attachments/sendAttachments.ts';
import { startTestChat, type TestChat } from './testing/testChat.ts';

const send = ({ handlers }: TestChat, text: string, sessionId = 'conversation-1', options = {}) =>
  handlers['chat:send'](null, text, sessionId, [], options);
const stop = ({ handlers }: TestChat, sessionId: string | null = 'conversation-1') =>
  handlers['chat:cancel'](null, sessionId, 'stop_button');
const refused = { ok: false, error: { code: 'core_busy', message: 'Core is busy.' } };

/** How the run stands at Core; null when it has none. */
async function atCore({ core, desktop }: TestChat, runId: string): Promise<string | null> {
  const { status, body } = await desktop.ask(runRoutes.get, runRoutes.get.path({ runId }));
  assert.ok(core && (status === 200 || status === 404));
  return status === 200 ? body.run.status : null;
}
/** The run that the newest request would create. */
const askedFor = ({ core }: TestChat): string => JSON.parse(core.requests(runRoutes.create).at(-1)!.text).runId;

test('a message becomes a run that is followed to its end, and its text arrives once', async t => {
  const hub = await startTestChat(t);
  hub.core.runs.pace(1_000);
  const { success, runId } = await send(hub, ' Hello ', 'conversation-1', { clientMessageId: 'm-1' });
  assert.equal(success, true);
  const end = await hub.heard('chat:terminal');
  assert.deepEqual([end.runId, end.status], [runId, 'succeeded']);
  const done = await hub.heard('runtime:run', ({ run }) => !run.pending);
  assert.deepEqual([done.requestId, done.run.route, done.run.status], ['m-1', 'chat_answer', 'succeeded']);

  const { message } = await hub.heard('chat:complete');
  let segments: Parameters<typeof applyAssistantRunTextSegmentsUpdate>[0] = [];
  let sent = 0;
  for (const update of hub.on('chat:textSegments')) {
    segments = applyAssistantRunTextSegmentsUpdate(segments, update);
    for (const { text } of update.segments) sent += text?.length ?? 0;
  }
  const live = assistantRunAnswerText(segments);
  assert.ok(live.length > 100 && message.content.startsWith(live.trimEnd()));
  assert.equal(sent, live.length);
});

test('ten sends at once in ten conversations are all followed', async t => {
  const hub = await startTestChat(t);
  hub.core.runs.pace(2_000);
  const ids = Array.from({ length: 10 }, (_, at) => `conversation-${at}`);
  const answers = await Promise.all(ids.map(id => send(hub, 'Hello', id)));
  for (const [at, { success, runId }] of answers.entries()) {
    assert.equal(success, true, JSON.stringify(at));
    const end = await hub.heard('chat:terminal', one => one.runId === runId);
    assert.deepEqual([end.sessionId, end.status], [ids[at], 'succeeded']);
  }
  assert.equal(hub.core.requests(runRoutes.stream).length, 10);
});

test('of two sends in one conversation, none is lost that Core may have', async t => {
  const hub = await startTestChat(t);
  hub.core.runs.pace(2_000);
  const release = Promise.withResolvers<void>();
  hub.core.steer(runRoutes.create, { until: release.promise, times: 1 });
  const first = send(hub, 'One');
  await hub.core.requestTo(runRoutes.create);
  const second = await send(hub, 'Two');
  release.resolve();
  for (const { success, runId } of [second, await first]) {
    assert.equal(success, true);
    assert.equal(
      (await hub.heard('chat:terminal', one => one.runId === runId)).status,
      'succeeded',
      JSON.stringify(runId),
    );
  }
});

test('a send that is still being prepared makes way for a newer one, or for a stop', async t => {
  const preparing: (() => void)[] = [];
  const prepareAttachments: PrepareAttachments = async ({ content: userText }) => {
    if (userText !== 'Now') await new Promise<void>(resolve => preparing.push(resolve));
    return { userText, attachments: [], refs: [], newlyRegisteredRefs: [] };
  };
  const hub = await startTestChat(t, { prepareAttachments });
  const first = send(hub, 'One');
  const second = send(hub, 'Now');
  assert.equal((await second).success, true);
  const third = send(hub, 'Three', 'conversation-2');
  assert.equal((await stop(hub, 'conversation-2')).success, true);
  for (const go of preparing) go();
  assert.deepEqual(
    [(await first).errorCode, (await third).errorCode, hub.core.requests(runRoutes.create).length],
    ['replaced', 'stopped', 1],
  );
});

test('what waited for an answer begins none while the person leaves, and goes on when they stay', async t => {
  const clock = new TestClock();
  const hub = await startTestChat(t, { clock });
  const { core, account, lifetime } = hub;
  account.isLeaving = true;
  const kept = send(hub, 'Next');
  await clock.advance(1_000);
  assert.deepEqual(core.requests(runRoutes.create), []);
  account.isLeaving = false;
  await clock.advance(1_000);
  assert.equal((await kept).success, true);

  account.isLeaving = true;
  core.forgetRequests();
  const left = send(hub, 'And one more', 'conversation-2');
  await clock.advance(1_000);
  lifetime.generation += 1;
  hub.chat.forgetRuns();
  account.isLeaving = false;
  await clock.advance(1_000);
  assert.equal((await left).errorCode, 'authentication_changed');
  assert.deepEqual(core.requests(runRoutes.create), []);
});

test('a stop while the run is being created stops it, however late Core gets to it', async t => {
  const hub = await startTestChat(t);
  // Core may say that it has no run yet, and be heard only when it has one.
  for (const isLate of [false, true]) {
    hub.core.forgetRequests();
    const [created, answered] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    hub.core.steer(runRoutes.create, { until: created.promise, times: 1 });
    if (isLate) hub.core.steer(runRoutes.cancel, { status: 404, until: answered.promise, times: 1 });
    const sent = send(hub, 'Hello');
    await hub.core.requestTo(runRoutes.create);
    const stopped = stop(hub);
    await hub.core.requestTo(runRoutes.cancel);
    created.resolve();
    const { runId = '' } = await sent;
    answered.resolve();
    const { success, cancelled } = await stopped;
    assert.deepEqual([success, cancelled, await atCore(hub, runId)], [true, 1, 'cancelled']);
    assert.equal((await hub.heard('chat:terminal', one => one.runId === runId)).status, 'cancelled');
  }
});

test('a run that Core failed to create, or whose creation nobody heard of, is surely stopped', async t => {
  const hub = await startTestChat(t);
  hub.core.steer(runRoutes.create, { status: 500, body: refused, times: 1 });
  assert.deepEqual(await send(hub, 'Hello'), { success: false, errorCode: 'core_busy', error: 'Core is busy.' });
  assert.deepEqual([await atCore(hub, askedFor(hub)), hub.core.requests(runRoutes.cancel).length], [null, 1]);

  for (const cut of [{ cutAfterBytes: 1 }, { cutWithin: '"ok"' }]) {
    hub.core.steer(runRoutes.create, { ...cut, times: 1 });
    const { success, errorCode, wasStopped } = await send(hub, 'Hello');
    assert.deepEqual([success, errorCode, wasStopped], [false, 'core_unreachable', true]);
    assert.equal(await atCore(hub, askedFor(hub)), 'cancelled');
  }
  assert.equal((await stop(hub, null)).results.length, 0);
});

test('after too many requests it is said from when a message can be sent again, also of those that stay here', async t => {
  const hub = await startTestChat(t);
  hub.core.steer(runRoutes.create, { status: 429, headers: { 'retry-after': '40' }, body: {}, times: 1 });
  const from = Date.now() + 40_000;
  for (const code of ['http_429', 'client_rate_limit_backoff']) {
    const { success, errorCode, retryAt = 0, unsettled } = await send(hub, 'Hello');
    assert.deepEqual([success, errorCode, unsettled], [false, code, undefined]);
    assert.ok(retryAt >= from, `${retryAt} is before ${from}`);
  }
  assert.equal(hub.core.requests(runRoutes.create).length, 1);

  hub.core.steer(attachmentRoutes.register, { status: 429, headers: { 'retry-after': '40' }, body: {}, times: 1 });
  const { retryAt = 0, attachment } = await sendWith(hub, 'Look');
  // The file is as good as before.
  assert.deepEqual([retryAt >= from, attachment], [true, undefined]);
});

test('a message was answered before anybody learned that Core had it: it counts as sent', async t => {
  const hub = await startTestChat(t);
  hub.core.runs.pace(2_000);
  const isOver = Promise.withResolvers<void>();
  hub.core.steer(runRoutes.create, { cutAfterBytes: 1, times: 1 });
  hub.core.steer(runRoutes.cancel, { until: isOver.promise, times: 1 });
  const sent = send(hub, 'Hello');
  await hub.core.requestTo(runRoutes.cancel);
  await until('The run is done', async () => (await atCore(hub, askedFor(hub))) === 'succeeded');
  isOver.resolve();
  assert.deepEqual(await sent, { success: true, runId: askedFor(hub), attachments: [] });
  const { message } = await hub.heard('chat:complete');
  assert.ok(message.content.length > 100);
  assert.equal(hub.on('chat:terminal').length, 1);

  // Also where Core takes no message twice.
  const conflict = { ok: false, error: { code: 'assistant_run_idempotency_conflict', message: 'It is known.' } };
  hub.core.steer(runRoutes.create, { status: 409, body: conflict, times: 1 });
  hub.core.steer(runRoutes.create, { cutAfterBytes: 1, times: 1 });
  hub.core.steer(runRoutes.cancel, { body: { ok: true, terminalAlready: true }, times: 1 });
  assert.equal((await send(hub, 'Again')).success, true);
});

test('Core does not answer at all: the person is told, and the run is stopped as soon as it does', async t => {
  const clock = new TestClock();
  const { store, open } = openTestStore(t);
  const hub = await startTestChat(t, { clock, store });
  hub.core.runs.pace(0);
  hub.core.steer(runRoutes.create, { until: new Promise(() => {}), times: 1 });
  hub.core.steer(runRoutes.cancel, { status: 503, body: refused, times: 2 });
  const sent = send(hub, 'Hello');
  await hub.core.requestTo(runRoutes.create);
  await clock.advance(30_000);
  const answer = await sent;
  assert.deepEqual([answer.success, answer.unsettled], [false, true]);
  assert.equal(await atCore(hub, askedFor(hub)), 'queued');
  // Also where the application was closed meanwhile.
  hub.chat.stop();
  const next = await startTestChat(t, { clock, core: hub.core, store: open().store });
  next.chat.start();
  await clock.runUntil(next.heard('chat:error', ({ code }) => code === 'run_settled'));
  assert.equal(await atCore(hub, askedFor(hub)), 'cancelled');
  assert.equal((await stop(next, null)).results.length, 0);
  hub.core.forgetRequests();
  const last = await startTestChat(t, { clock, core: hub.core, store: open().store });
  last.chat.start();
  await clock.advance(60_000);
  assert.equal(hub.core.requests(runRoutes.cancel).length, 0);
});

test('a run that reaches Core only after Core was asked about it is stopped as well', async t => {
  const clock = new TestClock();
  const hub = await startTestChat(t, { clock });
  hub.core.runs.pace(0);
  hub.core.steer(runRoutes.create, { drop: true, times: 1 });
  const sent = send(hub, 'Hello');
  const { end } = await hub.core.requestTo(runRoutes.cancel);
  await end;
  const [late] = hub.core.requests(runRoutes.create);
  await hub.desktop.ask(runRoutes.create, late!.path, { method: 'POST', body: JSON.parse(late!.text) });
  assert.equal(await atCore(hub, askedFor(hub)), 'queued');
  assert.equal((await clock.runUntil(sent)).wasStopped, true);
  assert.equal(await atCore(hub, askedFor(hub)), 'cancelled');
});

test('without a network nothing was sent, and nothing needs to be stopped', async t => {
  const hub = await startTestChat(t);
  await hub.core.close();
  const { success, errorCode, unsettled } = await send(hub, 'Hello');
  assert.deepEqual([success, errorCode, unsettled], [false, 'core_unreachable', undefined]);
});

test('a refusal from before there was a run says why, and is not stopped', async t => {
  const hub = await startTestChat(t);
  const { preflightFailed, errorCode, quotaRefusal } = await send(hub, '/upgrade');
  assert.deepEqual([preflightFailed, errorCode], [true, 'plan_tier_required']);
  assert.equal((quotaRefusal as { selection: string }).selection, 'video');
  assert.equal(hub.core.requests(runRoutes.cancel).length, 0);
  assert.deepEqual(await send(hub, 'Hello', ' '), { success: false, error: 'A VeskBrell conversation is required.' });
  hub.account.token = '';
  assert.equal((await send(hub, 'Hello')).errorCode, 'auth_required');
});

test('a message that is sent again with its id brings the run that it had', async t => {
  const hub = await startTestChat(t);
  const [first, again] = [
    await send(hub, 'Hello', 'c', { clientMessageId: 'm' }),
    await send(hub, 'Hello', 'c', { clientMessageId: 'm' }),
  ];
  assert.ok(first.runId);
  assert.equal(again.runId, first.runId);
  assert.equal(hub.core.requests(runRoutes.stream).length <= 1, true);
});

const file = { id: 'f', type: 'file', name: 'a.txt', mimeType: 'text/plain', size: 5, base64: 'aGVsbG8=' };
const sendWith = ({ handlers }: TestChat, text: string, attachments: unknown[] = [file]) =>
  handlers['chat:send'](null, text, 'conversation-1', attachments, {});

test('attachments of a run that never came to be are taken back', async t => {
  const hub = await startTestChat(t);
  const isGone = async () => {
    const { path } = hub.core.requests(attachmentRoutes.delete).at(-1)!;
    const attachmentId = path.split('?')[0]!.split('/').at(-1)!;
    return (await hub.desktop.ask(attachmentRoutes.get, attachmentRoutes.get.path({ attachmentId }))).status === 404;
  };
  hub.core.steer(runRoutes.create, { status: 503, body: refused, times: 1 });
  assert.equal((await sendWith(hub, 'Hello')).success, false);
  assert.ok(await isGone());

  // What could not be deleted waits for the next stop.
  hub.core.steer(runRoutes.create, { status: 503, body: refused, times: 1 });
  const undo = hub.core.steer(attachmentRoutes.delete, { status: 500, body: refused });
  assert.equal((await sendWith(hub, 'Hello')).unsettled, true);
  undo();
  assert.equal((await stop(hub)).success, true);
  assert.ok(await isGone());
});

test('files and long messages go to Core before their run, and a refusal names what it was', async t => {
  const hub = await startTestChat(t);
  const { success, attachments } = await sendWith(hub, '');
  assert.deepEqual([success, attachments?.[0]?.name], [true, 'a.txt']);
  const body = JSON.parse(hub.core.requests(runRoutes.create)[0]!.text);
  assert.deepEqual([body.userText, body.attachments.length], ['[User attached 1 Core-managed file.]', 1]);

  const refusal = { status: 413, body: { ok: false, error: { code: 'assistant_attachment_too_large' } }, times: 1 };
  hub.core.steer(attachmentRoutes.register, refusal);
  const { markdownChunk, attachment } = await sendWith(hub, 'word '.repeat(20_000), []);
  assert.deepEqual([markdownChunk?.code, attachment], ['assistant_attachment_too_large', undefined]);
  assert.ok((markdownChunk?.chunks ?? 0) > 0);
  hub.core.steer(attachmentRoutes.register, refusal);
  const refusedFile = await sendWith(hub, 'Hello');
  assert.deepEqual(refusedFile.attachment, { name: 'a.txt', code: 'assistant_attachment_too_large' });

  const { errorCode, issues } = await sendWith(hub, 'Look', [{ ...file, base64: '', size: 0 }]);
  assert.deepEqual([errorCode, (issues as { code: string }[])[0]?.code], ['assistant_attachment_invalid', 'empty']);
  assert.equal(hub.core.requests(runRoutes.create).length, 1);
});

test('a file whose answer was lost goes along once, and one that nobody heard of was not refused', async t => {
  const hub = await startTestChat(t);
  hub.core.steer(attachmentRoutes.register, { lose: 'cut', times: 1 });
  const { success, attachments } = await sendWith(hub, 'Look');
  assert.deepEqual([success, attachments?.length], [true, 1]);
  const keys = hub.core.requests(attachmentRoutes.register).map(({ headers }) => headers['idempotency-key']);
  assert.deepEqual([keys.length, new Set(keys).size], [2, 1]);

  hub.core.steer(attachmentRoutes.register, { status: 503, body: refused });
  const { errorCode, attachment } = await sendWith(hub, 'And this');
  assert.deepEqual([errorCode, attachment], ['core_unreachable', undefined]);
});
