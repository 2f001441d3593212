import assert from 'node:assert/strict';
import test from 'node:test';
import { evaluateUiCalcV11, normalizeUiCalcInputV11, renderUiFollowupTextV11, uiCalcEvaluableV11 } from './calc.ts';
import { readCalcInput, readCalcSpec } from './calcSpec.ts';

const people = { id: 'people', label: 'People', kind: 'stepper', default: 4, min: 1, max: 12, step: 1 };
const calc = {
  kind: 'calc',
  inputs: [people, { id: 'tip', label: 'Tip', kind: 'toggle', default: 1 }],
  derived: [
    { id: 'each', label: 'Each', expr: 'total / people', format: 'currency:EUR' },
    { id: 'total', label: 'Total', expr: '90 * if(tip, 1.1, 1)' },
  ],
  rows: [
    { dish: 'Soup', grams: 150 },
    { dish: 'Bread', grams: null },
  ],
  outputs: [
    { kind: 'text', title: 'Bill', template: 'Each pays {each}.' },
    {
      kind: 'table',
      columns: [
        { key: 'dish', label: 'Dish', field: 'dish' },
        { key: 'g', label: 'Weight', expr: 'row.grams * people' },
      ],
    },
  ],
  copy: { label: 'Copy', template: '{output:0}\n{output:1}\n{output:3}' },
};
const read = (change: object = {}) => readCalcSpec({ ...calc, ...change });

test('a calculator computes from what was set', () => {
  const spec = read();
  assert.ok(spec && uiCalcEvaluableV11(spec));
  const { values, outputs, copyText } = evaluateUiCalcV11(spec, { people: 3, tip: false });
  assert.deepEqual(values, { people: 3, tip: 0, total: 90, each: 30 });
  assert.deepEqual(outputs, [
    { kind: 'text', text: 'Each pays 30.00 EUR.' },
    {
      kind: 'table',
      rows: [
        { dish: 'Soup', g: 450 },
        { dish: 'Bread', g: null },
      ],
    },
  ]);
  assert.equal(copyText, 'Each pays 30.00 EUR.\nDish\tWeight\nSoup\t450\nBread\t—\n—');
});

test('what can never be computed is known before', () => {
  const { derived } = calc;
  for (const [change, evaluable] of [
    [{}, true],
    [{ inputs: [people, people] }, false],
    [{ derived: [{ ...derived[0], expr: 'each' }] }, false],
    [
      {
        derived: [
          { id: 'a', label: 'A', expr: 'b' },
          { id: 'b', label: 'B', expr: 'a' },
        ],
      },
      false,
    ],
    [{ derived: [...derived, { id: 'x', label: 'X', expr: 'row.grams' }] }, false],
    [{ derived: [...derived, { id: 'x', label: 'X', expr: '1 +' }] }, false],
    [{ rows: undefined }, false],
    [{ outputs: [{ kind: 'text', template: '{unknown}' }] }, false],
  ] as const) {
    const spec = read(change);
    assert.ok(spec, JSON.stringify(change));
    assert.equal(uiCalcEvaluableV11(spec), evaluable, JSON.stringify(change));
  }
});

test('unfit parts refuse a calculator', () => {
  const columns = [{ key: 'a', label: 'A', field: 'dish' }];
  for (const change of [
    { inputs: [{ ...people, id: 'row' }] },
    { derived: [{ id: 'a', label: 'A', expr: '' }] },
    { rows: [{ list: [] }] },
    { outputs: [{ kind: 'table', columns: [{ key: 'a', label: 'A' }] }] },
    { outputs: [{ kind: 'table', columns: [{ ...columns[0], expr: '1' }] }] },
    { outputs: [{ kind: 'chart', columns, vegaLite: { data: { values: [] } } }] },
    { outputs: [{ kind: 'chart', columns, vegaLite: { mark: { type: 'image' } } }] },
    { outputs: [{ kind: 'chart', columns, vegaLite: { layer: [{ data: { sequence: { start: 0, stop: 1e9 } } }] } }] },
    { followupActionIndex: 8 },
  ]) {
    assert.equal(read(change), null, JSON.stringify(change));
  }
  const endless = JSON.parse(`${'['.repeat(50_000)}${']'.repeat(50_000)}`);
  assert.equal(read({ outputs: [{ kind: 'chart', columns, vegaLite: { layer: endless } }] }), null);
  assert.equal(readCalcSpec({ ...calc, followupActionIndex: 0 }, true), null);
  const chart = { kind: 'chart', columns, vegaLite: { mark: 'bar', data: { name: 'calc' } } };
  assert.deepEqual(read({ outputs: [chart] })?.outputs, [chart]);
});

const slider = { id: 'a', label: 'A', kind: 'slider', default: 0, min: 0, max: 10 };
const options = [
  { value: 1, label: 'One' },
  { value: 2, label: 'Two' },
];

test('the fields of an input fit together', () => {
  for (const [input, reads] of [
    [slider, true],
    [{ ...slider, max: undefined }, false],
    [{ ...slider, max: 0 }, false],
    [{ ...slider, default: 11 }, false],
    [{ ...slider, step: 0 }, false],
    [{ ...slider, kind: 'number', options }, false],
    [{ id: 'a', label: 'A', kind: 'select', default: 2, options }, true],
    [{ id: 'a', label: 'A', kind: 'select', default: 3, options }, false],
    [{ id: 'a', label: 'A', kind: 'select', default: 1, options: [options[0], options[0]] }, false],
    [{ id: 'a', label: 'A', kind: 'toggle', default: 2 }, false],
  ] as const) {
    assert.equal(readCalcInput(input) !== null, reads, JSON.stringify(input));
  }
});

test('what a control says becomes a value of its input', () => {
  for (const [change, raw, value] of [
    [{ step: 3 }, 10, 9],
    [{ step: 4 }, 10, 10],
    [{ step: 0.1 }, 0.30000004, 0.3],
    [{}, -5, 0],
    [{ default: 5 }, 'text', 5],
    [{ default: 5 }, Number.NaN, 5],
    [{ kind: 'number', step: 3 }, 4, 4],
    [{ kind: 'number', min: 2, default: 3 }, true, 2],
  ] as const) {
    assert.equal(
      normalizeUiCalcInputV11(readCalcInput({ ...slider, ...change } as object)!, raw),
      value,
      JSON.stringify(change),
    );
  }
});

test('a follow-up is written with its values', () => {
  const formats = new Map([['each', 'currency:EUR']]);
  const values = { each: 3, tip: true, note: 'thanks' };
  assert.equal(renderUiFollowupTextV11('{each} {tip} {note} {gone}', values, formats), '3.00 EUR true thanks —');
  assert.equal(renderUiFollowupTextV11('{', values), null);
});
