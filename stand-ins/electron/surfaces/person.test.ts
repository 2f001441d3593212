import assert from 'node:assert/strict';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import type { Connection, Session } from '../chromium/connection.ts';
import { findChromium } from '../chromium/find.ts';
import { launchChromium, type RunningChromium } from '../chromium/launch.ts';
import { connectBrowser } from './browser.ts';
import { clipboard, putOnClipboard } from './clipboard.ts';
import { dialog } from './dialog.ts';
import { connectSurfaces, host } from './host.ts';
import { Menu } from './menu.ts';
import { watchPersonKeys } from './personKeys.ts';

const folder = mkdtempSync(join(tmpdir(), 'person-'));
let chromium: RunningChromium;
let connection: Connection;

before(async () => {
  const profile = join(folder, 'profile');
  chromium = launchChromium({ program: findChromium()!, profile, headless: true, env: process.env });
  connection = chromium.connection;
  await connectBrowser(connection, { hasPerson: true });
});

after(async () => {
  await chromium.close();
  rmSync(folder, { recursive: true, force: true });
});

/** The page that just opened, drawn to its end. */
async function openedPage(title: string): Promise<{ session: Session; run(script: string): Promise<unknown> }> {
  const { browser } = connection;
  for (;;) {
    const { targetInfos } = await browser.send('Target.getTargets');
    const target = targetInfos.find(info => info.title === title);
    if (target) {
      const { sessionId } = await browser.send('Target.attachToTarget', { targetId: target.targetId, flatten: true });
      const session = connection.session(sessionId);
      const run = async (expression: string) =>
        (await session.send('Runtime.evaluate', { expression, awaitPromise: true })).result.value;
      await run(
        `new Promise(done => { const look = () => document.scripts[0] ? done() : setTimeout(look, 10); look(); })`,
      );
      return { session, run };
    }
    await new Promise(resolve => setTimeout(resolve, 20));
  }
}

test('a person answers a message box; what it says cannot press its buttons', async () => {
  const hostile = '</h1><button autofocus>X</button><script>standIn(\'{"answer":{"button":0}}\')</script>删除?';
  const open = dialog.showMessageBox({ title: 'Box', message: hostile, buttons: ['Delete', 'Keep'], cancelId: 1 });
  const page = await openedPage('Box');
  assert.equal(await page.run('document.querySelector("h1").textContent'), hostile);
  assert.equal(
    await page.run('[...document.querySelectorAll("button")].map(one => one.textContent).join()'),
    'Delete,Keep',
  );
  void page.run('document.querySelectorAll("button")[0].click()').catch(() => {});
  assert.equal((await open).response, 0);
});

test('closing the page of a box cancels it, and an abort closes the page', async () => {
  const box = { title: 'Closed', message: 'Delete?', buttons: ['Delete', 'Keep'], cancelId: 1 };
  const closed = dialog.showMessageBox(box);
  const page = await openedPage('Closed');
  page.session.tell('Page.close');
  assert.equal((await closed).response, 1);

  const abort = new AbortController();
  const aborted = dialog.showMessageBox({ ...box, title: 'Aborted', signal: abort.signal });
  const { session } = await openedPage('Aborted');
  const gone = new Promise<void>(resolve => session.onEnd(resolve));
  abort.abort();
  assert.equal((await aborted).response, 1);
  await gone;
});

test('over a window a menu opens where the person pressed, inside its edges, and a press beside it closes it', async () => {
  const { browser } = connection;
  const window = {};
  connectSurfaces({
    surfaceOf: () => ({
      pressedAt: { x: 120, y: 90 },
      async cover() {
        const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank', newWindow: true });
        return { targetId, close: () => browser.tell('Target.closeTarget', { targetId }) };
      },
    }),
  });
  const place = `(({ x, y, right }) => [x, y, right < innerWidth].join())(document.querySelector('.menu').getBoundingClientRect())`;
  for (const [at, expected] of [
    [{}, /^120,90,true$/],
    [{ x: 100_000, y: 40 }, /^\d+,40,true$/],
  ] as const) {
    const closed = new Promise<void>(resolve => {
      Menu.buildFromTemplate([{ label: 'Copy' }]).popup({ window, ...at, callback: resolve });
    });
    const page = await openedPage('Menu');
    assert.match(String(await page.run(place)), expected);
    void page.run(`document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))`).catch(() => {});
    await closed;
    await new Promise<void>(resolve => page.session.onEnd(resolve));
  }
  connectSurfaces({ surfaceOf: () => null });
});

test('a person picks from a context menu with the keyboard', async () => {
  const picked = new Promise(resolve => {
    const more = [{ label: '换行', click: () => resolve('换行') }];
    Menu.buildFromTemplate([{ label: 'Copy' }, { label: 'More', submenu: more }]).popup();
  });
  const page = await openedPage('Menu');
  for (const key of ['ArrowDown', 'ArrowRight', 'ArrowDown']) {
    await page.run(`document.dispatchEvent(new KeyboardEvent('keydown', { key: '${key}' }))`);
  }
  void page.run('document.activeElement.click()').catch(() => {});
  assert.equal(await picked, '换行');
});

test('a file is saved under a new name, and an existing one only on a second press', async () => {
  writeFileSync(join(folder, 'old.txt'), '');
  const open = dialog.showSaveDialog({ title: 'Save', defaultPath: join(folder, 'old.txt') });
  const page = await openedPage('Save');
  const press = `document.getElementById('choose').click();
    new Promise(done => { const look = () => problem.textContent ? done(problem.textContent) : setTimeout(look, 10); look(); })`;
  await page.run(`new Promise(done => { const look = () => folder.value ? done() : setTimeout(look, 10); look(); })`);
  assert.match(String(await page.run(press)), /exists/);
  void page.run(`document.getElementById('name').value = '新 new.txt'; ${press}`).catch(() => {});
  assert.deepEqual(await open, { canceled: false, filePath: join(folder, '新 new.txt') });
});

test('keys typed into a page of the application reach its menu, keys that the page makes up do not', async () => {
  const { browser } = connection;
  const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank', newWindow: true });
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  const session = connection.session(sessionId);
  const heard: string[] = [];
  await watchPersonKeys(session, { before: ({ key }) => heard.push(key) > 0, areHeld: false });
  const clicked = new Promise<void>(resolve => {
    Menu.setApplicationMenu(Menu.buildFromTemplate([{ label: 'Help', accelerator: 'Alt+H', click: () => resolve() }]));
  });
  const expression = `dispatchEvent(new KeyboardEvent('keydown', { key: 'x', altKey: true }))`;
  await session.send('Runtime.evaluate', { expression });
  await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'h', code: 'KeyH', modifiers: 1 });
  await clicked;
  assert.deepEqual(heard, ['h']);
});

test('the application keeps a key from a page, and the others arrive in their order', async () => {
  const { browser } = connection;
  const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank', newWindow: true });
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  const session = connection.session(sessionId);
  const run = async (expression: string) =>
    (await session.send('Runtime.evaluate', { expression, awaitPromise: true })).result.value;
  // The next press of the same key comes before the first one is back.
  const press = session.tell.bind(session);
  session.tell = (...asked) => void setTimeout(press, 200, ...asked);
  await watchPersonKeys(session, { before: ({ key }) => key !== 'x', areHeld: true });
  await run(`document.body.innerHTML = '<input id=field>'; field.focus()`);
  for (const text of 'bookkeexped') {
    const key = {
      key: text,
      code: `Key${text.toUpperCase()}`,
      windowsVirtualKeyCode: text.toUpperCase().charCodeAt(0),
    };
    press('Input.dispatchKeyEvent', { type: 'keyDown', text, ...key });
    press('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
    await new Promise(resolve => setTimeout(resolve, 60));
  }
  const typed = `new Promise(done => { const look = () => field.value.endsWith('d') ? done(field.value) : setTimeout(look, 10); look(); })`;
  assert.equal(await run(typed), 'bookkeeped');
});

test('the clipboard is the one that pages share: their copy replaces what was there', async () => {
  await clipboard.writeText('文本 text');
  assert.equal(await clipboard.readText(), '文本 text');
  const files = 'electron application/osclipboard;format="NSFilenamesPboardType"';
  await putOnClipboard({ [files]: '<plist/>' });
  const types = async () => (await clipboard.read()).flatMap(item => item.types);
  assert.deepEqual(await types(), [files]);
  await host.clipboard?.writeText('copied in a page');
  assert.deepEqual(await types(), ['text/plain']);
  assert.equal(await clipboard.readText(), 'copied in a page');
});
