/**
 * What the Runner tells of the agent in it that works on Core's runs.
 * `UNDELIVERED_LIMIT` and `UNDELIVERED_ID` are assumed.
 */
import { type JsonRecord, orNull, own, readable, record, self } from '../../../shared/reading/read.ts';
import { int, like, object } from '../../../shared/reading/values.ts';
import { counted, runnerCode, runnerTime } from '../forms.ts';

/** How many reports that did not reach Core are looked at. */
const UNDELIVERED_LIMIT = 50;
const UNDELIVERED_ID = like(/^[A-Za-z0-9_.:-]{1,200}$/);

const undelivered = (idKey: string) =>
  record({
    id: self(item => UNDELIVERED_ID(own(item, idKey)) ?? null),
    kind: orNull(runnerCode),
    code: orNull(runnerCode),
    status: orNull(int(100, 599)),
    attempts: self(item => counted()(own(item, 'attempts')) ?? 0),
    nextAttemptAt: orNull(runnerTime),
  });

/** Each entry stands for one report, also when nothing in it can be read; undefined when an older Runner sends no list. */
export function undeliveredItems(value: unknown, idKey: string) {
  const item = undelivered(idKey);
  return readable(entry => item(object(entry) ?? {}), { look: UNDELIVERED_LIMIT })(value);
}

export function sanitizeAgentDeliveryFacts(agent: JsonRecord) {
  const terminalEventsUndelivered = undeliveredItems(own(agent, 'terminalEventsUndelivered'), 'runId');
  const completionsRefused = undeliveredItems(own(agent, 'completionsRefused'), 'taskId');
  return {
    ...(terminalEventsUndelivered && { terminalEventsUndelivered }),
    ...(completionsRefused && { completionsRefused }),
  };
}

/** Of the Runner's answer about its health; null when it has no agent. */
export function sanitizeAgentFacts(health: unknown) {
  const answer = object(health) ?? {};
  const agent = object(own(answer, 'deviceAgent'));
  if (!agent) return null;
  const { state, lastError, upgradeRequired } = agent;
  const signerAttached = own(answer, 'signerAttached');
  return {
    state: runnerCode(state) ?? null,
    upgradeRequired: (upgradeRequired ?? false) !== false,
    /** Whether the Runner can have its requests signed here. */
    hostAttached: typeof signerAttached === 'boolean' ? signerAttached : null,
    lastError: runnerCode(object(lastError)?.['code'] ?? lastError) ?? null,
    ...sanitizeAgentDeliveryFacts(agent),
  };
}
export type DeviceAgentFacts = NonNullable<ReturnType<typeof sanitizeAgentFacts>>;
