/** What it costs to read a page of a run's history through all readers of its facts, against parsing its JSON alone. */

import { parseEventsWithHeartbeatCompat } from '../../core-adapter/run-stream/state/eventsAnswer.ts';
import { AssistantRunEventsPageV1 } from '../../core-contracts/assistant-run/answers.ts';
import { median, timed } from '../timing.ts';

const EVENTS = 1_000;
const ROUNDS = 41;
const WARM_UP = 10;

const at = '2026-03-01T08:00:00.123Z';
const ids = { runId: 'run_7f3a9c21b6d04e55', conversationId: 'conversation_9d20c6', messageId: 'message_51b0' };

const step = (stepId: string, phase: string, status: string, facts: object) => ({
  type: 'run_progress_step',
  payload: {
    ...{ stepId, phase, status, publicTitle: 'What the run did', publicDetail: 'What came of it, in a few words.' },
    ...{ safeCode: 'step_done', modelProfileId: 'general.default', provider: 'vesk_core', order: 0, eventSeq: 0 },
    ...facts,
  },
});
const hex = '0123456789abcdef0123456789abcdef';
const toolCallId = `agent_tool_call_${hex}`;
const agentStep = (stepId: string, status: string, facts: object) =>
  step(stepId, 'agent', status, {
    taskId: `agent_run_${hex}`,
    ...{ order: 2, timeline: { occurredAt: at, sourceSeq: { space: 'agent_task', seq: 2 } } },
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
  ...{ callId: `chat_model_call_${hex}`, provider: 'vesk_core', model: 'vesk/general', outcome: 'completed' },
  ...{ inputTokens: 6_160, outputTokens: 40, usageKnown: true, durationMs: 1_900, providerAttempts: 1 },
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

export async function run(): Promise<{ name: string; ratio: number; aim: number }[]> {
  const events = Array.from({ length: EVENTS }, (_, place) => {
    const { type, payload } = KINDS[place % KINDS.length] ?? { type: '', payload: {} };
    return { eventId: `event_${place}`, seq: place + 1, ...ids, type, createdAt: at, payload };
  });
  const run = { ...ids, clientMessageId: 'u', assistantMessageId: ids.messageId, status: 'executing', lastSeq: EVENTS };
  const json = JSON.stringify({ ok: true, run: { ...run, createdAt: at, updatedAt: at }, events });
  const body: unknown = JSON.parse(json);
  const ratios: number[] = [];
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    const parsing = timed(() => JSON.parse(json));
    const reading = timed(() => {
      const page = parseEventsWithHeartbeatCompat(AssistantRunEventsPageV1, body, null, 'events');
      if (page.events.length !== EVENTS) throw new Error('An event was lost.');
    });
    if (round >= 0) ratios.push(reading / parsing);
  }
  return [{ name: 'read 1,000 durable events, against parsing them', ratio: median(ratios), aim: 3 }];
}
