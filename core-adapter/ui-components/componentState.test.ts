import assert from 'node:assert/strict';
import test from 'node:test';
import { readUiComponentData, uiComponentRemoteDataRef, uiComponentRowsOf } from './componentData.ts';
import { readUiComponentState, readUiComponentStateList, readUiComponentStateValue } from './componentState.ts';
import { assistantRunUiFollowupRefusal, normalizeAssistantRunUiFollowup } from './followup.ts';

const asked = { runId: 'r1', componentId: 'c1' };
const stored = {
  type: 'ui_component_state',
  ...asked,
  revision: 3,
  state: { kind: 'checklist', checked: ['a'] },
  byteLength: 20,
  updatedAt: '2026-03-01T08:00:00Z',
};
const nothing = { ...stored, revision: 0, state: null, updatedAt: null };

test('a stored state agrees with itself and with what was asked', () => {
  const { type: _, ...read } = stored;
  assert.deepEqual(readUiComponentState(stored, asked), read);
  assert.ok(readUiComponentState(nothing));
  for (const bad of [
    { ...stored, revision: 0 },
    { ...stored, updatedAt: null },
    { ...nothing, revision: 1 },
    { ...stored, more: 1 },
    { ...stored, state: { kind: 'sandbox' } },
  ]) {
    assert.equal(readUiComponentState(bad), null, JSON.stringify(bad));
  }
  assert.equal(readUiComponentState(stored, { ...asked, componentId: 'c2' }), null);
  assert.equal(readUiComponentStateValue({ kind: 'checklist', checked: [], current: 'a' }), null);
  assert.deepEqual(readUiComponentStateList([stored, 5]), [read]);
  assert.equal(readUiComponentStateList({}), null);
});

const dataRef = { kind: 'dataset', ref: 'd1' } as const;
const about = { type: 'ui_component_data', ...asked };
const available = { ...about, status: 'available', dataRef, format: 'rows', truncated: false };

test('the data of a component', () => {
  const rows = [{ a: { b: 1 }, b: 'x'.repeat(5_000), c: null, d: true }];
  const data = readUiComponentData({ ...available, rows }, asked)!;
  assert.deepEqual(uiComponentRowsOf(data), [{ a: '{"b":1}', b: 'x'.repeat(2_000), c: null, d: true }]);
  assert.equal(uiComponentRowsOf(readUiComponentData(available)!), null);
  const unavailable = { ...about, status: 'unavailable', reasonCode: 'not_found' };
  assert.equal(readUiComponentData(unavailable), null);
  assert.ok(readUiComponentData({ ...unavailable, dataRef: null }));
  assert.equal(readUiComponentData({ ...available, reasonCode: 'not_found' }), null);
  assert.equal(readUiComponentData({ ...available, dataRef: { ...dataRef, more: 1 } }), null);
  assert.equal(readUiComponentData(available, { ...asked, runId: 'r2' }), null);
});

test('only data that the component does not hold is asked for', () => {
  const reference = { ...dataRef, range: null };
  for (const [spec, asks] of [
    [{ kind: 'table', rows: null }, true],
    [{ kind: 'table', rows: [] }, false],
    [{ kind: 'chart', vegaLite: { data: { name: 'dataRef' } } }, true],
    [{ kind: 'chart', vegaLite: { data: { values: [] } } }, false],
    [{ kind: 'map' }, false],
    [null, false],
  ] as const) {
    const got = uiComponentRemoteDataRef({ tier: 'spec', spec, dataRef: reference });
    assert.equal(got, asks ? reference : null, JSON.stringify(spec));
  }
  const inline = { kind: 'inline', ref: null, range: null } as const;
  assert.equal(uiComponentRemoteDataRef({ tier: 'spec', spec: { kind: 'table', rows: null }, dataRef: inline }), null);
});

test('a follow-up is sent whole or not at all', () => {
  const followup = { sourceRunId: 'r1', componentId: 'c1', actionIndex: 0, values: { count: 2, note: '', on: true } };
  assert.deepEqual(normalizeAssistantRunUiFollowup(followup), followup);
  for (const change of [
    { sourceRunId: 'r1 ' },
    { actionIndex: 8 },
    { values: { '2nd': 1 } },
    { values: { a: {} } },
    { values: { a: 'x'.repeat(2_001) } },
    { more: 1 },
  ]) {
    assert.equal(
      normalizeAssistantRunUiFollowup({ ...followup, ...change }),
      null,
      JSON.stringify(change).slice(0, 80),
    );
  }
  const values = JSON.parse('{"__proto__": 5}');
  assert.deepEqual(Object.keys(normalizeAssistantRunUiFollowup({ ...followup, values })?.values ?? {}), ['__proto__']);

  const code = 'ui_followup_off';
  assert.equal(assistantRunUiFollowupRefusal(404, { error: { code }, code: 'other' }), 'off');
  assert.equal(assistantRunUiFollowupRefusal(404, { code }), 'off');
  assert.equal(assistantRunUiFollowupRefusal(404, { error: { code: 'other' }, code }), null);
  assert.equal(assistantRunUiFollowupRefusal(500, { code }), null);
});
