import assert from 'node:assert/strict';
import { test } from 'node:test';
import { issuePlace, type Reader, reasons, rules } from '../../../shared/reading/read.ts';
import { any, int } from '../../../shared/reading/values.ts';
import * as artifacts from './artifactRules.ts';
import { knownValue } from './knownValue.ts';
import { McpEndpointHealthV1 } from './mcpHealth.ts';
import * as limits from './publicRecord.ts';
import * as runs from './runRules.ts';
import {
  deriveSafeToRetry,
  buildSurfaceCancelReceipt as receiptOf,
  SURFACE_CANCEL_RECEIPT_FIELDS,
} from './surfaceCancelReceipt.ts';

const told = (read: Reader<unknown>, value: unknown) =>
  reasons(read, value).map(issue => [issuePlace(issue), issue.message ?? issue.code].join(' ').trim());
const check = (read: Reader<unknown>, cases: [value: unknown, issues: string[]][]) => {
  for (const [value, expected] of cases) assert.deepStrictEqual(told(read, value), expected);
};

const run = { runId: 'r', requestId: 'q', sessionId: 's', status: 'queued' };
const event = (sequence: number, status = 'running', kind = 'run_progress', more: object = {}) => ({
  eventId: `e${sequence}`,
  runId: 'r',
  sequence,
  status,
  eventType: 'run.progress',
  payload: null,
  durableEvent: { kind, requestId: 'q', idempotencyKey: 'k' },
  ...more,
});
const created = event(1, 'queued', 'run_started', { eventType: 'run.created' });
const completed = (sequence: number) => event(sequence, 'completed', 'run_completed');

test('answers about a run agree with themselves', () => {
  const first = 'event First Runtime create must return the matching queued run_started event.';
  const receipt = { runId: 'r', status: 'queued', idempotentReplay: false };
  const replayed = { ...receipt, idempotentReplay: true };
  check(runs.RuntimeCreateResponseV1, [
    [{ run, receipt, event: created }, []],
    [{ run, receipt: replayed }, []],
    [{ run, receipt: replayed, event: created }, ['event Runtime create replay must not claim a new durable event.']],
    [{ run, receipt }, [first]],
    [{ run, receipt, event: { ...created, sequence: 2 } }, [first]],
    [
      { run, receipt: { ...receipt, runId: 'x' }, event: created },
      ['receipt Runtime create receipt must identify the returned current run.'],
    ],
  ]);
  const kinds = 'durableEvent.kind Runtime terminal status and durable event kind must agree.';
  check(runs.RuntimeEventV1, [
    [event(1, 'failed', 'run_stopped'), [kinds]],
    [event(1, 'queued', 'run_completed'), [kinds]],
    [created, []],
  ]);
  check(runs.RuntimeEventTimelineV1, [
    [[], []],
    [[event(1), event(3), event(7)], []],
    [[event(0)], ['[0].sequence Runtime event timeline sequence must be strictly increasing.']],
    [[event(1), completed(2), event(3), event(4)], ['[2] Runtime terminal events are irreversible and must be last.']],
    [
      [event(1), event(2, 'running', 'x', { eventId: 'e1', runId: 'x' })],
      [
        '[1].runId Runtime event timeline must contain exactly one run.',
        '[1].eventId Runtime event timeline eventId values must be unique.',
      ],
    ],
  ]);
  const done = { ...run, status: 'completed' };
  const replay = { status: 'completed', eventCount: 1, artifactCount: 1 };
  check(runs.RuntimeTerminalReplayV1, [
    [{ run: done, replay, events: [completed(1)], artifacts: [{ runId: 'r' }] }, []],
    [
      { run: done, replay, events: [], artifacts: [{ runId: 'x' }] },
      [
        'replay.eventCount Runtime replay eventCount must match events.',
        'events Runtime terminal replay must end with the matching terminal event.',
        'artifacts[0].runId Runtime replay artifact belongs to another run.',
      ],
    ],
  ]);
});

test('a run that a surface stopped', () => {
  const receipt = receiptOf({ runId: 'r', requestId: 'q', sessionId: 's', terminalKind: 'stopped' });
  const reordered = Object.fromEntries(Object.entries(receipt).reverse());
  const stopped = event(2, 'stopped', 'run_stopped', {
    eventType: 'surface.cancel_receipt',
    payload: { receipt: reordered },
  });
  const answer = { run: { ...run, status: 'stopped' }, receipt, event: stopped };
  check(runs.RuntimeCancelResponseV1, [
    [answer, []],
    [{ ...answer, run: { ...run, status: 'cancelled' } }, ['run.status Runtime cancel terminal facts must agree.']],
    [
      { ...answer, event: { ...stopped, payload: {} } },
      ['event.payload Runtime cancel event payload is not canonical.'],
    ],
    [
      { ...answer, receipt: { ...receipt, sessionId: 'x' } },
      ['receipt Runtime cancel receipt identity must match its run and event.'],
    ],
  ]);
  const plain = receiptOf();
  assert.deepStrictEqual(Object.keys(plain), [...SURFACE_CANCEL_RECEIPT_FIELDS]);
  assert.deepStrictEqual(
    [plain.runId, plain.safeToRetry, plain.metadata],
    ['', false, { source: 'vesk_runtime.surface_cancel_receipt', contractVersion: '1' }],
  );
  assert.deepStrictEqual(receiptOf({ metadata: { source: null } }).metadata, { source: null, contractVersion: '1' });
  const safe = (value: unknown) => receiptOf({ reasonCode: 'user_requested', safeToRetry: value }).safeToRetry;
  assert.deepStrictEqual([safe(undefined), safe(null), safe('no')], [true, false, true]);
  const codes = ['policy_blocked', 'odd', 'timeout'];
  assert.deepStrictEqual(
    codes.map(code => deriveSafeToRetry(code, { terminalKind: 'stopped' })),
    [false, true, true],
  );
  assert.deepStrictEqual(
    codes.map(code => deriveSafeToRetry(code)),
    [false, false, true],
  );
});

test('bounds of a public record', () => {
  const { PUBLIC_RECORD_MAX_STRING_LENGTH: max, PUBLIC_RECORD_MAX_DEPTH: depth } = limits;
  const deep = (levels: number): unknown => (levels === 0 ? 1 : { a: deep(levels - 1) });
  const loop: Record<string, unknown> = {};
  loop['a'] = loop;
  const authority = 'Public Runtime authority containers cannot carry role or status.';
  const anything = rules(any, limits.validatePublicRecord);
  check(anything, [
    [{ a: 'x'.repeat(max), role: 'r' }, []],
    [{ a: 'x'.repeat(max + 1) }, ['a Public Runtime record string exceeds the length limit.']],
    [deep(depth), []],
    [
      deep(depth + 1),
      [
        `${Array(depth + 1)
          .fill('a')
          .join('.')} Public Runtime record exceeds the nesting depth limit.`,
      ],
    ],
    [{ a: undefined }, ['a Public Runtime records must contain JSON-compatible values.']],
    [{ a: new Date(0) }, ['a Public Runtime records must contain plain objects.']],
    [{ a: Number.NaN }, ['a Public Runtime record numbers must be finite.']],
    [{ owner: { role: 1, b: [{ status: 1 }] } }, [`owner.role ${authority}`, `owner.b[0].status ${authority}`]],
    [{ apiKey: 1 }, ['apiKey Public Runtime record contains a forbidden authority or model field.']],
    [{ '': 1 }, ['Public Runtime record key is outside bounds.']],
  ]);
  assert.ok(told(anything, loop).includes('Public Runtime record must be JSON serializable.'));
  const many = { a: Array(400).fill([1, 2, 3, 4]) };
  assert.equal(told(anything, many).length, 2 + 400 * 5 - limits.PUBLIC_RECORD_MAX_NODES);
  const ordered = (keys: string[]) =>
    Object.keys(limits.stableJsonValue(Object.fromEntries(keys.map(key => [key, 0]))) as object);
  assert.deepStrictEqual(ordered(['b', 'B', 'a', 'a1', 'a_', '10', '2', 'x']), [
    '2',
    '10',
    'a',
    'a_',
    'a1',
    'b',
    'B',
    'x',
  ]);
});

test('what is known and unknown, and whether an endpoint is well', () => {
  const unknown = 'value Known insight metrics require a value; unknown metrics require null.';
  check(knownValue(int()), [
    [{ known: false, value: null }, []],
    [{ known: false, value: 0 }, [unknown]],
    [{ known: true, value: null }, [unknown]],
    [{ known: true, value: 1, unit: 'x' }, ['unit unrecognized_keys']],
  ]);
  const health = { source: 'product_context', lifecycle: 'active', availability: 'verified', status: 'healthy' };
  check(McpEndpointHealthV1, [
    [health, []],
    [{ ...health, source: 'contract_registry' }, ['lifecycle MCP source and lifecycle must agree.']],
    [
      { ...health, lifecycle: 'revoked', availability: 'unavailable', status: 'unavailable' },
      ['status Revoked MCP lifecycle and health status must agree.'],
    ],
    [
      { ...health, availability: 'stub' },
      [
        'availability Product-context MCP lifecycle and availability must agree.',
        'status Unavailable MCP facts and health status must agree.',
      ],
    ],
  ]);
});

const digest = '0'.repeat(64);
const time = (second: number) => `2026-01-01T00:00:0${second}Z`;
const versionId = (at: number) => `runtime_artifact_version_${at}`;
const snapshot = (at: number, kind = 'markdown') => ({
  artifactId: `a${at}`,
  runId: 'r',
  activeArtifactVersionId: versionId(at),
  createdAt: time(0),
  updatedAt: time(at),
  version: {
    artifactId: `a${at}`,
    runId: 'r',
    artifactVersionId: versionId(at),
    kind,
    content: { contentDigest: digest },
  },
  preview: { capability: artifacts.expectedPreviewCapability('markdown'), currentAttempt: null, lastKnownGood: null },
});

test('artifacts of a run', () => {
  const place = { millis: 1, artifactVersionId: 'runtime_artifact_version_a:b' };
  assert.deepStrictEqual(artifacts.cursorParts('rac1:0001:runtime_artifact_version_a:b'), place);
  for (const cursor of [
    'rac1:-1:runtime_artifact_version_a',
    `rac1:${'1'.repeat(17)}:runtime_artifact_version_a`,
    'rac2:1:runtime_artifact_version_a',
    null,
  ]) {
    assert.equal(artifacts.cursorParts(cursor), null, JSON.stringify(cursor));
  }
  assert.deepStrictEqual(artifacts.expectedPreviewCapability('HTML'), {
    level: 'file_card',
    renderer: null,
    ready: false,
  });
  check(artifacts.RuntimeArtifactSnapshotV1, [
    [snapshot(0), []],
    [snapshot(1, 'pdf'), ['Runtime artifact snapshot identities are inconsistent.']],
  ]);
  const cursorOf = (at: number) => `rac1:${Date.parse(time(at))}:${versionId(at)}`;
  const page = {
    artifacts: [snapshot(1), snapshot(2)],
    cursor: null,
    limit: 2,
    hasMore: true,
    nextCursor: cursorOf(2),
  };
  const facts = ['Runtime artifact page facts are inconsistent.'];
  check(artifacts.RuntimeArtifactPageV1, [
    [page, []],
    [{ ...page, cursor: cursorOf(0) }, []],
    [{ ...page, cursor: cursorOf(1) }, facts],
    [{ ...page, nextCursor: cursorOf(1) }, facts],
    [{ ...page, hasMore: false }, facts],
    [{ ...page, limit: 3 }, facts],
    [{ ...page, artifacts: page.artifacts.toReversed(), nextCursor: cursorOf(1) }, facts],
    [{ ...page, artifacts: [], hasMore: false, nextCursor: null }, []],
  ]);
  const descriptor = {
    runId: 'r',
    artifactId: 'a',
    artifactVersionId: 'v',
    selection: 'requested_version',
    capability: { level: 'full_preview', ready: true },
    currentAttempt: { artifactVersionId: 'v', status: 'succeeded', failureCode: null },
    lastKnownGood: { artifactVersionId: 'v', contentDigest: digest },
    delivery: {
      path: artifacts.runtimePreviewPath('r', 'a', 'v'),
      mode: 'descriptor_only',
      content: { contentDigest: digest, mimeType: 'm', byteLength: 1 },
    },
  };
  const failed = { artifactVersionId: 'v', status: 'failed', failureCode: 'x' };
  const broken = ['Runtime preview descriptor facts are inconsistent.'];
  check(artifacts.RuntimePreviewDescriptorV1, [
    [descriptor, []],
    [{ ...descriptor, capability: { level: 'full_preview', ready: false } }, broken],
    [{ ...descriptor, currentAttempt: failed }, broken],
    [{ ...descriptor, currentAttempt: failed, selection: 'last_known_good' }, []],
    [{ ...descriptor, delivery: { ...descriptor.delivery, mode: 'controlled_renderer' } }, broken],
  ]);
});
