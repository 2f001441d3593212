/** Runs that this computer works on itself: how they stand, what they print, serve and photograph. */

import type { LocalRunnerPreviewReadiness } from '../../../core-adapter/conversation-facts/progress/bindingPreview.ts';
import type { LocalRunnerEvidenceList } from '../../../core-adapter/conversation-facts/progress/localRunnerEvidence.ts';
import type { ProjectUpdateReverted } from '../../../core-adapter/conversation-facts/progress/projectUpdateRevert.ts';
import type { AssistantAgentNextAction } from '../../../core-adapter/run-step-facts/agent-task/agentNextActions.ts';
import type { AssistantAgentTaskVerification } from '../../../core-adapter/run-step-facts/agent-task/agentTaskStepReaders.ts';
import type { AppAccessRun } from '../../../core-adapter/tasks/appAccess.ts';
import { LOCAL_RUNNER_EVIDENCE_LIMITS } from '../../../core-contracts/conversation-facts/runEvidence.ts';
import { runnerId } from '../../../core-contracts/runner/forms.ts';
import type { AgentCoreRejection } from '../../../core-contracts/runner/runs/agentRunFacts.ts';
import type { AgentRunClarification } from '../../../core-contracts/runner/runs/clarification.ts';
import type { DeviceAgentRunStatus, LocalAgentRun } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import type { LocalRunnerOpenFileRequest } from '../../../core-contracts/runner/runs/eventChannels.ts';
import type { RunEvidenceGroup } from '../../../core-contracts/runner/runs/evidenceList.ts';
import type { LocalPreview, LocalPreviewFact } from '../../../core-contracts/runner/runs/previewFact.ts';
import type { LocalProcessOutputEvent } from '../../../core-contracts/runner/runs/processOutput.ts';
import type { AgentReflection } from '../../../core-contracts/runner/runs/reflections.ts';
import { either, list, orNull, type Read, readable, record, where } from '../../../shared/reading/read.ts';
import { is, like, oneOf, text } from '../../../shared/reading/values.ts';
import { event } from '../group.ts';
import { guardedRequest, plainRequest, refusedWith, rejectingRequest, request } from '../request.ts';
import { type OperationResult, refused } from './operation.ts';
import { id, path, rootId, word } from './runnerArguments.ts';

export interface LocalAgentRunView extends LocalAgentRun {
  /** Why Core refused the model, while the run waits for it. */
  coreRejection?: AgentCoreRejection | null;
  /** Of a run that ended. */
  nextActions?: AssistantAgentNextAction[];
  verification?: AssistantAgentTaskVerification;
}

/** One row about a run: what has to be read anew, and the few facts that stand nowhere else. */
export interface LocalAgentEvent {
  runId: string | null;
  kind: string;
  rootId?: string;
  reflection?: AgentReflection;
  clarification?: AgentRunClarification | null;
  coreRejection?: AgentCoreRejection | null;
  projectUpdateReverted?: ProjectUpdateReverted;
  preview?: LocalPreviewFact;
}

/** Opened by its id: the address stays in the main process. */
export interface LocalPreviewAnswer extends LocalPreview {
  rootId: string | null;
  projectId: string | null;
}
export interface ProjectPreviewAnswer {
  previewId: string;
  runId: null;
  kind: 'static';
  port: number;
  retain: 'session';
  startedAt: null;
  rootId: string;
  projectId: string | null;
  /** It was served already. */
  reused: boolean;
  entry: string;
  ready?: LocalRunnerPreviewReadiness;
}

/** Of the one view that shows them. */
export interface LocalRunnerPreviewState {
  status: 'idle' | 'loading' | 'open' | 'error' | 'closed';
  previewId: string | null;
  code: string | null;
  /** Where the page tells it. */
  history?: { canGoBack: boolean; canGoForward: boolean };
  /** Escape was pressed in the page. */
  escape?: true;
}

/** Calls of this application's own tools. Facts only: never what was given or answered. */
export interface AppAccessLog {
  /** Newest first. */
  runs: AppAccessRun[];
  local: AppAccessSource;
  cloud: AppAccessSource & { truncated: boolean };
}
export interface AppAccessSource {
  state: 'ok' | 'failed';
  code: string | null;
}

export interface ConnectedVpn {
  provider: 'tailscale' | 'wireguard' | 'openvpn' | 'system';
  name: string;
}

type Evidence = LocalRunnerEvidenceList['items'][number]['evidence'];
export interface EvidenceOverview {
  /** That of the newest picture first. */
  runs: RunEvidenceGroup<Evidence>[];
  usage: LocalRunnerEvidenceList['usage'] & { count: number };
}
export interface EvidenceImage {
  dataUrl: string;
  mimeType: string;
  variant: 'full' | 'thumbnail';
}

type Asked<Value> = OperationResult<Value>;

export const runnerEvidenceRef = like(/^runner_evidence_[0-9a-f]{32}$/);
const evidenceScope = either(record({ all: is(true) }), record({ runId: runnerId }));
export type EvidenceScope = Read<typeof evidenceScope>;

export const runnerRunRequests = {
  /** Newest first. */
  'localRunner:listAgentRuns': request<[rootId?: string], Asked<LocalAgentRun[]>>()(rootId),
  /** Null while the Runner has not received the run. */
  'localRunner:getAgentRun': request<[runId: string], Asked<LocalAgentRunView | null>>()(id),
  'localRunner:resumeAgentRun': request<[runId: string], Asked<{ resumed: boolean; state: string | null }>>()(id),
  'localRunner:cancelAgentRun': request<[runId: string], Asked<{ cancelled: boolean }>>()(id),
  /** Core's own word; null for a run that Core works on itself. */
  'localRunner:deviceRunStatus': request<[runId: string], Asked<DeviceAgentRunStatus | null>>()(id),

  'localRunner:listPreviews': request<[runId?: string], Asked<LocalPreviewAnswer[]>>()(id),
  'localRunner:startStaticPreview': request<[runId: string, entry?: string], Asked<LocalPreviewAnswer>>()(id, path),
  'localRunner:startPreviewForBinding': request<[bindingId: string, entry?: string], Asked<ProjectPreviewAnswer>>()(
    id,
    path,
  ),
  'localRunner:startDevServerPreview': guardedRequest(
    request<[runId: string, argv: string[], cwd?: string], Asked<LocalPreviewAnswer>>()(
      id,
      orNull(list(text(undefined, 0))),
      path,
    ),
  ),
  'localRunner:stopPreview': request<[previewId: string], Asked<{ stopped: boolean }>>()(id),
  'localRunner:restartPreview': guardedRequest(
    request<[previewId: string], Asked<{ restarted: boolean; port: number | null }>>()(id),
  ),

  /** The page then keeps a place for the view `runner-preview`. */
  'localRunner:openPreview': request<[previewId: string], Asked<LocalRunnerPreviewState>>()(id),
  'localRunner:reloadPreview': rejectingRequest(request<[previewId: string], boolean>()(id)),
  'localRunner:navigatePreview': rejectingRequest(
    request<[previewId: string, direction: 'back' | 'forward'], boolean>()(id, oneOf(['back', 'forward'])),
  ),
  /** Nothing stays of the page: cookies, storage and cache go with it. */
  'localRunner:closePreview': request<[], LocalRunnerPreviewState>()(),
  /** `opened` is false for the files of a folder: they are shown only here. With `file`, what the page led to last. */
  'localRunner:openPreviewInBrowser': guardedRequest(
    request<[previewId: string, what?: 'file'], Asked<{ opened: boolean }>>()(id, word(16)),
  ),
  /** Of a clicked link: what `openPreview` shows then. */
  'localRunner:openLinkPreview': guardedRequest(request<[url: string], Asked<LocalPreviewFact>>()(word(2_049))),
  'localRunner:openLinkInBrowser': guardedRequest(
    request<[url: string, reason?: 'override' | 'embed_failed'], Asked<{ opened: boolean }>>()(word(2_049), word(16)),
  ),

  /** Of the assistant in this application, wherever it runs. */
  'localRunner:listAppAccess': request<[], Asked<AppAccessLog>>()(),

  /** Through which VPNs this computer is connected now. */
  'localRunner:vpnStatus': request<[], { connected: ConnectedVpn[] }>()(),

  'localRunner:listEvidence': request<[runId?: string], Asked<EvidenceOverview>>()(id),
  'localRunner:getEvidence': request<[localRef: string, variant?: 'full' | 'thumbnail'], Asked<EvidenceImage>>()(
    id,
    word(16),
  ),
  'localRunner:clearEvidence': guardedRequest(
    refusedWith(refused('evidence_request_invalid'), plainRequest<Asked<{ cleared: number }>>()(evidenceScope)),
  ),
  'localRunner:clearEvidenceRefs': guardedRequest(
    refusedWith(
      refused('evidence_request_invalid'),
      request<[references: string[]], Asked<{ cleared: number; runs: number }>>()(
        where(readable(runnerEvidenceRef, { keep: LOCAL_RUNNER_EVIDENCE_LIMITS.listItems }), refs => refs.length > 0),
      ),
    ),
  ),
};

export const runnerRunEvents = {
  'localRunner:agent': event<LocalAgentEvent>(),
  'localRunner:previewState': event<LocalRunnerPreviewState>(),
  'localRunner:processOutput': event<LocalProcessOutputEvent>(),
  /** A link to a program on this computer was clicked in the window. */
  'localRunner:openLink': event<{ url: string }>(),
  /** The assistant wants a file of a folder to be looked at. */
  'localRunner:openFile': event<LocalRunnerOpenFileRequest>(),
};
