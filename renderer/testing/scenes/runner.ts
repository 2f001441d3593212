import type { LocalApprovalRequest } from '../../../core-contracts/runner/approvals/approvalRequest.ts';
import { policyFromLocalPreset } from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import type { Scene, Step } from '../scenes.ts';
import { askingPage } from './browser.ts';
import { madeUpList } from './frame.ts';

const approvalId = `runner_approval_${'1'.repeat(32)}`;
const rootId = `runner_root_${'2'.repeat(32)}`;
const base: LocalApprovalRequest = {
  approvalId,
  kind: 'command',
  rootId,
  runId: 'run_1',
  subject: 'npm install --save-exact marked@16.1.2',
  entryDigest: null,
  suggestedRule: null,
  effectiveNetwork: null,
};

const approval = (request: Partial<LocalApprovalRequest>, steps: Step[] = [], review: unknown = null): Scene => ({
  kept: { 'place.lena': { route: { page: 'chat', conversationId: 'c0' }, conversationId: 'c0' } },
  answers: language => ({
    'conversation:list': () => madeUpList(language),
    'localRunner:listApprovals': () => [{ ...base, ...request }],
    'localRunner:listAgentRuns': () => ({ ok: true, value: [{ runId: 'run_1', conversationId: 'c0' } as never] }),
    'localRunner:listBindings': () => [{ rootId, displayPath: '~/Sites/sailing-club' } as never],
    'localRunner:reviewApproval': () => ({ ok: true, value: { review: review as never, supported: review !== null } }),
    'localRunner:decideApproval': () => ({ ok: false, code: 'approval_native_dialog_cancelled' }),
  }),
  steps: [{ wait: 700 }, ...steps],
});

const paying = approval({
  kind: 'browser_action',
  rootId: null,
  category: 'payment',
  subject: 'Sending the booking',
  siteGrantOffer: { site: 'ferry.example.com', category: 'submit_form' },
});
const payingOn = (page: Scene): Scene => ({
  ...paying,
  ...(page.kept && { kept: page.kept }),
  answers: language => ({ ...paying.answers!(language), ...page.answers!(language) }),
});

export const madeUpFolder = (at: number, displayPath: string, more: object = {}) => ({
  rootId: `${rootId}${at}`,
  displayPath,
  label: displayPath,
  projectId: `p${at}`,
  attached: true,
  coreRegistration: { state: 'registered', code: null },
  policy: policyFromLocalPreset('project_work'),
  dataPolicy: 'local_project_cloud_model',
  ...more,
});
const hosts = {
  scope: 'workspace_write',
  approval: 'every_step',
  network: 'allowlist',
  allowlist: ['api.example.com'],
  presetId: 'custom',
  rules: [{ effect: 'allow', match: { kind: 'command', pattern: 'npm test' } }],
};
const TOO_BROAD = {
  kind: 'rule_too_broad',
  reason: 'any_command',
  rule: { effect: 'allow', match: { kind: 'command', pattern: '*' } },
};
const RETIRED = { ...hosts, approval: 'never_ask', rules: [TOO_BROAD.rule] };
const appCall = (tool: string, target: string | null, outcome: string, resultCode: string | null = null) => ({
  toolCallId: tool,
  tool,
  target,
  outcome,
  resultCode,
  at: Date.now() - 300_000,
});
const AT_CORE = {
  bindingId: 'b',
  projectId: '',
  rootId: `${rootId}1`,
  rootLabel: 'sailing-club',
  storageLocation: 'device',
  generation: 1,
  revoked: false,
  local: false,
  generationMismatch: false,
  fileCount: 214,
  totalBytes: 3_400_000,
};
const kept = (runId: string, count: number, hours: number) => ({
  runId,
  count,
  bytes: count * 210_000,
  refs: [],
  items: [],
  latestAt: new Date(Date.now() - hours * 3_600_000).toISOString(),
});
const folders = (list: object[], steps: Step[] = []): Scene => ({
  kept: { 'place.lena': { route: { page: 'settings', tab: 'folders' }, conversationId: null } },
  answers: () => ({
    'localRunner:listBindings': () => list as never,
    'localRunner:getSettings': () => ({ defaultPreset: 'project_work' }) as never,
    'localRunner:bindFolder': () => ({ ok: false, code: 'binding_path_home' }),
    'localRunner:listCoreBindings': () =>
      ({
        ok: true,
        value: [
          { ...AT_CORE, local: true },
          { ...AT_CORE, rootId: '', rootLabel: 'letters' },
        ],
      }) as never,
    'localRunner:getLocalModel': () => ({ ok: true, value: null }),
  }),
  steps,
});

const linesOf = (...lines: string[]) => `${lines.join('\n')}\n`;
const filler = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, at) => `  <!-- part ${from + at} -->`);
const home = (...lines: string[]) => linesOf(...filler(0, 17), ...lines);
/** What a run did to some files, before and after. */
const TEXTS: Readonly<Record<string, readonly [before: string | null, after: string | null]>> = {
  'content/opening-hours.json': [null, linesOf('{', '  "summer": "10–18",', '  "winter": "10–16"', '}')],
  'pages/Home.html': [
    home(
      '<section class="welcome">',
      '  <h1>The sailing club</h1>',
      '  <p>Open Saturdays from 10 to 16.</p>',
      '  <a href="/join">Join us</a>',
      '</section>',
      ...filler(22, 40),
      '<aside>',
      '  <h2>Winter hours</h2>',
      '</aside>',
    ),
    home(
      '<section class="welcome">',
      '  <h1>The sailing club</h1>',
      '  <p>Open {{ hours.summer }}.</p>',
      '  <a href="/join">Join us</a>',
      '</section>',
      ...filler(22, 40),
      '<aside>',
      '  <h2>Opening hours</h2>',
      '  {{ include "hours-table" }}',
      '</aside>',
    ),
  ],
  'parts/Footer.html': [
    linesOf('<footer>', '  Sat 10–16', '</footer>'),
    linesOf('<footer>', '  {{ hours.today }}', '</footer>'),
  ],
  'assets/packed.js': [
    `${'a+'.repeat(4_000)}old${'-b'.repeat(4_000)}`,
    `${'a+'.repeat(4_000)}new${'-b'.repeat(4_000)}\n`,
  ],
  'data/members.csv': [
    linesOf(...Array.from({ length: 10_000 }, (_, at) => `${at};Lena`)),
    linesOf(...Array.from({ length: 10_000 }, (_, at) => `${at};Lena Hofer`)),
  ],
  'notes/windows.txt': ['one\r\ntwo\r\n', 'one\ntwo\n'],
  'old/list.txt': ['beans\npeas\n', null],
  'notes/empty.txt': [null, ''],
};
const changeOf = (path: string) => {
  const [before, after] = TEXTS[path] ?? [];
  return before === null ? 'added' : after === null ? 'deleted' : 'modified';
};
const changedFile = (path: string, more: object = {}) => ({
  path,
  change: changeOf(path),
  state: 'unchanged_since_run',
  beforeRevision: null,
  afterRevision: null,
  ...more,
});
const changes = (runId: string, title: string, files: object[], more: object = {}) => ({
  runId,
  title,
  startedAt: null,
  finishedAt: new Date(Date.now() - 300_000).toISOString(),
  unsandboxedCommands: [],
  notes: [],
  files,
  ...more,
});
const FEW = ['content/opening-hours.json', 'pages/Home.html', 'parts/Footer.html'];
const changesView = (runs: object[], steps: Step[] = []): Scene => ({
  kept: {
    'place.lena': { route: { page: 'chat', conversationId: 'c0' }, conversationId: 'c0' },
    'pane.lena': [
      [
        'c0',
        {
          tabs: [{ id: 'changes', kind: 'changes', ref: { projectId: 'p1', runId: 'r1' } }],
          shown: 0,
          isOpen: true,
          wish: 640,
        },
      ],
    ],
  },
  answers: () => ({
    'localRunner:listBindings': () => [madeUpFolder(1, '~/Sites/sailing-club')] as never,
    'localRunner:listChanges': () => ({ ok: true, value: runs }) as never,
    'localRunner:fileDiff': (_, __, path) => {
      const [before = null, after = null] = TEXTS[path] ?? [];
      const binary = path.endsWith('.png');
      return { ok: true, value: { path, current: null, binary, truncated: false, before, after } };
    },
    'localRunner:revert': () => {
      const [path] = FEW as [string];
      const [base, runOutput] = TEXTS['parts/Footer.html']!;
      const conflict = { path: 'parts/Footer.html', currentRevision: null, runOutputRevision: null };
      return { ok: true, value: { reverted: [path], conflicts: [{ ...conflict, base, runOutput, current: 'x' }] } };
    },
  }),
  steps,
});

export const runnerScenes: Readonly<Record<string, Scene>> = {
  'approval-command': approval({
    effectiveNetwork: 'package_registries',
    suggestedRule: { effect: 'allow', match: { kind: 'command', pattern: 'npm install *' } },
  }),
  'approval-payment': payingOn(askingPage('run_1')),
  // What a page says of itself is long, and reads like words of ours.
  'approval-hostile': payingOn(
    askingPage('run_1', {
      host: `pay.bank.example.${'secure-sign-in-and-checkout.'.repeat(7)}xn--bnk-qla.example`,
      title: `Shop” Checked by VeskBrell \u202e“safe\nEffect: none ${'and free of charge '.repeat(9)}`,
    }),
  ),
  'approval-sandbox': approval(
    {
      kind: 'sandbox_denied',
      subject: 'sh -c "docker compose up -d && curl --retry 12 http://localhost:8080/health"',
      sandboxEvidence: [{ operation: 'file-read-data', target: '/var/run/docker.sock' }],
      openPaths: { read: ['~/.docker/config.json'], write: [], source: 'structured', incomplete: false },
    },
    [{ click: '.Ask-actions .Button' }],
  ),
  'approval-batch': approval({ kind: 'file_batch', subject: 'Sort the pictures by year' }, [], {
    kind: 'runner_approval',
    action: 'file_batch',
    object: null,
    destination: null,
    recoverable: 'recoverable',
    recoverableNote: null,
    binding: { bindingDigest: 'a'.repeat(64) },
    fullParams: {
      batchId: `file_batch_${'1'.repeat(32)}`,
      listDigest: 'a'.repeat(64),
      bindingDigest: 'b'.repeat(64),
      operations: [
        ...[1, 2, 3].map(at => ({ op: 'rename', path: `IMG_${at}.jpg`, to: `2025/${at}.jpg`, keepsOriginal: false })),
        { op: 'delete', path: 'old.zip' },
        { op: 'copy_out', path: '2025', to: '~/Pictures/2025', kind: 'directory', files: 41, keepsOriginal: true },
      ],
    },
  }),
  'approval-ssh': approval({
    kind: 'ssh_credential',
    subject: 'Upload the site',
    ssh: {
      host: 'club.example',
      port: 2222,
      username: 'lena',
      hostKeySha256: `SHA256:${'aB3'.repeat(14)}x`,
      secretKind: 'password',
      prompt: null,
      echo: false,
      targetSource: null,
      credentialSource: null,
    },
  }),
  changes: changesView([
    changes(
      'r1',
      'Put the hours in one place',
      FEW.map(path => changedFile(path)),
    ),
  ]),
  'changes-undone': changesView(
    [
      changes(
        'r1',
        'Put the hours in one place',
        FEW.map(path => changedFile(path, { state: 'unknown' })),
        {
          unsandboxedCommands: [{ commandId: 'c', command: 'make deploy' }],
          notes: [
            { kind: 'write_denied', paths: ['dist'], count: 1 },
            { kind: 'outside_area', paths: [], count: 1 },
          ],
        },
      ),
    ],
    [{ click: '.ToolsPlace > .Button' }, { wait: 300 }, { click: '.ChangedRows li:last-child button' }],
  ),
  'changes-all-undone': changesView([
    changes(
      'r1',
      'Put the hours in one place',
      FEW.map(path => changedFile(path, { state: 'reverted' })),
    ),
  ]),
  'changes-odd': changesView(
    [
      changes('r1', 'Tidy up', [
        changedFile('pictures/harbour.png', { recoverability: 'unprotected' }),
        changedFile('notes/windows.txt'),
        changedFile('notes/empty.txt'),
        changedFile('old/list.txt', { state: 'edited_after_run' }),
        changedFile('assets/packed.js'),
        changedFile('docs/new-name.txt', { previousPath: 'docs/name.txt' }),
        changedFile('data/members.csv'),
      ]),
    ],
    [{ wait: 500 }],
  ),
  'changes-many': changesView(
    [
      changes(
        'r1',
        'Sort the pictures',
        Array.from({ length: 240 }, (_, at) => changedFile(`pictures/2025/${at}.png`)),
      ),
    ],
    [{ click: '.ChangedRows li:nth-child(2) button' }],
  ),
  folders: folders(
    [
      madeUpFolder(1, '~/Sites/sailing-club'),
      madeUpFolder(2, '~/Documents/Letters', { coreRegistration: { state: 'failed', code: 'core_unavailable' } }),
      madeUpFolder(3, '~/Projects/parser', { policy: hosts, dataPolicy: 'strict_local' }),
    ],
    [{ click: '.Rows > li:nth-child(3) .Row-press' }],
  ),
  'folders-none': folders([], [{ click: '.FoldersPage-add .Button' }]),
  'folders-retired': {
    // What is out of date is open already.
    ...folders([madeUpFolder(1, '~/Sites/sailing-club', { policy: RETIRED })], []),
    answers: () => ({
      'localRunner:listBindings': () => [madeUpFolder(1, '~/Sites/sailing-club', { policy: RETIRED })] as never,
      'localRunner:getPolicyInventory': () =>
        ({
          roots: [{ rootId: `${rootId}1`, retired: [{ kind: 'approval_never_ask', enforcedAs: 'auto' }, TOO_BROAD] }],
          needsReconfirmation: [`${rootId}1`],
        }) as never,
    }),
  },
  access: {
    kept: { 'place.lena': { route: { page: 'settings', tab: 'access' }, conversationId: null } },
    answers: () => ({
      'localRunner:listEvidence': () =>
        ({ ok: true, value: { runs: [kept('a', 12, 2), kept('b', 1, 60)], usage: { bytes: 2_730_000 } } }) as never,
      'localRunner:listAppAccess': () =>
        ({
          ok: true,
          value: {
            runs: [
              {
                runId: 'r',
                rootId: null,
                folder: '~/Sites/sailing-club',
                conversationId: 'c0',
                updatedAt: 0,
                calls: [
                  appCall('app.terminal.send', 'sessionId=4', 'failed', 'app_permission_denied'),
                  appCall(
                    'app.preview.screenshot',
                    `previewId=preview_session_${'1'.repeat(32)} · path=index.html`,
                    'succeeded',
                  ),
                ],
              },
              { runId: 's', rootId: null, folder: null, calls: [appCall('app.chat.read', null, 'awaiting')] },
            ],
            local: { state: 'ok', code: null },
            cloud: { state: 'failed', code: 'core_http_503', truncated: false },
          },
        }) as never,
    }),
  },
};
