import assert from 'node:assert/strict';
import { test } from 'node:test';
import { stepEvent } from '../../run-stream/testing/stepEvent.ts';
import {
  contentProvenanceTargetKey,
  messageProvenanceGaps,
  parseAssistantRunContentProvenanceEvent,
  readContentProvenance,
  readContentProvenanceFactPayload,
  readMessageContentProvenance,
  readRunProvenanceSnapshotList,
  restoreConversationMessageProvenance,
  withholdConversationMessageProvenance,
} from './contentProvenance.ts';

const digest = 'a'.repeat(64);
const model = { kind: 'model' };
const segment = (from: number, to: number) => ({ ...model, range: [from, to] });

test('a provenance keeps what reads of it, and only its kind is needed', () => {
  const sent = {
    kind: 'tool',
    callId: 'call:1',
    field: 'a[0].b',
    attempt: 10_001,
    inputs: ['one', 'two', 'one', 'no id', 3, ...Array.from({ length: 40 }, (_, at) => `more-${at}`)],
    transforms: ['merge', 'teleport', 'merge'],
    sourceDigest: `sha256:${digest}`,
    sourceRef: `skill:trip-notes@${digest}`,
  };
  const read = readContentProvenance(sent)!;
  assert.deepEqual(read.inputs.slice(0, 3), ['one', 'two', 'more-0']);
  assert.equal(read.inputs.length, 32);
  assert.deepEqual(
    { ...read, inputs: [] },
    {
      kind: 'tool',
      callId: 'call:1',
      field: 'a[0].b',
      stepKey: null,
      attempt: null,
      resolution: null,
      toolCallId: null,
      templateKey: null,
      templateVersion: null,
      inputs: [],
      transforms: ['merge'],
      sourceDigest: digest,
      fallbackOrigin: null,
      sourceRef: sent.sourceRef,
    },
  );
  assert.equal(readContentProvenance({ ...sent, kind: 'model' })?.sourceRef, null);
  assert.equal('sourceRef' in readContentProvenance(model)!, false);
  for (const bad of [null, [], {}, { kind: 'dream' }])
    assert.equal(readContentProvenance(bad), null, JSON.stringify(bad));
});

test('the ranges of a message fit its text or are not kept at all', () => {
  const read = (segments: unknown, more: object = {}) => readMessageContentProvenance({ v: 1, segments, ...more }, 20);
  const whole = read([segment(2, 5), segment(9, 20)], { complete: false, contentDigest: digest })!;
  assert.deepEqual(
    whole.segments.map(({ range }) => range),
    [
      [2, 5],
      [9, 20],
    ],
  );
  assert.deepEqual([whole.complete, whole.contentDigest], [false, digest]);
  assert.deepEqual(messageProvenanceGaps(whole, 24), [
    [0, 2],
    [5, 9],
    [20, 24],
  ]);
  for (const bad of [
    read([segment(0, 5), segment(4, 6)]),
    read([segment(0, 21)]),
    read([segment(5, 5)]),
    read([segment(-1, 5)]),
    read([{ range: [0, 5] }]),
    read([]),
    read(Array.from({ length: 257 }, (_, at) => segment(at, at + 1))),
    read([segment(0, 5)], { contentLength: 21 }),
    read([segment(0, 5)], { v: 2 }),
    readMessageContentProvenance({ v: 1, segments: [segment(0, 2_000_001)] }),
  ]) {
    assert.equal(bad, null);
  }
});

test('a fact is found under what it describes', () => {
  const of = (payload: object) => {
    const fact = readContentProvenanceFactPayload({ provenance: model, ...payload });
    return fact && [contentProvenanceTargetKey(fact.target), ...fact.aliases];
  };
  const ids = { messageId: 'm', componentId: 'c', eventId: 'e' };
  assert.deepEqual(of({ target: ids }), ['component:c', 'event:e', 'component:c']);
  assert.deepEqual(of({ ...ids, segments: [segment(0, 1)] }), ['message:m']);
  assert.deepEqual(of({ target: { field: 'closure' } }), ['closure:']);
  assert.deepEqual(of({ targetKind: 'closure', targetEventId: 'e' }), ['closure:e', 'closure:e']);
  assert.deepEqual(of({ messageId: 'm' }), ['message:m']);
  assert.equal(of({}), null);
  assert.equal(readContentProvenanceFactPayload({ eventId: 'e' }), null);

  const flat = readContentProvenanceFactPayload({ eventId: 'e', ...model, fallbackOrigin: 'system_default' })!;
  assert.deepEqual([flat.provenance?.kind, flat.fallback?.kind], ['model', 'system_template']);
  const entries = [
    { part: 'structure', index: 64, provenance: { kind: 'tool' } },
    { part: 'mood', provenance: model },
  ];
  const listed = readContentProvenanceFactPayload({ eventId: 'e', provenance: model, entries })!;
  assert.deepEqual([listed.provenance, listed.structure?.kind, listed.entries[0]?.index], [null, 'tool', null]);
});

test('the step is kept as it came, and a snapshot lists its facts', () => {
  const event = stepEvent({ stepId: 'content.provenance', eventId: 'e', provenance: model }, { ninth: 1 });
  assert.equal(parseAssistantRunContentProvenanceEvent(event), event);
  assert.equal(parseAssistantRunContentProvenanceEvent(stepEvent({ stepId: 'content.provenance' })), null);

  const fact = { eventId: 'e', provenance: model };
  assert.equal(readRunProvenanceSnapshotList(Array(600).fill(fact))?.length, 512);
  const snapshot = {
    v: 1,
    message: { messageId: 'm', v: 1, segments: [segment(0, 3)] },
    facts: [fact, 7],
    derived: [{ target: { kind: 'closure' }, provenance: { kind: 'deterministic' } }],
  };
  assert.deepEqual(
    readRunProvenanceSnapshotList(snapshot)?.map(({ target }) => contentProvenanceTargetKey(target)),
    ['message:m', 'event:e', 'closure:'],
  );
  for (const other of [null, 'x', { ...snapshot, v: 2 }])
    assert.equal(readRunProvenanceSnapshotList(other), null, JSON.stringify(other));
});

test('a message gets its provenance back', () => {
  const provenance = { v: 1, segments: [segment(0, 2)] };
  const body = {
    messages: [
      { messageId: 'a', role: 'assistant', content: 'Hi', metadata: { provenance, mood: 'good' } },
      { messageId: 'b', role: 'user', content: 'Hi', provenance },
      { messageId: 'c', role: 'assistant', content: 'H', provenance },
      { messageId: 'd', role: 'assistant', content: 'Hi', metadata: {} },
      { messageId: 'e', role: 'assistant', content: 'Hi' },
    ],
  };
  const withheld = withholdConversationMessageProvenance(body);
  assert.deepEqual(
    withheld.body.messages.map(message => Object.keys(message).length),
    [3, 3, 3, 3, 3],
  );
  assert.equal(withheld.dropped, 2);
  const restored = restoreConversationMessageProvenance(withheld.body.messages, withheld);
  assert.deepEqual(
    restored.map(message => 'contentProvenance' in message),
    [true, false, false, false, false],
  );
  const plain = { messages: [body.messages[4]] };
  assert.equal(withholdConversationMessageProvenance(plain).body, plain);
});
