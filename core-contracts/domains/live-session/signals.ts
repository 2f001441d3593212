/** What a live session watches: its sources, and the frames and words that were taken from them. */
import {
  allTexts,
  amountOf,
  firstGiven,
  firstTerm,
  firstUsable,
  type Member,
  share,
  words,
} from '../../../shared/reading/loose.ts';
import { always, members, metadata, pinnedMetadata, raw } from '../../../shared/reading/members.ts';
import { liveTruth } from '../../truths.ts';
import { citations, provenance } from '../brain-memory/references.ts';
import {
  normalizeLiveSurfaceAnnotations,
  normalizeLiveSurfaceConversationBinding,
} from '../live-surface/annotations.ts';
import { normalizeVeskUseExecutionSurface } from '../policy/useActions.ts';
import {
  normalizeVeskLiveAudioTurnSpeaker,
  normalizeVeskLiveFrameSampleKind,
  normalizeVeskLivePermissionStatus,
  normalizeVeskLiveRetryability,
  normalizeVeskLiveSourceBlockerKind,
  normalizeVeskLiveSourceSignalKind,
  normalizeVeskLiveSourceStatus,
  normalizeVeskLiveSourceType,
} from './vocabulary.ts';

const freshDigits = () =>
  Array.from({ length: 4 }, () =>
    Math.floor(Math.random() * 2 ** 32)
      .toString(16)
      .padStart(8, '0'),
  ).join('');

/** The id that was sent, or a new one: two readings of a record without an id differ in it. */
export const idOr = (names: string, prefix: string): Member<string> => {
  const sent = firstUsable(names, words);
  return record => sent(record) ?? `${prefix}_${freshDigits()}`;
};

/** Absent where nobody said whether the model may see it, which counts as yes. */
export const modelVisible = firstUsable('modelVisible', liveTruth);
export const conversationBinding = firstGiven('conversationBinding', normalizeLiveSurfaceConversationBinding);
export const confidence = firstUsable('confidence confidenceScore', share);

const named = <V extends string>(value: V): Exclude<V, 'unknown'> | undefined =>
  value === 'unknown' ? undefined : (value as Exclude<V, 'unknown'>);

export const normalizeVeskLiveSourceSignal = members(
  {
    type: always('vesk_live_preview.source_signal'),
    signalId: idOr('signalId id', 'live_signal'),
    kind: firstGiven('kind type event', normalizeVeskLiveSourceSignalKind),
    sourceId: 'sourceId',
    sourceType: firstGiven('sourceType source sourceSurface route', normalizeVeskLiveSourceType),
    conversationBinding,
    executionSurface: firstUsable('executionSurface surface sourceSurface route', normalizeVeskUseExecutionSurface),
    deviceId: 'deviceId',
    userId: 'userId',
    liveSurfaceId: 'liveSurfaceId',
    browserThreadId: 'browserThreadId',
    dispatchId: 'dispatchId',
    url: 'url currentUrl',
    title: 'title currentTitle',
    app: 'app application',
    windowId: 'windowId',
    permissionState: 'permissionState',
    permissionStatus: 'permissionStatus',
    sourceStatus: 'sourceStatus status state',
    errorReason: 'errorReason reason error',
    blockerKind: 'blockerKind',
    blockerReason: 'blockerReason blockedReason',
    retryability: firstGiven('retryability retry_ability'),
    capabilities: firstGiven('capabilities', allTexts),
    occurredAt: 'occurredAt createdAt',
    modelVisible,
    metadata,
    raw,
  },
  ({ kind, permissionState, errorReason, ...sent }) => {
    const permission = normalizeVeskLivePermissionStatus(sent.permissionStatus ?? permissionState);
    const blockerReason = sent.blockerReason ?? errorReason;
    const blocker = normalizeVeskLiveSourceBlockerKind(sent.blockerKind ?? blockerReason);
    return {
      permissionStatus: named(permission),
      blockerReason,
      blockerKind: named(blocker),
      retryability: named(normalizeVeskLiveRetryability(sent.retryability, blocker)),
      sourceStatus:
        blocker === 'unknown'
          ? normalizeVeskLiveSourceStatus(sent.sourceStatus, kind, permissionState, permission)
          : 'blocked',
    };
  },
);

const frameKind = firstTerm('sampleKind kind type', normalizeVeskLiveFrameSampleKind);
const isKeyframe = firstUsable('isKeyframe keyframe', liveTruth);

export const normalizeVeskLiveFrameSample = members({
  type: always('vesk_live_preview.frame_sample'),
  sampleId: idOr('sampleId id', 'live_frame'),
  sessionId: 'sessionId',
  sourceSignalId: 'sourceSignalId signalId',
  sourceId: 'sourceId',
  sourceType: firstTerm('sourceType', normalizeVeskLiveSourceType),
  sampleKind: frameKind,
  isKeyframe: record => isKeyframe(record) ?? frameKind(record) === 'keyframe',
  fullVideoRecording: always(false),
  mediaType: 'mediaType mimeType',
  width: amountOf('width'),
  height: amountOf('height'),
  uri: 'uri url href',
  dataRef: 'dataRef artifactId',
  hash: 'hash sha256',
  visualSummary: 'visualSummary summary',
  capturedAt: 'capturedAt createdAt',
  annotations: firstGiven('annotations', value => normalizeLiveSurfaceAnnotations(value)),
  citations,
  provenance,
  modelVisible,
  metadata: pinnedMetadata({ fullVideoRecordingForcedOff: true }),
  raw,
});

export const normalizeVeskLiveAudioTurn = members({
  type: always('vesk_live_preview.audio_turn'),
  turnId: idOr('turnId id', 'live_audio'),
  sessionId: 'sessionId',
  sourceSignalId: 'sourceSignalId signalId',
  speaker: firstTerm('speaker role', normalizeVeskLiveAudioTurnSpeaker),
  transcript: 'transcript text',
  language: 'language locale',
  audioRef: 'audioRef uri',
  startedAt: 'startedAt',
  endedAt: 'endedAt',
  confidence,
  consentId: 'consentId',
  modelVisible,
  metadata,
  raw,
});
