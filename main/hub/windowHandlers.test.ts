import assert from 'node:assert/strict';
import { test } from 'node:test';
import { reportTimelineDiagnostic } from '../../core-adapter/fact-forms/timelineDiagnostics.ts';
import { recordingLog } from '../../shared/log.ts';
import { until } from '../../shared/testing/until.ts';
import { probeClipboard } from '../attachments/local/clipboardPaths.ts';
import { VaultSyncError } from '../knowledge/vaultPaths.ts';
import type { SectionBuilder } from '../shared/native/applicationMenu.ts';
import { askAsPage } from '../shared/window/testing/askAsPage.ts';
import { installDevVaultAcceptanceMenu } from './developerMenu.ts';
import { developerHandlers } from './developerRequests.ts';
import { nativeChoiceHandlers } from './nativeChoices.ts';
import { systemInfoHandlers } from './systemInfo.ts';
import { windowControlHandlers } from './windowControls.ts';

type Item = Electron.MenuItemConstructorOptions;

/** The window `main` asks; the person presses a button, or picks a label of the menu as it closes. */
function choices(answer: number | string | Error) {
  const shown: unknown[] = [];
  const window = { isDestroyed: () => false };
  const handlers = nativeChoiceHandlers({
    windowOf: (event: string) => (event === 'main' ? window : event === 'gone' ? { isDestroyed: () => true } : null),
    async showMessageBox(parent, box) {
      shown.push([parent === window, box.buttons]);
      if (typeof answer !== 'number') throw answer;
      return { response: answer };
    },
    popUpMenu(_window, items: Item[], closed) {
      shown.push(items.map(({ type, label }) => label ?? type));
      closed();
      items.find(({ label }) => label === answer)?.click?.({} as never, undefined, {} as never);
    },
    prefersChinese: () => false,
  });
  return {
    shown,
    ask: (event: string, choice: object) => askAsPage(handlers, event)('dialog:confirmChoice', choice),
    pick: (event: string, items: unknown) => askAsPage(handlers, event)('contextMenu:popup', items),
  };
}

test('only the verb of an alert is a yes', async () => {
  const question = { message: 'Delete it?', confirmLabel: 'Delete' };
  const outcomes: [number | Error, string, boolean][] = [
    [0, 'main', true],
    [1, 'main', false],
    [0, 'gone', true],
    [new Error('no display'), 'main', false],
  ];
  for (const [answer, event, isYes] of outcomes) {
    const { shown, ask } = choices(answer);
    assert.equal(await ask(event, question), isYes, event);
    assert.deepEqual(shown, [[event === 'main', ['Delete', 'Cancel']]]);
  }
  const { shown, ask } = choices(0);
  assert.equal(await ask('main', { message: 'Delete it?' }), false);
  assert.deepEqual(shown, []);
});

test('the page hears which of its items was picked, also when the menu closed first', async () => {
  const items = [
    { id: 'a b', label: 'Bad' },
    { id: 'copy', label: 'Copy', separatorBefore: true },
    { id: 'delete', label: 'Delete', separatorBefore: true },
    { id: 'file', label: 'Q&A.html' },
  ];
  const { shown, pick } = choices('Delete');
  assert.equal(await pick('main', items), 'delete');
  assert.deepEqual(shown, [['Copy', 'separator', 'Delete', 'Q&&A.html']], 'the platform draws “&&” as “&”');
  assert.equal(await choices('Nothing').pick('main', items), null);
  for (const [event, sent] of [
    ['gone', items],
    ['elsewhere', items],
    ['main', 'none'],
  ] as const) {
    assert.equal(await pick(event, sent), null, event);
  }
  assert.equal(shown.length, 1);
});

test('the buttons of the window do what they say, also when it is gone', () => {
  const done: string[] = [];
  let isMaximized = false;
  const note = (name: string) => () => void done.push(name);
  const window = {
    minimize: note('minimize'),
    isMaximized: () => isMaximized,
    maximize: () => void (isMaximized = true),
    unmaximize: () => void (isMaximized = false),
    close: note('close'),
  };
  let open: typeof window | null = window;
  const handlers = windowControlHandlers({ window: () => open, quit: note('quit') });
  const press = () => {
    for (const button of ['minimize', 'maximize', 'close', 'quit'] as const) handlers[`window:${button}`]();
  };
  press();
  assert.equal(isMaximized, true);
  press();
  assert.equal(isMaximized, false);
  open = null;
  press();
  assert.deepEqual(done, ['minimize', 'close', 'quit', 'minimize', 'close', 'quit', 'quit']);
});

test('the page learns what this computer is', () => {
  const application = { appVersion: '1.2.3', appPath: '/app', userData: '/data' };
  const info = systemInfoHandlers(() => application)['system:getInfo']();
  assert.equal(info.appVersion, '1.2.3');
  assert.ok(info.cpuCores > 0 && info.totalMemory > info.freeMemory && info.osVersion !== '');
});

test('diagnostics reach the page once, while it wants them', () => {
  const sent: string[] = [];
  const handlers = developerHandlers({ sendToRenderer: (_channel, { event }) => void sent.push(event) });
  const forward = (on: boolean) => handlers['developer:setTimelineDiagnosticsForwarding'](null, on);
  const report = (event: string) => reportTimelineDiagnostic({ event, reason: 'r' });
  report('before');
  assert.deepEqual([forward(true), forward(true)], [true, true]);
  report('one');
  assert.equal(forward(false), false);
  report('off');
  forward(true);
  report('two');
  forward(false);
  assert.deepEqual(sent, ['one', 'two']);
});

test('only developers have a menu of their own, have it once, and read there what became of a vault', async () => {
  const sections = new Map<string, SectionBuilder | null>();
  const menu = {
    hasSection: (id: string) => sections.has(id),
    setSection(id: string, builder: SectionBuilder | null) {
      assert.ok(!sections.has(id));
      sections.set(id, builder);
      return true;
    },
  };
  const shown: string[] = [];
  const log = recordingLog();
  const copied = { types: ['text/uri-list'], getType: async () => new Blob(['file:///home/lena/secret.txt']) };
  const clipboard = { read: async () => [copied], readText: async () => '' };
  const options = {
    menu,
    mainWindow: () => null,
    fileActionStatus: () => null,
    log,
    probeClipboard: () => probeClipboard(clipboard, 'linux'),
    vault: {
      connect: () => Promise.reject(new VaultSyncError('not_signed_in', 'Sign in first.')),
      list: () => [],
      sync: async () => null,
    },
    showMessage: (title: string, detail: string) => void shown.push(`${title} | ${detail.replace(/\s+/g, ' ')}`),
  };
  installDevVaultAcceptanceMenu({ ...options, isPackaged: true });
  assert.equal(sections.size, 0);
  for (let time = 0; time < 2; time++) installDevVaultAcceptanceMenu({ ...options, isPackaged: false });
  const { id, label, submenu } = sections.get('developer')?.(true) ?? {};
  assert.deepEqual([id, label], ['veskbrell-dev-acceptance', '开发']);
  for (const item of submenu as Item[]) {
    if (!/vault|clipboard/.test(item.label ?? '')) continue;
    const before = shown.length;
    (item.click as () => void)();
    await until('Its box is shown', () => shown.length > before);
  }
  assert.deepEqual(shown, [
    'Connect Obsidian vault | not_signed_in: Sign in first.',
    'Sync connected vaults | { "synced": 0, "reason": "no_connected_vault" }',
    'Obsidian vault status | []',
    shown[3],
  ]);
  assert.match(shown[3] ?? '', /"pathSource": "file_copy", "pathCount": 1/);
  assert.ok(log.lines.some(line => line.endsWith('types: text/uri-list; paths: 1 (file_copy).')));
  assert.doesNotMatch([...shown, ...log.lines].join(), /secret/, 'no content');
});
