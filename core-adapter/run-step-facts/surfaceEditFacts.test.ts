import assert from 'node:assert/strict';
import { test } from 'node:test';
import { parseDurableEvent } from '../run-stream/state/assistantRunEventReader.ts';
import { stepEvent } from '../run-stream/testing/stepEvent.ts';
import {
  ASSISTANT_SURFACE_EDIT_V1_LIMITS,
  foldAssistantRunSurfaceEdit,
  parseAssistantRunSurfaceEditEvent,
  readAssistantRunSurfaceEditFragment,
  readAssistantRunSurfaceEditScope,
} from './surfaceEditFacts.ts';

const step = (name: string, facts: object) => ({ stepId: `artifact.edit.${name}`, phase: 'surface_edit', ...facts });
const increment = (seq: number, offset: number, htmlDelta: string, more: object = {}) =>
  step('fragment', { seq, offset, htmlDelta, status: 'in_progress', final: false, ...more });
const completed = { status: 'completed', final: true, htmlSoFar: '<b>whole</b>', artifactVersionId: 'v2' };
const failed = { status: 'failed', final: true, mergeReason: 'element_changed' };
const fold = (...payloads: object[]) => foldAssistantRunSurfaceEdit(payloads.map(payload => stepEvent(payload)));

test('a scope without a reason is kept, and one with a reason of a newer Core is not', () => {
  const read = (facts: object) => readAssistantRunSurfaceEditScope(step('scope', { editScope: 'fragment', ...facts }));
  const plain = { editScope: 'fragment', selector: null, documentPath: null, decidedBy: null, reasonCode: null };
  const scope = { ...plain, failureCode: null, order: 1, attemptGeneration: 1, selectionLabel: null };
  const cases: [object, object | null][] = [
    [{ order: 3, attemptGeneration: 0, selector: 'a\u0001' }, scope],
    [
      { reasonCode: 'region_root', selector: 'main > p' },
      { ...scope, reasonCode: 'region_root', selector: 'main > p' },
    ],
    [{ reasonCode: 'of_a_newer_core' }, null],
    [{ editScope: 'page' }, null],
    [{ selectionLabel: { zh: ' 标题 ', en: 'Title' } }, { ...scope, selectionLabel: { zh: '标题', en: 'Title' } }],
    [{ selectionLabel: { zh: '标题', en: 'Ti\ntle' } }, scope],
    [{ selectionLabel: { zh: '标题', en: 'x'.repeat(65) } }, scope],
  ];
  for (const [facts, view] of cases) assert.deepEqual(read(facts), view, JSON.stringify(facts));
  assert.equal(readAssistantRunSurfaceEditScope({ ...step('progress', {}), editScope: 'fragment' }), null);
});

test('a fragment has one of three shapes', () => {
  const read = (facts: object) => readAssistantRunSurfaceEditFragment(increment(1, 0, 'x', facts));
  assert.deepEqual([read({ index: 5, total: 3 })?.index, read({ index: 2, total: 3 })?.index], [null, 2]);
  assert.deepEqual(
    [read({ ...failed, index: 1, total: 3 })?.total, read(completed)?.htmlSoFar],
    [null, '<b>whole</b>'],
  );
  const refused = [
    { final: true },
    { ...completed, final: false },
    { ...completed, htmlSoFar: undefined },
    { ...failed, final: false },
    { ...failed, mergeReason: 'of_a_newer_core' },
    { htmlDelta: 'x'.repeat(ASSISTANT_SURFACE_EDIT_V1_LIMITS.deltaChars + 1) },
    { seq: 0 },
    { seq: ASSISTANT_SURFACE_EDIT_V1_LIMITS.deltasPerAttempt + 2 },
  ];
  for (const facts of refused) assert.equal(read(facts), null, JSON.stringify(facts).slice(0, 80));

  const event = stepEvent(increment(1, 0, 'x'), { createdAt: 'today' });
  assert.equal(parseAssistantRunSurfaceEditEvent(event), event);
  const unread = parseDurableEvent(stepEvent(increment(0, 0, 'x')));
  assert.equal(unread.payload['reason'], 'unknown_progress_step');
});

test('the markup grows until something is missing, and a final fragment makes it whole', () => {
  const cases: [object[], object][] = [
    [[increment(2, 2, 'b>'), increment(1, 0, '<'.concat('p')), increment(1, 0, 'late')], { html: '<pb>', seq: 2 }],
    [[increment(1, 0, 'a'), increment(3, 1, 'c')], { html: 'a', seq: 3, broken: true, status: 'in_progress' }],
    [[increment(1, 0, 'a'), increment(2, 9, 'b'), increment(3, 1, 'c')], { html: 'a', broken: true }],
    [
      [increment(1, 0, 'a'), increment(3, 5, 'c'), increment(9, 9, '', completed)],
      { html: '<b>whole</b>', broken: false, final: true, status: 'completed', artifactVersionId: 'v2' },
    ],
    [
      [increment(1, 0, 'a', { selector: 'p', index: 1, total: 2 }), increment(2, 1, '', failed)],
      { html: null, fallback: true, mergeReason: 'element_changed', selector: 'p', index: 1, total: 2 },
    ],
    [
      [increment(1, 0, 'old'), increment(1, 0, 'new', { attemptGeneration: 2 }), increment(2, 3, 'old')],
      { html: 'new', attemptGeneration: 2, broken: false },
    ],
    [[increment(1, 0, '')], { html: null, status: 'in_progress' }],
  ];
  for (const [payloads, expected] of cases) {
    const edit: Record<string, unknown> = { ...fold(...payloads) };
    for (const [key, value] of Object.entries(expected))
      assert.deepEqual(edit[key], value, `${key} ${JSON.stringify(payloads)}`);
  }
  const { deltaChars, fragmentChars } = ASSISTANT_SURFACE_EDIT_V1_LIMITS;
  const full = Array.from({ length: fragmentChars / deltaChars + 1 }, (_, at) =>
    increment(at + 1, at * deltaChars, 'x'.repeat(deltaChars)),
  );
  const edit = fold(...full);
  assert.deepEqual([edit.html?.length, edit.broken], [fragmentChars, true]);
});

test('without a fragment the other facts tell how it goes', () => {
  const scope = (order: number, decidedBy: string) => step('scope', { editScope: 'document', order, decidedBy });
  const progress = (seq: number, linesGenerated: number, attemptGeneration = 1) =>
    step('progress', { seq, linesGenerated, attemptGeneration });
  const edit = fold(scope(2, 'fallback'), scope(1, 'rule'), progress(5, 50), progress(4, 40), progress(1, 3, 2));
  assert.deepEqual([edit.scope?.order, edit.fallback, edit.linesGenerated], [2, true, 3]);
  assert.deepEqual([edit.seq, edit.status, edit.html, edit.attemptGeneration], [-1, null, null, null]);
  assert.deepEqual(foldAssistantRunSurfaceEdit(undefined), fold());
});
