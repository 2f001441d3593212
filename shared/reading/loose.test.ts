import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  allTexts,
  amount,
  amountOf,
  anySet,
  compact,
  filledRecord,
  firstGiven,
  firstTerm,
  firstUsable,
  fold,
  ifAnySet,
  instant,
  listOf,
  payload,
  texts,
  truth,
  vocabulary,
  words,
} from './loose.ts';
import { always, members, metadata, pinnedMetadata, raw } from './members.ts';
import { or } from './read.ts';

const yes = truth('1 true yes y on enabled', '0 false no n off disabled', 'finite');
const state = vocabulary({ running: 'active in_progress', done: 'complete 7', unknown: '' });

test('the same fact in several spellings', () => {
  const rows: [unknown, unknown][] = [
    [amount('0x10'), 16],
    [amount('-0x10'), undefined],
    [amount('Infinity'), undefined],
    [amount(true), undefined],
    [yes(' Enabled '), true],
    [yes(2), true],
    [yes(Number.NaN), undefined],
    [truth('yes', 'no', 'never')(1), undefined],
    [state('In Progress'), 'running'],
    [state('toString'), undefined],
    [state(7), 'done'],
    [texts(' a, b,,c '), ['a', 'b', 'c']],
    [texts([' x ', 3, null, {}, '']), ['x', '3']],
    [allTexts({}), []],
    [payload('{"a":1}'), { a: 1 }],
    [payload('[1]'), undefined],
    [instant('2026-01-01T00:00:00Z'), 1_767_225_600_000],
    [instant(' 12 '), 12],
    [instant('soon'), undefined],
    [compact({ a: undefined, b: null }), { b: null }],
    [compact(JSON.parse('{"a": 1, "__proto__": {"b": 2}}') as object), { a: 1 }],
  ];
  for (const [got, expected] of rows) assert.deepStrictEqual(got, expected);
});

/** Every way to choose among keys, alone and as a member of a table, must choose alike. */
test('each way to choose among the keys of a fact', () => {
  const folded = (value: unknown) => fold(value) || 'nothing';
  const rows: [(record: Record<string, unknown>) => unknown, Record<string, unknown>, unknown][] = [
    [firstUsable('userId ownerUserId', words), { user_id: 'a', userId: 'b' }, 'b'],
    [firstUsable('userId ownerUserId', words), { owner_user_id: ' a ', userId: ' ' }, 'a'],
    [firstUsable(['aB'], words), { a_b: 'x' }, undefined],
    [amountOf('n m'), { n: '12px', m: ' 7 ' }, 7],
    [amountOf('n m'), { m: 5, n: '12' }, 12],
    [firstUsable('on isOn', yes, true), { on: 'maybe', is_on: false }, false],
    [firstUsable('on isOn', yes, true), { on: 'maybe' }, true],
    [firstGiven('state status', folded), { status: 'ready', state: '' }, 'nothing'],
    [firstGiven('state status', folded), { status: 'ready', state: null }, 'ready'],
    [firstGiven('state status', folded), {}, 'nothing'],
    [firstTerm('state status', or(state, 'unknown')), { state: ' ', status: 'active' }, 'running'],
    [firstTerm('state status', or(state, 'unknown')), { state: 'odd', status: 'active' }, 'unknown'],
    [firstTerm('state status', or(state, 'unknown')), { state: {} }, 'unknown'],
    [ifAnySet('state status', folded), { state: '', status: 0 }, undefined],
    [ifAnySet('state status', folded), { state: '', status: 'ready' }, 'nothing'],
    [anySet('state status'), { state: '', status: 'no' }, true],
    [anySet('toString constructor'), {}, false],
  ];
  for (const [member, record, expected] of rows) {
    assert.deepStrictEqual(member(record), expected);
    const held: Record<string, unknown> = members({ member })(record);
    assert.deepStrictEqual(held, expected === undefined ? {} : { member: expected });
  }
});

test('a table of members, those of a fixed value among them', () => {
  const row = members({ rowId: 'rowId id' }, ({ rowId }) => (rowId === undefined ? null : { rowId }));
  const read = members(
    {
      type: always('a.sheet'),
      title: 'title name',
      owner: 'owner',
      rows: firstGiven('rows', listOf(row)),
      metadata: pinnedMetadata({ open: false }),
      free: metadata,
      raw,
    },
    ({ owner, title }) => ({ owner: owner ?? title }),
  );
  const sent = { name: 'Sheet', rows: [{ id: 1 }, {}, null], type: 'other', metadata: { open: true, a: 1 } };
  assert.deepStrictEqual(read(sent), {
    type: 'a.sheet',
    title: 'Sheet',
    owner: 'Sheet',
    rows: [{ rowId: '1' }],
    metadata: { open: false, a: 1 },
    free: { open: true, a: 1 },
    raw: sent,
  });
  assert.deepStrictEqual(read('text'), { type: 'a.sheet', rows: [], metadata: { open: false }, free: {}, raw: {} });
  assert.deepStrictEqual([filledRecord(read)({}), filledRecord(read)([1])], [undefined, undefined]);
});
