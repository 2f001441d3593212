import assert from 'node:assert/strict';
import test from 'node:test';
import { UI_STREAM_LIMITS, UI_WIDGET_LIMITS } from '../../core-contracts/ui-components/limits.ts';
import {
  applyUiComponentDeltaFrame,
  applyUiComponentDowngradingFrame,
  applyUiComponentOpenFrame,
  applyUiWidgetChunkFrame,
  readAssistantRunUiComponentLiveUpdate,
  readLiveDraft,
  type UiComponentLiveDraft,
  uiComponentLiveDraftList,
} from './componentDrafts.ts';
import {
  readAssistantRunUiComponentDeltaFrame,
  readAssistantRunUiComponentDowngradingFrame,
  readAssistantRunUiComponentOpenFrame,
  readAssistantRunUiWidgetChunkFrame,
} from './componentFrames.ts';

const about = { runId: 'r1', componentId: 'c1', attemptGeneration: 1, afterSeq: 4 };
const open = (component: string, change: object = {}) => ({
  ...about,
  type: 'ui_component.open',
  messageId: 'm1',
  ordinal: 0,
  source: 'chat_answer',
  component: { tier: component === 'widget' ? 'sandbox' : 'spec', component },
  placement: { afterParagraph: 2 },
  textOffset: 10,
  ...change,
});
const delta = (path: string, value: unknown, change: object = {}) => ({
  ...about,
  type: 'ui_component.delta',
  deltaSeq: 1,
  path,
  index: 0,
  value,
  ...change,
});
const opened = (component: string, change?: object, held?: UiComponentLiveDraft) =>
  applyUiComponentOpenFrame(held, readAssistantRunUiComponentOpenFrame(open(component, change))!);
const after = (draft: UiComponentLiveDraft, ...frames: object[]) =>
  frames.reduce<UiComponentLiveDraft>(
    (held, frame) => applyUiComponentDeltaFrame(held, readAssistantRunUiComponentDeltaFrame(frame)!),
    draft,
  );

test('frames read strictly', () => {
  assert.equal(readAssistantRunUiComponentOpenFrame(open('table'))?.component.title, null);
  for (const change of [
    { more: 1 },
    { source: 'agent_task' },
    { ordinal: 64 },
    { placement: {} },
    { afterSeq: undefined },
  ]) {
    assert.equal(readAssistantRunUiComponentOpenFrame(open('table', change)), null, JSON.stringify(change));
  }
  const columns = [{ key: 'a', label: 'A', type: 'text' }];
  const item = { id: 'i', title: 'T', day: 1 };
  const group = { index: 0 };
  const huge = { a: 'é'.repeat(UI_STREAM_LIMITS.deltaValueBytes / 2) };
  for (const [frame, reads] of [
    [delta('columns', columns), true],
    [delta('columns', columns, { index: 1 }), false],
    [delta('columns', [{ ...columns[0], align: 'diagonal' }]), false],
    [delta('rows', { a: 1 }), true],
    [delta('rows', { a: 1 }, { group }), false],
    [delta('rows', { a: 1 }, { index: 2_000 }), false],
    [delta('rows', { a: 1 }, { deltaSeq: UI_STREAM_LIMITS.deltasPerComponent + 1 }), false],
    [delta('rows', huge), false],
    [delta('items', { ...item, evidence: [0, 1] }), true],
    [delta('items', { id: 'i', title: 'T' }), false],
    [delta('items', { ...item, at: '2026-13-01' }), false],
    [delta('groups.items', { id: 'i', text: 'T' }), false],
    [delta('groups.items', { id: 'i', text: 'T' }, { group }), true],
    [delta('constructor', {}), false],
  ] as const) {
    assert.equal(readAssistantRunUiComponentDeltaFrame(frame) !== null, reads, JSON.stringify(frame).slice(0, 200));
  }
});

test('a skeleton opened again keeps what its attempt filled in', () => {
  const draft = after(opened('table'), delta('rows', { a: 1 }, { index: 3 }));
  assert.deepEqual(draft.rows, [null, null, null, { a: 1 }]);
  assert.equal(opened('table', {}, draft), draft);
  const renamed = opened(
    'table',
    { afterSeq: 9, component: { tier: 'spec', component: 'table', title: 'New' } },
    draft,
  );
  assert.deepEqual(renamed, { ...draft, title: 'New' });
  const next = opened('table', { attemptGeneration: 2, afterSeq: 9 }, draft);
  assert.deepEqual([next.deltaSeq, next.rows, next.columns, next.afterSeq], [0, [], null, 9]);
});

test('an element that is late or of another kind changes nothing', () => {
  const row = delta('rows', { a: 1 });
  const draft = after(opened('table'), row);
  for (const frame of [
    row,
    delta('rows', { a: 2 }, { deltaSeq: 2, attemptGeneration: 2 }),
    delta('items', { id: 'i', title: 'T', day: 1 }, { deltaSeq: 2 }),
  ]) {
    assert.equal(after(draft, frame), draft, JSON.stringify(frame));
  }
  assert.equal(after(draft, delta('rows', { a: 2 }, { deltaSeq: 2, index: 1 })).rows.length, 2);
  assert.equal(applyUiComponentDeltaFrame(undefined, readAssistantRunUiComponentDeltaFrame(row)!), undefined);
});

test('a checklist fills group by group', () => {
  const item = (id: string) => ({ id, text: id });
  const draft = after(
    opened('checklist'),
    delta('groups.items', item('a'), { group: { index: 1, id: 'g', label: 'Group' } }),
    delta('groups.items', item('b'), { group: { index: 1, timeLabel: 'Today' }, deltaSeq: 2, index: 1 }),
  );
  const held = (id: string) => ({ id, text: id, note: null, timeLabel: null });
  const group = { index: 1, id: 'g', label: 'Group', timeLabel: 'Today', items: [held('a'), held('b')] };
  assert.deepEqual(draft.groups, [null, group]);
  assert.deepEqual(readLiveDraft(draft), draft, 'the window reads what the run holds');
});

test('a widget takes its code chunk by chunk, and stops at a hole', () => {
  const chunk = (seq: number, text: string, change = {}) =>
    readAssistantRunUiWidgetChunkFrame({ ...about, type: 'ui_widget.chunk', seq, chunk: text, ...change })!;
  const draft = applyUiWidgetChunkFrame(opened('widget'), chunk(1, 'let a'));
  const more = applyUiWidgetChunkFrame(draft, chunk(2, ' = 1'));
  assert.equal(more.widget?.code, 'let a = 1');
  for (const late of [chunk(2, 'x'), chunk(4, 'x'), chunk(3, 'x', { attemptGeneration: 2 })]) {
    assert.equal(applyUiWidgetChunkFrame(more, late), more, JSON.stringify(late));
  }
  let full = opened('widget');
  const { codeBytes, streamChunkChars } = UI_WIDGET_LIMITS;
  for (let seq = 1; seq < 40; seq++) full = applyUiWidgetChunkFrame(full, chunk(seq, 'x'.repeat(streamChunkChars)));
  assert.equal(full.widget?.code.length, codeBytes);
  assert.deepEqual(readLiveDraft(full), full);
  assert.equal(chunk(1, 'x'.repeat(streamChunkChars + 1)), null);
  assert.ok(chunk(100_000, ''));
  assert.equal(chunk(100_001, ''), null);
});

test('the window keeps what reads of an update', () => {
  const frame = readAssistantRunUiComponentDowngradingFrame({ ...about, type: 'ui_component.downgrading' })!;
  const table = after(opened('table'), delta('rows', { a: 1 }));
  const flagged = applyUiComponentDowngradingFrame(table, frame);
  assert.equal(flagged.downgrading, true);
  assert.equal(applyUiComponentDowngradingFrame(flagged, frame), flagged);

  const update = readAssistantRunUiComponentLiveUpdate({
    sessionId: 5,
    runId: 'r1',
    drafts: [
      { ...table, rows: [5, { a: 1 }], downgrading: 'yes' },
      { ...table, runId: 'r2' },
      { ...table, columns: [5] },
    ],
  });
  assert.deepEqual(update, { sessionId: null, runId: 'r1', drafts: [{ ...table, rows: [null, { a: 1 }] }] });
  const drafts = new Map([
    ['c2', { ...table, ordinal: 5 }],
    ['c1', table],
  ]);
  assert.deepEqual(
    uiComponentLiveDraftList(drafts).map(({ ordinal }) => ordinal),
    [0, 5],
  );
});
