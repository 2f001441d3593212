import assert from 'node:assert/strict';
import { test } from 'node:test';
import { applyAssistantRunTextSegmentsUpdate } from '../../core-adapter/conversation-facts/progress/assistantRunTextSegments.ts';
import { EVENT_STREAM_MESSAGE_LIMIT } from '../../core-adapter/core-access/eventStream.ts';
import { artifactRoutes } from '../../core-contracts/artifacts/routes.ts';
import { conversationRoutes } from '../../core-contracts/conversations/routes.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { TestClock } from '../../shared/testClock.ts';
import { until } from '../../shared/testing/until.ts';
import { event, opening, type Script, step } from '../../stand-ins/core/runs/script.ts';
import { playOlderCore } from '../../stand-ins/core/runs/testing/olderCore.ts';
import { desktopRunProgressPresentation } from './runProgress.ts';
import { startTestChat } from './testing/testChat.ts';

const heartbeat = { stepId: 'provider.generation.heartbeat', phase: 'provider', elapsedMs: -5, reasoningBytes: 1.5 };
for (const [name, payload, shown] of [
  ['no record', 'x', null],
  ['no phase', { publicTitle: 'x' }, null],
  ['a step of the agent', { phase: 'agent', publicTitle: 'x' }, null],
  ['a fact of the context', { phase: 'context' }, null],
  ['a step without words', { phase: 'route', publicDetail: '' }, { phase: 'route', label: '' }],
  ['a step', { phase: 'tool', publicTitle: 'A', publicDetail: 'B' }, { phase: 'tool', label: 'A', detail: 'B' }],
  [
    'a heartbeat with odd counters',
    heartbeat,
    {
      phase: 'provider',
      label: '',
      heartbeat: {
        activity: 'provider_reasoning',
        elapsedMs: 0,
        receivedBytes: 0,
        contentBytes: 0,
        reasoningBytes: null,
      },
    },
  ],
] as const) {
  test(`progress is shown of ${name}`, () => assert.deepEqual(desktopRunProgressPresentation(payload), shown));
}

test('an older Core brings plain text, which the window gets as one segment', async t => {
  const { core, handlers, heard, on } = await startTestChat(t);
  t.after(playOlderCore(core));
  core.runs.pace(1_000);
  const { runId } = await handlers['chat:send'](null, 'Hello', 'c', [], {});
  const { message } = await heard('chat:complete', one => one.runId === runId);
  let segments: Parameters<typeof applyAssistantRunTextSegmentsUpdate>[0] = [];
  for (const update of on('chat:textSegments')) segments = applyAssistantRunTextSegmentsUpdate(segments, update);
  assert.deepEqual([segments.length, segments[0]?.kind], [1, 'answer']);
  assert.ok(message.content.startsWith(segments[0]!.text!.trimEnd()));
});

test('live frames leave the run as it is told, and durable events bring it anew', async t => {
  const { core, chat, handlers, heard, on, told } = await startTestChat(t);
  core.runs.pace(0);
  const { runId = '' } = await handlers['chat:send'](null, 'Hello', 'c', [], {});
  await core.requestTo(runRoutes.stream);
  core.runs.play(runId, 6);
  await heard('chat:textSegments');
  await new Promise(resolve => setTimeout(resolve, 60));
  told.length = 0;
  core.runs.play(runId, 20);
  await heard('chat:textSegments');
  await new Promise(resolve => setTimeout(resolve, 60));
  assert.deepEqual(on('runtime:run'), []);
  assert.deepEqual(chat.agentTaskRunFacts('c', runId), {
    route: 'chat_answer',
    lastSeq: 4,
    terminal: false,
    assistantMessageId: chat.held.find('c')?.state?.runs.get(runId)?.assistantMessageId,
  });
  assert.deepEqual([chat.agentTaskRunFacts('c', 'x'), chat.agentTaskRunFacts('x', runId)], [null, null]);
  assert.ok(chat.sending.isBusy('c'));
  core.runs.play(runId);
  const { run, messageId } = await heard('runtime:run', one => !one.run.pending);
  assert.deepEqual([run.route, run.assistantMessageId], ['chat_answer', messageId]);
  assert.ok(!chat.sending.isBusy('c'));
});

test('progress that Core reports after the end of a run is kept and not told', async t => {
  const { core, chat, handlers, heard, on, log } = await startTestChat(t);
  core.runs.pace(0);
  const late: Script = function* (turn) {
    yield* opening(turn);
    yield event('assistant_content_done', { content: 'Done.' });
    yield step('tool.web.search', 'tool', 'completed', { publicTitle: 'Late' });
    yield event('run_succeeded', {});
  };
  core.runs.playNext(late);
  const { runId = '' } = await handlers['chat:send'](null, 'Hello', 'c', [], {});
  await core.requestTo(runRoutes.stream);
  // The end is known from elsewhere before the stream has brought the step.
  const release = Promise.withResolvers<void>();
  core.steer(runRoutes.stream, { until: release.promise });
  core.requests(runRoutes.stream)[0]!.cut();
  core.runs.play(runId);
  await handlers['run:get'](null, runId);
  assert.equal(chat.held.find('c')?.state?.runs.get(runId)?.status, 'succeeded');
  release.resolve();
  await heard('chat:terminal');
  assert.ok(!on('chat:stream').some(({ progress }) => progress.label === 'Late'));
  assert.ok(log.lines.some(line => line.startsWith('debug: Progress frame after the run ended dropped')));
});

test('a stop stands also when what Core says of it contradicts what is held', async t => {
  const { core, chat, handlers, log } = await startTestChat(t);
  core.runs.pace(0);
  const { runId = '' } = await handlers['chat:send'](null, 'Hello', 'c', [], {});
  await core.requestTo(runRoutes.stream);
  const before = chat.held.find('c')?.state?.runs.get(runId);
  const run = { ...before, clientMessageId: 'another', status: 'cancelled', lastSeq: 1 };
  const body = { ok: true, cancelled: true, events: [], run };
  core.steer(runRoutes.cancel, { body, times: 1 });
  const { success, cancelled } = await handlers['chat:cancel'](null, 'c', null);
  assert.deepEqual([success, cancelled], [true, 1]);
  const warnings = log.lines.filter(line => line.startsWith('warn: Assistant run cancel accepted by Core;'));
  assert.equal(warnings.length, 1);
  assert.equal(chat.held.find('c')?.state?.runs.get(runId), before);
  assert.equal(core.requests(conversationRoutes.hydrate).length, 0);
});

test('the card of a fresh reply follows it as soon as Core can show the version', async t => {
  const { core, handlers, heard, on } = await startTestChat(t);
  core.runs.pace(2_000);
  core.steer(artifactRoutes.version, { status: 404, body: { ok: false }, times: 1 });
  await handlers['chat:send'](null, '/document', 'c', [], {});
  const { message } = await heard('conversation:artifact');
  const [complete] = on('chat:complete');
  assert.deepEqual([complete?.message.id, complete?.message.assistantArtifact], [message.id, undefined]);
  assert.equal(message.assistantArtifact?.artifactKind, 'document');
  assert.equal(core.requests(artifactRoutes.version).length, 2);
  // The card before it learns that this is its newer version.
  await handlers['chat:send'](null, '/document', 'c', [], {});
  const followed = await heard('conversation:artifact', one => !!one.message.assistantArtifact?.series?.supersededBy);
  assert.equal(followed.message.id, message.id);
});

test('a reply that no stream brought to its end is told once Core is asked for it', async t => {
  const { core, handlers, heard, on } = await startTestChat(t);
  core.runs.pace(2_000);
  core.steer(runRoutes.stream, { status: 200, body: '', headers: { 'content-type': 'text/event-stream' } });
  const { runId } = await handlers['chat:send'](null, 'Hello', 'c', [], {});
  const { message } = await heard('chat:complete', one => one.runId === runId);
  assert.ok(message.content.length > 100);
  await heard('chat:terminal');
  assert.equal(on('chat:complete').length, 1);
});

test('a line that fell silent while the computer slept is opened anew when it wakes', async t => {
  const clock = new TestClock();
  const listeners = new Set<() => void>();
  const { core, handlers, on } = await startTestChat(t, {
    clock,
    onWake(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  });
  core.runs.pace(2_000);
  core.steer(runRoutes.stream, { cutAfterBytes: 0, times: 1 });
  await handlers['chat:send'](null, 'Hello', 'c', [], {});
  await core.requestTo(runRoutes.stream);
  for (const wake of listeners) wake();
  // Long before its silence would be noticed.
  for (let waited = 0; on('chat:terminal').length === 0 && waited < 30_000; waited += 100) {
    await clock.advance(100);
    await new Promise(resolve => setTimeout(resolve, 5));
  }
  assert.equal(on('chat:complete').length, 1);
  assert.equal(listeners.size, 0);
});

test('a reply that is too long for a stream is asked for, and not streamed again and again', async t => {
  const { core, handlers, heard } = await startTestChat(t);
  core.runs.pace(0);
  const isOver = Promise.withResolvers<void>();
  const body = `data: ${'x'.repeat(EVENT_STREAM_MESSAGE_LIMIT + 1)}`;
  const headers = { 'content-type': 'text/event-stream' };
  core.steer(runRoutes.stream, { until: isOver.promise, status: 200, body, headers });
  const { runId } = await handlers['chat:send'](null, 'Hello', 'c', [], {});
  core.runs.play(runId!);
  isOver.resolve();
  await heard('chat:complete');
  assert.equal(core.requests(runRoutes.stream).length, 1);

  // Where Core has it in no other way either, the person hears of it.
  core.steer(runRoutes.events, { status: 413, body: {} });
  const { runId: next } = await handlers['chat:send'](null, 'Again', 'c', [], {});
  await heard('chat:error', one => one.runId === next && one.lost === true);
});

test('an answer whose line was lost is followed again once its chat is opened', async t => {
  const { core, handlers, heard } = await startTestChat(t);
  core.runs.pace(0);
  core.steer(runRoutes.stream, { status: 403, body: {}, times: 1 });
  const { id } = (await handlers['conversation:create'](null, '', null)) as { id: string };
  const { runId = '' } = await handlers['chat:send'](null, 'Hello', id, [], {});
  await heard('chat:error', one => one.lost === true);
  await handlers['conversation:loadMessages'](null, id);
  await until('It is followed', () => core.requests(runRoutes.stream).length === 2);
  core.runs.play(runId);
  assert.ok((await heard('chat:complete')).message.content.length > 100);
});
