import assert from 'node:assert/strict';
import test from 'node:test';
import { UI_COMPONENT_LIMITS, UI_COMPONENT_V11_READ_LIMITS } from '../../core-contracts/ui-components/limits.ts';
import { readUiComponentEnvelope, withSendButton } from './envelope.ts';
import { readUiSandbox } from './sandbox.ts';
import { jsonWithin } from './specs/forms.ts';
import { readActionRefs, readDataRef, readEvidenceRefs } from './specs/references.ts';

const columns = [{ key: 'name', label: 'Name', type: 'text' }];
const sent = {
  version: 1,
  tier: 'spec',
  component: 'table',
  componentId: 'c:1',
  fallbackText: 'A table',
  dataRef: { kind: 'inline' },
  spec: { kind: 'table', columns, rows: [{ name: 'a', deep: {} }] },
};

test('an envelope stands on its identity and its fallback text', () => {
  assert.deepEqual(
    readUiComponentEnvelope({ ...sent, title: 'a\nb', size: 'huge', placement: { afterParagraph: 501 } }),
    {
      version: 1,
      tier: 'spec',
      component: 'table',
      componentId: 'c:1',
      dataRef: { kind: 'inline', ref: null, range: null },
      evidenceRefs: [],
      actionRefs: [],
      fallbackText: 'A table',
      size: null,
      title: null,
      placement: null,
      spec: { kind: 'table', columns: [{ ...columns[0], align: null, format: null }], rows: [{ name: 'a' }] },
      sandbox: null,
    },
  );
  for (const change of [
    { fallbackText: ' A table' },
    { fallbackText: '' },
    { version: 2 },
    { tier: 'other' },
    { componentId: '..' },
    { component: undefined },
  ]) {
    assert.equal(readUiComponentEnvelope({ ...sent, ...change }), null, JSON.stringify(change));
  }
  const title = 'x'.repeat(UI_COMPONENT_LIMITS.titleChars + 1);
  for (const change of [
    { component: 'chart' },
    { tier: 'registry' },
    { spec: { kind: 'toString' } },
    { title, spec: 5 },
  ]) {
    assert.equal(readUiComponentEnvelope({ ...sent, ...change })?.spec, null, JSON.stringify(change));
  }
});

const followup = { kind: 'followup', ref: 'c:1', label: 'Send', template: 'Take {count}\t\n' };
const link = { kind: 'link', ref: 'https://example.org/a' };

test('a follow-up acts on its own component only', () => {
  const actionsOf = (change: object) => readUiComponentEnvelope({ ...sent, ...change })?.actionRefs;
  const both = [{ ...link, label: null }, followup];
  assert.deepEqual(actionsOf({ actionRefs: [link, followup] }), both);
  assert.deepEqual(actionsOf({ actionRefs: [link, followup], tier: 'registry' }), []);
  assert.deepEqual(actionsOf({ actionRefs: [link, { ...followup, ref: 'c:2' }] }), []);
  assert.deepEqual(actionsOf({ actionRefs: [link], tier: 'registry' })?.length, 1);

  const calc = { kind: 'calc', followupActionIndex: 0 };
  assert.equal(withSendButton(calc, readActionRefs([followup])), calc);
  assert.deepEqual(withSendButton(calc, readActionRefs([link])), { kind: 'calc' });
});

test('one action that does not read takes all along, as their places are their names', () => {
  const longLabel = 'x'.repeat(UI_COMPONENT_LIMITS.actionLabelChars + 1);
  for (const [actions, kept] of [
    [[link, { kind: 'explode', ref: 'x' }], 0],
    [[link, { kind: 'link', ref: 'http://example.org' }], 0],
    [[{ ...link, label: longLabel }], 1],
    [[{ ...followup, label: longLabel }], 0],
    [[{ ...followup, template: 'a\r' }], 0],
    [[{ ...followup, template: 'x'.repeat(UI_COMPONENT_V11_READ_LIMITS.followupTemplateChars + 1) }], 0],
    [[{ ...followup, more: 1 }], 0],
    [Array.from({ length: UI_COMPONENT_LIMITS.actionRefs + 1 }, () => link), 0],
    ['none', 0],
  ] as const) {
    assert.equal(readActionRefs(actions).length, kept, JSON.stringify(actions).slice(0, 80));
  }
});

test('references to data and evidence', () => {
  const range = { from: 1, to: 2 };
  for (const [value, reads] of [
    [{ kind: 'inline', ref: null }, false],
    [{ kind: 'document', ref: 'd1' }, false],
    [{ kind: 'document', ref: 'd1', range }, true],
    [{ kind: 'dataset', ref: 'd1' }, true],
    [{ kind: 'dataset', ref: 'd1', range: null }, false],
    [{ kind: 'dataset', ref: '../x' }, false],
    [{ kind: 'constructor', ref: 'x' }, false],
  ] as const) {
    assert.equal(readDataRef(value) !== null, reads, JSON.stringify(value));
  }
  const { evidenceRefs } = UI_COMPONENT_LIMITS;
  const good = Array.from({ length: evidenceRefs + 2 }, (_, at) => ({ kind: 'event', ref: `e${at}` }));
  assert.deepEqual(readEvidenceRefs([{ kind: 'event', ref: 'a\nb' }, 5, ...good]), good.slice(0, evidenceRefs));
});

test('a widget names its document, and needs only what it may use', () => {
  const widget = {
    artifactId: 'a1',
    artifactVersionId: 'v1',
    contentHash: 'a'.repeat(64),
    byteLength: 10,
    csp: 'vesk-ui-sandbox-v1',
    protocol: 'vesk-ui-sandbox/1',
    allowedLibs: ['d3@7.9.0'],
    needs: ['d3', 'd3'],
    contentHeight: 100_001,
  };
  const { contentHeight: _, ...rest } = widget;
  assert.deepEqual(readUiSandbox(widget), { ...rest, needs: [], autoHeight: false });
  assert.equal(readUiSandbox({ ...widget, allowedLibs: ['evil@1.0.0'] }), null);
  assert.equal(readUiSandbox({ ...widget, contentHash: 'A'.repeat(64) }), null);
  const shown = { ...sent, tier: 'sandbox', sandbox: widget };
  assert.equal(readUiComponentEnvelope(shown)?.sandbox, null);
  assert.ok(readUiComponentEnvelope({ ...shown, component: 'widget' })?.sandbox);
});

test('a value is measured without being written out', () => {
  for (const [value, size, depth, fits] of [
    ['abc', 5, 0, true],
    ['abc', 4, 0, false],
    [[['x']], 50, 2, true],
    [[['x']], 50, 1, false],
    [{ a: 1 }, 16, 1, true],
    [{ a: 1 }, 15, 1, false],
    [Number.NaN, 50, 1, false],
    [new Date(0), 50, 1, false],
    [[undefined], 50, 1, false],
  ] as const) {
    assert.equal(jsonWithin(value, size, depth), fits, `${JSON.stringify(value)} ${size} ${depth}`);
  }
});
