import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog, silentLog } from '../../shared/log.ts';
import { settle } from '../../shared/testClock.ts';
import { createApplicationMenu } from '../shared/native/applicationMenu.ts';
import { createTerminalSshAgent } from '../shared/native/terminalSshAgent.ts';
import { TrayManager } from '../shared/native/tray.ts';

type Template = Electron.MenuItemConstructorOptions[];

const itemsOf = (items: Template): Template =>
  items.flatMap(item => [item, ...(Array.isArray(item.submenu) ? itemsOf(item.submenu) : [])]);
const labels = (template: Template) => template.map(item => item.label);

function click(template: Template, name: string) {
  const item = itemsOf(template).find(it => it.label === name || it.id === name);
  assert.ok(item?.click, `${name} in ${labels(itemsOf(template))}`);
  item.click({} as never, undefined, {} as never);
}

const noAgent = { menuItem: () => ({ id: 'terminal-ssh-agent', label: 'SSH' }) };

test('the menu speaks the language of the moment and holds contributed sections in their place', () => {
  const shown: Template[] = [];
  const log = recordingLog();
  let zh = false;
  const menu = createApplicationMenu({
    show(template) {
      if (template.some(item => item.label === 'broken')) throw new Error('no display');
      shown.push(template);
    },
    platform: 'darwin',
    isPackaged: true,
    sshAgent: noAgent,
    log,
  });
  const section = (english: string, chinese: string) => (isZh: boolean) => ({ label: isZh ? chinese : english });
  assert.equal(menu.setSection('developer', section('Developer', '开发')), false);
  assert.deepEqual([menu.rebuild(), menu.hasSection('developer')], [false, true]);

  const sent: string[] = [];
  const actions = { command: (it: string) => void sent.push(it), openSupport: () => void sent.push('support') };
  assert.equal(
    menu.install(() => zh, actions),
    true,
  );
  assert.equal(menu.setSection('preview', section('Preview', '预览')), true);
  const english = shown.at(-1) ?? [];
  assert.deepEqual(labels(english), ['VeskBrell', 'File', 'Edit', 'View', 'Preview', 'Developer', 'Window', 'Help']);
  for (const name of ['New Chat', 'Toggle Sidebar', 'Settings…', 'Get Support']) click(english, name);
  assert.deepEqual(sent, ['newChat', 'toggleSidebar', 'openSettings', 'support']);

  zh = true;
  menu.rebuild();
  menu.setSection('preview', null);
  const chinese = shown.at(-1) ?? [];
  assert.deepEqual(labels(chinese), ['VeskBrell', '文件', '编辑', '显示', '开发', '窗口', '帮助']);
  const untranslated = itemsOf(chinese).filter(item => item.role && !item.label);
  assert.deepEqual(untranslated, []);

  assert.equal(menu.setSection('preview', section('', 'broken')), false);
  assert.deepEqual(log.lines, ['warn: Application menu not installed: no display']);
});

test('without a menu of the application, settings and quitting stand in the File menu', () => {
  const shown: Template[] = [];
  const show = (template: Template) => void shown.push(template);
  const menu = createApplicationMenu({ show, platform: 'linux', isPackaged: false, sshAgent: noAgent, log: silentLog });
  menu.install(() => false, { command() {}, openSupport() {} });
  const [file, edit, view] = shown[0] ?? [];
  assert.deepEqual(labels(itemsOf([file ?? {}])).filter(Boolean), [
    ...['File', 'New Chat', 'Settings…', 'SSH', 'Close Window', 'Quit VeskBrell'],
  ]);
  // Left to itself the platform gives it Ctrl+W: the application would end with a tab that somebody closes.
  assert.equal(itemsOf([file ?? {}]).find(({ role }) => role === 'close')?.accelerator, 'Alt+F4');
  assert.ok(itemsOf([edit ?? {}]).some(item => item.role === 'paste'));
  assert.ok(itemsOf([view ?? {}]).some(item => item.role === 'reload'));
});

function desktop({ refusesLoginItem = false, hasTray = true, confirms = true } = {}) {
  const seen: string[] = [];
  const icons: Template[] = [];
  let opensAtLogin = false;
  const questions: ((yes: boolean) => void)[] = [];
  const sshAgent = createTerminalSshAgent({
    hasAgent: () => true,
    confirm: () => new Promise(resolve => questions.push(resolve)),
    redraw: () => tray.refreshMenu(),
  });
  const tray: TrayManager = new TrayManager({
    createIcon(onClick) {
      if (!hasTray) throw new Error('no tray');
      seen.push('icon');
      icons.push([{ label: 'click', click: onClick }]);
      return {
        setMenu: template => void icons.splice(-1, 1, template),
        destroy() {
          icons.pop();
          seen.push('no icon');
        },
      };
    },
    loginItem: { get: () => opensAtLogin, set: on => (opensAtLogin = on && !refusesLoginItem) },
    sshAgent,
    lines: () => [{ label: 'Service: stopped', labelZh: '服务：已停止', onClick: () => void seen.push('service') }],
    quit: () => void seen.push('quit'),
    platform: 'linux',
    log: silentLog,
  });
  const window = {
    isDestroyed: () => false,
    isMinimized: () => true,
    restore: () => void seen.push('restore'),
    show: () => void seen.push('show'),
    focus: () => void seen.push('focus'),
  };
  tray.setIconEnabledChangeCallback(on => void seen.push(`icon ${on}`));
  tray.setAutoLaunchChangeCallback(on => void seen.push(`login ${on}`));
  tray.setTerminalSshAgentChangeCallback(on => void seen.push(`ssh ${on}`));
  const init = (iconEnabled: boolean) => tray.init(window, { iconEnabled, prefersChinese: () => false });
  const checked = (id: string) => icons[0]?.find(item => item.id === id)?.checked;
  const answer = async () => {
    questions.shift()?.(confirms);
    await settle();
  };
  return { tray, seen, icons, init, checked, answer, questions, setLoginItem: (on: boolean) => (opensAtLogin = on) };
}

test('the tray shows its icon only when wanted, and its switches tell what came of them', () => {
  const { tray, seen, icons, init, checked, setLoginItem } = desktop();
  init(false);
  assert.deepEqual(seen, []);
  tray.setIconEnabled(true);
  tray.setIconEnabled(true);
  click(icons[0] ?? [], 'Open VeskBrell');
  click(icons[0] ?? [], 'Service: stopped');
  click(icons[0] ?? [], 'auto-launch');
  assert.equal(checked('auto-launch'), true);
  setLoginItem(false);
  assert.deepEqual([tray.getAutoLaunch(), checked('auto-launch')], [false, false]);
  click(icons[0] ?? [], 'Quit VeskBrell');
  click(icons[0] ?? [], 'menu-bar-icon');
  assert.equal(icons.length, 0);
  assert.deepEqual(seen, [
    'icon',
    'restore',
    'show',
    'focus',
    'service',
    'login true',
    'quit',
    'no icon',
    'icon false',
  ]);

  const refusing = desktop({ refusesLoginItem: true });
  refusing.init(true);
  click(refusing.icons[0] ?? [], 'auto-launch');
  assert.deepEqual([refusing.checked('auto-launch'), refusing.seen.at(-1)], [false, 'login false']);
  const bare = desktop({ hasTray: false });
  bare.init(true);
  assert.deepEqual(bare.seen, []);
});

test('the SSH agent is switched on only by a confirmed question, and off at once', async () => {
  const { seen, icons, init, checked, answer, questions } = desktop();
  init(true);
  const flip = () => click(icons[0] ?? [], 'terminal-ssh-agent');
  flip();
  flip();
  assert.equal(questions.length, 1);
  assert.equal(checked('terminal-ssh-agent'), false);
  await answer();
  assert.equal(checked('terminal-ssh-agent'), true);
  flip();
  await settle();
  assert.deepEqual([questions.length, seen.slice(1)], [0, ['ssh true', 'ssh false']]);

  const refusing = desktop({ confirms: false });
  refusing.init(true);
  click(refusing.icons[0] ?? [], 'terminal-ssh-agent');
  await refusing.answer();
  assert.deepEqual([refusing.seen, refusing.checked('terminal-ssh-agent')], [['icon'], false]);
});
