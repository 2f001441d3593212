/** How much reading and folding the live frames of one long run costs, against parsing their JSON alone. */
import { reduceAssistantRunState } from '../../core-adapter/run-stream/assistantRunReducer.ts';
import { classifyAssistantRunFrame } from '../../core-adapter/run-stream/runFrames.ts';
import {
  type AssistantRunState,
  createAssistantRunState,
  emptyRun,
} from '../../core-adapter/run-stream/state/runState.ts';
import type { BenchResult } from '../bench.ts';
import { median, workTime } from '../timing.ts';

const FRAMES = 20_000;
const TENTH = FRAMES / 10;
const ROUNDS = 9;
/** A long run comes to a process that has been at it for a while. */
const WARM_UP = 15;

const runId = 'run_7f3a9c21';
const messageId = 'message_51b0';
const at = '2026-03-01T08:00:00.000Z';

/** Gives each text its pieces, with the place of each in it. */
function growingTexts() {
  const lengths = new Map<unknown, number>();
  return (text: unknown, piece: string): number => {
    const offset = lengths.get(text) ?? 0;
    lengths.set(text, offset + piece.length);
    return offset;
  };
}
const wordsAt = (place: number) => `word ${place} of the reply, `;

/** The reply of a run that thinks and answers in so many parts. */
function textFrames(segments: number, kindOf: (segmentSeq: number) => string) {
  const offsetOf = growingTexts();
  return (place: number) => {
    const segmentSeq = 1 + Math.floor((place * segments) / FRAMES);
    const delta = wordsAt(place);
    const offset = offsetOf(segmentSeq, delta);
    const type = 'assistant_text_segment';
    const kind = kindOf(segmentSeq);
    return { type, runId, messageId, segmentSeq, kind, afterSeq: 6, offset, delta, startedAt: at, endedAt: null };
  };
}

/** Mostly the reply, with what else a run says while it writes one. */
function mixedFrames() {
  const text = textFrames(8, segmentSeq => (segmentSeq % 2 === 1 ? 'thinking' : 'answer'));
  return (place: number): object => {
    if (place % 100 === 30) {
      const activity = { lastContactAt: at, lastModelOutputAt: new Date(place * 1_000).toISOString() };
      return { type: 'run_activity', runId, activity, afterSeq: 6 };
    }
    if (place % 50 !== 10) return text(place);
    return {
      type: 'agent_task_step_progress',
      runId,
      stepId: 'agent.step:write',
      phase: 'generating',
      elapsedMs: place,
      outputBytes: place * 20,
      label: 'Writing',
      progressSeq: place,
      afterSeq: 6,
      updatedAt: at,
      partial: { text: wordsAt(place) },
    };
  };
}

function commentaryFrames(drafts: number) {
  const offsetOf = growingTexts();
  return (place: number) => {
    const segmentId = `segment_${Math.floor((place * drafts) / FRAMES)}`;
    const text = wordsAt(place);
    const textOffset = offsetOf(segmentId, text);
    return { type: 'assistant_commentary_delta', runId, segmentId, textOffset, text, afterSeq: 6, purpose: 'finding' };
  };
}

const RUNS: [string, (place: number) => object][] = [
  ['20,000 live frames', mixedFrames()],
  ['512 answer segments', textFrames(512, () => 'answer')],
  ['157 commentary drafts that Core never commits', commentaryFrames(157)],
];

const newState = (): AssistantRunState => {
  const state = createAssistantRunState('conversation_1');
  const run = { ...emptyRun(runId, 'conversation_1'), assistantMessageId: messageId, status: 'executing' as const };
  const running = { ...state, runs: new Map([[runId, run]]) };
  return reduceAssistantRunState(running, { type: 'streamStart', runId, mode: 'text-v2' });
};

function foldAll(frames: readonly string[], from: AssistantRunState): AssistantRunState {
  let state = from;
  for (const json of frames) {
    const frame = classifyAssistantRunFrame(JSON.parse(json));
    if (frame.kind === 'ignored') throw new Error(`A frame does not read: ${json}`);
    state = reduceAssistantRunState(state, { type: 'streamFrame', frame });
  }
  return state;
}

function parseAll(frames: readonly string[]): void {
  for (const json of frames) if (!JSON.parse(json)) throw new Error('Not a frame.');
}

function measure(name: string, frames: readonly string[]): BenchResult[] {
  const first = frames.slice(0, TENTH);
  const last = frames.slice(-TENTH);
  const whole: number[] = [];
  const growth: number[] = [];
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    const parsing = workTime(() => parseAll(frames));
    const folding = workTime(() => {
      const reply = foldAll(frames, newState()).ephemeralDeltasByMessageId.get(messageId) ?? '';
      // Whoever reads the reply joins its parts: that belongs to the price.
      if (reply.includes('\0')) throw new Error('Not the reply.');
    });
    const beforeLast = foldAll(frames.slice(0, -TENTH), newState());
    const firstTenth = workTime(() => foldAll(first, newState()));
    const lastTenth = workTime(() => foldAll(last, beforeLast));
    if (round < 0) continue;
    whole.push(folding / parsing);
    growth.push(lastTenth / firstTenth);
  }
  return [
    { name: `read and fold ${name}, against parsing them`, ratio: median(whole), aim: 5 },
    { name: `the last tenth of ${name}, against the first`, ratio: median(growth), aim: 1.5 },
  ];
}

export const run = async (): Promise<BenchResult[]> =>
  RUNS.flatMap(([name, frameAt]) =>
    measure(
      name,
      Array.from({ length: FRAMES }, (_, place) => JSON.stringify(frameAt(place))),
    ),
  );
