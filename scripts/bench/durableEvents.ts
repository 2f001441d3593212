/**
 * What the durable events of a run cost: a page of its history, read through all readers of its facts, against parsing its
 * JSON alone; and the last ones of a long run, in the main process and in the page, against the first.
 */
import { reduceAssistantRunState } from '../../core-adapter/run-stream/assistantRunReducer.ts';
import { classifyAssistantRunFrame } from '../../core-adapter/run-stream/runFrames.ts';
import { parseEventsWithHeartbeatCompat } from '../../core-adapter/run-stream/state/eventsAnswer.ts';
import { createAssistantRunState } from '../../core-adapter/run-stream/state/runState.ts';
import { AssistantRunEventsPageV1 } from '../../core-contracts/assistant-run/answers.ts';
import { createHeldConversations } from '../../main/chat/heldConversations.ts';
import { createChats } from '../../renderer/chat/state/chats.ts';
import { createFakeApi } from '../../renderer/testing/fakeApi.ts';
import { systemClock } from '../../shared/clock.ts';
import type { EventPayloads } from '../../window-contract/eventPayloads.ts';
import type { BenchResult } from '../bench.ts';
import { median, workTime } from '../timing.ts';

const EVENTS = 1_000;
const ROUNDS = 41;
const WARM_UP = 10;

const at = '2026-03-01T08:00:00.123Z';
const ids = { runId: 'run_7f3a9c21b6d04e55', conversationId: 'conversation_9d20c6', messageId: 'message_51b0' };

const step = (stepId: string, phase: string, status: string, facts: object) => ({
  type: 'run_progress_step',
  payload: {
    stepId,
    phase,
    status,
    publicTitle: 'What the run did',
    publicDetail: 'What came of it, in a few words.',
    safeCode: 'step_done',
    modelProfileId: 'general.default',
    provider: 'vesk_core',
    order: 0,
    eventSeq: 0,
    ...facts,
  },
});
const hex = '0123456789abcdef0123456789abcdef';
const toolCallId = `agent_tool_call_${hex}`;
const agentStep = (stepId: string, status: string, facts: object) =>
  step(stepId, 'agent', status, {
    taskId: `agent_run_${hex}`,
    order: 2,
    timeline: { occurredAt: at, sourceSeq: { space: 'agent_task', seq: 2 } },
    step: { stepKey: 'execute.1', kind: 'execute', ordinal: 1, attempt: 1, title: 'Read the notes of the last trip' },
    plan: { plannedSteps: 3, completedSteps: 1, remainingSteps: 2, currentStep: 2, totalSteps: 3 },
    ...facts,
  });
const toolStats = {
  toolCalls: 1,
  argumentErrors: 0,
  toolTransport: 'native',
  modelRounds: 2,
  nativeRounds: 2,
  textRounds: 0,
};
const modelCall = {
  callId: `chat_model_call_${hex}`,
  provider: 'vesk_core',
  model: 'vesk/general',
  outcome: 'completed',
  inputTokens: 6_160,
  outputTokens: 40,
  usageKnown: true,
  durationMs: 1_900,
  providerAttempts: 1,
};

/** What an agent's long run is made of: its tools above all, facts of the pinned contract, and a few from a newer Core. */
const KINDS: { type: string; payload: object }[] = [
  step('tool.project.read_file', 'tool', 'completed', { toolCallId, file: { path: 'src/index.ts', bytes: 1_200 } }),
  step('tool.sandbox.run_check', 'tool', 'completed', { toolCallId, command: { output: 'ok '.repeat(60) } }),
  step('tool.browser.act', 'tool', 'started', { toolCallId }),
  agentStep('agent.step.started', 'started', {}),
  agentStep('agent.step.completed', 'completed', { durationMs: 1_200, costMicroUsd: 900, toolStats }),
  {
    type: 'run_progress_step',
    payload: { stepId: 'model.call', phase: 'chat_answer', status: 'completed', call: modelCall },
  },
  {
    type: 'assistant_commentary',
    payload: { segmentId: 'segment_1', purpose: 'finding', text: 'I found the cause.', afterSeq: 3, evidenceRefs: [] },
  },
  step('document.outline', 'document', 'completed', { format: 'pptx', sectionCount: 3 }),
  { type: 'assistant_content_done', payload: { content: 'Here is what I did. '.repeat(15), artifactCard: null } },
  { type: 'billing_usage_committed', payload: { billingSummary: { credits: 2, effortTier: 'deep' } } },
  step('galaxy.explored', 'space', 'completed', { localizedTitle: { zh: '探索', en: 'Exploring' } }),
];

const eventsOf = (count: number, kinds: typeof KINDS) =>
  Array.from({ length: count }, (_, place) => {
    const { type, payload } = kinds[place % kinds.length]!;
    return { eventId: `event_${place}`, seq: place + 1, ...ids, type, createdAt: at, payload };
  });

function readPage(): BenchResult {
  const run = { ...ids, clientMessageId: 'u', assistantMessageId: ids.messageId, status: 'executing', lastSeq: EVENTS };
  const events = eventsOf(EVENTS, KINDS);
  const json = JSON.stringify({ ok: true, run: { ...run, createdAt: at, updatedAt: at }, events });
  const body: unknown = JSON.parse(json);
  const ratios: number[] = [];
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    const parsing = workTime(() => JSON.parse(json));
    const reading = workTime(() => {
      const page = parseEventsWithHeartbeatCompat(AssistantRunEventsPageV1, body, null, 'events');
      if (page.events.length !== EVENTS) throw new Error('An event was lost.');
    });
    if (round >= 0) ratios.push(reading / parsing);
  }
  return { name: 'read 1,000 durable events, against parsing them', ratio: median(ratios), aim: 3 };
}

const LONG_RUN = 10_000;
const LONG_ROUNDS = 9;
const LONG_WARM_UP = 3;
const { conversationId, runId } = ids;

/** Takes one event after the other, as they come from Core; gives how long each took in the two processes. */
async function followRun(sent: readonly string[]) {
  const fake = createFakeApi({ 'conversation:loadMessages': () => [] });
  const chats = createChats({ api: fake.api });
  const stop = chats.start();
  chats.open(conversationId);
  let told: EventPayloads['runtime:run'] | null = null;
  const held = createHeldConversations({
    send(channel, payload) {
      // As it goes from one process to the other.
      const copy = structuredClone(payload);
      if (channel === 'runtime:run') told = copy as EventPayloads['runtime:run'];
    },
    clock: systemClock,
  });
  const conversation = held.of(conversationId);
  conversation.state = createAssistantRunState(conversationId);
  const times: { main: number[]; page: number[] } = { main: [], page: [] };
  for (const json of sent) {
    const take = () => {
      const frame = classifyAssistantRunFrame(JSON.parse(json));
      if (frame.kind === 'ignored') throw new Error('An event was passed over.');
      conversation.state = reduceAssistantRunState(conversation.state!, { type: 'streamFrame', frame });
      conversation.updates.run(runId);
      conversation.updates.flush();
    };
    times.main.push(workTime(take));
    times.page.push(workTime(() => fake.emit('runtime:run', told!)));
  }
  const known = chats.of(conversationId).runs.get(runId)?.run?.events.length;
  if (known !== sent.length) throw new Error(`The page knows ${known} of ${sent.length} events.`);
  held.forgetAll();
  stop();
  return times;
}

const sum = (times: readonly number[]) => times.reduce((all, time) => all + time, 0);
const growth = (times: readonly number[]) => sum(times.slice(-LONG_RUN / 10)) / sum(times.slice(0, LONG_RUN / 10));

async function followLongRun(): Promise<BenchResult[]> {
  const stillWriting = KINDS.filter(({ type }) => type !== 'assistant_content_done');
  const sent = eventsOf(LONG_RUN, stillWriting).map(event => JSON.stringify(event));
  const ratios: { main: number; page: number }[] = [];
  for (let round = -LONG_WARM_UP; round < LONG_ROUNDS; round++) {
    const { main, page } = await followRun(sent);
    if (round >= 0) ratios.push({ main: growth(main), page: growth(page) });
  }
  const result = (where: 'main' | 'page', name: string) => ({
    name: `the last tenth of 10,000 durable events against the first, ${name}`,
    ratio: median(ratios.map(ratio => ratio[where])),
    aim: 1.5,
  });
  return [result('main', 'in the main process'), result('page', 'in the page')];
}

export const run = async (): Promise<BenchResult[]> => [readPage(), ...(await followLongRun())];
