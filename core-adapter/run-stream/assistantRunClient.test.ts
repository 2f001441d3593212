import assert from 'node:assert/strict';
import { test } from 'node:test';
import { settle, TestClock } from '../../shared/testClock.ts';
import { isAssistantRunContractFailure } from '../fact-forms/assistantRunErrors.ts';
import { type FollowRunOptions, resumeAssistantRun } from './assistantRunClient.ts';
import { reduceAssistantRunState } from './assistantRunReducer.ts';
import { type AssistantRunState, createAssistantRunState } from './state/runState.ts';
import { CREATED, IDS, type MemoryCore, memoryCore, RECORDED, REPLY, runAfter } from './testing/recordedRun.ts';

const created = reduceAssistantRunState(createAssistantRunState('c'), {
  type: 'runResponse',
  source: 'create',
  body: CREATED,
});

/** What a person sees of the reply. */
const shown = (state: AssistantRunState): string =>
  state.messages.find(message => message.messageId === 'm')?.content ?? state.ephemeralDeltasByMessageId.get('m') ?? '';

let bases = 0;
/** Follows the run to its end, with the clock moving on whenever nothing else does. */
async function follow(core: MemoryCore, options: Partial<FollowRunOptions> & { clock?: TestClock } = {}) {
  const { clock = new TestClock() } = options;
  const states = [created];
  const events: number[] = [];
  let over = false;
  const done = resumeAssistantRun({
    conversationId: IDS.conversationId,
    runId: IDS.runId,
    state: created,
    baseUrl: `https://core-${bases++}.test`,
    textStream: 'text-v2',
    clock,
    fetch: core.fetch,
    random: () => 0,
    onState(state, frame) {
      // A page brings several events at once.
      if (frame?.kind === 'event') events.push(frame.event.seq);
      else assert.notEqual(state, states.at(-1));
      states.push(state);
    },
    ...options,
  }).finally(() => {
    over = true;
  });
  done.catch(() => {});
  const progress = () => core.position() + core.asked.length;
  for (let quiet = 0; !over; ) {
    const before = progress();
    await settle();
    quiet = progress() === before ? quiet + 1 : 0;
    if (quiet < 3 || clock.nextIn === null) continue;
    await clock.advance(clock.nextIn);
    quiet = 0;
  }
  assert.equal(clock.waiting, 0);
  return { state: await done, states, events };
}

const size = (frames: readonly object[]) =>
  Buffer.byteLength(frames.map(frame => `data: ${JSON.stringify(frame)}\n\n`).join(''));

for (const [name, inSegments] of [
  ['in segments', true],
  ['as plain text', false],
] as const) {
  test(`a line that is cut at any byte costs nothing of a reply that comes ${name}`, async () => {
    const whole = await follow(memoryCore({ inSegments }));
    assert.equal(shown(whole.state), REPLY);
    assert.deepEqual([whole.state.ephemeralDeltasByMessageId.size, whole.state.textSegmentsByRunId?.size ?? 0], [0, 0]);
    for (let cutAfter = 0; cutAfter < size(RECORDED.slice(1)); cutAfter++) {
      const missed = cutAfter % 4;
      const { state, states, events } = await follow(memoryCore({ inSegments, cutAfter, missed }));
      assert.deepEqual(state, whole.state, `cut after ${cutAfter}`);
      assert.deepEqual(events, [2, 3, 4, 5, 6, 7, 8], `cut after ${cutAfter}`);
      let before = '';
      for (const text of states.map(shown)) {
        assert.ok(text.startsWith(before), `cut after ${cutAfter}: "${before}" became "${text}"`);
        before = text;
      }
    }
  });
}

const refuse = (status: number, code: string, headers: Record<string, string> = {}) =>
  Response.json({ ok: false, error: { code, message: 'No.' } }, { status, headers });

test('a run goes on by itself when Core is away for half a minute', async () => {
  const clock = new TestClock();
  const start = clock.now();
  const tries: number[] = [];
  const lines: object[] = [];
  const core = memoryCore({
    cutAfter: 1_500,
    answer(path) {
      if (!path.startsWith('stream')) return null;
      tries.push(clock.now() - start);
      return tries.length > 1 && clock.now() < start + 30_000 ? refuse(503, 'core_restarting') : null;
    },
  });
  const { state } = await follow(core, { clock, onLine: line => lines.push(line) });
  assert.equal(shown(state), REPLY);
  assert.deepEqual(tries, [0, 250, 1_250, 3_250, 6_250, 9_250, 12_250, 15_250, 18_250, 21_250, 31_250]);
  assert.deepEqual(lines, [
    { reconnecting: true, code: 'core_unreachable' },
    { reconnecting: false, code: 'core_unreachable' },
  ]);
});

test('what Core refuses ends it with a code, or is tried again when Core says so', async () => {
  const first = (answer: Response) => {
    let left = 1;
    return memoryCore({ answer: path => (path.startsWith('stream') && left-- > 0 ? answer : null) });
  };
  for (const status of [400, 401, 403, 404, 410]) {
    await assert.rejects(follow(first(refuse(status, 'run_gone'))), {
      name: 'AssistantRunStreamError',
      status,
      code: 'run_gone',
    });
  }
  const cases: [Response, number][] = [
    [refuse(429, 'slow_down', { 'retry-after': '7' }), 7_000],
    [refuse(429, 'slow_down'), 15_000],
    [refuse(429, 'slow_down', { 'retry-after': '0' }), 250],
    [refuse(503, 'core_restarting', { 'retry-after': '2' }), 2_000],
    [refuse(408, 'late'), 250],
    [refuse(500, 'broken'), 250],
  ];
  for (const [answer, waits] of cases) {
    const clock = new TestClock();
    const start = clock.now();
    const { state } = await follow(first(answer), { clock });
    assert.deepEqual([shown(state), clock.now() - start], [REPLY, waits]);
  }
});

test('events that Core left out are asked for once and leave no hole', async () => {
  const pages = ({ asked }: MemoryCore) => asked.filter(path => path.startsWith('events'));
  const run = ({ runs }: AssistantRunState) => runs.get('r')!;
  const core = memoryCore({ leftOut: [5] });
  const { state, events } = await follow(core);
  assert.deepEqual([run(state).reconnectAfterSeq, run(state).replayNeededAfterSeq, shown(state)], [8, null, REPLY]);
  assert.deepEqual([events, pages(core)], [[2, 3, 4, 6, 7, 8], ['events?afterSeq=4']]);

  // The page could not be read at first, and the run must not end with a hole for that.
  let away = 1;
  const late = memoryCore({
    leftOut: [5],
    answer: path => (path.startsWith('events') && away-- > 0 ? refuse(503, 'core_restarting') : null),
  });
  assert.equal(run((await follow(late)).state).replayNeededAfterSeq, null);

  // Events that only a page brings are heard of like the others.
  const lossy = await follow(memoryCore({ lost: [2, 6] }));
  assert.deepEqual(
    lossy.events.toSorted((a, b) => a - b),
    [2, 3, 4, 5, 6, 7, 8],
  );
  assert.equal(shown(lossy.state), REPLY);

  // Nobody ever says on the stream that this run has ended.
  const silent = memoryCore({ leftOut: [8] });
  const ended = (await follow(silent)).state;
  assert.deepEqual([run(ended).status, run(ended).pending, ended.pendingRunIds], ['succeeded', false, []]);
});

test('where something on the way holds streams back, the events bring the reply, and nobody is told of an outage', async () => {
  const core = memoryCore({});
  const lines: object[] = [];
  const fetch: MemoryCore['fetch'] = async (input, init) => {
    const answer = await core.fetch(input, init);
    if (!answer.headers.get('content-type')?.includes('event-stream')) return answer;
    // It happens at Core all the same.
    await answer.text();
    return new Promise((_, reject) => init?.signal?.addEventListener('abort', reject));
  };
  const clock = new TestClock();
  const start = clock.now();
  const { state, events } = await follow(core, { clock, fetch, onLine: line => lines.push(line) });
  assert.deepEqual([shown(state), events, lines], [REPLY, [2, 3, 4, 5, 6, 7, 8], []]);
  assert.ok(clock.now() - start < 11_000);
});

test('a run that somebody else read as ended is followed until its reply is here', async () => {
  let state = created;
  let lines = 0;
  const core = memoryCore({
    cutAfter: 1_200,
    missed: RECORDED.length,
    answer(path) {
      if (!path.startsWith('stream') || ++lines !== 2) return null;
      const body = { ok: true, run: runAfter(RECORDED) };
      state = reduceAssistantRunState(state, { type: 'runResponse', source: 'get', body });
      return refuse(503, 'core_restarting');
    },
  });
  await follow(core, { getState: () => state, onState: next => void (state = next) });
  assert.deepEqual([shown(state), state.runs.get('r')?.reconnectAfterSeq], [REPLY, 8]);
});

test('a frame that breaks the contract ends it at once, and one that only does not read is passed over', async () => {
  const told = (frame: object) =>
    memoryCore({ frames: [...RECORDED.slice(0, 5), frame as never, ...RECORDED.slice(5)] });
  for (const frame of [
    { ...RECORDED[3], runId: 'other' },
    { ...RECORDED[3], seq: 3 },
    { eventId: 'e5', type: 'run_failed' },
  ]) {
    let last = created;
    const options = { onState: (state: AssistantRunState) => void (last = state) };
    await assert.rejects(follow(told(frame), options), isAssistantRunContractFailure, JSON.stringify(frame));
    assert.equal(last.runs.get('r')?.reconnectAfterSeq, 4);
  }
  for (const frame of [
    { type: 'run_weather' },
    { type: 'assistant_text_segment', runId: 'r' },
    { type: 'heartbeat' },
    7,
  ]) {
    assert.equal(shown((await follow(told(frame as object))).state), REPLY, JSON.stringify(frame));
  }
});

test('a stream that fails leaves nothing waiting for Core', async () => {
  const core = memoryCore({ frames: [...RECORDED.slice(0, 6), { ...RECORDED[3]!, runId: 'other' }] });
  let reads = 0;
  const fetch: MemoryCore['fetch'] = (input, init) => {
    // The first read only asks whether Core has segments.
    if (!`${input}`.includes('text-segments') || reads++ === 0) return core.fetch(input, init);
    return new Promise((_, reject) => init?.signal?.addEventListener('abort', reject));
  };
  await assert.rejects(follow(core, { fetch }), isAssistantRunContractFailure);
  assert.equal(reads, 2);
});

test('who aborts gets the newest state, also while the line is away', async () => {
  const stop = new AbortController();
  const clock = new TestClock();
  const core = memoryCore({ answer: path => (path.startsWith('stream') ? refuse(503, 'core_restarting') : null) });
  clock.after(5_000, () => stop.abort());
  const { state } = await follow(core, { clock, signal: stop.signal });
  assert.equal(state, created);

  const asked = core.asked.length;
  const ended = reduceAssistantRunState(createAssistantRunState('c'), {
    type: 'runResponse',
    source: 'get',
    body: { ok: true, run: runAfter(RECORDED) },
  });
  assert.equal((await follow(core, { state: ended })).state, ended);
  assert.equal(core.asked.length, asked);
});
