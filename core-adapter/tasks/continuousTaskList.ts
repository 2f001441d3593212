/** What the chat needs of continuous tasks as soon as a conversation is open; the readers load with a task's turn. */
import { CONTINUOUS_TASK_ACTIVE_STATUSES } from '../../core-contracts/tasks/continuousTask.ts';
import { agentTaskRoutes } from '../../core-contracts/tasks/routes.ts';
import { among } from '../fact-forms/forms.ts';

export {
  CONTINUOUS_TASK_ACTIVE_STATUSES,
  CONTINUOUS_TASK_END_REASONS,
  CONTINUOUS_TASK_STATUSES,
  CONTINUOUS_TASK_WAITING_KINDS,
} from '../../core-contracts/tasks/continuousTask.ts';

/** Core's own route of a task. */
export const CONTINUOUS_TASK_CORE_ROUTE = '/v2/assistant/continuous-tasks/:taskId';
/** The one that this application uses. */
export const CONTINUOUS_TASK_BFF_ROUTE = '/api/chat/continuous-tasks/:taskId';

const ROUTES = {
  get: agentTaskRoutes.continuousTask,
  control: agentTaskRoutes.continuousTaskControl,
  interject: agentTaskRoutes.continuousTaskInterject,
};
export const continuousTaskPath = (taskId: unknown, action?: 'control' | 'interject'): string | null =>
  ROUTES[action ?? 'get'].pathOrNull({ continuousTaskId: taskId });

export const isActiveContinuousTaskStatus = among(CONTINUOUS_TASK_ACTIVE_STATUSES);

/** How many criteria are still to be met. */
export const continuousTaskRemainingCount = (progress: { criteriaMet: number; criteriaTotal: number }): number =>
  Math.max(0, progress.criteriaTotal - progress.criteriaMet);
