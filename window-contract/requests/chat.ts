/** Messages, runs and conversations. */
import type { AssistantArtifactPreviewNotReadyReason } from '../../core-adapter/artifacts/assistantArtifactPreviewTransport.ts';
import type { AttachmentPresentation } from '../../core-adapter/attachments/attachmentPresentation.ts';
import type { ConversationSummary } from '../../core-adapter/conversation-facts/messages/conversationMetadata.ts';
import type { AssistantRunCancelSettlement } from '../../core-adapter/run-stream/inFlightRuns.ts';
import type { PresentedAssistantRunMessage } from '../../core-adapter/run-stream/presentMessage.ts';
import { continuousTaskPath } from '../../core-adapter/tasks/continuousTaskList.ts';
import {
  buildContinuousTaskControlRequest,
  buildContinuousTaskInterjectRequest,
} from '../../core-adapter/tasks/continuousTaskRequests.ts';
import type { IWorkFamily } from '../../core-contracts/artifacts/nativeDocument.ts';
import { ASSISTANT_RUN_TEXT_SEGMENT_EXTENDED_LIMITS } from '../../core-contracts/conversation-facts/textSegments.ts';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import {
  defaulted,
  either,
  ifReads,
  type JsonRecord,
  list,
  nullable,
  optional,
  or,
  orNull,
  type Read,
  readable,
  record,
  to,
} from '../../shared/reading/read.ts';
import { any, int, like, number, object, oneOf, text } from '../../shared/reading/values.ts';
import { idOrNull, methodAndBody, parsed, pathId } from './arguments.ts';
import type { ArtifactVersionRef } from './artifactNative.ts';
import { type IpcAnswer, type Refusal, refusedWith, request } from './request.ts';

const words = text(undefined, 0);
/** What is written in a conversation and not sent yet. The new chat has none, so its id is empty. */
export const readDraft = record({
  sessionId: words,
  text: words,
  /** What goes along lies in them. */
  bags: ifReads(readable(text())),
  /** The files in all bags of this place, without their content: `about` is for the page alone. */
  files: ifReads(readable(record({ id: text(), bag: text(), about: object }))),
  /** Those of its texts that were sent already, by the ids of their messages. */
  sent: ifReads(readable(text())),
  /** Texts that count as drafts until their messages have arrived. */
  onTheWay: readable(record({ id: text(), text: words, bags: ifReads(readable(text())) })),
  /** Of the new chat: under which it is made, as long as nobody knows whether it was. */
  key: ifReads(text(64)),
  /** How far VeskBrell may decide by itself there, where the person has chosen that and Core does not know it yet. */
  permissionMode: ifReads(text(64)),
});
export type Draft = Read<typeof readDraft>;

/** What `chat:send` may carry beside the text; every member is checked again before it reaches Core. */
export interface MessageOptions {
  /** Made once for each message. The message keeps it only when it is sent again after `preflightFailed`. */
  clientMessageId?: string;
  /** The main process has the message already: nothing is sent, and the answer is what becomes of it. */
  isUnderWay?: boolean;
  /** Of the conversation: where its folder is bound on this computer, the run works there. */
  projectId?: string;
  [runCreateField: string]: unknown;
}

/** A send answers as soon as Core has the run, which is followed from then on. */
export interface ChatSendAnswer {
  success: boolean;
  runId?: string;
  error?: string;
  errorCode?: string;
  /** Core refused the run before anything was created: the text can simply be sent again. */
  preflightFailed?: boolean;
  quotaRefusal?: unknown;
  /** There were too many requests: from when the text can be sent again, in milliseconds since 1970. */
  retryAt?: number;
  /**
   * Core could not be asked whether it has the run: it is stopped as soon as that is possible. Without this, a message
   * that failed has no run that goes on.
   */
  unsettled?: boolean;
  /** Core had taken the message, and its run was stopped since nobody could have followed it: the question stays there. */
  wasStopped?: boolean;
  /** Of a message that was under way: nobody can say yet what becomes of it. Its chat will tell. */
  isOpen?: boolean;
  /** Of attachments: which one Core refused, or that the message was too long. */
  attachment?: { name: string; code: string | null };
  markdownChunk?: { code: string | null; chunks: number | null };
  /** The attachments of the message that was sent, as the window shows them. */
  attachments?: AttachmentPresentation[];
  [fact: string]: unknown;
}

export type CancelSettlement = AssistantRunCancelSettlement;

/** `label` is the title, or `UNTITLED_CONVERSATION`. Times are in milliseconds since the epoch. */
export type ConversationSession = ConversationSummary;

/** With its run and what belongs to that beside the text, see `PresentedAssistantRunMessage`. */
export interface WindowMessage extends PresentedAssistantRunMessage {
  readonly id: string;
  readonly sessionId: string;
  /** Milliseconds since the epoch, 0 when not known. */
  readonly timestamp: number;
  /** `unsent`: Core does not have it yet, and the main process is sending it. */
  readonly status: 'complete' | 'unsent';
}

export interface CloudArtifact {
  id: string;
  sessionId: string;
  messageId: string;
  kind: 'html' | 'image' | 'file';
  cloudKind?: string;
  title: string;
  fileName: string;
  relativePath: string;
  entrypoint?: string;
  previewEntrypoint?: string;
  activePreviewPath?: string;
  absolutePath: string;
  fileUrl: string;
  previewUrl?: string;
  downloadUrl?: string;
  mimeType: string;
  size: number;
  createdAt: number;
  updatedAt: number;
  source: 'chat';
  version: number;
  currentVersion: number;
  manifest: unknown;
}

export interface WebSearchResult {
  title: string;
  /** Always `http` or `https`. */
  url?: string;
  snippet: string;
}

export interface ImageSearchResult {
  title: string;
  imageUrl: string;
  thumbnailUrl?: string;
  /** The page on which it was found. */
  sourceUrl?: string;
  width?: number;
  height?: number;
  provider: string;
}

export interface SearchAnswer<Result> {
  success: boolean;
  /** As it was searched for. */
  query: string;
  results?: Result[];
  count?: number;
  error?: string;
}
export type WebSearchAnswer = SearchAnswer<WebSearchResult>;
export type ImageSearchAnswer = SearchAnswer<ImageSearchResult>;

// Without a usable id the handlers answer in words of their own.
const path = or(text(4_096), '');
const query = orNull(text(10_000));

/** How a version is, beside its files. */
export interface ArtifactCondition {
  /** Its preview did not work. */
  isBroken: boolean;
  /** VeskBrell makes a version that does. */
  isRepairing: boolean;
  /** Why it can't be shown yet; null when it can, or never will be. */
  notReady: AssistantArtifactPreviewNotReadyReason | 'converting' | null;
  /** What Core has made files of that other programs open; null for anything else. */
  converted: IWorkFamily | null;
}
const { segments, pageSize } = ASSISTANT_RUN_TEXT_SEGMENT_EXTENDED_LIMITS;
const segmentsPage = record({ after: int(0, segments), limit: optional(int(1, pageSize)) });
/** Of a run, or the greeting when no run is named. */
const statusLinePath = to(or(object, {} as JsonRecord), ({ runId, area, lang }) => {
  const { greeting, statusLine } = runRoutes;
  return (runId === undefined ? greeting.pathOrNull({ area, lang }) : statusLine.pathOrNull({ runId })) ?? undefined;
});
const badRequest = (error: string) => ({ success: false, status: 400, error });
const badTaskRequest = badRequest('continuous_task_request_invalid');
/** A task by its id, as the path that leads to it. */
const taskPath = (action?: 'control' | 'interject') => parsed(id => continuousTaskPath(id, action));

const versionRef = record({ artifactId: text(512), artifactVersionId: text(512) });

export const chatRequests = {
  'chat:send': request<
    [message: string, sessionId: string, attachments?: unknown[], options?: MessageOptions],
    ChatSendAnswer
  >()(
    optional(nullable(text(Number.POSITIVE_INFINITY, 0))),
    idOrNull,
    optional(nullable(list(any))),
    optional(nullable(object)),
  ),
  'chat:cancel': request<[sessionId: string | null, source?: string], CancelSettlement>()(
    nullable(text(512)),
    orNull(text(64)),
  ),

  /** The drafts of an account outlive a crash; it is named, since the last one may come when somebody else is here. */
  'chat:drafts': request<[account: string], Draft[] | Refusal>()(text()),
  'chat:keepDraft': request<[account: string, draft: Draft], void>()(text(), readDraft),

  'run:create': request<
    [sessionId: string, payload: { userText: string; attachments?: unknown[]; clientMessageId?: string }],
    ChatSendAnswer
  >()(
    idOrNull,
    or(record({ userText: or(words, ''), attachments: ifReads(list(any)), clientMessageId: ifReads(text()) }), {
      userText: '',
    }),
  ),
  'run:get': request<[runId: string], IpcAnswer & { run?: unknown }>()(idOrNull),
  'run:listEvents': request<
    [runId: string, options?: { afterSeq?: number; cursor?: number | string }],
    IpcAnswer & { events: unknown[]; cursor?: number }
  >()(idOrNull, or(record({ afterSeq: ifReads(number()), cursor: ifReads(either(number(), text())) }), {})),
  'run:cancel': request<[runId: string, reason?: string], IpcAnswer & { run?: unknown }>()(idOrNull, orNull(text(512))),
  'run:replay': request<[runId: string], IpcAnswer>()(idOrNull),
  'run:listArtifacts': request<[runId: string], IpcAnswer & { artifacts: CloudArtifact[] }>()(idOrNull),
  'run:mediaGenerationRead': request<[runId: string], IpcAnswer>()(idOrNull),
  'run:textSegmentsRead': refusedWith(
    badRequest('page is invalid.'),
    request<[runId: string, page?: { after: number; limit?: number }], IpcAnswer>()(
      idOrNull,
      defaulted(nullable(segmentsPage), () => null),
    ),
  ),
  'run:statusLineRead': refusedWith(
    badRequest('Request is invalid.'),
    request<[about: { runId: string } | { area?: string; lang?: string }], IpcAnswer>()(statusLinePath),
  ),
  'assistantRun:getKernelToolCalls': request<[runId: string], IpcAnswer>()(idOrNull),
  'assistantRun:getKernelProvenance': request<[runId: string], IpcAnswer>()(idOrNull),

  /** With the same key it is the same conversation, however often it is asked for. */
  'conversation:create': request<
    [label?: string, projectId?: string | null, key?: string],
    ConversationSession | Refusal
  >()(orNull(text()), optional(nullable(text(512, 0))), optional(like(/^[\w-]{1,64}$/))),
  'conversation:updateMetadata': request<
    [sessionId: string, changes: { title?: string; pinned?: boolean }],
    { success: true; session: ConversationSession } | Refusal
  >()(idOrNull, object),
  'conversation:list': request<[], ConversationSession[] | Refusal>()(),
  'conversation:get': request<[sessionId: string], ConversationSession | null | Refusal>()(idOrNull),
  'conversation:delete': request<[sessionId: string], { success: true } | Refusal>()(idOrNull),
  'conversation:loadMessages': request<[sessionId: string], WindowMessage[] | Refusal>()(idOrNull),
  'conversation:loadOlderMessages': request<
    [sessionId: string],
    { success: true; messages: WindowMessage[]; hasMoreMessages: boolean } | Refusal
  >()(idOrNull),

  /** Asked when a person looks at a version, since Core may have gone on with it. */
  'conversation:artifactCondition': request<
    [sessionId: string, version: ArtifactVersionRef],
    { success: true; condition: ArtifactCondition } | Refusal
  >()(idOrNull, versionRef),
  'conversation:repairArtifact': request<
    [sessionId: string, version: ArtifactVersionRef],
    { success: true; condition: ArtifactCondition } | Refusal
  >()(idOrNull, versionRef),

  /** Opens the system's box. `savedTo` is null when the person closed it. */
  'conversation:saveConverted': request<
    [sessionId: string, version: ArtifactVersionRef, role: 'preview' | 'companion'],
    { success: true; savedTo: string | null } | Refusal
  >()(idOrNull, versionRef, oneOf(['preview', 'companion'])),

  'search:web': request<[query: string], WebSearchAnswer>()(query),
  'search:images': request<[query: string], ImageSearchAnswer>()(query),

  'core:localRunnerRelayRequest': request<[path: string, options?: { method?: string; body?: unknown }], IpcAnswer>()(
    path,
    methodAndBody('POST', 'PUT', 'DELETE'),
  ),
  'core:backgroundTasksList': refusedWith(
    badRequest('background_tasks_conversation_invalid'),
    request<[conversationId: string], IpcAnswer>()(pathId('conversationId')),
  ),
  'core:continuousTaskGet': refusedWith(badTaskRequest, request<[taskId: string], IpcAnswer>()(taskPath())),
  'core:continuousTaskControl': refusedWith(
    badTaskRequest,
    request<[taskId: string, control: object], IpcAnswer>()(
      taskPath('control'),
      parsed(buildContinuousTaskControlRequest),
    ),
  ),
  'core:continuousTaskInterject': refusedWith(
    badTaskRequest,
    request<[taskId: string, interjection: { text: string; clientMessageId: string }], IpcAnswer>()(
      taskPath('interject'),
      parsed(buildContinuousTaskInterjectRequest),
    ),
  ),
  'core:capabilityFetchJson': request<[path: string], IpcAnswer>()(path),
  'core:commandBusRequest': request<
    [path: string, options?: { method?: string; body?: unknown; idempotencyKey?: string }],
    IpcAnswer & { pendingSources?: string }
  >()(
    path,
    or(record({ method: or(text(), 'GET'), body: ifReads(any), idempotencyKey: ifReads(words) }), { method: 'GET' }),
  ),
};
