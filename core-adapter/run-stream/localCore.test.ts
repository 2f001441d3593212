// Follows runs of the local Core over real connections.
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { artifactRoutes } from '../../core-contracts/artifacts/routes.ts';
import { conversationRoutes } from '../../core-contracts/conversations/routes.ts';
import { CLIENT_CONTRACT, CLIENT_CONTRACT_HEADER } from '../../core-contracts/headers.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { TestClock } from '../../shared/testClock.ts';
import { createLocalCore, type LocalCore, type LocalCoreOptions } from '../../stand-ins/core/localCore.ts';
import { opening, write } from '../../stand-ins/core/runs/script.ts';
import { message, send } from '../../stand-ins/core/runs/testing/turns.ts';
import type { Steer } from '../../stand-ins/core/server/server.ts';
import { createTestDesktop } from '../../stand-ins/core/testDesktop.ts';
import { type ArtifactReadOptions, artifactVersionsToRead, readAssistantArtifactSnapshot } from './artifactReads.ts';
import { type FollowRunOptions, resumeAssistantRun, sendAssistantRunCancel } from './assistantRunClient.ts';
import { reduceAssistantRunState } from './assistantRunReducer.ts';
import { presentAssistantRunMessages } from './presentMessage.ts';
import { type AssistantRunState, createAssistantRunState } from './state/runState.ts';

type Desktop = ReturnType<typeof createTestDesktop>;

async function start(t: TestContext, options?: LocalCoreOptions) {
  const core = await createLocalCore(options);
  t.after(core.close);
  const desktop = createTestDesktop(core);
  await desktop.login();
  return { core, desktop };
}

/** Sends a message, and gives the state that the answer leads to. */
async function ask(
  desktop: Desktop,
  text: string,
  conversationId: string,
  held = createAssistantRunState(conversationId),
) {
  const body = message(text, { conversationId });
  const answer = await send(desktop, body);
  const state = reduceAssistantRunState(held, { type: 'runResponse', source: 'create', body: answer.body });
  return { ...body, conversationId, state };
}
type Asked = Awaited<ReturnType<typeof ask>>;

const optionsOf = (core: LocalCore, { token }: Desktop, { runId, conversationId, state }: Asked): FollowRunOptions => ({
  runId,
  conversationId,
  state,
  baseUrl: core.bffUrl,
  textStream: 'text-v2',
  replySegments: true,
  liveProgress: true,
  uiStream: true,
  headers: { authorization: `Bearer ${token}`, [CLIENT_CONTRACT_HEADER]: CLIENT_CONTRACT },
});

const shown = ({ messages, ephemeralDeltasByMessageId: live }: AssistantRunState, { assistantMessageId: id }: Asked) =>
  messages.find(({ messageId }) => messageId === id)?.content ?? live.get(id) ?? '';
/** Without the clocks, which each line tells anew, and the maps of previews, which are absent or empty. */
const lasting = ({ activityByRunId: _, ...state }: AssistantRunState) =>
  Object.fromEntries(Object.entries(state).filter(([, value]) => !(value instanceof Map && value.size === 0)));

test('runs of every kind survive a cut of their line, many at once', async t => {
  const { core, desktop } = await start(t);
  core.runs.pace(400);
  const cuts: [string, Pick<Steer, 'cutAfterBytes' | 'cutWithin'>][] = [
    ['Hello', { cutAfterBytes: 1 }],
    ['Hello', { cutAfterBytes: 300 }],
    ['Hello', { cutWithin: 'provider.chat_answer' }],
    ['Hello', { cutWithin: '“' }],
    ['Hello', { cutWithin: '\n\n' }],
    ['你好', { cutWithin: '替' }],
    ['Hello', { cutWithin: 'assistant_content_done' }],
    ['Hello', { cutWithin: 'run_succeeded' }],
    ...[
      'failure',
      'commentary',
      'segments',
      'tools',
      'kernel',
      'search',
      'document',
      'desktop',
      'project',
      'newer',
    ].map((word, at): [string, { cutAfterBytes: number }] => [`/${word}`, { cutAfterBytes: 900 + at * 200 }]),
  ];
  await Promise.all(
    cuts.map(async ([text, cut], at) => {
      // Two runs to a conversation.
      const asked = await ask(desktop, text, `conversation-${at >> 1}`);
      const options = optionsOf(core, desktop, asked);
      const whole = resumeAssistantRun(options);
      core.steer(runRoutes.stream, {
        ...cut,
        times: 1,
        when: ({ path, headers }) => path.includes(asked.runId) && headers['x-cut'] === 'yes',
      });
      let before = '';
      const state = await resumeAssistantRun({
        ...options,
        headers: { ...options.headers, 'x-cut': 'yes' },
        onState(next) {
          const now = shown(next, asked);
          // What a run says between its steps is no part of its reply in the end.
          if (!text.startsWith('/')) assert.ok(now.startsWith(before), `${text} ${JSON.stringify(cut)}`);
          before = now;
        },
      });
      const name = `${text} ${JSON.stringify(cut)}`;
      assert.deepEqual(lasting(state), lasting(await whole), name);
      assert.equal(state.runs.get(asked.runId)?.pending, false, name);
      const lines = core.requests(runRoutes.stream).filter(({ path }) => path.includes(asked.runId));
      // Where Core leaves out events, it may take another line to learn that the run is over.
      assert.ok(text === '/newer' ? lines.length >= 3 : lines.length === 3, `${name} ${lines.length}`);
    }),
  );
});

test('a run of many thoughts and words shows its answer live, also on a line that begins late', async t => {
  const { core, desktop } = await start(t);
  core.runs.pace(0);
  core.runs.playNext(function* (turn) {
    yield* opening(turn);
    yield { call: 'open' };
    for (let at = 1; at <= 100; at++) {
      yield* write(`Thought ${at}.`, 'thinking', 100);
      yield* write(`Word ${at}. `, 'answer', 100);
    }
    yield { pauseMs: 0 };
  });
  const asked = await ask(desktop, 'Hello', 'conversation-1');
  // Eighty words are there before anybody follows.
  core.runs.play(asked.runId, 4 + 160);
  const stop = new AbortController();
  const all = Promise.withResolvers<void>();
  const following = resumeAssistantRun({
    ...optionsOf(core, desktop, asked),
    signal: stop.signal,
    onState: state => void (shown(state, asked).endsWith('Word 100. ') && all.resolve()),
  });
  await core.requestTo(runRoutes.stream);
  core.runs.play(asked.runId, 40);
  await all.promise;
  stop.abort();
  assert.match(shown(await following, asked), /^Word 1\. Word 2\. /);
});

test('Core restarts for half a minute, and the run goes on by itself', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'run-stream-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const first = await start(t, { folder });
  first.core.runs.pace(0);
  const asked = await ask(first.desktop, 'Hello', 'conversation-1');
  const clock = new TestClock();
  const lines: boolean[] = [];
  const told = Promise.withResolvers<void>();
  const options = optionsOf(first.core, first.desktop, asked);
  const done = resumeAssistantRun({
    ...options,
    clock,
    random: () => 0,
    onLine: ({ reconnecting }) => lines.push(reconnecting),
    onState: state => shown(state, asked) && told.resolve(),
  });
  await first.core.requestTo(runRoutes.textSegments);
  await first.core.requestTo(runRoutes.stream);
  first.core.runs.play(asked.runId, 30);
  await told.promise;
  const bff = Number(new URL(first.core.bffUrl).port);
  await first.core.close();

  for (let away = 0; away < 30_000; away += 250) {
    await new Promise(resolve => setTimeout(resolve, 2));
    await clock.advance(250);
  }
  const { core } = await start(t, { folder, ports: { bff } });
  const state = await clock.runUntil(done);
  const { body } = await first.desktop.ask(runRoutes.get, runRoutes.get.path({ runId: asked.runId }));
  assert.deepEqual([state.runs.get(asked.runId)?.status, body.run.status], ['succeeded', 'succeeded']);
  assert.equal(shown(state, asked), core.conversations.history('conversation-1').messages.at(-1)?.content);
  assert.deepEqual(lines, [true, false]);
});

test('a line that Core refuses ends with its code', async t => {
  const { core, desktop } = await start(t);
  core.runs.pace(0);
  const asked = await ask(desktop, 'Hello', 'conversation-1');
  const options = optionsOf(core, desktop, asked);
  const refused = (status: number, of: Partial<FollowRunOptions> = {}) =>
    assert.rejects(
      resumeAssistantRun({ ...options, ...of }),
      ({ name, ...error }: Error & { status?: number; code?: string }) => {
        assert.deepEqual([name, error.status, typeof error.code], ['AssistantRunStreamError', status, 'string']);
        return true;
      },
    );
  for (const status of [403, 404, 410]) {
    core.steer(runRoutes.stream, { status, body: { ok: false, error: { code: 'no_run' } }, times: 1 });
    await refused(status);
  }
  await refused(401, { headers: { authorization: 'Bearer nobody' } });
});

test('a stopped run keeps what it had written, and the conversation opens with all of it', async t => {
  const { core, desktop } = await start(t);
  core.runs.pace(0);
  const asked = await ask(desktop, 'Hello', 'conversation-1');
  let state = asked.state;
  const begun = Promise.withResolvers<void>();
  const done = resumeAssistantRun({
    ...optionsOf(core, desktop, asked),
    getState: () => state,
    onState(next) {
      state = next;
      if (shown(next, asked)) begun.resolve();
    },
  });
  await core.requestTo(runRoutes.stream);
  core.runs.play(asked.runId, 30);
  await begun.promise;
  const { runId } = asked;
  const answer = await sendAssistantRunCancel(
    body => desktop.ask(runRoutes.cancel, runRoutes.cancel.path({ runId }), { body }),
    {
      reason: 'user_stopped_response',
      source: 'user_stop_button',
    },
  );
  state = reduceAssistantRunState(state, { type: 'runResponse', source: 'cancel', body: answer.body });
  await done;
  assert.equal(state.runs.get(runId)?.status, 'cancelled');
  assert.ok(shown(state, asked));

  // Another run goes on while the conversation is opened, and what it has written is read.
  const next = await ask(desktop, 'And then?', 'conversation-1', state);
  core.runs.play(next.runId, 30);
  const { hydrate } = conversationRoutes;
  const page = await desktop.ask(hydrate, hydrate.path({ conversationId: 'conversation-1', messageLimit: 50 }));
  const opened = reduceAssistantRunState(createAssistantRunState('conversation-1'), {
    type: 'hydrateResponse',
    body: page.body,
  });
  assert.deepEqual(opened.pendingRunIds, [next.runId]);
  assert.deepEqual(
    opened.messages.map(({ role }) => role),
    ['user', 'assistant', 'user'],
  );
  const read = Promise.withResolvers<string>();
  const stop = new AbortController();
  const followed = resumeAssistantRun({
    ...optionsOf(core, desktop, { ...next, state: opened }),
    signal: stop.signal,
    onState: now => shown(now, next) && read.resolve(shown(now, next)),
  });
  assert.ok((await read.promise).length > 20);
  stop.abort();
  await followed;
});

test('what a run made is shown as soon as it is read, and again when the conversation opens', async t => {
  const { core, desktop } = await start(t);
  core.runs.pace(0);
  const asked = await ask(desktop, '/document', 'conversation-1');
  const options = optionsOf(core, desktop, asked);
  const followed = resumeAssistantRun(options);
  await core.requestTo(runRoutes.stream);
  core.runs.play(asked.runId);
  const live = await followed;
  const cards = (state: AssistantRunState) =>
    presentAssistantRunMessages(state).flatMap(one => one.assistantArtifact ?? []);
  // The stream only announces the version.
  assert.deepEqual(cards(live), []);
  const [version, ...others] = artifactVersionsToRead(live);
  assert.ok(version && others.length === 0);

  let held = live;
  const clock = new TestClock();
  const read = (of: Partial<ArtifactReadOptions> = {}) =>
    readAssistantArtifactSnapshot({
      ...version,
      conversationId: 'conversation-1',
      signal: new AbortController().signal,
      clock,
      ask: async path => {
        const { status, body } = await desktop.ask(artifactRoutes.version, path);
        return { ok: status === 200, status, data: body };
      },
      reduce(action) {
        held = reduceAssistantRunState(held, action);
        return held;
      },
      ...of,
    });
  // It has not reached the BFF yet.
  core.steer(artifactRoutes.version, { status: 404, body: { ok: false }, times: 2 });
  assert.equal(await clock.runUntil(read()), held);
  assert.equal(core.requests(artifactRoutes.version).length, 3);
  const [card] = cards(held);
  assert.deepEqual(
    [card?.title, card?.primaryFileMimeType, card?.series?.versionLabel, card?.document?.render?.status],
    ['A weekend in the mountains', 'text/html', 'v1', 'completed'],
  );
  assert.deepEqual([artifactVersionsToRead(held), card?.factsPending], [[], undefined]);
  assert.equal(held.messages.at(-1)?.projectPlacement !== undefined, true);
  const stopped = { signal: AbortSignal.abort() };
  assert.equal(await read(stopped), null);
  await assert.rejects(read({ conversationId: 'conversation-2' }), { name: 'AssistantRunStateConflictError' });

  const { hydrate } = conversationRoutes;
  const page = await desktop.ask(hydrate, hydrate.path({ conversationId: 'conversation-1', messageLimit: 50 }));
  const open = (state: AssistantRunState) =>
    reduceAssistantRunState(state, { type: 'hydrateResponse', body: page.body });
  const { document: _, ...plain } = card!;
  assert.deepEqual(cards(open(createAssistantRunState('conversation-1'))), [plain]);
  assert.deepEqual(cards(open(held)), [card]);
  assert.equal(open(held).artifactState.factConflicts, undefined);
});
