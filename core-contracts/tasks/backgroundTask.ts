/**
 * The words of the work that goes on beside a conversation's chat.
 * `SUBTASK_WAITING_KINDS` and `SUBTASK_REPORT_KINDS` are assumed.
 */
import { hexId } from '../ids.ts';
import { ASSISTANT_AGENT_TASK_STATES } from '../run-step-facts/agent-task/agentTask.ts';

export const BACKGROUND_TASK_TYPE = 'conversation.background_task.v1';
export const BACKGROUND_AGENT_TASK_ID = hexId('agent_run');
export const BACKGROUND_SUBTASK_ID = hexId('stask');

export const BACKGROUND_TASK_STATUSES = ['running', 'waiting', 'completed', 'failed'] as const;
export const BACKGROUND_TASK_STATES = ASSISTANT_AGENT_TASK_STATES;

export const SUBTASK_WAITING_KINDS = ['budget', 'user', 'device', 'parent'] as const;
export const SUBTASK_REPORT_KINDS = ['progress', 'question', 'result', 'blocked'] as const;
