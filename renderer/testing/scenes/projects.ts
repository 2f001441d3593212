import * as core from '../../../core-adapter/projects/testing/coreProjects.ts';
import { policyFromLocalPreset } from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import type { LocalAgentRun } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import type { ProjectSummary } from '../../../window-contract/requests/projects.ts';
import type { IsolatedImageViewState } from '../../../window-contract/viewers/isolatedImage.ts';
import type { Language } from '../../state/settings.ts';
import type { FakeAnswers } from '../fakeApi.ts';
import { madeUpSignIn } from '../madeUp.ts';
import type { Scene, Step } from '../scenes.ts';
import { artifactScenes } from './artifacts.ts';
import { madeUpList } from './frame.ts';
import { madeUpFolder } from './runner.ts';

const club = madeUpFolder(1, '~/Sites/sailing-club');
const run = (runId: string, state: string) =>
  ({
    runId,
    rootId: club.rootId,
    state,
    goal: 'Build the site and tell me when it is done',
    pauseReason: null,
    terminalCode: null,
    startedAt: null,
    updatedAt: 0,
    steps: [],
    reflections: [],
    reflectionBudget: null,
    clarification: null,
    screenshots: [],
    checks: null,
    processView: null,
  }) as LocalAgentRun;
const STEP = { attempt: 1, state: 'succeeded', failureCode: null };
/** It waits for an answer, and tells how it came to that. */
const asking = {
  ...run('r1', 'paused'),
  pauseReason: 'clarification_required',
  steps: [
    { ...STEP, stepKey: 'plan.1', title: 'Look at the pages' },
    { ...STEP, stepKey: 'execute.1', title: 'Build the site', state: 'failed', failureCode: 'step_checks_unmet' },
  ],
  reflections: [
    {
      stepKey: 'execute.1',
      attempt: 1,
      trigger: 'checks_unmet',
      decision: 'ask_user',
      seq: 1,
      newSteps: [],
      reasonCode: 'needs_information',
      failureCode: null,
      reason: 'Two pages have opening hours that differ.',
      question: null,
      expectedAnswer: 'choice' as const,
      choices: [],
      answered: false,
    },
  ],
  clarification: {
    stepKey: 'execute.1',
    questionDigest: null,
    expectedAnswer: 'choice' as const,
    question: 'Which opening hours are right: those of the first page, or those under Contact?',
    choices: ['First page', 'Contact'],
  },
  checks: {
    equivalences: [],
    patchConflicts: [],
    attempts: [],
    commandLines: [{ toolCallId: 'c', line: 'npm run build' }],
  },
} as LocalAgentRun;
const PROCESS = `runner_process_${'1'.repeat(32)}`;
const program = {
  processId: PROCESS,
  commandId: 'c1',
  state: 'running' as const,
  exitCode: null,
  signal: null,
  truncated: false,
  stdout: 'Reading 14 pages\nWriting index.html\n',
  stderr: 'about.html: the picture is missing\n',
};
const entry = (path: string, size: number | null) => ({
  path,
  name: path,
  size,
  type: size === null ? ('directory' as const) : ('file' as const),
  modifiedAt: null,
  ignored: path === 'dist',
});
const CODE = "const hours = { monday: '10–18' };\n// Closed in winter\nexport default hours;\n";

const README =
  '---\ntags: club\n---\n# Sailing club\n\nThe **site** of the club. Pages are in `pages/`.\n\n| Page | Who |\n|---|---|\n| home | Mia |\n';

const PROJECT = `workspace_project_${'1'.repeat(32)}`;
const ELSEWHERE = PROJECT.replace('1', '4');
const NODE = `device_node_${'1'.repeat(32)}`;
const HOUR = 3_600_000;
const relayed = (path: string) => {
  const items = [
    { runId: 'r1', goal: 'Build the site and tell me when it is done', state: 'active' },
    { runId: 'r2', goal: 'Check all links', state: 'completed' },
  ];
  const data = { source: 'runner', observedAt: 1, items, truncated: false, bytes: 1, redactions: 0 };
  const call = { callId: 'c', tool: 'app.runs.list', kind: 'observe', state: 'succeeded', dataPolicyId: 'p' };
  const payload = path.endsWith('/status')
    ? { ok: true, status: { nodeId: NODE, connected: true } }
    : { ok: true, ...call, result: { ok: true, data } };
  return { success: true, status: 200, payload };
};
const inCloud = (language: Language): ProjectSummary[] => {
  const facts = { createdAt: 0, updatedAt: 0, rootPath: null, lifecycle: 'active' as const };
  const folder = { onThisDevice: true, writeBackEnabled: true, lastImportAt: Date.now() - 3 * HOUR };
  const elsewhere = { rootLabel: null, onThisDevice: false, writeBackEnabled: false, lastImportAt: null };
  const say = (en: string, zh: string) => (language === 'zh' ? zh : en);
  return [
    {
      ...facts,
      id: PROJECT,
      label: say('The garden', '花园'),
      localFolder: { ...folder, rootLabel: 'garden', localChangesPending: true },
    },
    { ...facts, id: PROJECT.replace('1', '2'), label: say('Moving to Lisbon', '搬去里斯本') },
    { ...facts, id: PROJECT.replace('1', '3'), label: say('Recipes', '菜谱'), localFolder: elsewhere },
    {
      ...facts,
      id: ELSEWHERE,
      label: say('Club site', '俱乐部网站'),
      localFolder: { ...elsewhere, storageLocation: 'device', deviceNodeId: NODE },
    },
  ];
};
const hydrate = (language: Language) => {
  const changeset = {
    projectId: core.projectId,
    changesetId: 'c',
    lifecycle: 'awaiting_confirmation',
    commandId: 'command',
    title: language === 'zh' ? '春天的计划' : 'Plan the spring',
  };
  const project = core.project({ binding: core.LOCAL_FOLDER });
  return core.hydrate({ project, changesets: [changeset], origin: { kind: 'local_folder', rootLabel: 'garden' } });
};
const rules = (language: Language) => [
  { date: '2026-03-02', sha256: core.DIGEST, text: language === 'zh' ? '清单要短。' : 'Keep lists short.' },
];

const answers =
  (folders: object[], lifecycle = 'running') =>
  (language: Language): FakeAnswers => ({
    'auth:getUser': () => ({
      ...madeUpSignIn(language === 'zh' ? '林晓雨' : 'Lena Hofer', 'lena'),
      productContext: { ...core.context, sessionGeneration: 1 },
      token: '',
    }),
    'project:list': () => inCloud(language),
    'core:localRunnerRelayRequest': relayed,
    'project:request': path => ({
      success: true,
      status: 200,
      payload: path.endsWith('/hydrate') ? hydrate(language) : {},
    }),
    'projectRules:request': operation => {
      const isList = (operation as { op: string }).op === 'entries';
      const payload = isList ? { location: 'cloud', entries: rules(language) } : { rules: { location: 'cloud' } };
      return { success: true, status: 200, payload };
    },
    'conversation:list': () =>
      madeUpList(language).map((one, at) => (at % 4 === 1 ? { ...one, projectId: club.projectId } : one)),
    'localRunner:getStatus': () => ({ lifecycle, featureEnabled: true, detail: null }) as never,
    'localRunner:listBindings': () => folders as never,
    'localRunner:listApprovals': () => [],
    'projectFolders:getRoot': () => ({ displayPath: '~/VeskBrell', isDefault: false }),
    'localRunner:listAgentRuns': () => ({ ok: true, value: [run('r1', 'active')] }),
    'localRunner:getAgentRun': () => ({
      ok: true,
      value: { ...run('r1', 'active'), processView: { processes: [program], truncated: false } },
    }),
    'localRunner:filesList': () => ({
      ok: true,
      value: {
        path: '',
        entries: [entry('dist', null), entry('pages', null), entry('hours.js', 2_410), entry('logo.png', 1_204_331)],
        truncated: false,
      },
    }),
    'isolatedImage:open': () => ({ status: 'idle', viewId: null, code: null }),
    'localRunner:filesRead': () => ({
      ok: true,
      value: {
        path: 'hours.js',
        size: new TextEncoder().encode(CODE).length,
        revision: '1',
        content: CODE,
        encoding: 'utf8',
        truncated: false,
        mediaType: 'text/plain',
      },
    }),
  });
const place = (at: string | null) => ({
  'place.lena': { route: { page: 'place', id: 'projects', at }, conversationId: null },
});
const folders = [
  club,
  madeUpFolder(2, '~/Documents/Letters', { coreRegistration: { state: 'failed', code: 'core_unavailable' } }),
];
const view = (kind: string, ref: object, steps: Step[] = []): Scene => ({
  kept: {
    'place.lena': { route: { page: 'chat', conversationId: 'c0' }, conversationId: 'c0' },
    'pane.lena': [['c0', { tabs: [{ id: kind, kind, ref }], shown: 0, isOpen: true, wish: 560 }]],
  },
  answers: answers(folders),
  steps,
});

const PNG = { mimeType: 'image/png', width: 2_400, height: 1_600, byteLength: 1_204_331 } as const;
const openPicture: Step[] = [{ click: '.FilesView-list li:nth-child(4) > button' }, { wait: 300 }];
const seen = (state: Omit<IsolatedImageViewState, 'viewId'>): Step => ({
  emit: ['isolatedImage:viewState', { viewId: 'file:0', ...state }],
});

const changed = {
  runId: 'r1',
  title: 'Add the opening hours',
  finishedAt: '2026-03-14T10:02:00Z',
  notes: [],
  unsandboxedCommands: [],
  files: ['index.html', 'hours.js', 'about.html'].map(path => ({ path, change: 'modified', state: 'changed' })),
};
const emptyPane = (list: object[], lifecycle?: string): Scene => ({
  kept: {
    'place.lena': { route: { page: 'chat', conversationId: 'c0' }, conversationId: 'c0' },
    'pane.lena': [['c0', { tabs: [], shown: 0, isOpen: true, wish: 0 }]],
  },
  answers: language => ({
    ...artifactScenes['artifact']!.answers!(language),
    ...answers(list, lifecycle)(language),
    // The chat has no folder.
    'conversation:list': () => madeUpList(language),
    'localRunner:listChanges': () => ({ ok: true, value: [changed] }) as never,
  }),
  steps: [{ wait: 400 }],
});

export const projectScenes: Readonly<Record<string, Scene>> = {
  projects: { kept: place(null), answers: answers(folders), steps: [{ wait: 300 }] },
  'projects-none': { kept: place(null), answers: answers([], 'crash_loop') },
  'project-cloud': { kept: place(PROJECT), answers: answers(folders), steps: [{ wait: 300 }] },
  'project-elsewhere': { kept: place(ELSEWHERE), answers: answers(folders), steps: [{ wait: 300 }] },
  'project-one': { kept: place(club.rootId), answers: answers(folders) },
  'project-allow': {
    kept: place(club.rootId),
    answers: language => ({
      ...answers([{ ...club, policy: policyFromLocalPreset('full_access_per_task') }])(language),
      'localRunner:fullAccessStatus': () => ({ ok: true, value: { state: 'granted' } as never }),
    }),
    steps: [{ wait: 300 }, { click: '.Row-actions .Button[data-kind="quiet"]' }],
  },
  'pane-empty': emptyPane(folders),
  'pane-empty-no-folder': emptyPane([]),
  'pane-empty-no-runner': emptyPane(folders, 'crash_loop'),
  'view-no-folder': view('files', { projectId: null }),
  'view-files': view('files', { projectId: club.projectId }),
  'view-markdown': {
    ...view('files', { projectId: club.projectId, path: 'README.md' }),
    answers: language => ({
      ...answers(folders)(language),
      'localRunner:filesRead': () => ({
        ok: true,
        value: {
          path: 'README.md',
          size: new TextEncoder().encode(README).length,
          revision: '1',
          content: README,
          encoding: 'utf8',
          truncated: false,
          mediaType: 'text/markdown',
        },
      }),
    }),
  },
  'view-file': view('files', { projectId: club.projectId }, [{ click: '.FilesView-list li:nth-child(3) > button' }]),
  'view-file-line': view('files', { projectId: club.projectId, rootId: club.rootId, path: 'hours.js', line: 3 }),
  'view-output-ended': {
    ...view('output', { runId: 'r1' }, [{ wait: 700 }]),
    answers: language => ({
      ...answers(folders)(language),
      'localRunner:listAgentRuns': () => ({ ok: true, value: [] }),
      'localRunner:getAgentRun': () => ({
        ok: true,
        value: {
          ...asking,
          state: 'failed',
          terminalCode: 'agent_task_step_failed',
          pauseReason: null,
          leaseHold: { reason: 'held', since: new Date().toISOString(), heldSince: new Date().toISOString() },
          screenshots: [{ toolCallId: 's', captured: false, reason: 'page_unreachable' }],
          nextActions: [{ kind: 'run_in_terminal', command: 'npm run build', cwd: '' }],
        },
      }),
    }),
  },
  'view-output-asks': {
    ...view('output', { runId: 'r1' }, [{ wait: 700 }]),
    answers: language => ({
      ...answers(folders)(language),
      'localRunner:listAgentRuns': () => ({ ok: true, value: [{ ...asking, conversationId: 'c0' }] }),
      'localRunner:getAgentRun': () => ({ ok: true, value: asking }),
    }),
  },
  'view-picture': view('files', { projectId: club.projectId }, [
    ...openPicture,
    seen({ status: 'open', code: null, zoom: 1.25, image: { ...PNG, declaredMismatch: 'image/jpeg' } }),
  ]),
  'view-picture-refused': view('files', { projectId: club.projectId }, [
    ...openPicture,
    seen({ status: 'error', code: 'image_dimensions_too_large' }),
  ]),
  'view-output': view('output', { runId: 'r1' }, [
    { wait: 300 },
    {
      emit: [
        'localRunner:processOutput',
        { runId: 'r1', chunks: [{ processId: PROCESS, stream: 'stdout', text: 'Writing about.html\n' }] },
      ],
    },
  ]),
};
