/** Messages, runs and conversations. */
import { type IpcAnswer, request, unread } from '../request.ts';

/** What `chat:send` may carry beside the text; every member is checked again before it reaches Core. */
export interface ChatSendOptions {
  clientMessageId?: string;
  [runCreateField: string]: unknown;
}

export interface ChatSendAnswer {
  success: boolean;
  runId?: string;
  error?: string;
  errorCode?: string;
  /** Core refused the run before anything was created: the text can simply be sent again. */
  preflightFailed?: boolean;
  quotaRefusal?: unknown;
  [fact: string]: unknown;
}

export interface CancelSettlement {
  success: boolean;
  cancelled: number;
  results?: unknown[];
  error?: string;
}

export interface ConversationSession {
  id: string;
  title: string;
  projectId: string | null;
  pinned: boolean;
  messageCount: number | null;
  createdAt: number;
  updatedAt: number;
  [fact: string]: unknown;
}

export interface WindowMessage {
  id: string;
  sessionId: string;
  role: string;
  content: string;
  timestamp: number;
  status: 'complete';
  [presented: string]: unknown;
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

export interface WebSearchAnswer {
  success: boolean;
  query?: string;
  results?: { title: string; snippet?: string; url?: string }[];
  error?: string;
  [fact: string]: unknown;
}

/** These reject with a text instead of answering a record; the bridge then answers `{success: false, error}`. */
type Refusal = { success: false; error: string };

export const chatRequests = {
  'chat:send': request<
    [message: string, sessionId: string, attachments?: unknown[], options?: ChatSendOptions],
    ChatSendAnswer
  >()(unread, unread, unread, unread),
  'chat:cancel': request<[sessionId: string | null, source?: string], CancelSettlement>()(unread, unread),

  'run:create': request<
    [sessionId: string, payload: { userText: string; attachments?: unknown[]; clientMessageId?: string }],
    ChatSendAnswer
  >()(unread, unread),
  'run:get': request<[runId: string], IpcAnswer & { run?: unknown }>()(unread),
  'run:listEvents': request<
    [runId: string, options?: { afterSeq?: number; cursor?: number | string }],
    IpcAnswer & { events: unknown[]; cursor?: number }
  >()(unread, unread),
  'run:cancel': request<[runId: string, reason?: string], IpcAnswer & { run?: unknown }>()(unread, unread),
  'run:replay': request<[runId: string], IpcAnswer>()(unread),
  'run:listArtifacts': request<[runId: string], IpcAnswer & { artifacts: CloudArtifact[] }>()(unread),
  'run:mediaGenerationRead': request<[runId: string], IpcAnswer>()(unread),
  'run:textSegmentsRead': request<[runId: string, page?: { after: number; limit?: number }], IpcAnswer>()(
    unread,
    unread,
  ),
  /** Of a run, or the greeting when no run is named. */
  'run:statusLineRead': request<[about: { runId: string } | { area?: string; lang?: string }], IpcAnswer>()(unread),
  'assistantRun:getKernelToolCalls': request<[runId: string], IpcAnswer>()(unread),
  'assistantRun:getKernelProvenance': request<[runId: string], IpcAnswer>()(unread),

  'conversation:create': request<[label?: string, projectId?: string | null], ConversationSession | Refusal>()(
    unread,
    unread,
  ),
  'conversation:updateMetadata': request<
    [sessionId: string, changes: { title?: string; pinned?: boolean; [field: string]: unknown }],
    { success: true; session: ConversationSession } | Refusal
  >()(unread, unread),
  'conversation:list': request<[], ConversationSession[] | Refusal>()(),
  'conversation:get': request<[sessionId: string], ConversationSession | null | Refusal>()(unread),
  'conversation:delete': request<[sessionId: string], { success: true } | Refusal>()(unread),
  'conversation:loadMessages': request<[sessionId: string], WindowMessage[] | Refusal>()(unread),
  'conversation:loadOlderMessages': request<
    [sessionId: string],
    { success: true; messages: WindowMessage[]; hasMoreMessages: boolean } | Refusal
  >()(unread),

  'search:web': request<[query: string], WebSearchAnswer>()(unread),
  'search:images': request<[query: string], WebSearchAnswer>()(unread),

  'core:localRunnerRelayRequest': request<[path: string, options?: { method?: string; body?: unknown }], IpcAnswer>()(
    unread,
    unread,
  ),
  'core:backgroundTasksList': request<[conversationId: string], IpcAnswer>()(unread),
  'core:continuousTaskGet': request<[taskId: string], IpcAnswer>()(unread),
  'core:continuousTaskControl': request<[taskId: string, control: unknown], IpcAnswer>()(unread, unread),
  'core:continuousTaskInterject': request<
    [taskId: string, interjection: { text: string; clientMessageId: string }],
    IpcAnswer
  >()(unread, unread),
  'core:capabilityFetchJson': request<[path: string], IpcAnswer>()(unread),
  'core:commandBusRequest': request<
    [path: string, options?: { method?: string; body?: unknown; idempotencyKey?: string }],
    IpcAnswer & { pendingSources?: string }
  >()(unread, unread),
};
