import assert from 'node:assert/strict';
import test from 'node:test';
import {
  evaluateUiExprV1,
  parseUiExprV1,
  UiExprBudgetErrorV1,
  type UiExprValue,
  uiExprOrderV1,
} from './calcExpression.ts';
import { formatUiNumberV1 } from './calcNumber.ts';
import { parseUiTemplateV1, renderUiTemplateV1 } from './calcTemplate.ts';

const scope = new Map<string, UiExprValue>([
  ['a', 4],
  ['none', null],
]);
const row = new Map<string, UiExprValue>([['price', 2.5]]);

function resultOf(source: string): UiExprValue | string {
  const parsed = parseUiExprV1(source);
  return parsed.ok ? evaluateUiExprV1(parsed.ast, scope, row) : parsed.error;
}

test('formulas give the same digits everywhere', () => {
  for (const [source, value] of [
    ['0.1 + 0.2', 0.3],
    ['0.1 + 0.2 == 0.3', 1],
    ['ceil((0.1 + 0.2) * 10)', 3],
    ['2^3^2', 512],
    ['-2^2', -4],
    ['2^-1', 0.5],
    ['-7 % 3', -1],
    ['10 / 0', null],
    ['10 % 0', null],
    ['0^-1', null],
    ['(-8)^(1/3)', null],
    ['1e308 * 10', null],
    ['(1 < 2) < 3', 1],
    ['0 && (1/0)', 0],
    ['1 || x', 1],
    ['x && 1', null],
    ['!none', null],
    ['if(none, 1, 2)', null],
    ['if(0, 1/0, 2)', 2],
    ['round(-2.5)', -2],
    ['round(2.5)', 3],
    ['round(1.2345, 2)', 1.23],
    ['round(a, 7)', null],
    ['round(a, 1.5)', null],
    ['sum(a, 1, row.price)', 7.5],
    ['max(row.nothing, 1)', null],
    ['-0', 0],
    ['1.7976931348623157e308 + 0', null],
    ['constructor', null],
    ['.5 + 1.', 1.5],
  ] as const) {
    assert.equal(resultOf(source), value, source);
  }
  assert.ok(Object.is(resultOf('0 * -1'), 0));
});

test('what is no formula is refused with its reason', () => {
  for (const [source, error] of [
    ['', 'expression length out of range'],
    [`${'1'.repeat(20)} ${' '.repeat(240)}`, 'expression length out of range'],
    ['1'.repeat(33), 'invalid number'],
    ['2x', 'invalid number'],
    ['1e', 'invalid number'],
    ['1e999', 'number out of range'],
    ['a'.repeat(65), 'name too long'],
    ['a = 1', 'unexpected character'],
    ['a\n+1', 'unexpected character'],
    ['a["b"]', 'unexpected character'],
    [`1${'+1'.repeat(64)}`, 'too many tokens'],
    [`1${'+1'.repeat(32)}`, 'too many nodes'],
    [`${'('.repeat(13)}1${')'.repeat(13)}`, 'nesting too deep'],
  ] as const) {
    assert.equal(resultOf(source), error, source);
  }
  for (const source of [
    '1 < 2 < 3',
    'min()',
    'if(1, 2)',
    'alert(1)',
    'constructor(1)',
    'a.b',
    'row.',
    '1 2',
    '(1',
    'a b',
  ]) {
    assert.equal(parseUiExprV1(source).ok, false, source);
  }
  assert.deepEqual(parseUiExprV1('b + row.x * a + b'), {
    ...parseUiExprV1('b + row.x * a + b'),
    refs: ['b', 'a'],
    rowFields: ['x'],
    nodes: 7,
  });
});

test('a budget is shared and ends the work', () => {
  const parsed = parseUiExprV1('1 + 1');
  assert.ok(parsed.ok);
  const budget = { remaining: 4 };
  assert.equal(evaluateUiExprV1(parsed.ast, scope, null, budget), 2);
  assert.throws(() => evaluateUiExprV1(parsed.ast, scope, null, budget), UiExprBudgetErrorV1);
});

test('values are computed after what they need, and a ring is found', () => {
  const order = (deps: Record<string, string[]>) => uiExprOrderV1(new Map(Object.entries(deps)));
  assert.deepEqual(order({ a: ['b', 'leaf'], b: [], c: ['a'] }), { order: ['b', 'a', 'c'] });
  assert.deepEqual(order({ a: ['a'] }), { cycle: ['a', 'a'] });
  assert.deepEqual(order({ z: ['a'], a: ['b'], b: ['a'] }), { cycle: ['a', 'b', 'a'] });
});

test('numbers are written alike on every device', () => {
  for (const [value, format, text] of [
    [null, 'percent', '—'],
    [0.125, 'percent', '12.5%'],
    [-0.00001, 'percent', '0%'],
    [-0.0001, 'fixed:2', '0.00'],
    [2, 'fixed:0', '2'],
    [12.5, 'currency:EUR', '12.50 EUR'],
    [1536, 'bytes', '1.5 KB'],
    [1023.6, 'bytes', '1024 B'],
    [-2048, 'bytes', '-2.0 KB'],
    [2.5, null, '2.5'],
    [100, 'other', '100'],
    [1 / 3, undefined, '0.333333'],
    [1e30, null, '1e+30'],
  ] as const) {
    assert.equal(formatUiNumberV1(value, format), text);
  }
});

test('templates hold names and nothing else', () => {
  for (const [template, text] of [
    ['{{a}} is {a}', '{a} is [a]'],
    ['{output:3}{none}', '[output:3]—'],
    ['{a', 'unbalanced {'],
    ['a}', 'unbalanced }'],
    ['{output:4}', 'invalid placeholder'],
    ['{a + 1}', 'invalid placeholder'],
    ['a\u0007', 'control characters'],
    ['{a}'.repeat(129), 'too many placeholders'],
    ['', 'template length out of range'],
  ] as const) {
    const read = parseUiTemplateV1(template);
    const lookup = (name: string) => (name === 'none' ? null : `[${name}]`);
    assert.equal(read.ok ? renderUiTemplateV1(read.parts, lookup) : read.error, text);
  }
});
