import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type AssistantArtifactFactConflict,
  describeAssistantArtifactFactConflict,
  differingFields,
  newAssistantArtifactFactConflicts,
  sameFact,
  withFactConflicts,
} from './assistantArtifactFactConflicts.ts';

const conflict = (change: Partial<AssistantArtifactFactConflict> = {}): AssistantArtifactFactConflict => ({
  artifactId: 'a',
  artifactVersionId: 'v',
  runId: null,
  kind: 'committed',
  fields: ['version.title'],
  ...change,
});
const many = Array.from({ length: 20 }, (_, at) => `f${at}`);

test('the order of members makes no difference, an absent one does', () => {
  assert.ok(sameFact({ a: 1, b: { c: 2, d: 3 } }, { b: { d: 3, c: 2 }, a: 1 }));
  assert.ok(!sameFact([1, 2], [2, 1]));
  assert.ok(!sameFact({ a: null }, {}));
  assert.ok(!sameFact(null, undefined));
});

test('a difference is named by its place, and never by content', () => {
  const table: [unknown, unknown, string[]][] = [
    [{ title: 'A' }, { title: 'A' }, []],
    [{ title: 'A', kind: { x: 1 } }, { title: 'B', kind: { x: 2 } }, ['part.kind.x', 'part.title']],
    [{ title: null }, {}, ['part.title']],
    [[1], [2], ['part']],
    [{ a: { b: { c: { d: 1 } } } }, { a: { b: { c: { d: 2 } } } }, ['part.a.b.c']],
    [{ 'secret/plan.txt': 1 }, { 'secret/plan.txt': 2 }, ['part']],
  ];
  for (const [held, incoming, fields] of table)
    assert.deepEqual(differingFields(held, incoming, 'part'), fields, JSON.stringify(held));
  const wide = (value: number) => Object.fromEntries(many.map(name => [name, value]));
  const into = ['version'];
  assert.equal(differingFields(wide(1), wide(2), 'files', into), into);
  assert.deepEqual([into.length, into[0]], [16, 'version']);
});

test('a version has one conflict of a kind, which only grows', () => {
  const held = withFactConflicts(undefined, [conflict()])!;
  assert.equal(withFactConflicts(undefined, []), undefined);
  assert.equal(withFactConflicts(held, [conflict()]), held);
  const wider = withFactConflicts(held, [conflict({ runId: 'r', fields: ['files'] }), conflict({ kind: 'preview' })])!;
  assert.deepEqual(wider, [conflict({ fields: ['version.title', 'files'] }), conflict({ kind: 'preview' })]);
  const full = withFactConflicts(held, [conflict({ fields: many })])!;
  assert.equal(full[0]?.fields.length, 16);
  assert.equal(withFactConflicts(full, [conflict({ fields: ['one more'] })]), full);

  assert.deepEqual(newAssistantArtifactFactConflicts({}, {}), []);
  assert.deepEqual(newAssistantArtifactFactConflicts({}, { factConflicts: held }), held);
  assert.deepEqual(newAssistantArtifactFactConflicts({ factConflicts: held }, { factConflicts: wider }), wider);
  assert.deepEqual(newAssistantArtifactFactConflicts({ factConflicts: wider }, { factConflicts: [...wider] }), []);
});

test('the log hears of ids and names only', () => {
  assert.equal(
    describeAssistantArtifactFactConflict('c', conflict({ fields: ['version.title', 'files'] })),
    'Assistant artifact facts disagree across Core reads (committed); card shows these fields as pending confirmation: conversation=c run=- artifact=a version=v fields=version.title,files',
  );
  assert.equal(
    describeAssistantArtifactFactConflict('c', conflict({ kind: 'preview', runId: 'r', fields: ['preview'] })),
    'Assistant artifact facts disagree across Core reads (preview); held preview projection kept: conversation=c run=r artifact=a version=v fields=preview',
  );
});
