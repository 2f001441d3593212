/** What the events from the main process carry, by channel. A channel that is missing here brings `unknown`. */

import type { AssistantRunTextSegmentsUpdate } from '../core-adapter/conversation-facts/progress/assistantRunTextSegments.ts';
import type { TimelineDiagnostic } from '../core-adapter/fact-forms/timelineDiagnostics.ts';
import type { AssistantRunWebpageDraftLive } from '../core-adapter/run-stream/frames/assistantRunDraftDelta.ts';
import type { ConversationBackgroundTaskChangedFrame } from '../core-adapter/run-stream/frames/backgroundTaskChanged.ts';
import type { AssistantRunLiveProgressFrame } from '../core-adapter/run-stream/frames/runLiveProgress.ts';
import type { RunStatusLine } from '../core-adapter/run-stream/frames/statusLine.ts';
import type { AssistantRunStepProgress } from '../core-adapter/run-stream/frames/stepProgress.ts';
import type { PresentedAssistantRun } from '../core-adapter/run-stream/presentMessage.ts';
import type { AssistantRunTurnLiveUpdate } from '../core-adapter/run-stream/turnLiveUpdates.ts';
import type { TaskNotificationItem } from '../core-adapter/tasks/agentTaskContracts.ts';
import type { AssistantRunStatus, AssistantRunTerminalEventType } from '../core-contracts/assistant-run/values.ts';
import type { Difference } from '../shared/difference.ts';
import type { AuthUpdate } from './requests/account.ts';
import type { AgentTaskUpdate, NotificationsSnapshot } from './requests/agentTasks.ts';
import type { AttachmentDownloadProgress, AttachmentUploadProgress } from './requests/attachments.ts';
import type { ConversationSession, WindowMessage } from './requests/chat.ts';
import type { DeviceQueueReleasable, DeviceQueueSummary } from './requests/deviceQueue.ts';
import type { SystemPermission } from './requests/permissions.ts';
import type { RendererSettings } from './requests/settings.ts';
import type { HotState, UpdateState } from './requests/updates.ts';

/** `sessionId` is the id of the conversation. */
interface OfConversation {
  sessionId: string;
}
export type MenuCommand =
  | 'newChat'
  | 'toggleSidebar'
  | 'openSettings'
  | 'togglePane'
  | 'search'
  /** To what waits for the person. */
  | 'goToWhatWaits'
  /** Out of the native view in the pane, to the region after or before it. */
  | 'leaveView'
  | 'leaveViewBack'
  /** The person reads in a native view: what they write next is meant for the chat. */
  | 'writeOn';
interface OfRun extends OfConversation {
  runId: string;
}

/** A step of a run in a few words, as Core put them. */
export interface RunProgressPresentation {
  phase: string;
  label: string;
  detail?: string;
  /** Only while the model is still writing; the counts are Core's. */
  heartbeat?: {
    activity: string;
    elapsedMs: number;
    receivedBytes: number;
    contentBytes: number;
    reasoningBytes: number | null;
  };
}

export interface EventPayloads {
  'attachment:uploadProgress': AttachmentUploadProgress;
  'attachment:downloadProgress': AttachmentDownloadProgress;
  'auth:updated': AuthUpdate;
  'settings:changed': RendererSettings;
  /** What the main process could not read of a run, while forwarding is switched on. */
  'developer:timelineDiagnostic': TimelineDiagnostic;
  /** The system has taken these back. Empty once it allows them again. */
  'permissions:repairNeeded': { permissions: SystemPermission[] };
  'app:menuCommand': { command: MenuCommand };

  'chat:agentTask': AgentTaskUpdate;
  'notifications:updated': NotificationsSnapshot;
  /** Of a notification that was clicked. */
  'notifications:activate': Pick<TaskNotificationItem, 'id' | 'category' | 'conversationId' | 'runId' | 'taskId'>;

  'hot:state': HotState;
  'update:state': UpdateState;

  'deviceQueue:summary': DeviceQueueSummary;
  'deviceQueue:releasable': DeviceQueueReleasable;
  /** Of a notification that was clicked. */
  'deviceQueue:open': { conversationId: string };

  'conversation:metadata': { session: ConversationSession };
  'conversation:autoTitle': OfConversation & { autoTitle: Readonly<Record<string, unknown>> };
  /** A message again, now with the card of what it brought. */
  'conversation:artifact': OfConversation & { message: WindowMessage };
  /** How far back the messages reach that the main process holds. */
  'conversation:history': OfConversation & { hasMoreMessages: boolean; beforeConversationSeq: number | null };

  /**
   * The run after a durable change, with those of its events that this page was not told since it opened the
   * conversation. `messageId` is the reply's, `requestId` that of the question, which is the `clientMessageId` that it was
   * sent with.
   */
  'runtime:run': OfRun & { messageId: string; requestId: string; run: PresentedAssistantRun };

  /**
   * What the text of a run gained: fold it with `applyAssistantRunTextSegmentsUpdate`. A segment without an `offset` is
   * whole, as after the conversation was opened.
   */
  'chat:textSegments': OfRun & Pick<AssistantRunTextSegmentsUpdate, 'segments'>;
  /** The steps that are under way, all of them. */
  'chat:stepProgress': OfRun & { steps: AssistantRunStepProgress[] };
  'chat:turnLive': AssistantRunTurnLiveUpdate;
  /** What changed in the run's unfinished components: `withDifference` gives them from those that the page has. */
  'chat:uiComponentLive': OfRun & { drafts: Difference };
  /** The size of a web page that is being written, never its markup. */
  'chat:webpageDraftLive': OfConversation & { live: AssistantRunWebpageDraftLive };
  'chat:statusLine': OfRun & { statusLine: RunStatusLine };
  /** As Core sent it. */
  'chat:liveProgress': OfRun & { progress: AssistantRunLiveProgressFrame };
  'chat:backgroundTasks': OfConversation & { change: ConversationBackgroundTaskChangedFrame };
  /** A step that has just been reported. */
  'chat:stream': OfRun & { progress: RunProgressPresentation };

  /** The reply is written and kept; it replaces the live text. The run may still go on. */
  'chat:complete': OfRun & { message: WindowMessage };
  'chat:terminal': OfRun & {
    messageId: string;
    type: AssistantRunTerminalEventType;
    status: AssistantRunStatus;
    at: string;
    payload: Readonly<Record<string, unknown>>;
  };
  /**
   * The line to a run is away, and again with `reconnecting` false when it is back. With `lost` nobody follows the run
   * any more, though it may go on at Core: opening the conversation again picks it up. The code `run_settled` follows an
   * `unsettled` answer to a send: now it is sure that no run goes on.
   */
  'chat:error': OfRun & { code: string; reconnecting: boolean; lost?: true; error?: string };
}

export type EventPayload<Channel extends string> = Channel extends keyof EventPayloads
  ? EventPayloads[Channel]
  : unknown;
