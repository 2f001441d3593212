import type {
  AssistantRunStatus,
  AssistantRunTerminalEventType,
} from '../../../core-contracts/assistant-run/values.ts';
import { GrowingList } from '../../../shared/growingList.ts';
import { exact, type JsonRecord, nullable, orNull, type Read, where } from '../../../shared/reading/read.ts';
import { bool, int, text } from '../../../shared/reading/values.ts';
import { type AssistantArtifactState, createAssistantArtifactState } from '../../artifacts/runArtifacts.ts';
import type { AssistantRunAttachmentCoverage } from '../../conversation-facts/context/documentCoverage.ts';
import type { ContentProvenanceFact } from '../../conversation-facts/messages/contentProvenance.ts';
import type { AssistantRunCommentaryDraft } from '../../conversation-facts/progress/assistantRunCommentary.ts';
import type { AssistantRunActivityClocks } from '../../conversation-facts/progress/assistantRunDelivery.ts';
import type { AssistantRunTextSegment } from '../../conversation-facts/progress/assistantRunTextSegments.ts';
import type { AssistantRunWaitingUser } from '../../conversation-facts/progress/waitingUser.ts';
import { isAssistantRunTerminalStatusV1, isTerminalEvent } from '../../fact-forms/assistantRunStatus.ts';
import type { AssistantRunEvent } from '../../fact-forms/observation.ts';
import type { AssistantRunBrowserCursorFrame } from '../../run-step-facts/browser/browserFacts.ts';
import type { UiComponentLiveDraft } from '../../ui-components/componentDrafts.ts';
import type { UiComponentSnapshotFact } from '../../ui-components/componentFacts.ts';
import type { UiComponentState } from '../../ui-components/componentState.ts';
import type { AssistantRunWebpageDraftLive } from '../frames/assistantRunDraftDelta.ts';
import type { AssistantRunReplySegment } from '../frames/assistantRunReplySegments.ts';
import type { LiveTextStream } from '../frames/assistantRunTextDelta.ts';
import type { AssistantRunStepProgress } from '../frames/stepProgress.ts';
import type { AssistantRunDeviceSummaryAfterStop, AssistantRunRelation } from './assistantRunRelation.ts';
import { settledFactsOf } from './settledFacts.ts';

export { isTerminalEvent };

type Fact = Readonly<JsonRecord>;
type ByRunId<T> = ReadonlyMap<string, T>;

export interface AssistantRunMessage extends Fact {
  readonly messageId: string;
  readonly role: string;
  readonly content: string;
  readonly createdAt: string;
  /** The run that wrote or answered the message. */
  readonly runId?: string | null;
  readonly artifactCard?: Fact | null;
}

/** With how the run stands to others, as far as Core said so. */
export interface AssistantRunRecord extends Readonly<AssistantRunRelation> {
  readonly runId: string;
  readonly conversationId: string;
  readonly clientMessageId: string;
  /** Live text, reply segments and component skeletons are taken for this message only. */
  readonly assistantMessageId: string;
  readonly status: AssistantRunStatus | null;
  readonly createdAt: string | null;
  readonly updatedAt: string | null;
  readonly lastSnapshotSeq: number;
  readonly lastSnapshotStatus: AssistantRunStatus | null;
  readonly lastSnapshotTerminalEventType: AssistantRunTerminalEventType | null;
  readonly lastSnapshotTerminalEventAt: string | null;
  /** Every seq up to this one is held or known to be left out. */
  readonly lastContiguousSeq: number;
  readonly reconnectAfterSeq: number;
  /** Not null while some seq below a known fact is missing. */
  readonly replayNeededAfterSeq: number | null;
  /** The run still takes live frames. */
  readonly pending: boolean;
  readonly terminalEventType: AssistantRunTerminalEventType | null;
  readonly terminalEventAt: string | null;
  /** Ascending by seq. They can be ten thousand, and each comes by itself. */
  readonly events: GrowingList<AssistantRunEvent>;
}

export interface AssistantRunState {
  readonly conversationId: string;
  readonly messages: readonly AssistantRunMessage[];
  readonly runs: ByRunId<AssistantRunRecord>;
  readonly pendingRunIds: readonly string[];
  readonly routeDecisionsByRunId: ByRunId<Fact>;
  readonly progressStepsByRunId: ByRunId<GrowingList<AssistantRunEvent>>;
  readonly billingByRunId: ByRunId<Fact>;
  /** The reply as far as it has streamed, by assistant message. */
  readonly ephemeralDeltasByMessageId: ReadonlyMap<string, string>;
  readonly autoTitle: Fact | null;
  readonly artifactState: AssistantArtifactState;
  readonly historyCursor: { readonly beforeConversationSeq: number | null; readonly hasMoreMessages: boolean };

  // Absent until first written.
  readonly liveTextStreamByRunId?: ByRunId<LiveTextStream>;
  readonly textSegmentsByRunId?: ByRunId<readonly AssistantRunTextSegment[]>;
  readonly replySegmentsByRunId?: ByRunId<readonly AssistantRunReplySegment[]>;
  readonly stepProgressByRunId?: ByRunId<ReadonlyMap<string, AssistantRunStepProgress>>;
  readonly commentaryDraftsByRunId?: ByRunId<ReadonlyMap<string, AssistantRunCommentaryDraft>>;
  readonly webpageDraftLiveByRunId?: ByRunId<AssistantRunWebpageDraftLive>;
  readonly browserCursorByRunId?: ByRunId<AssistantRunBrowserCursorFrame>;
  readonly uiComponentDraftsByRunId?: ByRunId<ReadonlyMap<string, UiComponentLiveDraft>>;
  /** Null says that the run does not wait; no entry, that nothing is known. */
  readonly waitingUserByRunId?: ByRunId<AssistantRunWaitingUser | null>;
  readonly activityByRunId?: ByRunId<AssistantRunActivityClocks>;
  readonly documentCoverageByRunId?: ByRunId<readonly AssistantRunAttachmentCoverage[]>;
  readonly uiComponentsByRunId?: ByRunId<readonly UiComponentSnapshotFact[]>;
  readonly uiComponentStatesByRunId?: ByRunId<readonly UiComponentState[]>;
  /** As Core sent it. */
  readonly modelPolicyByRunId?: ByRunId<Fact>;
  readonly provenanceByRunId?: ByRunId<readonly ContentProvenanceFact[]>;
  readonly deviceSummaryAfterStopByRunId?: ByRunId<AssistantRunDeviceSummaryAfterStop>;
}

export const createAssistantRunState = (conversationId: string): AssistantRunState => ({
  conversationId,
  messages: [],
  runs: new Map(),
  pendingRunIds: [],
  routeDecisionsByRunId: new Map(),
  progressStepsByRunId: new Map(),
  billingByRunId: new Map(),
  ephemeralDeltasByMessageId: new Map(),
  autoTitle: null,
  artifactState: createAssistantArtifactState(conversationId),
  historyCursor: { beforeConversationSeq: null, hasMoreMessages: false },
});

export const emptyRun = (runId: string, conversationId: string): AssistantRunRecord => ({
  runId,
  conversationId,
  clientMessageId: '',
  assistantMessageId: '',
  status: null,
  createdAt: null,
  updatedAt: null,
  lastSnapshotSeq: 0,
  lastSnapshotStatus: null,
  lastSnapshotTerminalEventType: null,
  lastSnapshotTerminalEventAt: null,
  lastContiguousSeq: 0,
  reconnectAfterSeq: 0,
  replayNeededAfterSeq: null,
  pending: true,
  terminalEventType: null,
  terminalEventAt: null,
  events: new GrowingList(),
});

/** A run that the state does not hold counts as ended. */
export function runEnded(state: AssistantRunState, runId: string): boolean {
  const run = state.runs.get(runId);
  return (
    !run?.pending ||
    isAssistantRunTerminalStatusV1(run.status) ||
    run.terminalEventType !== null ||
    settledFactsOf(run.events).ended
  );
}

const contextFold = exact({
  foldedTurns: int(1),
  throughConversationSeq: nullable(int(1)),
  foldedAt: where(text(), value => Number.isFinite(Date.parse(value))),
  deterministic: bool,
});
export type AssistantConversationContextFold = Read<typeof contextFold>;

/** Core's note that it folded earlier turns of the conversation into the model's context. */
export const readAssistantConversationContextFold = orNull(contextFold);
