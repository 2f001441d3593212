import assert from 'node:assert/strict';
import test from 'node:test';
import { readUiComponentExport, readUiComponentExportList, uiComponentExportRequestBody } from './componentExports.ts';
import {
  buildUiWidgetThemeApply,
  readUiWidgetFrameMessage,
  uiWidgetFontStack,
  uiWidgetLinkAllowed,
  uiWidgetTokenValueOk,
} from './widgetProtocol.ts';
import { readUiSandboxComponentState, readUiSandboxStateMessage } from './widgetState.ts';

const from = { protocol: 'vesk-ui-sandbox/1', componentId: 'w' };
const prompt = { ...from, type: 'prompt.send', text: ' Go on ' };

test('a widget can ask for a message and a link, and for nothing else', () => {
  for (const [message, read] of [
    [prompt, { kind: 'prompt', text: 'Go on' }],
    [{ ...prompt, text: '  ' }, null],
    [{ ...prompt, text: ` ${'x'.repeat(1_000)}` }, null],
    [{ ...prompt, componentId: 'other' }, null],
    [{ ...prompt, protocol: 'vesk-ui-sandbox/2' }, null],
    [{ ...prompt, more: 1 }, null],
    [
      { ...from, type: 'link.open', url: 'https://example.com/a' },
      { kind: 'link', url: 'https://example.com/a' },
    ],
    [{ ...from, type: 'eval', text: 'alert(1)' }, null],
    ['prompt', null],
  ] as const) {
    assert.deepEqual(readUiWidgetFrameMessage(message, 'w'), read, JSON.stringify(message));
  }
  for (const [url, isFine] of [
    ['https://a', true],
    ['http://example.com', false],
    ['https://me@example.com', false],
    ['https://exa mple.com', false],
    [`https://a/${'x'.repeat(2_048)}`, false],
    ['javascript:alert(1)//https://', false],
  ] as const) {
    assert.equal(uiWidgetLinkAllowed(url), isFine, url);
  }
});

test('a widget gets the looks of the window, and no other text', () => {
  for (const [name, value, isFine] of [
    ['--w-bg', 'rgb(0 10 255)', true],
    ['--w-bg', 'rgb(0 10 255 / .5)', true],
    ['--w-bg', 'rgb(0, 10, 255)', false],
    ['--w-bg', 'rgb(0 10 256)', false],
    ['--w-bg', 'rgb(0 010 25)', false],
    ['--w-bg', 'rgb(0 10 25 / 1.0)', false],
    ['--w-gap', '999.99px', true],
    ['--w-gap', '1000px', false],
    ['--w-gap', '0px', true],
    ['--w-fw-strong', '450', false],
    ['--w-ease', 'cubic-bezier(0.4, 0,-0.2,1)', true],
    ['--w-ease', 'url(x)', false],
    ['--other', '1px', false],
  ] as const) {
    assert.equal(uiWidgetTokenValueOk(name, value), isFine, `${name}: ${value}`);
  }
  const families = `'Noto Sans', Arial, my_font, sans-serif`;
  assert.equal(uiWidgetFontStack(families), '"Noto Sans", Arial, sans-serif');
  assert.equal(uiWidgetFontStack('my_font'), null);
  const theme = {
    mode: 'dark',
    motion: 'full',
    contrast: 'normal',
    tokens: { '--w-gap': '4px', '--w-bg': 'red', x: '1' },
  };
  assert.deepEqual(buildUiWidgetThemeApply('w', theme).tokens, { '--w-gap': '4px' });
});

const asked = { runId: 'r', componentId: 'w' };

test('what a widget keeps is plain and its own', () => {
  const save = { ...from, type: 'state.save', requestId: 'q1', state: null as unknown };
  const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)]);
  for (const [message, reads] of [
    [save, true],
    [{ ...save, state: nested(16) }, true],
    [{ ...save, state: nested(17) }, false],
    [{ ...save, state: new Map() }, false],
    [{ ...save, componentId: 'x' }, false],
    [{ ...save, type: 'state.load' }, false],
  ] as const) {
    assert.equal(readUiSandboxStateMessage(message, 'w') !== null, reads, JSON.stringify(message));
  }
  const held = { type: 'ui_component_state', ...asked, revision: 2, byteLength: 9, updatedAt: '2026-05-01T10:00:00Z' };
  const state = { kind: 'sandbox', data: { at: 3 } };
  assert.deepEqual(readUiSandboxComponentState({ ...held, state }, asked)?.data, { at: 3 });
  for (const change of [
    { revision: 0 },
    { updatedAt: null },
    { state: { ...state, more: 1 } },
    { runId: 'x' },
    { state: null },
  ]) {
    assert.equal(readUiSandboxComponentState({ ...held, state, ...change }, asked), null, JSON.stringify(change));
  }
});

const sha = 'a'.repeat(64);
const script = { role: 'runtime', sha256: sha, integrity: 'sha256-AAAA' };
const tool = {
  type: 'ui_component_export',
  exportId: 'e1',
  ...asked,
  componentKind: 'calc',
  title: 'Costs',
  artifactId: 'a',
  artifactVersionId: 'v',
  fileName: 'Costs.html',
  contentType: 'text/html; charset=utf-8',
  contentDigest: sha,
  byteLength: 10,
  selfContained: true,
  stateRevision: 0,
  scripts: [script],
  createdAt: '2026-05-01T10:00:00Z',
  provenance: { kind: 'user', inputs: ['r'], transforms: ['ui_component_export'] },
};
const deliverable = {
  artifactId: 'a',
  artifactVersionId: 'v',
  category: 'other',
  categoryDir: 'Other',
  fileName: 'Costs.html',
  contentType: 'text/html',
  contentDigest: sha,
  byteLength: 10,
  selfContained: true,
};
const destination = {
  rootKind: 'artifacts_library',
  category: 'other',
  categoryDir: 'Other',
  fileName: 'Costs.html',
  onNameTaken: 'rename_file',
};
const landing = {
  location: 'artifacts_library',
  deviceNodeId: `device_node_${'0'.repeat(32)}`,
  destination,
  deliverable,
};

test('a saved tool is whole, or none', () => {
  const answer = { ...tool, instruction: landing, replay: false };
  const read = readUiComponentExport(answer, { expected: asked });
  assert.equal(read?.instruction?.location, 'artifacts_library');
  assert.equal(read?.values, null);
  const overwriting = { ...landing, destination: { ...destination, onNameTaken: 'overwrite' } };
  assert.equal(readUiComponentExport({ ...answer, instruction: overwriting })?.instruction, null);
  for (const change of [
    { contentType: 'text/html' },
    { selfContained: false },
    { scripts: Array.from({ length: 33 }, () => script) },
    { values: { a: 'x' } },
    { fileName: '../Costs.html' },
    { runId: 'other' },
    { instruction: undefined },
  ]) {
    const sent = JSON.parse(JSON.stringify({ ...answer, ...change }));
    assert.equal(readUiComponentExport(sent, { expected: asked }), null, JSON.stringify(change).slice(0, 60));
  }
  const list = { type: 'ui_component_export_list', ...asked, exports: [tool, { ...tool, replay: true }, 5] };
  assert.equal(readUiComponentExportList(list, asked)?.length, 1);
});

test('a save sends what was set, and nothing more', () => {
  const values = { a: 1, b: true, c: 'x', '1d': 2, e: Number.NaN };
  assert.deepEqual(uiComponentExportRequestBody({ values, deviceNodeId: 'x' }), { values: { a: 1, b: true } });
  assert.deepEqual(uiComponentExportRequestBody({}), {});
});
