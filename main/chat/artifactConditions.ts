/** How a version is beside its files: whether it can be shown yet, and whether somebody repairs it. Read when a person looks. */
import {
  type AssistantArtifactPreviewNotReadyReason,
  assistantArtifactPreviewNotReadyOf,
} from '../../core-adapter/artifacts/assistantArtifactPreviewTransport.ts';
import { takeAssistantArtifactSnapshot } from '../../core-adapter/run-stream/artifactReads.ts';
import type { AssistantRunAction } from '../../core-adapter/run-stream/assistantRunReducer.ts';
import { presentAssistantRunMessage } from '../../core-adapter/run-stream/presentMessage.ts';
import type { AssistantRunState } from '../../core-adapter/run-stream/state/runState.ts';
import { IWORK_FAMILIES, type IWorkNativeDocumentBundleV1 } from '../../core-contracts/artifacts/nativeDocument.ts';
import { artifactRoutes } from '../../core-contracts/artifacts/routes.ts';
import type { Log } from '../../shared/log.ts';
import { messageOf } from '../../shared/messageOf.ts';
import { own } from '../../shared/reading/read.ts';
import type { ArtifactCondition } from '../../window-contract/requests/chat.ts';
import type { Refusal } from '../../window-contract/requests/request.ts';
import type { AskBff } from '../shared/core-requests/chatRequests.ts';
import type { HeldConversations } from './heldConversations.ts';
import type { RunStreamRelay } from './runStreamRelay.ts';
import { windowMessage } from './windowMessages.ts';

export interface ArtifactConditionsOptions {
  held: HeldConversations;
  reduce: RunStreamRelay['reduceAssistantRunFacts'];
  askBff: AskBff;
  userToken(): string;
  log: Pick<Log, 'warn'>;
}
type Version = { artifactId: string; artifactVersionId: string };
type Answer = { success: true; condition: ArtifactCondition } | Refusal;

const IWORK_TYPES: ReadonlySet<string> = new Set(Object.values(IWORK_FAMILIES).map(family => family.mimeType));
const NOTHING: Answer = { success: false, code: 'artifact_unknown' };

export function createArtifactConditions({ held, reduce, askBff, userToken, log }: ArtifactConditionsOptions) {
  function open(sessionId: string, version: Version) {
    const conversation = held.of(sessionId);
    const { ended } = conversation;
    const artifacts = () => conversation.state?.artifactState;
    const snapshot = () => artifacts()?.snapshotsByVersionId.get(version.artifactVersionId);
    const before = artifacts();
    const ask = (route: keyof typeof artifactRoutes, method: 'GET' | 'POST' = 'GET') => {
      const path = artifactRoutes[route].pathOrNull(version) ?? '';
      const more = method === 'POST' ? { method, body: {} } : {};
      return askBff(path, { token: userToken(), scopeOf: sessionId, signal: ended, ...more });
    };
    const fold = (action: AssistantRunAction) => reduce(conversation, action);
    /** An answer that contradicts what is known changes nothing. */
    function take(type: Extract<AssistantRunAction, Version>['type'], body: unknown) {
      try {
        if (type !== 'artifactSnapshotResponse') fold({ type, ...version, body });
        else takeAssistantArtifactSnapshot({ ...version, conversationId: sessionId, reduce: fold }, body);
      } catch (error) {
        ended.throwIfAborted();
        log.warn('What Core tells of a version could not be taken in.', { ...version, type, reason: messageOf(error) });
      }
    }
    /** The cards of the version say the same as whoever asked here is told. */
    function tell() {
      const { state, updates } = conversation;
      if (!state || artifacts() === before) return;
      for (const message of state.messages) {
        if (own(message.artifactCard ?? {}, 'artifactVersionId') !== version.artifactVersionId) continue;
        const shown = windowMessage(sessionId, presentAssistantRunMessage(state, message));
        updates.add('conversation:artifact', { sessionId, message: shown });
      }
      updates.flush();
    }
    return { artifacts, snapshot, ask, take, tell };
  }

  function conditionOf(
    state: AssistantRunState['artifactState'],
    { artifactVersionId }: Version,
    notReady: AssistantArtifactPreviewNotReadyReason | 'converting' | null,
  ): ArtifactCondition {
    const repairs = [...state.repairAttemptsById.values()].filter(
      one => one.baseArtifactVersionId === artifactVersionId,
    );
    const native = state.iworkNativeBySourceVersionId.get(artifactVersionId) as IWorkNativeDocumentBundleV1 | undefined;
    const attempt = state.snapshotsByVersionId.get(artifactVersionId)?.preview.currentAttempt;
    return {
      isRepairing: repairs.some(one => one.status === 'pending'),
      isBroken: attempt?.status === 'failed',
      notReady,
      converted: native?.lifecycle === 'succeeded' ? native.source.family : null,
    };
  }

  return {
    async handleArtifactCondition(sessionId: string, version: Version): Promise<Answer> {
      const { artifacts, snapshot, ask, take, tell } = open(sessionId, version);
      let known = snapshot();
      if (!known) return NOTHING;
      // It may have been tried anew since.
      if (!['succeeded', undefined].includes(known.preview.currentAttempt?.status)) {
        const { ok, data } = await ask('version');
        if (ok) take('artifactSnapshotResponse', data);
        known = snapshot() ?? known;
      }
      const primary = known.files.find(file => file.filePath === known.version.primaryFilePath);
      // First, since a preview may be what a conversion came to.
      if (primary?.mimeType.startsWith('image/')) {
        const { ok, data } = await ask('conversion');
        if (ok) take('artifactConversionResponse', data);
      }
      if (IWORK_TYPES.has(primary?.mimeType ?? '')) {
        const held = await ask('nativeDocument');
        // Core makes a preview of such a document only when it is asked to.
        const { ok, data } = held.status === 404 ? await ask('nativeDocument', 'POST') : held;
        if (ok) take('artifactIWorkNativeResponse', data);
      }
      let notReady: ArtifactCondition['notReady'] = null;
      if (known.preview.capability.canPreview) {
        const { ok, data } = await ask('preview');
        if (ok) take('artifactPreviewResponse', data);
        else notReady = assistantArtifactPreviewNotReadyOf({ body: data })?.reason ?? null;
      }
      const { conversionsBySourceVersionId, iworkNativeBySourceVersionId } = artifacts()!;
      const works = [conversionsBySourceVersionId, iworkNativeBySourceVersionId].some(facts =>
        ['queued', 'processing'].includes(String(facts.get(version.artifactVersionId)?.['lifecycle'])),
      );
      tell();
      return {
        success: true,
        condition: conditionOf(artifacts()!, version, notReady ?? (works ? 'converting' : null)),
      };
    },

    /** Asks for a version that works. */
    async handleRepairArtifact(sessionId: string, version: Version): Promise<Answer> {
      const { artifacts, snapshot, ask, take, tell } = open(sessionId, version);
      if (!snapshot()) return NOTHING;
      const { ok, status, data } = await ask('repairAttempts', 'POST');
      if (!ok) return { success: false, status, code: `core_http_${status}` };
      take('artifactRepairResponse', data);
      tell();
      return { success: true, condition: conditionOf(artifacts()!, version, null) };
    },
  };
}
