import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  ASSISTANT_RUN_KERNEL_DELIVERABLE_CHECKS,
  ASSISTANT_RUN_KERNEL_TOOL_ERROR_REASON_CODES,
  ASSISTANT_RUN_KERNEL_TOOL_ERROR_TEMPLATES,
} from '../../../core-contracts/run-step-facts/kernel/kernelReadPlane.ts';
import {
  readAssistantRunKernelDeliverableVerification,
  readAssistantRunKernelToolDisplayTitle,
  readAssistantRunKernelToolErrorReason,
  readAssistantRunRemoteControlOffer,
} from './kernelCallFacts.ts';
import { readAssistantRunKernelToolCall, readAssistantRunKernelToolCalls } from './kernelToolCalls.ts';

const toolCallId = `agent_tool_call_${'1'.repeat(32)}`;
const started = { toolCallId, toolName: 'project.read_file' };
const bare = {
  ...started,
  arguments: null,
  argumentsOmitted: false,
  toolVersion: null,
  site: null,
  resultOutcome: null,
  refusalCode: null,
  refusal: null,
  sideEffectClass: null,
  sideEffectOutcome: null,
  createdAtMs: null,
  seq: null,
  ordinal: null,
  resultSummary: null,
  deliverable: null,
  provenanceId: null,
};
const lines = { zh: '完成', en: 'Done' };
const nodeId = `device_node_${'2'.repeat(32)}`;
const offer = { nodeId, deviceName: null, conversationId: null, where: 'desktop_thread_switch' };
const refusal = { code: 'auth_required', toolName: 'other.tool' };
const ssh = {
  v: 1,
  tool: 'ssh.exec',
  state: 'completed',
  host: null,
  port: null,
  user: null,
  reasonCode: null,
  message: null,
};
const vpn = {
  v: 1,
  tool: 'vpn.status',
  state: 'status',
  provider: null,
  profile: null,
  choices: [],
  reasonCode: null,
  message: null,
};
const binary = {
  v: 1,
  state: 'error',
  file: null,
  architectures: [],
  signature: null,
  linkedLibraryCount: null,
  entitlementCount: null,
  urlHitCount: null,
  reportPath: null,
  reasonCode: 'broken',
  message: null,
};
const dependency = { v: 1, tool: 'file.convert', missing: [] };
const [templateKey] = ASSISTANT_RUN_KERNEL_TOOL_ERROR_TEMPLATES;
const [reasonCode] = ASSISTANT_RUN_KERNEL_TOOL_ERROR_REASON_CODES;
const template = { templateKey, values: { name: 'a.txt', size: 0 } };
const errorReason = { code: reasonCode, routed: false, text: lines };
const target = { kind: 'file', path: 'a.txt', scope: 'workspace' };
const ok = { resultOutcome: 'ok' };
const failed = { resultOutcome: 'tool_error' };

test('a row of a tool call', () => {
  const rows: [sent: object, read: object | null][] = [
    [{}, {}],
    [{ toolCallId: 'call 1' }, null],
    [{ toolName: null, tool_name: 'web.search' }, null],
    [{ tool_name: 'web.search' }, {}],
    [
      { arguments: ['a'], tool_version: 'a'.repeat(64), created_at: '1970-01-01T00:00:01Z', seq: 0, ordinal: 0 },
      { arguments: ['a'], toolVersion: 'a'.repeat(64), createdAtMs: 1_000, seq: 0 },
    ],
    [{ createdAt: null, created_at: '1970-01-01T00:00:01Z' }, {}],
    [{ arguments: ['a'], argumentsOmitted: true }, { argumentsOmitted: true }],
    [{ refusal }, { refusalCode: refusal.code }],
    [{ refusal: { code: 'newer' }, refusal_code: 'needs_device' }, { refusalCode: 'needs_device' }],
    // What comes of a call is told when it has settled.
    [{ resultSummary: lines, resultState: 'verified', remoteControlOffer: offer, actualTarget: target }, {}],
    [
      { result_outcome: 'ok', resultSummary: lines, resultState: 'newer', remoteControlOffer: offer },
      { ...ok, resultSummary: lines, resultState: 'result_pending', remoteControlOffer: offer },
    ],
    [
      { ...ok, resultSummary: { ...lines, fr: 'Fini' }, resultState: null, actualTarget: target },
      { ...ok, actualTarget: target },
    ],
    [
      { ...ok, resultState: 'failed', actualTarget: target, actionResult: { intent: 'open', state: 'opened' } },
      {
        ...ok,
        resultState: 'opened',
        actualTarget: target,
        actionResult: {
          intent: 'open',
          requestedTarget: null,
          actualTarget: null,
          executionSite: null,
          state: 'opened',
          observedAtMs: null,
        },
      },
    ],
    [
      { toolName: 'ssh.exec', vpn, ssh },
      { toolName: 'ssh.exec', ssh },
    ],
    [
      { toolName: 'vpn.status', vpn, ssh },
      { toolName: 'vpn.status', vpn },
    ],
    [{ binary }, {}],
    [
      { toolName: 'binary.inspect', binary },
      { toolName: 'binary.inspect', binary },
    ],
    [
      { ...failed, toolName: 'file.convert', dependency, errorReason, ...template },
      { ...failed, toolName: 'file.convert', dependency, errorReason, toolErrorTemplate: template },
    ],
    [
      { ...ok, toolName: 'file.convert', dependency, errorReason, ...template },
      { ...ok, toolName: 'file.convert' },
    ],
    [{ ...failed, templateKey, values: { ['x'.repeat(41)]: 1, name: 'a' } }, failed],
    [{ ...failed, dependency }, failed],
  ];
  for (const [sent, read] of rows) {
    const row = { ...started, ...sent };
    assert.deepEqual(readAssistantRunKernelToolCall(row), read && { ...bare, ...read }, JSON.stringify(sent));
  }
  const own = { ...refusal, toolName: started.toolName };
  assert.equal(readAssistantRunKernelToolCall({ ...started, refusal: own })?.refusal?.code, refusal.code);
});

test('files belong to the tool that did the work', () => {
  const media = { tool: 'media.convert', more: [1] };
  const fileConvert = { anything: 1 };
  const invoke = { toolName: 'tool.invoke', arguments: { name: 'media.convert' } };
  const rows: [sent: object, kept: object][] = [
    [{ ...ok, toolName: 'media.convert', media, fileConvert }, { media }],
    [{ ...ok, ...invoke, media }, { media }],
    [{ ...ok, ...invoke, argumentsOmitted: true, media }, {}],
    [{ ...failed, ...invoke, media }, {}],
    [{ ...ok, toolName: 'media.probe', media }, {}],
    [{ ...failed, toolName: 'file.convert', fileConvert }, { fileConvert }],
    [{ toolName: 'file.convert', fileConvert }, {}],
  ];
  for (const [sent, kept] of rows) {
    const {
      media: _ = null,
      fileConvert: __ = null,
      ...read
    } = { ...readAssistantRunKernelToolCall({ ...started, ...sent }) };
    assert.deepEqual(
      readAssistantRunKernelToolCall({ ...started, ...sent }),
      { ...read, ...kept },
      JSON.stringify(sent),
    );
  }
});

test('of several rows of a call the first counts', () => {
  const other = { ...started, toolCallId: toolCallId.replace('1', '2') };
  const rows = [started, null, other, { ...started, ...ok }];
  const read = readAssistantRunKernelToolCalls(rows);
  assert.deepEqual(
    read.map(row => [row.toolCallId, row.resultOutcome]),
    [
      [toolCallId, null],
      [other.toolCallId, null],
    ],
  );
  assert.deepEqual(readAssistantRunKernelToolCalls({ toolCalls: rows }), read);
  assert.deepEqual(readAssistantRunKernelToolCalls({ toolCalls: {} }), []);
});

test('a verified deliverable keeps the checks and gaps that read', () => {
  const [name] = ASSISTANT_RUN_KERNEL_DELIVERABLE_CHECKS;
  const gap = { path: 'a.html', code: 'link_broken', text: lines };
  const sent = {
    status: 'failed',
    path: '',
    kind: 'newer',
    sha256: 'a'.repeat(64),
    bytes: -1,
    checks: [
      { name, state: 'passed', reason: 'a b' },
      { name: 'newer', state: 'passed' },
    ],
    gaps: [gap, { ...gap, text: { en: 'Done' } }, { ...gap, text: { ...lines, en: 'Two\nlines' } }],
  };
  assert.deepEqual(readAssistantRunKernelDeliverableVerification(sent), {
    status: 'failed',
    path: null,
    kind: null,
    sha256: 'a'.repeat(64),
    bytes: null,
    checks: [{ name, state: 'passed', reason: null }],
    gaps: [gap],
  });
  assert.equal(readAssistantRunKernelDeliverableVerification({ ...sent, status: 'unknown' }), null);
  const toolName = 'deliverable.verify';
  assert.equal(
    readAssistantRunKernelToolCall({ ...started, toolName, deliverable: sent })?.deliverable?.status,
    'failed',
  );
});

test('lines and offers read whole or not at all', () => {
  const long = '😀'.repeat(160);
  assert.deepEqual(readAssistantRunKernelToolErrorReason({ ...errorReason, text: { zh: ' 完成\n', en: long } }), {
    ...errorReason,
    text: { zh: '完成', en: long },
  });
  for (const more of [
    { text: { ...lines, fr: 'Fini' } },
    { text: { ...lines, en: `${long}!` } },
    { text: { ...lines, en: 'Two\nlines' } },
    { routed: 1 },
    { newer: 1 },
  ]) {
    assert.equal(readAssistantRunKernelToolErrorReason({ ...errorReason, ...more }), null, JSON.stringify(more));
  }
  assert.deepEqual(readAssistantRunKernelToolDisplayTitle(lines), lines);
  assert.equal(readAssistantRunKernelToolDisplayTitle({ ...lines, zh: ' ' }), null);

  const { deviceName: _, conversationId: __, ...least } = offer;
  assert.deepEqual(readAssistantRunRemoteControlOffer(least), offer);
  const named = { ...offer, deviceName: ' My Mac', conversationId: 'c:1@x' };
  assert.deepEqual(readAssistantRunRemoteControlOffer(named), named);
  for (const more of [
    { deviceName: '   ' },
    { deviceName: 'a\tb' },
    { deviceName: 'x'.repeat(81) },
    { conversationId: 'a/b' },
    { where: 'web' },
    { newer: 1 },
  ]) {
    assert.equal(readAssistantRunRemoteControlOffer({ ...offer, ...more }), null, JSON.stringify(more));
  }
});
