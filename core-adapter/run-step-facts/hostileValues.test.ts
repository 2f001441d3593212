import assert from 'node:assert/strict';
import { globSync } from 'node:fs';
import { test } from 'node:test';
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';
import type { Script, Turn } from '../../stand-ins/core/runs/script.ts';
import { SCRIPTS } from '../../stand-ins/core/runs/scripts.ts';
import { readLocalFact } from '../run-stream/state/eventReaders.ts';
import { stepEvent } from '../run-stream/testing/stepEvent.ts';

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
const records = hostile.filter(value => isRecord(value));

const reader =
  /^(?:parse|read|is|has|kept|withhold|drop|looksLike|normalize|project)[A-Z]|(?:StandIn|Path)$|^(?:approval|capability|command|device|web)Facts$/;
/** These are given a list of events, some of them after the run's id. */
const fold = /^(?:summarize|fold|latest|detect)[A-Z]/;
/** Their arguments are made here, and never come from outside. */
const trusting = new Set([
  'isChatSessionProjectionRequestCurrent',
  'summarizeRunTimeline',
  'parseSignupEmailCodeAnswer',
  'keptKeys',
  'isTagless',
  'browserSessionBffPath',
  'readAllTextSegments',
  'parseVideoUploadContentRange',
  'isUnanswered',
  'isAssistantAttachmentUploadStale',
  'isSuccess',
  'videoAttachmentPosterBffPath',
  'isRetryableAttachmentUploadCode',
  'hasKernelPlaceholder',
  'withholdAssistantImagePreviewModeList',
  'foldRunTimeline',
  'normalizeUiCalcInputV11',
  'readEmbeddedSpec',
  'readMapAnnotations',
  'readFormSpec',
  'readChartSpec',
]);
/** These compare an answer with what was sent, which is made here. */
const comparing = /^readAssistantAttachmentUpload/;
/** Readers of whole answers throw for what breaks Core's contract. */
const strict =
  /^parse(?:ArtifactDeliveryGrant|AssistantArtifactBff|AssistantArtifactConversion|AssistantIWorkNative|VeskBrell|AccountBilling|Quota|Packs|Settlements|Subscription|BillingPortal|MediaVideo)/;
const folders = ['run-step-facts', 'conversation-facts', 'ui-components', 'artifacts', 'attachments', 'account'];

test('no reader of a step throws, whatever it is given', async () => {
  const modules = folders.flatMap(folder =>
    globSync(`${folder}/**/*.ts`, { cwd: `${import.meta.dirname}/..`, exclude: name => name === 'testing' }).filter(
      name => !name.endsWith('.test.ts'),
    ),
  );
  let readers = 0;
  for (const name of modules) {
    for (const [key, read] of Object.entries(await import(`../${name}`))) {
      if (typeof read !== 'function' || !(reader.test(key) || fold.test(key))) continue;
      if (trusting.has(key) || strict.test(key) || comparing.test(key)) continue;
      readers++;
      const stepIds: string[] = 'stepIds' in read ? (read.stepIds as string[]) : [];
      const payloads = [...hostile, ...stepIds.flatMap(stepId => records.map(one => ({ ...one, stepId })))];
      const values = [...hostile, ...payloads.map(one => stepEvent(one as object))];
      if (fold.test(key)) assert.doesNotThrow(() => read(values, values), `${name} ${key}`);
      else for (const value of values) assert.doesNotThrow(() => read(value), `${name} ${key}`);
      // What has nothing to take off comes back as it is.
      if (!/^(?:withhold|drop)/.test(key)) continue;
      for (const value of values) {
        const got: unknown = read(value);
        assert.ok(Object.is(got, value) || Object.values(got ?? {}).includes(value), `${name} ${key}`);
      }
    }
  }
  assert.ok(readers > 200);
});

const turn: Turn = {
  runId: 'r',
  conversationId: 'c',
  messageId: 'm',
  text: 'x',
  chinese: false,
  inFolder: true,
  attachments: 1,
  model: 'p/m',
  id: prefix => `${prefix}_${'0'.repeat(32)}`,
  now: () => '2026-01-01T00:00:00.000Z',
  lastSeq: () => 1,
};

function* eventsOf(script: Script) {
  const steps = script(turn);
  const answer = { resolution: 'answered', with: 'bind_desktop' } as const;
  for (let { value, done } = steps.next(); !done; { value, done } = steps.next(answer)) {
    if (value && 'event' in value) yield { ...stepEvent(value.payload), type: value.event, payload: value.payload };
  }
}

/** The value with each of its members, at any depth, exchanged for each hostile value. */
function* spoilt(value: unknown): Generator<unknown> {
  if (typeof value !== 'object' || value === null) return;
  for (const [key, member] of Object.entries(value)) {
    for (const other of [...hostile, ...spoilt(member)]) {
      yield Array.isArray(value) ? value.with(Number(key), other) : { ...value, [key]: other };
    }
  }
}

test('no member of an event makes its reading throw, whatever it is', () => {
  const events = new Map<string, JsonRecord>();
  for (const { script } of Object.values(SCRIPTS)) {
    for (const event of eventsOf(script)) {
      const { stepId, ...facts } = event.payload;
      events.set([event.type, stepId, ...Object.keys(facts)].join(' '), event);
    }
  }
  let read = 0;
  for (const [name, event] of events) {
    if (readLocalFact(event)) read++;
    for (const one of spoilt(event)) assert.doesNotThrow(() => readLocalFact(one), name);
  }
  assert.ok(read > 30);
});
