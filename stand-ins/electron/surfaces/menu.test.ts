import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { control } from '../control.ts';
import { connectSurfaces } from './host.ts';
import { Menu } from './menu.ts';

afterEach(() => {
  control.reset();
  Menu.setApplicationMenu(null);
  connectSurfaces({ focusedWindow: () => null });
});

const other = process.platform === 'darwin' ? 'control' : 'meta';
const main = process.platform === 'darwin' ? 'meta' : 'control';

test('accelerators reach their item, with the exact modifiers and on any keyboard', () => {
  const clicks: string[] = [];
  const click = (item: { label: string }) => clicks.push(item.label);
  const entry = (label: string, accelerator: string, more = {}) => ({ label, accelerator, click, ...more });
  Menu.setApplicationMenu(
    Menu.buildFromTemplate([
      {
        label: 'View',
        submenu: [
          entry('Off', 'CmdOrCtrl+Shift+E', { enabled: false }),
          entry('Close', 'CmdOrCtrl+Shift+E'),
          entry('Larger', 'CmdOrCtrl+Plus'),
          entry('Settings', 'CmdOrCtrl+,'),
          entry('Hidden', 'F5', { visible: false }),
          entry('Top', 'Alt+F4'),
        ],
      },
    ]),
  );
  const keys: [Partial<Electron.Input>, string | null][] = [
    [{ key: 'E', code: 'KeyE', shift: true, [main]: true }, 'Close'],
    [{ key: 'У', code: 'KeyE', shift: true, [main]: true }, 'Close'],
    [{ key: 'e', code: 'KeyE', [main]: true }, null],
    [{ key: 'E', code: 'KeyE', shift: true, [main]: true, [other]: true }, null],
    [{ key: 'E', code: 'KeyE', shift: true, [main]: true, type: 'keyUp' }, null],
    [{ key: '+', code: 'Equal', shift: true, [main]: true }, 'Larger'],
    [{ key: ',', code: 'Comma', [main]: true }, 'Settings'],
    [{ key: 'F5', code: 'F5' }, null],
    [{ key: 'F4', code: 'F4', alt: true }, 'Top'],
  ];
  for (const [input, expected] of keys) {
    clicks.length = 0;
    assert.equal(control.pressAccelerator(input), expected !== null, JSON.stringify(input));
    assert.deepEqual(clicks, expected ? [expected] : []);
  }
});

test('a template with a misspelt role or accelerator, or an empty entry, is refused', () => {
  for (const entry of [
    { role: 'pasta' },
    { label: 'A', accelerator: 'Cmdd+A' },
    { label: 'A', accelerator: 'Ctrl+' },
    {},
  ]) {
    assert.throws(
      () => Menu.buildFromTemplate([entry as Electron.MenuItemConstructorOptions]),
      TypeError,
      JSON.stringify(entry),
    );
  }
});

test('roles act on the focused window or page; the browser keeps its own editing keys', () => {
  const done: string[] = [];
  connectSurfaces({
    focusedWindow: () => ({ minimize: () => done.push('minimize') }),
    focusedPage: () => ({ paste: () => done.push('paste') }),
  });
  const menu = Menu.buildFromTemplate([{ role: 'editMenu' }, { role: 'windowMenu' }]);
  let opened = 0;
  menu.items[0]?.submenu?.on('menu-will-show', () => opened++);
  Menu.setApplicationMenu(menu);

  assert.equal(control.pressAccelerator({ key: 'v', code: 'KeyV', [main]: true }), false);
  assert.equal(opened, 0);
  assert.equal(control.clickApplicationMenu(['Edit', 'Paste']), true);
  assert.equal(opened, 1);
  assert.equal(control.pressAccelerator({ key: 'm', code: 'KeyM', [main]: true }), true);
  assert.deepEqual(done, ['paste', 'minimize']);
});

test('a context menu reports its close before the click, and closes by itself when nobody picks', async () => {
  const events: string[] = [];
  const menu = Menu.buildFromTemplate([
    { label: 'Copy', id: 'copy', click: () => events.push('copy') },
    {
      label: 'More',
      submenu: [{ label: 'Wrap', type: 'checkbox', click: item => events.push(`wrap ${item.checked}`) }],
    },
    { label: 'Off', enabled: false, click: () => events.push('off') },
  ]);
  const popup = () => new Promise<void>(resolve => menu.popup({ callback: () => resolve(void events.push('closed')) }));
  control.answerMenu('copy');
  await popup();
  control.answerMenu(['More', 'Wrap']);
  await popup();
  await popup();
  assert.deepEqual(events, ['closed', 'copy', 'closed', 'wrap true', 'closed']);
  assert.equal(control.calls('menu.popup').length, 3);
});

test('radio items of one group exclude each other', () => {
  const radio = (label: string) => ({ label, type: 'radio' }) as const;
  const menu = Menu.buildFromTemplate([
    radio('A'),
    radio('B'),
    { type: 'separator' },
    { ...radio('C'), checked: true },
  ]);
  Menu.setApplicationMenu(menu);
  control.clickApplicationMenu('B');
  control.clickApplicationMenu('A');
  assert.deepEqual(
    menu.items.map(item => item.checked),
    [true, false, false, true],
  );
});
