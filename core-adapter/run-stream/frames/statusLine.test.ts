import assert from 'node:assert/strict';
import test from 'node:test';
import {
  readRunStatusLine,
  readRunStatusLineFrame,
  readRunStatusLineGreetingResponse,
  readRunStatusLineReadResponse,
  runStatusLineDisplayText,
  runStatusLineSettled,
} from './statusLine.ts';

const at = '2026-03-01T08:00:00.000Z';
const sent = {
  type: 'run_status_line',
  runId: ' r1 ',
  text: { zh: '正在写 2/3', en: 'Writing 2/3' },
  fallbackText: 'Écrit 2/3',
};

test('a line keeps its words and gives every other field a value', () => {
  assert.deepEqual(readRunStatusLineFrame(sent), {
    runId: 'r1',
    kind: 'phase',
    state: 'running',
    source: 'fallback',
    code: '',
    text: sent.text,
    lang: 'zh',
    fallbackText: sent.fallbackText,
    note: null,
    object: null,
    sequence: null,
    waitReason: null,
    subtasks: null,
    area: 'veskbrell',
    atMs: null,
    rev: null,
    afterSeq: null,
    key: null,
  });
  for (const change of [
    { runId: 'r'.repeat(513) },
    { runId: 'r\n1' },
    { runId: undefined },
    { text: { zh: '写' } },
    { fallbackText: ` ${'x'.repeat(160)} ` },
    { fallbackText: '   ' },
  ]) {
    assert.equal(readRunStatusLine({ ...sent, ...change }), null, JSON.stringify(change).slice(0, 60));
  }
  assert.equal(readRunStatusLineFrame({ ...sent, runId: null }), null);
  assert.equal(readRunStatusLine({ ...sent, runId: null })?.runId, null);
});

test('fields that say nothing sound are left out', () => {
  const note = { text: 'almost there' };
  const subtasks = { total: 2, running: 1, waiting: 0, completed: 1, failed: 0 };
  for (const [change, read] of [
    [
      { state: 'paused', source: 'model' },
      { state: 'running', source: 'fallback', note: null },
    ],
    [
      { source: 'model', note },
      { source: 'model', note: { ...note, lang: 'zh' } },
    ],
    [
      { source: 'system', note },
      { source: 'system', note: null },
    ],
    [{ sequence: { i: 0, n: 2 } }, { sequence: null }],
    [{ sequence: { i: 3, n: 2 } }, { sequence: null }],
    [{ sequence: { i: 2, n: 2 } }, { sequence: { i: 2, n: 2 } }],
    [{ subtasks }, { subtasks }],
    [{ subtasks: { ...subtasks, failed: undefined } }, { subtasks: null }],
    [{ waitReason: 'budget' }, { waitReason: null }],
    [{ waitReason: 'budget', state: 'waiting' }, { waitReason: 'budget' }],
    [
      { area: 'vesk', at, rev: -2 },
      { area: 'vesk', atMs: Date.parse(at), rev: -2 },
    ],
    [
      { key: 'ABCDEF0123456789', at: 'soon' },
      { key: null, atMs: null },
    ],
  ] as const) {
    const line: Record<string, unknown> = { ...readRunStatusLine({ ...sent, ...change }) };
    assert.deepEqual(Object.fromEntries(Object.keys(read).map(key => [key, line[key]])), read);
  }
});

test('answers of the two reads', () => {
  const report = { runId: 'r2', messageId: 'm:2', conversationSeq: 'x' };
  const answer = { ok: true, runId: 'r1', terminal: 1, statusLine: sent };
  const reports = [{ ...report, messageId: 'a b' }, ...Array.from({ length: 25 }, () => report)];
  const read = readRunStatusLineReadResponse({ ...answer, veskReports: reports });
  assert.equal(read?.statusLine?.runId, 'r1');
  assert.equal(read.terminal, false);
  assert.equal(read.veskReports.length, 19);
  assert.deepEqual(read.veskReports[0], { ...report, conversationSeq: null, state: null });
  assert.equal(readRunStatusLineReadResponse({ ...answer, runId: 'r9' })?.statusLine, null);
  assert.equal(readRunStatusLineReadResponse({ ...answer, statusLine: null })?.statusLine, null);
  assert.equal(readRunStatusLineReadResponse({ ...answer, statusLine: {} }), null);

  assert.equal(readRunStatusLineGreetingResponse({ ok: true, statusLine: sent }), null);
  assert.ok(readRunStatusLineGreetingResponse({ ok: true, statusLine: { ...sent, runId: null } }));
});

test('the strip shows a fresh note, else the words of its language', () => {
  const line = readRunStatusLine({ ...sent, source: 'model', note: { text: 'Nearly' }, sequence: { i: 2, n: 3 }, at })!;
  const now = Date.parse(at);
  for (const [locale, later, shown] of [
    ['en', 20_000, 'Nearly · 2/3'],
    ['EN-gb', 20_001, sent.text.en],
    ['zh-Hans-CN', 20_001, sent.text.zh],
    ['fr', 20_001, sent.fallbackText],
  ] as const) {
    assert.equal(runStatusLineDisplayText(line, locale, now + later), shown);
  }
  assert.equal(runStatusLineDisplayText({ ...line, atMs: null }, 'en', now * 2), 'Nearly · 2/3');
  const settled = ['failed', 'delivered_background'].map(state =>
    runStatusLineSettled(readRunStatusLine({ ...sent, state })!),
  );
  assert.deepEqual(settled, [true, false]);
});
