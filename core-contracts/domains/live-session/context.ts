/** A whole live session, and the text that the model sees of it. */
import { firstGiven, firstTerm, listOf } from '../../../shared/reading/loose.ts';
import { always, members, metadata, raw } from '../../../shared/reading/members.ts';
import { normalizeBrainMemoryContextAttachment } from '../brain-memory/context.ts';
import { conversationIdsOf, modelParts, normalizeLiveSurfaceConversationBinding } from '../live-surface/annotations.ts';
import { normalizeSharedHighRiskAutomationGateContract } from '../policy/highRiskGate.ts';
import {
  normalizeVeskLiveConsent,
  normalizeVeskLiveGraphWriterGateContract,
  normalizeVeskLiveGuidanceEvent,
  normalizeVeskLiveHandoff,
  normalizeVeskLiveMaintenanceWorkerGateContract,
  normalizeVeskLiveObservation,
  normalizeVeskLiveRetentionPolicy,
} from './records.ts';
import {
  idOr,
  normalizeVeskLiveAudioTurn,
  normalizeVeskLiveFrameSample,
  normalizeVeskLiveSourceSignal,
} from './signals.ts';
import { normalizeVeskLiveSessionStatus } from './vocabulary.ts';

const bindingNamed = firstGiven('conversationBinding');

const session = members(
  {
    type: always('vesk_live_preview.session'),
    sessionId: idOr('sessionId id', 'live_session'),
    status: firstTerm('status state', normalizeVeskLiveSessionStatus),
    conversationBinding: record =>
      normalizeLiveSurfaceConversationBinding(bindingNamed(record) ?? record) ?? conversationIdsOf(record),
    userId: 'userId',
    deviceId: 'deviceId',
    liveSurfaceId: 'liveSurfaceId surfaceId',
    brainMemoryScope: 'brainMemoryScope memoryScope',
    sourceSignals: firstGiven('sourceSignals', listOf(normalizeVeskLiveSourceSignal)),
    frameSamples: firstGiven('frameSamples', listOf(normalizeVeskLiveFrameSample)),
    audioTurns: firstGiven('audioTurns', listOf(normalizeVeskLiveAudioTurn)),
    observations: firstGiven('observations', listOf(normalizeVeskLiveObservation)),
    guidanceEvents: firstGiven('guidanceEvents', listOf(normalizeVeskLiveGuidanceEvent)),
    handoffs: firstGiven('handoffs', listOf(normalizeVeskLiveHandoff)),
    consents: firstGiven('consents', listOf(normalizeVeskLiveConsent)),
    highRiskGates: firstGiven('highRiskGates', listOf(normalizeSharedHighRiskAutomationGateContract)),
    retentionPolicy: firstGiven('retentionPolicy', normalizeVeskLiveRetentionPolicy),
    brainMemoryContext: firstGiven('brainMemoryContext', normalizeBrainMemoryContextAttachment),
    graphWriterGate: firstGiven('graphWriterGate', normalizeVeskLiveGraphWriterGateContract),
    maintenanceWorkerGate: firstGiven('maintenanceWorkerGate', normalizeVeskLiveMaintenanceWorkerGateContract),
    startedAt: 'startedAt createdAt',
    updatedAt: 'updatedAt',
    endedAt: 'endedAt',
    modelVisibleText: always<string>(''),
    metadata,
    raw,
  },
  ({ userId, conversationBinding }) => ({ userId: userId ?? conversationBinding.userId }),
);
export type VeskLiveSession = ReturnType<typeof session>;

const SHOWN = 5;
const SHOWN_GATES = 3;
const newest = <T extends { modelVisible?: boolean }>(list: readonly T[]): T[] =>
  list.filter(it => it.modelVisible !== false).slice(-SHOWN);

/** A line for each of the newest things that the model may see. */
export function formatVeskLiveSessionForModel(it: VeskLiveSession): string {
  const binding = modelParts([
    ['conversation', it.conversationBinding.conversationId],
    ['thread', it.conversationBinding.threadId],
    ['chatSession', it.conversationBinding.sessionId],
    ['task', it.conversationBinding.taskId],
  ]);
  const { graphWriterGate: writer, maintenanceWorkerGate: worker } = it;
  return [
    `VeskLivePreview(session=${it.sessionId}; status=${it.status})`,
    ...(binding ? [`Binding: ${binding}`] : []),
    ...newest(it.sourceSignals).map(signal => {
      const permission = signal.permissionStatus ?? signal.permissionState ?? 'unknown';
      const { kind, sourceStatus, sourceType, title = '', url = '' } = signal;
      return `SourceSignal(${kind}; status=${sourceStatus}; permission=${permission}; source=${sourceType}; title=${title}; url=${url})`;
    }),
    ...newest(it.frameSamples).map(
      ({ sampleKind, isKeyframe, visualSummary = '' }) =>
        `FrameSample(${sampleKind}; keyframe=${isKeyframe}; summary=${visualSummary})`,
    ),
    ...newest(it.audioTurns)
      .filter(({ transcript }) => transcript !== undefined)
      .map(({ speaker, transcript }) => `AudioTurn(${speaker}; transcript=${transcript})`),
    ...newest(it.observations).map(
      ({ summary, taskState = 'unknown' }) => `Observation(${summary}; taskState=${taskState})`,
    ),
    ...newest(it.guidanceEvents).map(
      ({ eventType, status, message, voiceText }) =>
        `Guidance(${eventType}; status=${status}; message=${message ?? voiceText ?? ''})`,
    ),
    ...it.highRiskGates
      .slice(-SHOWN_GATES)
      .map(
        gate =>
          `HighRiskAutomationGate(status=${gate.status}; riskKinds=${gate.riskKinds.join(',')}; bypassAllowed=${gate.productionBypassAllowed})`,
      ),
    `GraphWriterGate(approvalState=${writer.approvalState}; productionEnabled=${writer.productionEnabled}; commitGateOpen=${writer.commitGateOpen})`,
    `MaintenanceWorkerGate(productionStartupEnabled=${worker.productionStartupEnabled}; workerStarted=${worker.workerStarted})`,
  ].join('\n');
}

export function normalizeVeskLiveSession(value: unknown): VeskLiveSession {
  const got = session(value);
  return { ...got, modelVisibleText: formatVeskLiveSessionForModel(got) };
}

/** A live session as a context for the model. */
export function buildVeskLiveContextAttachment(value: unknown) {
  const session = normalizeVeskLiveSession(value);
  const { sourceSignals, frameSamples, audioTurns, observations, guidanceEvents } = session;
  const latestObservation = observations.at(-1);
  const latestGuidance = guidanceEvents.at(-1);
  return {
    type: 'vesk_live_preview.context' as const,
    session,
    ...(latestObservation && { latestObservation }),
    ...(latestGuidance && { latestGuidance }),
    sourceSignals,
    frameSamples,
    audioTurns,
    observations,
    guidanceEvents,
    modelVisibleText: session.modelVisibleText,
    metadata: {
      sessionId: session.sessionId,
      sourceSignalCount: sourceSignals.length,
      frameSampleCount: frameSamples.length,
      audioTurnCount: audioTurns.length,
      observationCount: observations.length,
      guidanceEventCount: guidanceEvents.length,
    },
  };
}
