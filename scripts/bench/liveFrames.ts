/** How much reading and folding the live frames of one long run costs, against parsing their JSON alone. */
import { reduceAssistantRunState } from '../../core-adapter/run-stream/assistantRunReducer.ts';
import { classifyAssistantRunFrame } from '../../core-adapter/run-stream/runFrames.ts';
import { type AssistantRunState, createAssistantRunState, emptyRun } from '../../core-adapter/run-stream/runState.ts';
import { median, timed } from '../timing.ts';

const FRAMES = 20_000;
const TENTH = FRAMES / 10;
const ROUNDS = 9;
const WARM_UP = 3;

const runId = 'run_7f3a9c21';
const messageId = 'message_51b0';
const at = '2026-03-01T08:00:00.000Z';

/** Mostly the reply, with what else a run says while it writes one. */
function recordedFrames(): string[] {
  const offsets = new Map<number, number>();
  const textFrame = (segmentSeq: number, kind: string, delta: string) => {
    const offset = offsets.get(segmentSeq) ?? 0;
    offsets.set(segmentSeq, offset + delta.length);
    const type = 'assistant_text_segment';
    return { type, runId, messageId, segmentSeq, kind, afterSeq: 6, offset, delta, startedAt: at, endedAt: null };
  };
  return Array.from({ length: FRAMES }, (_, place) => {
    const words = `word ${place} of the reply, `;
    if (place % 100 === 30) {
      const activity = { lastContactAt: at, lastModelOutputAt: new Date(place * 1_000).toISOString() };
      return { type: 'run_activity', runId, activity, afterSeq: 6 };
    }
    if (place % 50 === 10) {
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
        partial: { text: words },
      };
    }
    // The model thinks, answers, thinks again and goes on.
    const segmentSeq = 1 + Math.floor(place / (FRAMES / 8));
    return textFrame(segmentSeq, segmentSeq % 2 === 1 ? 'thinking' : 'answer', words);
  }).map(frame => JSON.stringify(frame));
}

const newState = (): AssistantRunState => {
  const state = createAssistantRunState('conversation_1');
  const run = { ...emptyRun(runId, 'conversation_1'), assistantMessageId: messageId, status: 'executing' as const };
  return { ...state, runs: new Map([[runId, run]]) };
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

export async function run(): Promise<{ name: string; ratio: number; aim: number }[]> {
  const frames = recordedFrames();
  const first = frames.slice(0, TENTH);
  const last = frames.slice(-TENTH);
  const whole: number[] = [];
  const growth: number[] = [];
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    const parsing = timed(() => parseAll(frames));
    const folding = timed(() => {
      const reply = foldAll(frames, newState()).ephemeralDeltasByMessageId.get(messageId) ?? '';
      // Whoever reads the reply joins its parts: that belongs to the price.
      if (reply.includes('\0')) throw new Error('Not the reply.');
    });
    const beforeLast = foldAll(frames.slice(0, -TENTH), newState());
    const firstTenth = timed(() => foldAll(first, newState()));
    const lastTenth = timed(() => foldAll(last, beforeLast));
    if (round < 0) continue;
    whole.push(folding / parsing);
    growth.push(lastTenth / firstTenth);
  }
  return [
    { name: 'read and fold 20,000 live frames, against parsing them', ratio: median(whole), aim: 5 },
    { name: 'the last tenth of these frames, against the first', ratio: median(growth), aim: 1.5 },
  ];
}
