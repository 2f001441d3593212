import { wholeNumber, word } from '../queryForms.ts';
import { routes } from '../routes.ts';

/** `crossChatDecision`, `crossChatRules` and `crossChatRule` are assumed. */
export const agentTaskRoutes = routes('bff', {
  ofRun: { methods: ['GET'], path: '/api/chat/runs/:runId/agent-task' },
  budget: { methods: ['POST'], path: '/api/chat/runs/:runId/agent-task/budget' },
  list: {
    methods: ['GET'],
    path: '/api/chat/agent-tasks',
    query: { group: word, limit: /^(?:[1-9][0-9]?|100)$/, cursor: /^[A-Za-z0-9_-]{1,400}$/ },
  },
  get: { methods: ['GET'], path: '/api/chat/agent-tasks/:taskId' },
  confirm: { methods: ['POST'], path: '/api/chat/agent-tasks/:taskId/confirmations/:toolCallId' },
  crossChatConfirmations: {
    methods: ['GET'],
    path: '/api/chat/cross-chat/confirmations',
    query: {
      conversationId: /^[A-Za-z0-9._:-]{1,512}$/,
      state: /^(?:pending|all)$/,
      limit: /^(?:[1-9]|[1-4][0-9]|50)$/,
    },
  },
  crossChatDecision: {
    methods: ['POST'],
    path: '/api/chat/cross-chat/confirmations/:crossChatConfirmationId/decision',
  },
  crossChatRules: { methods: ['GET'], path: '/api/chat/cross-chat/rules' },
  crossChatRule: { methods: ['DELETE'], path: '/api/chat/cross-chat/rules/:crossChatRuleId' },
  backgroundTasks: { methods: ['GET'], path: '/api/chat/conversations/:conversationId/background-tasks' },
  continuousTask: { methods: ['GET'], path: '/api/chat/continuous-tasks/:continuousTaskId' },
  continuousTaskControl: { methods: ['POST'], path: '/api/chat/continuous-tasks/:continuousTaskId/control' },
  continuousTaskInterject: { methods: ['POST'], path: '/api/chat/continuous-tasks/:continuousTaskId/interject' },
  notifications: { methods: ['GET'], path: '/api/notifications', query: { limit: wholeNumber } },
  notificationRead: { methods: ['POST'], path: '/api/notifications/:notificationId/read' },
});
