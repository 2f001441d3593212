/** Whether a run or a task does the same again and again. */
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { type AssistantAgentTaskStep, CONTINUED } from '../run-step-facts/agent-task/agentTaskState.ts';

export const LONG_TASK_LOOP_WINDOW = 12;
export const LONG_TASK_LOOP_THRESHOLD = 4;

export interface LoopOptions {
  window?: number;
  threshold?: number;
}
const bounds = ({ window = LONG_TASK_LOOP_WINDOW, threshold = LONG_TASK_LOOP_THRESHOLD }: LoopOptions) => ({
  window: Math.max(2, window),
  threshold: Math.max(2, threshold),
});

/** The first of the keys with a text, a number or a truth; lists and records never count. */
export function readString(record: JsonRecord, ...keys: string[]): string {
  for (const key of keys) {
    const value = own(record, key);
    const isScalar = typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value);
    const text = isScalar ? String(value).trim() : '';
    if (text !== '') return text;
  }
  return '';
}

const BOOKKEEPING = /(?:^|[._-])(?:created|snapshot|usage|checkpoint|saved|metadata|activity)(?:$|[._-])/;
const KEEP_ALIVE = /heartbeat|keep[._-]?alive|ping/;
const IDENTITY = ['stepKey', 'step_key', 'step', 'toolCallId', 'tool_call_id', 'commandId', 'command_id'];
const TASKS = ['deviceTaskId', 'device_task_id'];
const SUMMARY = ['publicTitle', 'title', 'publicDetail', 'detail', 'summary', 'message', 'status', 'safeCode', 'code'];

/** Times never enter it: the same again a minute later is the same. */
function fingerprintOf(event: JsonRecord): { type: string; fingerprint: string } | null {
  const type = readString(event, 'eventType', 'type').toLowerCase();
  const stepId = readString(event, 'stepId', 'step_id').toLowerCase();
  const isNoise = (text: string) => BOOKKEEPING.test(text) || KEEP_ALIVE.test(text);
  if (type === '' || isNoise(type) || isNoise(stepId)) return null;
  const given = own(event, 'payload');
  const payload = isRecord(given) ? given : {};
  const step = own(payload, 'step');
  const named = isRecord(step) ? readString(step, 'stepKey', 'step_key') : '';
  const identity = (named || readString(payload, ...IDENTITY, ...TASKS)).toLowerCase();
  const summary = SUMMARY.flatMap(key => readString(payload, key) || [])
    .join(' · ')
    .replace(/\s+/g, ' ')
    .slice(0, 160)
    .toLowerCase();
  const isBare = summary === '' || summary === readString(payload, 'status').toLowerCase();
  return identity === '' && isBare ? null : { type, fingerprint: [type, stepId, identity, summary].join('|') };
}

export function detectRepeatedRunEvents(events: readonly unknown[], options: LoopOptions = {}) {
  const { window, threshold } = bounds(options);
  const sequence = (event: JsonRecord) => Number(own(event, 'sequence') ?? own(event, 'seq')) || 0;
  const last = events
    .filter(isRecord)
    .filter(event => readString(event, 'eventType', 'type') !== '')
    .sort((a, b) => sequence(a) - sequence(b))
    .slice(-window);
  if (last.length < threshold) return null;
  const counts = new Map<string, { type: string; count: number }>();
  for (const event of last) {
    const found = fingerprintOf(event);
    if (!found) continue;
    const held = counts.get(found.fingerprint) ?? { type: found.type, count: 0 };
    held.count++;
    counts.set(found.fingerprint, held);
  }
  let most: { type: string; count: number } | null = null;
  for (const one of counts.values()) if (one.count >= threshold && one.count > (most?.count ?? 0)) most = one;
  return most && { key: most.type, title: most.type, count: most.count, window };
}

export interface AgentStepLoop {
  key: string;
  title: string;
  count: number;
  window: number;
}
type Looked = Pick<AssistantAgentTaskStep, 'stepKey' | 'ordinal' | 'title' | 'lifecycle' | 'failureCode'> & {
  attempt?: number;
  continuedStretch?: number;
};
/** A long step takes several stretches of rounds: the next one goes on where the last one ended, and fails at nothing. */
const goesOn = ({ lifecycle, failureCode, continuedStretch }: Looked) =>
  lifecycle === 'carried' || failureCode === CONTINUED || (continuedStretch !== undefined && failureCode === null);

export const inStepOrder = <Step extends { ordinal: number; attempt?: number }>(steps: readonly Step[]): Step[] =>
  steps.toSorted((a, b) => a.ordinal - b.ordinal || (a.attempt ?? 1) - (b.attempt ?? 1));

export function detectRepeatedAgentSteps(steps: readonly Looked[], options: LoopOptions = {}): AgentStepLoop | null {
  const { window, threshold } = bounds(options);
  const ordered = inStepOrder(steps);
  const found: AgentStepLoop[] = [];
  for (const step of ordered) {
    const { stepKey, title, lifecycle, attempt = 1 } = step;
    if (lifecycle !== 'succeeded' && attempt >= threshold && !goesOn(step)) {
      found.push({ key: stepKey, title: title || stepKey, count: attempt, window });
    }
  }
  const failed = ordered.slice(-window).filter(one => one.lifecycle === 'failed' && one.failureCode);
  for (const code of new Set(failed.map(one => one.failureCode!))) {
    const alike = failed.filter(one => one.failureCode === code);
    if (alike.length >= threshold) {
      found.push({ key: code, title: alike[0]!.title || code, count: alike.length, window });
    }
  }
  return found.reduce<AgentStepLoop | null>((most, one) => (one.count > (most?.count ?? 0) ? one : most), null);
}
