/** The named agents of a person, and what each of them keeps: its space. */
import { cursor, wholeNumber } from '../queryForms.ts';
import { routes } from '../routes.ts';

/** Of the agent that every account has, and of the tasks that it keeps. */
export const PERSONAL_ASSISTANT_SCHEMA = 'personal-assistant-v1';
export const PERSONAL_TASK_SCHEMA = 'personal-task-v1';

export const DELEGATION_FILTERS = ['all', 'running', 'needs_user', 'done'] as const;

/** Makes a run that the person's own agent keeps in view. */
export const personalTaskRoutes = routes('bff', {
  create: { methods: ['POST'], path: '/api/personal-agent/tasks' },
});

const AGENT = '/api/personal-agents/:namedAgentId';

export const agentAreaRoutes = routes('bff', {
  list: { methods: ['GET', 'POST'], path: '/api/personal-agents' },
  agent: { methods: ['PATCH', 'PUT', 'DELETE'], path: AGENT },
  read: { methods: ['POST'], path: `${AGENT}/read` },
  appearance: { methods: ['GET', 'PUT'], path: '/api/personal-agents/appearance' },
  contactPreferences: { methods: ['GET', 'PUT'], path: '/api/personal-agents/contact-preferences' },
  contacts: { methods: ['GET'], path: `${AGENT}/contacts` },
  contactReply: { methods: ['POST'], path: `${AGENT}/contacts/:contactId/reply` },
  urlScope: { methods: ['POST'], path: `${AGENT}/url-scope` },
  intentTemplates: { methods: ['GET', 'PUT'], path: `${AGENT}/intent-templates` },
  intentTemplatesReset: { methods: ['POST'], path: `${AGENT}/intent-templates/reset` },
  memories: { methods: ['GET'], path: `${AGENT}/memories` },
  memory: { methods: ['DELETE'], path: `${AGENT}/memories/:veskMemoryId` },
  rewrite: { methods: ['POST'], path: `${AGENT}/assist/rewrite` },
  /** Of the agent that the request is made for. */
  knowledgeSources: { methods: ['GET'], path: '/api/knowledge/sources' }, // assumed

  home: { methods: ['GET'], path: `${AGENT}/home` },
  decisions: { methods: ['GET'], path: `${AGENT}/pending-decisions` },
  decisionAnswer: { methods: ['POST'], path: `${AGENT}/pending-decisions/:agentDecisionId/answer` },
  delegations: {
    methods: ['GET'],
    path: `${AGENT}/delegations`,
    query: { status: /^(?:all|running|needs_user|done)$/ },
  },
  delegation: { methods: ['GET'], path: `${AGENT}/delegations/:delegationId` },
  watches: { methods: ['POST'], path: `${AGENT}/watches` },
  watch: { methods: ['DELETE'], path: `${AGENT}/watches/:watchId` },
  routines: {
    methods: ['GET'],
    path: '/api/routines',
    needs: { ownerVeskId: /^personal_agent_[a-f0-9]{32}$/ },
  },
  routineResults: { methods: ['GET'], path: '/api/routines/:routineId/results' },
  sources: { methods: ['GET', 'PUT'], path: `${AGENT}/sources` },
  sourceDecisions: {
    methods: ['GET'],
    path: `${AGENT}/sources/:agentSourceId/decisions`,
    query: { filter: /^[a-z_]{1,40}$/, cursor, limit: wholeNumber },
  },
  sourceReevaluate: { methods: ['POST'], path: `${AGENT}/sources/:agentSourceId/reevaluate` },
  pauseIntake: { methods: ['POST'], path: `${AGENT}/pause-intake` },
  followUps: { methods: ['POST'], path: `${AGENT}/follow-ups/run` },
});
