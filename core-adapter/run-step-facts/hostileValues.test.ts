import assert from 'node:assert/strict';
import { readdirSync } from 'node:fs';
import { test } from 'node:test';

const hostile: unknown[] = [
  undefined,
  null,
  '',
  'constructor',
  'x'.repeat(100_000),
  Number.NaN,
  [],
  [null, [], {}],
  {},
  Object.create(null),
  { toString: null, valueOf: 1, constructor: [], hasOwnProperty: 'x' },
  JSON.parse('{"__proto__": {"stepId": 1}, "length": -1}'),
];
const asPayload = (payload: unknown, stepId?: string) => ({
  eventId: 'e',
  seq: 1,
  conversationId: 'c',
  runId: 'r',
  messageId: 'm',
  type: 'run_progress_step',
  createdAt: '2026-01-01T00:00:00Z',
  payload: stepId ? { ...(payload as object), stepId } : payload,
});

/** Their arguments are made here, and never come from outside. */
const trusting = new Set([
  'isChatSessionProjectionRequestCurrent',
  'summarizeRunTimeline',
  'parseSignupEmailCodeAnswer',
]);
/** Readers of whole answers throw for what breaks Core's contract. */
const strict =
  /^parse(?:AssistantArtifactBff|VeskBrell|AccountBilling|Quota|Packs|Settlements|Subscription|BillingPortal|MediaVideo)/;
const folders = [
  'run-step-facts',
  'conversation-facts',
  'ui-components',
  'artifact-workspace',
  'attachment-model',
  'account',
];

test('no reader of a step throws, whatever it is given', async () => {
  const modules = folders.flatMap(folder =>
    readdirSync(`${import.meta.dirname}/../${folder}`)
      .filter(name => /^[^.]+\.ts$/.test(name))
      .map(name => `${folder}/${name}`),
  );
  let readers = 0;
  for (const name of modules) {
    for (const [key, read] of Object.entries(await import(`../${name}`))) {
      if (typeof read !== 'function' || !/^(?:parse|read|is|summarize)[A-Z]/.test(key)) continue;
      if (trusting.has(key) || strict.test(key)) continue;
      readers++;
      const stepIds: string[] = 'stepIds' in read ? (read.stepIds as string[]) : [];
      const values = hostile.flatMap(value => [value, asPayload(value), ...stepIds.map(id => asPayload(value, id))]);
      // A fold is given a list of events, some of them after the run's id.
      const calls = key.startsWith('summarize') ? [[values, values]] : values.map(value => [value]);
      for (const call of calls) assert.doesNotThrow(() => read(...call), `${name} ${key}`);
    }
  }
  assert.ok(readers > 20);
});
