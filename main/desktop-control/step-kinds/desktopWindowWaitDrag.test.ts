import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDesk } from '../testing/desk.ts';
import {
  chooseDesktopMenu,
  type DesktopDc16Operations,
  desktopDc16DeviceCapabilities,
  dragOnDesktop,
  goToFolderInDialog,
  listDesktopWindows,
  operateDesktopWindow,
  shapeWindowList,
  waitOnDesktop,
} from './desktopWindowWaitDrag.ts';

async function setUp(t: Parameters<typeof openTestDesk>[0]) {
  const { served, desktop, computer } = await openTestDesk(t);
  let now = 0;
  const meanwhile: (() => void)[] = [];
  const ops: DesktopDc16Operations = {
    supports: computer.supports,
    helper: (method, params) => computer.desktopHelper(method, params),
    checkpoint() {},
    isSelf: ({ pid }) => pid === desktop.own.pid,
    accessibility: async () => (await computer.getPermissions()).accessibility,
    frontmost: () => computer.frontmostApp(),
    glance: async () => [glances.shift() ?? 0],
    hasChanged: ([before], [after]) => before !== after,
    now: () => now,
    async wait(ms) {
      now += ms;
      meanwhile.shift()?.();
    },
  };
  const glances: number[] = [];
  return { ops, served, desktop, glances, meanwhile };
}

const fails = (code: string) => ({ code });

test('windows are listed and moved, but never those of this application', async t => {
  const { ops, desktop, served } = await setUp(t);
  const { windows } = await listDesktopWindows(ops);
  const editor = windows.find(({ title }) => title === 'Untitled')!;
  assert.deepEqual([editor.app.name, editor.frontmost, editor.frame.width], ['TextEdit', true, 560]);
  const moved = await operateDesktopWindow(ops, { ref: editor.ref, op: 'move', x: 5, y: 6 });
  assert.deepEqual(moved, {
    ref: editor.ref,
    op: 'move',
    frontmost: true,
    frame: { x: 5, y: 6, width: 560, height: 380 },
  });
  const refused: [object, string][] = [
    [{ ref: editor.ref, op: 'close' }, 'desktop_control_params_invalid'],
    [{ ref: 'win1:0:1', op: 'focus' }, 'desktop_control_params_invalid'],
    [{ ref: editor.ref, op: 'resize', width: 1.5, height: 10 }, 'desktop_control_params_invalid'],
    [{ ref: `win1:${desktop.own.pid}:1`, op: 'focus' }, 'desktop_window_not_found'],
    [{ ref: `win1:${editor.app.pid}:999999`, op: 'focus' }, 'desktop_window_not_found'],
  ];
  for (const [window, code] of refused) await assert.rejects(operateDesktopWindow(ops, window), fails(code));
  served.switches = { refuse: { 'windows-list': 'busy' } };
  await assert.rejects(listDesktopWindows(ops), fails('desktop_window_ops_unavailable'));

  const entry = { pid: 2, windowId: 1, x: 0, y: 0, w: 1, h: 1, title: ' a \n\t b ', bundleId: ' x ' };
  const others = [{ ...entry, pid: 1 }, { ...entry, w: 0 }, { ...entry, x: 40_000 }, 'no'];
  const shaped = shapeWindowList({ windows: [...others, ...Array(101).fill(entry)] }, ({ pid }) => pid === 1);
  assert.deepEqual([shaped.windows.length, shaped.truncated, shaped.windows[0]?.title], [100, true, 'a b']);
});

test('a wait ends when it holds, and says so when nobody can tell', async t => {
  const { ops, desktop, glances, meanwhile } = await setUp(t);
  const wait = (of: object) => waitOnDesktop(ops, { timeoutMs: 2000, ...of });
  const at = (elapsedMs: number, polls: number) => ({ elapsedMs, polls });
  meanwhile.push(
    () => {},
    () => desktop.type('Ferry at nine'),
  );
  assert.deepEqual(await wait({ for: 'text', text: 'ferry' }), { for: 'text', met: true, ...at(1000, 3) });
  assert.deepEqual(await wait({ for: 'text', text: 'ferry', gone: true }), { for: 'text', met: false, ...at(2000, 5) });
  glances.push(1, 1, 2);
  assert.deepEqual(await wait({ for: 'change' }), { for: 'change', met: true, ...at(500, 2) });

  // With this application in front it goes on: the person may switch back.
  const editor = desktop.front;
  desktop.activate(null);
  meanwhile.push(() => desktop.activate(editor));
  assert.equal((await wait({ for: 'element', text: 'Save', role: 'AXButton' })).met, true);
  desktop.activate(null);
  assert.equal((await wait({ for: 'element', text: 'Save' })).unavailable, 'self_app');
  const blind = { ...ops, glance: async () => null, accessibility: () => Promise.reject(new Error('gone')) };
  assert.equal((await waitOnDesktop(blind, { for: 'change' })).unavailable, 'no_image_codec');
  assert.equal((await waitOnDesktop(blind, { for: 'text', text: 'a' })).unavailable, 'permission_denied');
  for (const bad of [{ for: 'time' }, { for: 'text', text: '\u0001 ' }]) {
    await assert.rejects(wait(bad), fails('desktop_control_params_invalid'), JSON.stringify(bad));
  }
  const stop = new Error('revoked');
  const revoked = {
    ...ops,
    checkpoint() {
      throw stop;
    },
  };
  await assert.rejects(waitOnDesktop(revoked, { for: 'text', text: 'a' }), stop);
  await assert.rejects(dragOnDesktop(revoked, { x: 0, y: 0 }, { x: 1, y: 1 }), stop);
});

test('drags, menus and file dialogs, and what each refusal means', async t => {
  const { ops, desktop, served } = await setUp(t);
  await dragOnDesktop(ops, { x: 200, y: 95 }, { x: 260, y: 125 });
  assert.equal(desktop.front?.windows.at(-1)?.frame.x, 160);
  assert.deepEqual(await chooseDesktopMenu(ops, ['File', ' Open… ']), ['File', 'Open...']);
  assert.deepEqual(await goToFolderInDialog(ops, '~/Documents'), { dialog: 'sheet', method: 'paste', closed: false });
  const cases: [() => Promise<unknown>, string][] = [
    [() => chooseDesktopMenu(ops, ['File', 'Burn']), 'desktop_menu_item_not_found'],
    [() => chooseDesktopMenu(ops, ['File', 'Print...']), 'desktop_menu_item_disabled'],
    [() => chooseDesktopMenu(ops, ['File', '\n']), 'desktop_control_params_invalid'],
    [() => chooseDesktopMenu(ops, []), 'desktop_control_params_invalid'],
    [() => goToFolderInDialog(ops, 'Documents'), 'desktop_control_params_invalid'],
    [() => goToFolderInDialog(ops, '~/None'), 'desktop_file_dialog_folder_not_found'],
  ];
  for (const [asked, code] of cases) await assert.rejects(asked(), fails(code));
  served.switches = { refuse: { drag: 'no', 'menu-select': 'no', 'file-dialog': 'no' } };
  await assert.rejects(dragOnDesktop(ops, { x: 0, y: 0 }, { x: 1, y: 1 }), fails('desktop_drag_failed'));
  await assert.rejects(chooseDesktopMenu(ops, ['File']), fails('desktop_menu_unavailable'));
  await assert.rejects(goToFolderInDialog(ops, '~'), fails('desktop_file_dialog_goto_failed'));
  const older = { ...ops, supports: () => false };
  await assert.rejects(goToFolderInDialog(older, '~'), fails('desktop_file_dialog_not_found'));
  const partly = (feature: string) => feature !== 'drag';
  assert.deepEqual(desktopDc16DeviceCapabilities(partly), ['window_wait_ops']);
});
