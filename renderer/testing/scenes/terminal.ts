import { permissionAutoRoutes } from '../../../core-contracts/approvals/permissionAutoRoutes.ts';
import type { SystemPermissionEntry, SystemPermissions } from '../../../window-contract/requests/permissions.ts';
import type {
  LocalTerminalSessionView,
  TerminalHand,
} from '../../../window-contract/terminal/localTerminalContracts.ts';
import type { FakeAnswers } from '../fakeApi.ts';
import type { Scene } from '../scenes.ts';

const entry = (state: SystemPermissionEntry['state']) => ({ state, detail: '', canOpenSettings: true });
const MAC: SystemPermissions = {
  camera: entry('not-applicable'),
  microphone: entry('granted'),
  screen: entry('denied'),
  notifications: entry('unknown'),
  accessibility: entry('manual-check-required'),
};
const decision = (decisionId: string, summary: string, undone = false) => ({
  decisionId,
  summary,
  undone,
  allowed: true,
  canUndo: true,
});
const core: FakeAnswers = {
  'modelSelection:getOptions': () => ({ success: true, options: [] }) as never,
  'permissions:snapshot': () => MAC,
  'core:localRunnerRelayRequest': () => ({
    success: true,
    payload: {
      groups: [
        { group: 'tasks', enabled: true, title: { zh: '任务和提醒', en: 'Tasks and reminders' } },
        { group: 'settings', enabled: false, title: { zh: '设置', en: 'Settings' } },
      ],
    },
  }),
  'desktopControlGrant:status': () => ({ feature: 'on', grant: null, promptDue: false }),
  'permissions:onboarding': () => ({
    recorded: true,
    completed: true,
    completedAt: '',
    resetAt: null,
    readyBaseline: [],
  }),
  'permissionAuto:request': path => ({
    success: true,
    payload:
      path === permissionAutoRoutes.settings.path()
        ? { settings: { defaultMode: 'auto', judgeModelId: null } }
        : path === permissionAutoRoutes.browserDecision.path()
          ? {
              ok: true,
              settings: { browserDecisionModelId: null },
              laneOn: true,
              selectableModelIds: [],
              effective: { modelId: null, source: 'none', threshold: 0.6, timeoutMs: 4_000 },
            }
          : { decisions: [decision('1', 'npm install --save-exact marked'), decision('2', 'Read ~/.npmrc', true)] },
  }),
};

const SESSION: LocalTerminalSessionView = {
  sessionId: 'term_1',
  projectId: 'p1',
  displayPath: '~/Sites/sailing-club',
  folderName: 'sailing-club',
  shell: '/bin/zsh',
  cols: 80,
  rows: 24,
  startedAt: '',
  exit: null,
};
const beside = (kind: string, ...refs: readonly unknown[]) => ({
  'place.lena': { route: { page: 'chat', conversationId: 'c0' }, conversationId: 'c0' },
  'pane.lena': [
    ['c0', { tabs: refs.map((ref, at) => ({ id: `t${at}`, kind, ref })), shown: 0, isOpen: true, wish: 640 }],
  ],
});
const terminal = (ref: object, more: FakeAnswers = {}, steps: Scene['steps'] = []): Scene => ({
  kept: beside('terminal', ref),
  answers: () => ({
    'localTerminal:replay': () => ({ success: true, session: SESSION, replay: '' }),
    'localTerminal:list': () => [SESSION],
    'localTerminal:viewShow': () => ({ ok: true }),
    'localTerminal:viewBounds': () => true,
    'localTerminal:viewHide': () => true,
    'localTerminal:viewObscured': () => true,
    ...more,
  }),
  steps: [{ wait: 500 }, ...steps],
});
const OPEN = { projectId: 'p1', sessionId: 'term_1', folder: 'sailing-club' };
const GONE = { success: false, code: 'terminal_session_not_found' } as const;
const hand = (now: TerminalHand) =>
  terminal(OPEN, {}, [{ emit: ['localTerminal:hand', { sessionId: 'term_1', hand: now }] }]);

export const terminalScenes: Readonly<Record<string, Scene>> = {
  'terminal-no-folder': terminal({}),
  'terminal-refused': terminal({ projectId: 'p1', refused: 'terminal_session_limit' }),
  'terminal-gone': terminal(OPEN, {
    'localTerminal:replay': () => GONE,
  }),
  'terminal-and-gone': {
    ...terminal(OPEN, {
      'localTerminal:replay': id => (id === 'term_1' ? { success: true, session: SESSION, replay: '' } : GONE),
    }),
    kept: beside('terminal', OPEN, { ...OPEN, sessionId: 'term_0', folder: 'letters' }),
  },
  'terminal-assistant': hand('assistant'),
  'terminal-password': hand('person'),
  'terminal-line': hand('line'),
  'terminal-ahead': hand('ahead'),
  'terminal-ended': terminal(OPEN, {}, [
    { emit: ['localTerminal:exit', { sessionId: 'term_1', code: 130, signal: null }] },
  ]),
  permissions: {
    kept: { 'place.lena': { route: { page: 'settings', tab: 'permissions' }, conversationId: null } },
    answers: () => core,
  },
  'permissions-decided': { kept: beside('decisions', 'c0'), answers: () => core },
  'permissions-first': {
    answers: () => ({
      ...core,
      'permissions:onboarding': () => ({
        recorded: false,
        completed: false,
        completedAt: null,
        resetAt: null,
        readyBaseline: [],
      }),
    }),
  },
  'voice-denied': {
    answers: () => ({
      'speech:beginRecording': () => ({ ok: false, code: 'speech_os_permission_denied', canOpenSettings: true }),
    }),
    steps: [{ wait: 500 }, { click: '.Composer [aria-keyshortcuts*="."]' }],
  },
  'voice-no-microphone': {
    answers: () => ({
      'speech:beginRecording': () => ({ ok: true, grantId: 'g', maxMs: 60_000 }),
      'speech:endRecording': () => ({ ok: true }),
    }),
    steps: [{ wait: 500 }, { click: '.Composer [aria-keyshortcuts*="."]' }, { wait: 500 }],
  },
};
