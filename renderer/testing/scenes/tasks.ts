import { emptyView } from '../../../core-adapter/run-step-facts/agent-task/agentTaskState.ts';
import { parseAgentTaskListResponse } from '../../../core-adapter/tasks/agentTaskContracts.ts';
import type { Language } from '../../state/settings.ts';
import type { FakeAnswers } from '../fakeApi.ts';
import type { Scene } from '../scenes.ts';

const idOf = (at: number) => `agent_run_${String(at).padStart(32, '0')}`;
const HOUR = 3_600_000;
const ago = (hours: number) => new Date(Date.now() - hours * HOUR).toISOString();

function listed(language: Language) {
  const say = (en: string, zh: string) => (language === 'zh' ? zh : en);
  const of = (at: number, state: string, more: object = {}) => ({
    taskId: idOf(at),
    parentRunId: `r${at}`,
    conversationId: `c${at}`,
    state,
    updatedAt: ago(at / 10),
    ...more,
  });
  const step = { stepKey: 'execute.2', toolCallId: `agent_tool_call_${'1'.repeat(32)}`, tool: 'chat.send' };
  const agentTasks = [
    of(0, 'awaiting_budget_confirmation', { budget: { limitCredits: 20, spentCredits: 20 } }),
    of(1, 'awaiting_confirmation', {
      pendingConfirmation: {
        ...step,
        kind: 'cross_chat_send',
        action: 'send',
        mode: 'message',
        rememberable: true,
        preview: say('Can we move the dinner to eight?', '晚饭能改到八点吗？'),
        target: { conversationId: 'c9', title: say('Garden plan', '花园计划') },
      },
    }),
    of(2, 'awaiting_confirmation'),
    of(3, 'active', {
      currentStep: say('Compare what each one leaves out', '比较各自不包含的内容'),
      budget: { limitCredits: 200, spentCredits: 64 },
      plan: { plannedSteps: 5, completedSteps: 2, remainingSteps: 3, currentStep: 3, totalSteps: 5 },
    }),
    of(5, 'active', { startedAt: ago(0.6) }),
    of(6, 'active', { startedAt: ago(3), updatedAt: ago(1) }),
    of(7, 'succeeded', { stepCount: 12 }),
    of(8, 'failed', {
      continuable: true,
      plan: { plannedSteps: 5, completedSteps: 2, remainingSteps: 3, currentStep: 3, totalSteps: 5 },
    }),
    of(10, 'cancelled'),
  ];
  return { success: true as const, available: true as const, ...parseAgentTaskListResponse({ agentTasks })! };
}

const reminder = {
  id: 'n1',
  category: 'run_completed' as const,
  title: '',
  body: '',
  read: false,
  createdAt: Date.now(),
  conversationId: 'c7',
  runId: 'r7',
  taskId: idOf(7),
  source: 'core' as const,
};

/** Its computer has gone away after a step that did not work. */
function waiting(language: Language) {
  const say = (en: string, zh: string) => (language === 'zh' ? zh : en);
  const step = (ordinal: number, title: string, more: object) => ({
    stepKey: `execute.${ordinal}`,
    kind: 'execute' as const,
    ordinal,
    attempt: 1,
    title,
    lifecycle: 'succeeded' as const,
    durationMs: 900,
    costMicroUsd: 0,
    failureCode: null,
    ...more,
  });
  return {
    ...emptyView('r5', idOf(5)),
    steps: [
      step(1, say('Read the letter', '阅读来信'), {}),
      step(2, say('Ask the thermostat', '读取温控器'), {
        lifecycle: 'failed',
        attempt: 2,
        failureCode: 'device_offline',
        failureDetail: { en: 'The computer in the study did not answer.', zh: '书房的电脑没有响应。' },
      }),
    ],
    stepCount: 4,
    pause: { reason: 'executor_offline', clarification: null, detail: null },
  };
}

const hex = '1'.repeat(32);
const beside = (kind: string, ref: object) => ({
  'place.lena': { route: { page: 'chat', conversationId: 'c0' }, conversationId: 'c0' },
  'pane.lena': [['c0', { tabs: [{ id: kind, kind, ref }], shown: 0, isOpen: true, wish: 440 }]],
});

/** Two rounds are over, and the next one needs a computer that is switched off. */
function goal(language: Language) {
  const say = (en: string, zh: string) => (language === 'zh' ? zh : en);
  const round = (iteration: number, did: string) => ({
    iteration,
    runId: `r${iteration}`,
    state: 'closed',
    origin: 'schedule',
    placement: 'core',
    progress: {
      type: 'continuous_task.progress.v1',
      iteration,
      runId: `r${iteration}`,
      source: 'model',
      did: [did],
      remaining: [],
      next: { kind: 'continue' },
      criteria: [],
      evidence: [],
      changed: true,
    },
  });
  const criterion = (key: string, text: string, kind: string, status: string) => ({
    key,
    text,
    check: { kind },
    status,
    evidence: null,
  });
  const items = [
    criterion('offers', say('Three offers are compared', '已比较三份报价'), 'record', 'met'),
    criterion('letter', say('The letter is on this computer', '信件已存到这台电脑'), 'file', 'open'),
    criterion('like', say('You like the letter', '你满意这封信'), 'manual', 'open'),
  ];
  const task = {
    type: 'continuous_task.v1',
    taskId: `ctask_${hex}`,
    conversationId: 'c0',
    status: 'waiting',
    goal: { text: say('Find a cheaper insurance and write the letter', '找一份更便宜的保险并写好信'), messageRef: 'm' },
    criteria: { source: 'user', state: 'confirmed', items, revision: 1, confirmationsShown: 1 },
    waiting: { kind: 'executor_offline', detail: {}, since: ago(1) },
    iteration: { current: 3, unchangedStreak: 0 },
    placement: 'device',
    revision: 4,
    updatedAt: ago(1),
    budget: { limitMicroUsd: 900_000, spentMicroUsd: 410_000, noticeSent: false },
    endedReason: null,
    endedAt: null,
  };
  const iterations = [
    round(1, say('Asked for five offers', '索取了五份报价')),
    round(2, say('Compared three of them', '比较了其中三份')),
  ];
  const said = {
    interjectionId: `ctint_${hex}`,
    clientMessageId: 'm2',
    text: say('Dental care matters', '要包含牙科'),
    delivery: 'next_iteration',
    runId: 'r2',
    state: 'consumed',
    createdAt: ago(2),
  };
  return { success: true as const, payload: { ok: true, task, iterations, interjections: [said] } };
}

function supervisor(path: string, language: Language) {
  const say = (en: string, zh: string) => (language === 'zh' ? zh : en);
  const steps = [say('Looked for sources', '查找来源'), say('Read three pages', '阅读了三个网页')];
  const report = say('The **9:12** is the best: no changes.', '最合适的是 **9:12** 那一班：不用换乘。');
  const payload = path.includes('/peek')
    ? { ok: true, peek: path.endsWith('steps') ? { steps } : { report } }
    : { ok: true, wakes: [{ summary: say('The weather report came in', '天气预报已更新'), createdAt: ago(1) }] };
  return { success: true as const, payload };
}

function routines(language: Language) {
  const say = (en: string, zh: string) => (language === 'zh' ? zh : en);
  const routine = (id: string, name: string, enabled: boolean, recurrence: 'every_day' | 'weekly') => ({
    id,
    name,
    enabled,
    prompt: name,
    notify: { inApp: true },
    target: 'veskbrell_desktop',
    createdAt: ago(900),
    schedule: { recurrence, timeOfDay: '07:30', weekday: 1, humanSummary: recurrence },
    ...(enabled && { nextRunAt: ago(-14), lastRunAt: ago(10) }),
  });
  const list = [
    routine('r1', say('Weather and appointments', '天气和日程'), true, 'every_day'),
    routine('r2', say('Water the balcony', '给阳台浇水'), false, 'weekly'),
  ];
  return { success: true as const, routines: list };
}

const answers = (language: Language): FakeAnswers => ({
  'routines:list': () => routines(language),
  'agentTasks:list': () => listed(language),
  'agentTasks:load': () => waiting(language),
  'continuity:getStatus': () => ({
    success: true,
    status: { handoffs: [{ id: 'h1', title: language === 'zh' ? '孩子们的生日' : 'The children’s birthday' }] },
  }),
  'notifications:getState': () => ({ coreAvailable: true, unread: 1, items: [reminder] }),
  'notifications:raiseLocal': () => true,
  'notifications:rearmLocal': () => true,
});
const kept = { 'place.lena': { route: { page: 'place', id: 'tasks', at: null }, conversationId: 'c0' } };
const told: [string, unknown] = ['chat:agentTask', { sessionId: 'c5', runId: 'r5', agentTask: waiting('en') }];

export const taskScenes: Readonly<Record<string, Scene>> = {
  tasks: { kept, answers, steps: [{ wait: 300 }, { emit: told }, { wait: 700 }] },
  'tasks-details': {
    kept,
    answers,
    steps: [
      { wait: 300 },
      { emit: told },
      { click: '.TasksPart .Row:has(.Steps) .IconButton' },
      { click: '[role="menuitem"]' },
    ],
  },
  'tasks-ended': {
    kept,
    answers(language) {
      const all = listed(language);
      const tasks = all.tasks.filter(({ group }) => group === 'completed' || group === 'failed');
      return { ...answers(language), 'agentTasks:list': () => ({ ...all, tasks }) };
    },
  },
  'task-goal': {
    kept: beside('goal', { taskId: `ctask_${hex}`, title: 'Insurance' }),
    answers: language => ({ 'core:continuousTaskGet': () => goal(language) }),
  },
  'task-subtask': {
    kept: beside('subtask', { taskId: `stask_${hex}`, title: 'Compare the trains', chat: 'c0' }),
    answers: language => ({
      'core:backgroundTasksList': id => ({ success: true, payload: { ok: true, conversationId: id, tasks: [] } }),
      'orchestrator:request': path => supervisor(path, language),
    }),
  },
  'tasks-none': { kept, answers: () => ({ 'agentTasks:list': () => ({ ...listed('en'), tasks: [] }) }) },
  'tasks-failed': {
    kept,
    answers: () => ({ 'agentTasks:list': () => ({ success: false, available: true, code: 'network', status: 0 }) }),
  },
};
