import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  approvalFacts,
  assistantRunToolNetworkOfPolicyId,
  capabilityFacts,
  commandFacts,
  deviceFacts,
  readAssistantRunToolAppCounts,
  readAssistantRunToolDocumentFacts,
  readAssistantRunToolLayoutProbe,
  readAssistantRunToolPreviewProbe,
  readAssistantRunToolReadCoverage,
  readAssistantRunToolReadRange,
  readAssistantRunToolScreenshotOutcome,
  webFacts,
} from './toolFacts.ts';

const hex = '0123456789abcdef0123456789abcdef';
const expiresAt = '2026-01-01T00:00:00Z';

test('a command, a page, a device action and a skill lose only what does not read', () => {
  const command = { mode: 'command', command: 'npm test', cwdScope: 'project', exitCode: 1, timedOut: false };
  const read = { ...command, stdoutTail: ' ok\n', stderrTail: '', checkStatus: null };
  assert.deepEqual(commandFacts({ ...command, stdoutTail: ' ok\n', signal: 'KILL', network: 'vpn' }), read);
  assert.deepEqual(
    commandFacts({ ...read, signal: 'SIGKILL', networkPolicyId: 'network_policy_allowlist_team', outputLines: 3 }),
    {
      ...read,
      network: 'allowlist',
      output: { lines: 3, bytes: null, truncated: false, processId: null },
      signal: 'SIGKILL',
    },
  );
  assert.equal(commandFacts({ ...command, mode: 'dream' }), null);

  const web = { url: 'https://example.com/', httpStatus: 600, browserTaskId: `browser_task_${hex}` };
  assert.deepEqual(webFacts({ ...web, title: 'Example' }), {
    ...web,
    httpStatus: null,
    bytes: null,
    screenshotAttachmentId: null,
    page: { title: 'Example', finalUrl: null, action: null, totalMs: null },
  });
  assert.deepEqual(deviceFacts({ capability: 'desktop.click', commandId: 'command_1', autoApproved: 1 }), {
    capability: 'desktop.click',
    commandId: null,
    deviceTaskId: null,
    beforeScreenshotAttachmentId: null,
    afterScreenshotAttachmentId: null,
    decision: null,
    autoApproved: false,
  });
  assert.equal(capabilityFacts({ kind: 'mcp', toolName: 'search ' })?.toolName, null);
});

test('a policy id tells the network of a command only where this build knows it', () => {
  const cases: [unknown, string | null][] = [
    ['network_policy_deny', 'off'],
    ['network_policy_package_registries', 'package_registries'],
    ['network_policy_unrestricted', 'on'],
    ['network_policy_allowlist', 'allowlist'],
    ['network_policy_allowlist_team-1', 'allowlist'],
    ['network_policy_allowlisted', null],
    ['network_policy_', null],
    ['deny', null],
    [7, null],
  ];
  for (const [id, network] of cases) assert.equal(assistantRunToolNetworkOfPolicyId(id), network, JSON.stringify(id));
});

type Reader = (value: unknown) => unknown;

test('the other facts of a call stand or fall whole', () => {
  const range = {
    returned: { unit: 'page', from: 1, to: 3 },
    total: { unit: 'page', count: 9 },
    partial: true,
    ocrPendingPages: 0,
  };
  const layout = {
    viewport: { width: 200, height: 4_000, deviceScaleFactor: 1.5 },
    elements: 16,
    found: 2,
    overflowing: 0,
    documentOverflowX: null,
  };
  const approval = {
    approvalId: `runner_approval_${hex}`,
    nodeId: `device_node_${hex}`,
    deviceName: 'My computer',
    expiresAt: null,
  };
  const document = {
    op: 'read',
    format: 'pdf',
    sourceRevision: hex + hex,
    representationId: `docrep_${hex}`,
    status: null,
    parserId: 'p',
    parserVersion: '1',
    byteLength: null,
    completeForRequestedScope: true,
    unitsNotRead: 0,
  };
  const local = { sourceRevision: `dlr1:${hex}${hex}`, revisionKind: 'device_local' };
  const cases: [read: Reader, good: object, readable: object[], refused: object[]][] = [
    [
      readAssistantRunToolReadRange,
      range,
      [{ returned: null, total: null }],
      [
        { returned: { unit: 'page', from: 0, to: 3 } },
        { returned: { unit: 'page', from: 4, to: 3 } },
        { returned: undefined },
        { ocrPendingPages: 1_000_001 },
        { more: 1 },
      ],
    ],
    [
      readAssistantRunToolLayoutProbe,
      layout,
      [{ viewport: null }],
      [
        { viewport: { ...layout.viewport, width: 199 } },
        { viewport: { ...layout.viewport, deviceScaleFactor: 0.5 } },
        { found: 17 },
      ],
    ],
    [
      approvalFacts,
      approval,
      [{ expiresAt }],
      [{ expiresAt: undefined }, { expiresAt: 'soon' }, { nodeId: 'device_node_1' }],
    ],
    [
      readAssistantRunToolDocumentFacts,
      document,
      [{ revisionKind: 'sha256' }, local],
      [
        { revisionKind: 'device_local' },
        { ...local, revisionKind: undefined },
        { ...local, revisionKind: 'sha256' },
        { revisionKind: null },
        { unitsNotRead: -1 },
        { parserId: '' },
        { more: 1 },
      ],
    ],
    [
      readAssistantRunToolAppCounts,
      { count: 3, bytes: null },
      [{ bytes: 0, count: null }],
      [{ count: -1 }, { count: null }],
    ],
  ];
  for (const [read, good, readable, refused] of cases) {
    for (const more of [{}, ...readable])
      assert.deepEqual(read({ ...good, ...more }), { ...good, ...more }, JSON.stringify(more));
    for (const more of refused) assert.equal(read({ ...good, ...more }), null, JSON.stringify(more));
  }
  const source = { kind: 'chat_attachment', attachmentId: `assistant_attachment_${hex}` };
  assert.deepEqual(readAssistantRunToolDocumentFacts({ ...document, coverage: 'all', source }), {
    ...document,
    source,
  });
});

test('the lines of a file that were read come as pairs', () => {
  const fact = {
    unit: 'line',
    range: { from: 1, to: 20, total: null },
    complete: false,
    repeated: true,
    coverage: { read: [{ from: 1, to: 20 }], unread: null, readLines: 20, totalLines: null },
  };
  const { unit: _, ...rest } = fact;
  const coverage = { ...fact.coverage, read: [[1, 20]] };
  assert.deepEqual(readAssistantRunToolReadCoverage(fact), { ...rest, coverage });
  const refused: object[] = [
    { unit: 'page' },
    { range: { from: 2, to: 1, total: null } },
    { coverage: { ...fact.coverage, read: [{ from: 0, to: 1 }] } },
    { coverage: { ...fact.coverage, read: Array(1_001).fill({ from: 1, to: 1 }) } },
  ];
  for (const more of refused)
    assert.equal(readAssistantRunToolReadCoverage({ ...fact, ...more }), null, JSON.stringify(more));
});

test('a probe without an answer says why, and a good one answered', () => {
  const probe = (more: object) => readAssistantRunToolPreviewProbe({ durationMs: 5, ...more });
  const none = { status: null, durationMs: 5, reason: null };
  assert.deepEqual(probe({ ok: false, status: null, reason: 'timeout' }), { ...none, ok: false, reason: 'timeout' });
  assert.deepEqual(probe({ ok: false, status: 502, reason: 'timeout' }), { ...none, ok: false, status: 502 });
  assert.deepEqual(probe({ ok: false, reason: 'bored' }), { ...none, ok: false });
  for (const more of [{ ok: true, status: 404 }, { ok: true }, { ok: 'yes', status: 200 }]) {
    assert.equal(probe(more), null, JSON.stringify(more));
  }
  const reason = 'capture_failed';
  assert.deepEqual(readAssistantRunToolScreenshotOutcome({ captured: false, reason }), { captured: false, reason });
  assert.deepEqual(readAssistantRunToolScreenshotOutcome({ captured: true, reason }), { captured: true, reason: null });
});
