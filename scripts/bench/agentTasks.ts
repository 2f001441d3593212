/** What one more fact costs a store that holds the tasks of 1,000 runs with 50,000 facts, against one that holds 10. */
import { createAgentTaskStoreCore } from '../../main/tasks/agentTaskStore.ts';
import { silentLog } from '../../shared/log.ts';
import type { BenchResult } from '../bench.ts';
import { median, workTime } from '../timing.ts';

const FACTS = 50;
const ROUNDS = 61;
const MEASURED = 400;
const STEPS = 10;

const hex = (number: number) => number.toString(16).padStart(32, '0');

/** Starts of steps and attempts, over and over. */
const factOf = (task: number, order: number) => ({
  eventId: `e-${task}-${order}`,
  seq: order,
  conversationId: 'c',
  runId: `run-${task}`,
  messageId: 'm',
  type: 'run_progress_step',
  createdAt: '2026-03-01T08:00:00.123Z',
  payload: {
    stepId: 'agent.step.started',
    phase: 'agent',
    status: 'started',
    modelProfileId: 'general',
    provider: 'vesk_core',
    order,
    eventSeq: 0,
    taskId: `agent_run_${hex(task)}`,
    step: {
      stepKey: `execute.${(order % STEPS) + 1}`,
      kind: 'execute',
      title: 'Read the notes',
      ordinal: (order % STEPS) + 1,
      attempt: Math.floor(order / STEPS) + 1,
    },
  },
});

function storeOf(tasks: number) {
  const store = createAgentTaskStoreCore({
    request: async () => ({ ok: false, status: 0, payload: null, retryAfter: null }),
    runFacts: () => null,
    publish() {},
    log: silentLog,
  });
  for (let order = 1; order <= FACTS; order++) {
    for (let task = 0; task < tasks; task++) store.observe('c', factOf(task, order));
  }
  let order = FACTS;
  return () => {
    const facts = Array.from({ length: MEASURED }, (_, at) => factOf(at % 10, order + 1 + Math.floor(at / 10)));
    order += MEASURED / 10;
    return workTime(() => {
      for (const fact of facts) store.observe('c', fact);
    });
  };
}

export async function run(): Promise<BenchResult[]> {
  const [few, many] = [storeOf(10), storeOf(1_000)];
  const times = Array.from({ length: ROUNDS }, () => [few(), many()] as const).slice(10);
  const ratio = median(times.map(([, slow]) => slow)) / median(times.map(([fast]) => fast));
  return [{ name: 'one more fact for a store of 1,000 tasks, against 10', ratio, aim: 1.5 }];
}
