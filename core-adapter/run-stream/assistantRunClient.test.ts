import assert from 'node:assert/strict';
import { test } from 'node:test';
import { settle, TestClock } from '../../shared/testClock.ts';
import { type FollowRunOptions, resumeAssistantRun } from './assistantRunClient.ts';
import { reduceAssistantRunState } from './assistantRunReducer.ts';
import { type AssistantRunState, createAssistantRunState } from './runState.ts';
import { CREATED, IDS, type MemoryCore, memoryCore, RECORDED, REPLY } from './testing/recordedRun.ts';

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
async function follow(core: MemoryCore, options: Partial<FollowRunOptions> = {}) {
  const clock = new TestClock();
  const states = [created];
  const events: number[] = [];
  const waits: number[] = [];
  let over = false;
  const done = resumeAssistantRun({
    ...{ conversationId: IDS.conversationId, runId: IDS.runId, state: created },
    ...{ baseUrl: `https://core-${bases++}.test`, textStream: 'text-v2', clock, fetch: core.fetch, random: () => 0 },
    onState(state, frame) {
      assert.notEqual(state, states.at(-1));
      states.push(state);
      if (frame?.kind === 'event') events.push(frame.event.seq);
    },
    ...options,
  }).finally(() => {
    over = true;
  });
  done.catch(() => {});
  for (let quiet = 0; !over; ) {
    const before = core.position() + core.asked.length;
    await settle();
    quiet = core.position() + core.asked.length === before ? quiet + 1 : 0;
    if (quiet < 3 || clock.nextIn === null) continue;
    waits.push(clock.nextIn);
    await clock.advance(clock.nextIn);
    quiet = 0;
  }
  return { state: await done, states, events, waits, clock };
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
