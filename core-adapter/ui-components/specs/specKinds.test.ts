import assert from 'node:assert/strict';
import test from 'node:test';
import { uiChartSpecExternalReference } from './chartSpec.ts';
import { readUiSpec } from './specKinds.ts';

const many = <T>(count: number, make: (at: number) => T) => Array.from({ length: count }, (_, at) => make(at));
const reads = (cases: readonly (readonly [object, boolean])[]) => {
  for (const [spec, wanted] of cases) {
    assert.equal(readUiSpec(spec) !== null, wanted, JSON.stringify(spec).slice(0, 300));
  }
};

test('a chart holds its data and leads nowhere', () => {
  const chart = (plan: object) => ({ kind: 'chart', vegaLite: { mark: 'bar', ...plan } });
  const $schema = 'https://vega.github.io/schema/vega-lite/v6.json';
  reads([
    [chart({ data: { name: 'dataRef' } }), true],
    [chart({ data: { values: many(2_000, () => 1) } }), true],
    [chart({ data: { values: many(2_001, () => 1) } }), false],
    [chart({ data: { values: [], name: 'x' } }), false],
    [chart({ data: { url: 'x.csv' } }), false],
    [chart({ layer: [{ data: { url: 'x.csv' } }] }), false],
    [chart({ layer: [{ data: { sequence: { start: 0, stop: 1e9 } } }] }), false],
    [chart({ data: { values: [{ sequence: 1, data: 2 }] } }), true],
    [chart({ layer: [{ mark: { type: 'image' } }] }), false],
    [chart({ data: { values: [{ type: 'image', files: 3 }] } }), true],
    [chart({ title: '//example.com/x' }), false],
    [chart({ config: { background: 'url(https://example.com)' } }), false],
    [chart({ title: 'Data: 2024' }), true],
    [chart({ layer: [{ $schema }] }), false],
  ]);
  assert.deepEqual(readUiSpec(chart({ $schema })), chart({}));
  assert.equal(uiChartSpecExternalReference({ layer: [{ mark: 'image' }] }), 'spec.layer[0].mark');
  assert.equal(uiChartSpecExternalReference({ mark: { type: 'image' } }), 'spec.mark');
});

test('a map lies where places can be', () => {
  const ring = [
    [0, 0],
    [1, 0],
    [1, 1],
    [0, 0],
  ];
  const place = (geometry: object, id?: unknown) => ({
    type: 'Feature',
    id,
    geometry,
    properties: { name: 'A', list: [] },
  });
  const point = place({ type: 'Point', coordinates: [8.5, 47.4] }, 'zurich');
  const map = (features: object[], change: object = {}) => ({
    kind: 'map',
    geojson: { type: 'FeatureCollection', features },
    style: {},
    viewport: { center: [8, 47], zoom: 5 },
    basemap: 'none',
    ...change,
  });
  reads([
    [map([point, place({ type: 'Polygon', coordinates: [ring] })]), true],
    [map([place({ type: 'Polygon', coordinates: [ring.slice(1)] })]), false],
    [map([place({ type: 'GeometryCollection', geometries: [] })]), false],
    [map([place({ type: 'Point', coordinates: [200, 0] })]), false],
    [map([], { viewport: { center: [8, 47], zoom: 22.5 } }), false],
    [map([], { viewport: { center: [8, 47], zoom: 5, bounds: null } }), false],
    [map([], { basemap: 'https://tiles.example.com' }), false],
  ]);
  const annotations = [
    { featureId: 'zurich', title: 'Here' },
    { featureId: 'zurich', lngLat: [8, 47], title: 'Both' },
    { featureId: 'gone', title: 'Nowhere' },
    { lngLat: [8, 47], title: 'There', index: 2 },
  ];
  const read = readUiSpec(map([point], { annotations, style: { fill: 'x', labelProperty: 'name' } }));
  assert.ok(read?.kind === 'map');
  assert.deepEqual(
    read.annotations?.map(({ title }) => title),
    ['Here', 'There'],
  );
  assert.deepEqual(read.style, { fill: 'accent', stroke: 'accent', marker: 'accent', labelProperty: 'name' });
  assert.deepEqual(read.geojson.features[0]?.properties, { name: 'A' });
});

test('forms and cards keep to their subset', () => {
  const field = { type: 'string', title: 'Name' };
  const form = (schema: object) => ({
    kind: 'form',
    schema: { type: 'object', properties: { name: field }, ...schema },
    submitActionIndex: 0,
  });
  const cards = (variant: string, count: number, body = 'Text') => ({
    kind: 'layout',
    variant,
    items: many(count, () => ({ body })),
  });
  reads([
    [form({ required: ['name'] }), true],
    [form({ required: ['other'] }), false],
    [form({ required: ['toString'] }), false],
    [form({ properties: {} }), false],
    [form({ properties: { name: { ...field, pattern: '(a+)+$' } } }), false],
    [cards('columns', 2), true],
    [cards('columns', 1), false],
    [cards('columns', 5), false],
    [cards('callout', 2), false],
    [cards('callout', 1, 'a < b and <https://example.com>'), true],
    [cards('callout', 1, '<img src=x onerror=alert(1)>'), false],
  ]);
  const choices = readUiSpec(form({ properties: { name: { ...field, enum: [{}, ...many(60, String)] } } }));
  assert.equal(choices?.kind === 'form' && choices.fields[0]?.enum?.length, 50);
});

const item = (id: string) => ({ id, text: 'Do it' });
const checklist = (change: object = {}) => ({
  kind: 'checklist',
  groups: [{ id: 'g', label: 'Group', items: [item('a')] }],
  progress: 'count',
  persist: false,
  ...change,
});
const step = (change: object = {}) => ({ id: 'one', title: 'One', body: 'Begin.', ...change });
const steps = (change: object = {}) => ({ kind: 'steps', items: [step()], mode: 'free', ...change });

test('entries that the model writes one by one are told apart', () => {
  const timeline = (entry: object, more: object = {}) => ({
    kind: 'timeline',
    items: [{ id: 'a', title: 'A', ...entry }],
    ...more,
  });
  const subjects = [
    { id: 'a', label: 'A' },
    { id: 'b', label: 'B' },
  ];
  const compare = (values: object, of = subjects) => ({
    kind: 'compare',
    subjects: of,
    rows: [{ key: 'price', label: 'Price', values }],
  });
  reads([
    [checklist(), true],
    [checklist({ persist: true }), true],
    [checklist({ persist: undefined }), false],
    [checklist({ groups: [{ id: 'g', label: 'G', items: [item('g')] }] }), false],
    [
      checklist({ groups: many(5, at => ({ id: `g${at}`, label: 'G', items: many(81, no => item(`${at}-${no}`)) })) }),
      false,
    ],
    [timeline({}), false],
    [timeline({ slot: 'Morning' }), true],
    [timeline({ slot: 'Morning', lane: 'none' }), false],
    [timeline({ at: '2026-02-30' }), true],
    [timeline({ day: 1, evidence: [32] }), false],
    [compare({ a: 1 }), true],
    [compare({ c: 1 }), false],
    [compare({ a: 1 }, subjects.slice(1)), false],
    [steps(), true],
    [steps({ items: [step({ body: 'a <b>tag</b>' })] }), false],
  ]);
});

test('a component inside another one brings its data, and keeps nothing', () => {
  const embedded = (embed: object) => steps({ items: [step({ embed })] });
  const table = { kind: 'table', columns: [{ key: 'a', label: 'A', type: 'number' }] };
  reads([
    [embedded(checklist()), true],
    [embedded(checklist({ persist: true })), false],
    [embedded(table), false],
    [embedded({ ...table, rows: [] }), true],
    [embedded({ kind: 'chart', vegaLite: { data: { name: 'dataRef' } } }), false],
    [embedded(steps()), false],
  ]);
  const child = (component: string, spec: object) => ({ component, fallbackText: 'Text', spec });
  const group = (children: object[]) => readUiSpec({ kind: 'group', layout: 'row', children });
  assert.equal(group([child('table', { ...table, rows: [] })]), null);
  const read = group([
    child('checklist', checklist({ persist: true })),
    child('steps', steps()),
    child('table', steps()),
  ]);
  assert.ok(read?.kind === 'group');
  assert.deepEqual(
    read.children.map(({ spec }) => spec?.kind ?? null),
    [null, 'steps', null],
  );
});
