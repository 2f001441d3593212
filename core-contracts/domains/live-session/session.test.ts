import assert from 'node:assert/strict';
import { test } from 'node:test';
import { buildVeskLiveContextAttachment as build, normalizeVeskLiveSession as session } from './context.ts';
import * as records from './records.ts';
import { normalizeVeskLiveFrameSample as frame, normalizeVeskLiveSourceSignal as signal } from './signals.ts';
import { normalizeVeskLiveRetryability as retryability } from './vocabulary.ts';

test('what a source reports, and what stands in its way', () => {
  const told = (value: object) => {
    const got = signal(value);
    return [got.kind, got.sourceStatus, got.blockerKind, got.retryability];
  };
  const rows: [object, unknown[]][] = [
    [{ kind: 'SOURCE-CONNECTED' }, ['source.connected', 'connected', undefined, undefined]],
    [{ kind: 'source_paused', status: 'ok' }, ['source.paused', 'active', undefined, undefined]],
    [{ permissionStatus: 'revoked', status: 'active' }, ['unknown', 'permission_denied', undefined, undefined]],
    [{ permissionState: 'not_authorized' }, ['unknown', 'permission_denied', undefined, undefined]],
    [{ reason: 'timeout', status: 'active' }, ['unknown', 'blocked', 'network_or_timeout', 'not_retryable']],
    [{ reason: 'signed_out' }, ['unknown', 'blocked', 'login_required', 'user_action_required']],
    [
      { reason: 'rainy', status: 'unknown', kind: 'source.connected' },
      ['source.connected', 'unknown', undefined, undefined],
    ],
  ];
  for (const [value, expected] of rows) assert.deepStrictEqual(told(value), expected, JSON.stringify(value));
  assert.equal(retryability({ retryability: { status: 'transient' } }), 'retryable');
  assert.equal(retryability('unknown', 'login_required'), 'unknown');
  const [one, other] = [signal({}), signal({})];
  assert.ok(one.signalId.startsWith('live_signal_') && one.signalId !== other.signalId);
});

test('consents, retention, guidance and frames', () => {
  const permission = (value: object) => records.normalizeVeskLiveConsent(value).permissionStatus;
  assert.deepStrictEqual(
    [{ decision: 'allow' }, { decision: 'ask' }, { status: 'deny', permissionState: 'limited' }].map(permission),
    ['granted', 'prompt', 'limited'],
  );
  const {
    raw: _,
    metadata,
    ...retention
  } = records.normalizeVeskLiveRetentionPolicy({
    fullVideoRecordingEnabled: true,
    consentRequired: false,
  });
  assert.deepStrictEqual(retention, {
    fullVideoRecordingEnabled: false,
    keyframeCaptureEnabled: true,
    rawFrameRetentionEnabled: false,
    audioTranscriptEnabled: true,
    rawAudioRetentionEnabled: false,
    consentRequired: true,
    tenantIsolationRequired: true,
  });
  assert.equal(metadata.fullVideoRecordingForcedOff, true);
  const guidance = records.normalizeVeskLiveGuidanceEvent({
    consentKinds: ['mic', 'foo'],
    action_batch: [{ kind: 'tap' }],
  });
  assert.deepStrictEqual([guidance.consentKinds, guidance.requiresConsent], [['microphone'], true]);
  assert.equal(guidance.actionBatch?.actions[0]?.kind, 'click');
  assert.deepStrictEqual(
    [frame({ kind: 'frame' }).isKeyframe, frame({ kind: 'frame', isKeyframe: false }).isKeyframe],
    [true, false],
  );
  assert.equal(frame({ fullVideoRecording: true }).fullVideoRecording, false);
});

const GATES = [
  'GraphWriterGate(approvalState=gated; productionEnabled=false; commitGateOpen=false)',
  'MaintenanceWorkerGate(productionStartupEnabled=false; workerStarted=false)',
];

test('a session as the model reads it', () => {
  const empty = build(undefined);
  const { sessionId } = empty.session;
  assert.deepStrictEqual(empty.modelVisibleText.split('\n'), [
    `VeskLivePreview(session=${sessionId}; status=unknown)`,
    ...GATES,
  ]);
  assert.deepStrictEqual(empty.metadata, {
    sessionId,
    sourceSignalCount: 0,
    frameSampleCount: 0,
    audioTurnCount: 0,
    observationCount: 0,
    guidanceEventCount: 0,
  });
  assert.equal('latestObservation' in empty, false);
  const sourceSignals = Array.from({ length: 8 }, (_, at) => ({ title: `t${at}`, modelVisible: at !== 6 }));
  const got = session({
    id: 's',
    state: 'live',
    sourceSignals,
    binding: {},
    conversationBinding: { sessionId: 'c', userId: 'u' },
    audioTurns: [{ role: 'user', text: 'hello' }, { role: 'model' }],
    observations: [{ text: 'A page' }],
    highRiskGates: [{ riskKinds: ['buy'], productionBypassAllowed: true }, {}],
    graphWriterGate: { productionEnabled: true, approvalState: 'enabled' },
  });
  const source = (title: string) =>
    `SourceSignal(unknown; status=unknown; permission=unknown; source=unknown; title=${title}; url=)`;
  assert.deepStrictEqual(got.modelVisibleText.split('\n'), [
    'VeskLivePreview(session=s; status=active)',
    'Binding: chatSession=c',
    ...['t2', 't3', 't4', 't5', 't7'].map(source),
    'AudioTurn(user; transcript=hello)',
    'Observation(A page; taskState=unknown)',
    'HighRiskAutomationGate(status=gated; riskKinds=purchase; bypassAllowed=false)',
    'GraphWriterGate(approvalState=production_enabled; productionEnabled=false; commitGateOpen=false)',
    GATES[1],
  ]);
  assert.equal(got.userId, 'u');
});
