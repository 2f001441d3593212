/** Long tasks of agents and what they ask, and what the person is reminded of. */
import type { AssistantAgentTaskView } from '../../core-adapter/run-step-facts/agent-task/agentTaskState.ts';
import type {
  AgentTaskList,
  AgentTaskListGroup,
  CrossChatConfirmation,
  CrossChatRule,
  LongTaskEscalation,
  TaskNotificationItem,
} from '../../core-adapter/tasks/agentTaskContracts.ts';
import type { AgentTaskPendingConfirmation } from '../../core-adapter/tasks/pendingConfirmation.ts';
import { idOrNull, numberOrNull, recordOrNone, recordOrNull } from './arguments.ts';
import { request } from './request.ts';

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
export interface ConfirmationDecision {
  decision: 'approve' | 'reject';
  riskAcknowledged?: boolean;
  rememberTarget?: boolean;
  /** Of the review that the person saw. */
  reviewDigest?: string;
}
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
  'agentTasks:list': request<[query?: AgentTaskListQuery], AgentTaskListAnswer>()(recordOrNone),
  'agentTasks:confirm': request<
    [taskId: string, toolCallId: string, decision: ConfirmationDecision],
    ConfirmationAnswer
  >()(idOrNull, idOrNull, recordOrNone),
  'agentTasks:crossChatConfirmations': request<
    [query?: { conversationId?: string; state?: 'pending' | 'all'; limit?: number }],
    CrossChatAnswer<CrossChatConfirmation>
  >()(recordOrNone),
  'agentTasks:decideCrossChat': request<[confirmationId: string, decision: ConfirmationDecision], ConfirmationAnswer>()(
    idOrNull,
    recordOrNone,
  ),
  'agentTasks:crossChatRules': request<[], CrossChatAnswer<CrossChatRule>>()(),
  'agentTasks:deleteCrossChatRule': request<[ruleId: string], ConfirmationAnswer>()(idOrNull),

  'notifications:getState': request<[], NotificationsSnapshot>()(),
  'notifications:refresh': request<[], NotificationsSnapshot>()(),
  'notifications:markRead': request<[id: string], NotificationsAnswer>()(idOrNull),
  'notifications:markAllRead': request<[], NotificationsAnswer>()(),
  /** A long task is stuck, or has nearly used up its budget. True when the person is reminded now. */
  'notifications:raiseLocal': request<[about: LongTaskEscalation], boolean>()(recordOrNull),
  /** It goes on: the same may remind again. */
  'notifications:rearmLocal': request<[about: LongTaskEscalation], boolean>()(recordOrNull),
};
