/** Long tasks of agents and what they ask, and what the person is reminded of. */
import type { AssistantAgentTaskView } from '../../core-adapter/run-step-facts/agent-task/agentTaskState.ts';
import {
  type AgentTaskList,
  type AgentTaskListGroup,
  agentTaskListPath,
  type CrossChatConfirmation,
  type CrossChatRule,
  crossChatConfirmationsPath,
  readLongTaskEscalation,
  type TaskNotificationItem,
} from '../../core-adapter/tasks/agentTaskContracts.ts';
import type { AgentTaskPendingConfirmation } from '../../core-adapter/tasks/pendingConfirmation.ts';
import { optional, orNull, type Read, record } from '../../shared/reading/read.ts';
import { bool, digest, oneOf } from '../../shared/reading/values.ts';
import { idOrNull, numberOrNull, parsed } from './arguments.ts';
import { plainRequest, refusedWith, rejectingRequest, request } from './request.ts';

export interface AgentTaskUpdate {
  sessionId: string;
  runId: string;
  /** Of the answer in which the card stands. */
  messageId?: string;
  agentTask: AssistantAgentTaskView;
}
export interface AgentTaskFailure {
  success: false;
  code: string;
  status?: number;
  error?: string;
  /** The least that Core adds to the budget. */
  minimumExtensionCredits?: number;
}
export type AgentTaskAnswer = { success: true; agentTask: AssistantAgentTaskView } | AgentTaskFailure;
export type AgentTaskLookup =
  | { success: true; agentTask: AssistantAgentTaskView; pendingConfirmation: AgentTaskPendingConfirmation | null }
  | AgentTaskFailure;
export type AgentTaskListAnswer =
  | ({ success: true; available: true } & AgentTaskList)
  | { success: false; available: boolean; code: string; status?: number; error?: string };
export interface AgentTaskListQuery {
  groups?: readonly AgentTaskListGroup[];
  limit?: number;
  cursor?: string;
}
export type ConfirmationAnswer =
  | { success: true; status: number; payload: unknown }
  | { success: false; status: number; payload: unknown; error: string };
/** A signature is none of it: that of a page counts for nothing. */
export const readConfirmationDecision = record({
  decision: oneOf(['approve', 'reject']),
  riskAcknowledged: optional(bool),
  rememberTarget: optional(bool),
  /** Of the review that the person saw. */
  reviewDigest: optional(digest),
});
export type ConfirmationDecision = Read<typeof readConfirmationDecision>;
export type CrossChatAnswer<Item> = { success: true; items: Item[] } | AgentTaskFailure;

export interface NotificationsSnapshot {
  /** Null until Core has answered; false where it keeps no reminders. */
  coreAvailable: boolean | null;
  unread: number;
  items: TaskNotificationItem[];
}
export type NotificationsAnswer = { success: boolean; code?: string; snapshot: NotificationsSnapshot };

export const agentTaskRequests = {
  'agentTasks:load': request<[sessionId: string, runId: string], AssistantAgentTaskView | null>()(idOrNull, idOrNull),
  'agentTasks:extendBudget': request<[sessionId: string, runId: string, credits: number], AgentTaskAnswer>()(
    idOrNull,
    idOrNull,
    numberOrNull,
  ),
  'agentTasks:cancelTask': request<[sessionId: string, runId: string], AgentTaskAnswer>()(idOrNull, idOrNull),
  'agentTasks:lookupTask': request<[taskId: string], AgentTaskLookup>()(idOrNull),
  'agentTasks:list': refusedWith(
    { success: false, available: true, code: 'agent_task_list_query_invalid' },
    request<[query?: AgentTaskListQuery], AgentTaskListAnswer>()(parsed(agentTaskListPath)),
  ),
  'agentTasks:confirm': request<
    [taskId: string, toolCallId: string, decision: ConfirmationDecision],
    ConfirmationAnswer
  >()(idOrNull, idOrNull, orNull(readConfirmationDecision)),
  'agentTasks:crossChatConfirmations': refusedWith(
    { success: false, code: 'cross_chat_query_invalid' },
    request<
      [query?: { conversationId?: string; state?: 'pending' | 'all'; limit?: number }],
      CrossChatAnswer<CrossChatConfirmation>
    >()(parsed(crossChatConfirmationsPath)),
  ),
  'agentTasks:decideCrossChat': request<[confirmationId: string, decision: ConfirmationDecision], ConfirmationAnswer>()(
    idOrNull,
    orNull(readConfirmationDecision),
  ),
  'agentTasks:crossChatRules': request<[], CrossChatAnswer<CrossChatRule>>()(),
  'agentTasks:deleteCrossChatRule': request<[ruleId: string], ConfirmationAnswer>()(idOrNull),

  'notifications:getState': request<[], NotificationsSnapshot>()(),
  'notifications:refresh': request<[], NotificationsSnapshot>()(),
  'notifications:markRead': request<[id: string], NotificationsAnswer>()(idOrNull),
  'notifications:markAllRead': request<[], NotificationsAnswer>()(),
  /** A long task is stuck, or has nearly used up its budget. True when the person is reminded now. */
  'notifications:raiseLocal': rejectingRequest(refusedWith(false, plainRequest<boolean>()(readLongTaskEscalation))),
  /** It goes on: the same may remind again. */
  'notifications:rearmLocal': rejectingRequest(refusedWith(false, plainRequest<boolean>()(readLongTaskEscalation))),
};
