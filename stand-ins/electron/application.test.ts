import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { launch } from '../../journeys/testing/launch.ts';
import { smallApplication } from '../../journeys/testing/smallApplication.ts';
import { until } from '../../shared/testing/until.ts';

const main = (code: string) =>
  smallApplication({
    'main.mjs': `
      import { app, BrowserWindow, session } from 'electron';
      const say = (...words) => console.log(words.join(' '));
      ${code}`,
  });

const linesOf = (output: string) => output.trim().split('\n');

test('windows close and the application quits in the order of the platform', async () => {
  const application = main(`
    for (const name of ['before-quit', 'window-all-closed', 'will-quit', 'quit']) app.on(name, () => say(name));
    app.whenReady().then(async () => {
      const parent = new BrowserWindow({ width: 300, height: 200 });
      const child = new BrowserWindow({ parent, modal: true });
      parent.on('closed', () => say('parent closed', parent.isDestroyed()));
      child.on('closed', () => say('child closed', parent.getChildWindows().length));
      let refused = false;
      parent.on('close', event => {
        say('parent close');
        if (!refused) event.preventDefault();
        refused = true;
      });
      say(parent.getChildWindows().length, child.isModal(), BrowserWindow.getFocusedWindow() === child);
      await parent.loadURL('data:text/html,<title>Parent</title>');
      parent.close();
      app.quit();
    });`);
  await using running = await launch({ main: application, opensPage: false });
  assert.equal(await running.ended, 0);
  assert.deepEqual(linesOf(running.output()), [
    '1 true true',
    'parent close',
    'before-quit',
    'parent close',
    'child closed 0',
    'parent closed true',
    'will-quit',
    'quit',
  ]);
});

test('the main process decides where a page may go, what it may load, ask for and open', async () => {
  const application = main(`
    app.whenReady().then(() => {
      const own = session.fromPartition('other');
      own.webRequest.onBeforeRequest((request, answer) => {
        if (request.resourceType !== 'mainFrame') say('request', request.resourceType, request.url);
        answer({ cancel: request.url.endsWith('/blocked') });
      });
      own.webRequest.onHeadersReceived((response, answer) =>
        answer({ responseHeaders: { ...response.responseHeaders, 'x-added': ['yes'] } }));
      own.setPermissionRequestHandler((page, permission, answer, details) => {
        say('asked', permission, details.requestingUrl);
        answer(false);
      });
      own.on('will-download', (event, item) => {
        say('download', item.getFilename());
        if (item.getFilename() === 'file') event.preventDefault();
      });
      const { webContents } = new BrowserWindow({ webPreferences: { session: own } });
      webContents.on('will-navigate', event => {
        say('navigate', event.url);
        event.preventDefault();
      });
      webContents.setWindowOpenHandler(({ url }) => {
        say('open', url);
        return { action: 'deny' };
      });
      webContents.loadURL(process.argv[2]);
    });`);
  const { createServer } = await import('node:http');
  const reached: unknown[] = [];
  const pages: Record<string, string> = {
    '/worker': `new WebSocket('ws://' + location.host + '/blocked').onerror = () => postMessage('refused')`,
    '/shared': `onconnect = ({ ports: [port] }) =>
      fetch('/blocked').then(() => port.postMessage('reached'), () => port.postMessage('refused'))`,
  };
  const server = createServer(({ url = '' }, response) => {
    reached.push(url);
    response.setHeader('Content-Type', pages[url] ? 'text/javascript' : 'text/html');
    response.end(pages[url] ?? '<!doctype html><title>Served</title><a target="_blank" href="/linked">link</a>');
  });
  server.on('upgrade', ({ url }, socket) => {
    reached.push(`line ${url}`);
    socket.destroy();
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as { port: number };
  const at = `http://127.0.0.1:${port}`;
  try {
    await using running = await launch({ main: application, args: [`${at}/`] });
    const { page } = running;
    const result = await page.evaluate(async () => ({
      refused: await Promise.all([
        new Promise(resolve => (new WebSocket('/blocked').onerror = resolve)).then(() => 'refused'),
        new Promise(resolve => (new WebSocket('/line').onerror = resolve)).then(() => 'refused'),
        new Promise(resolve => (new Worker('/worker').onmessage = ({ data }) => resolve(data))),
        new Promise(resolve => (new SharedWorker('/shared').port.onmessage = ({ data }) => resolve(data))),
      ]),
      header: (await fetch('/open')).headers.get('x-added'),
      blocked: await fetch('/blocked').catch((error: Error) => error.name),
      permission: await Notification.requestPermission(),
      opened: window.open('/opened') === null || window.open('/opened')?.closed,
    }));
    assert.deepEqual(result.refused, ['refused', 'refused', 'refused', 'refused']);
    assert.deepEqual([reached.includes('line /line'), reached.filter(one => /blocked/.test(`${one}`))], [true, []]);
    assert.equal(result.header, 'yes');
    assert.equal(result.blocked, 'TypeError');
    assert.equal(result.permission, 'denied');
    await page.click('a');
    await page.evaluate(() => Object.assign(document.createElement('a'), { href: '/file', download: '' }).click());
    await running.waitForOutput('download');
    const table = join(running.folder, 'table.csv');
    await running.electron.answerSaveDialog(table);
    await page.evaluate(() => {
      const href = URL.createObjectURL(new Blob(['\ufeffa,b']));
      const link = Object.assign(document.createElement('a'), { href, download: 'table.csv', textContent: 'Save' });
      document.body.append(link);
    });
    // Without a click of a person the browser takes only one.
    await page.click({ role: 'link', name: 'Save' });
    await running.waitForOutput('download table.csv');
    await until('The table is saved', () => existsSync(table) && readFileSync(table).length > 0);
    assert.equal(readFileSync(table, 'utf8'), '\ufeffa,b');
    await page.evaluate(() => void (location.href = '/elsewhere'));
    await running.waitForOutput('/elsewhere');
    assert.equal(await page.evaluate(() => location.pathname), '/');
    assert.equal((await running.electron.pages()).length, 1);
    const said = linesOf(running.output());
    for (const line of [
      `request xhr ${at}/open`,
      `request webSocket ${at.replace('http', 'ws')}/line`,
      `asked notifications ${at}/`,
      `open ${at}/opened`,
      `open ${at}/linked`,
      `navigate ${at}/elsewhere`,
      'download file',
    ]) {
      assert.ok(said.includes(line), `${line} is missing in:\n${said.join('\n')}`);
    }
  } finally {
    server.close();
    server.closeAllConnections();
  }
});

test('a load tells how it ended, once', async () => {
  const application = main(`
    import { createServer } from 'node:http';
    const server = createServer((request, response) => {
      if (request.url === '/drop') return request.socket.destroy();
      if (request.url === '/away') response.writeHead(302, { Location: '/elsewhere' });
      if (request.url === '/none') response.writeHead(204);
      if (!response.headersSent) response.setHeader('Content-Type', 'text/html');
      response.end(request.url === '/halted' ? '<script>stop()</script><p>Rest' : '<title>Page</title>');
    }).listen(0, '127.0.0.1', async () => {
      await app.whenReady();
      const at = 'http://127.0.0.1:' + server.address().port;
      const { webContents } = new BrowserWindow();
      const events = [];
      for (const name of ['did-fail-load', 'did-finish-load']) webContents.on(name, () => events.push(name.slice(4, 8)));
      webContents.on('did-navigate', (_event, url, status) => events.push(url.replace(at, ''), status));
      webContents.on('will-redirect', event => events.push('redirect') && event.preventDefault());
      const load = path => webContents.loadURL(at + path).then(() => 'loaded', error => error.code);
      for (const path of ['/', '/drop', '/none', '/away', '/halted', '/#part']) {
        const end = await load(path);
        await new Promise(resolve => setTimeout(resolve, 100));
        say(path, end, ...events.splice(0));
      }
      say(...(await Promise.all([load('/one'), load('/two')])));
      app.exit();
    });`);
  await using running = await launch({ main: application, opensPage: false });
  assert.equal(await running.ended, 0);
  assert.deepEqual(linesOf(running.output()), [
    '/ loaded / 200 fini',
    '/drop ERR_EMPTY_RESPONSE fail',
    // What was given up has not failed.
    '/none ERR_FAILED',
    '/away ERR_FAILED redirect',
    '/halted ERR_ABORTED /halted 200',
    '/#part loaded /#part 200 fini',
    'ERR_ABORTED loaded',
  ]);
});

test('a page that hangs or crashes is reported, and can be loaded again', async () => {
  const application = main(`
    app.whenReady().then(() => {
      const { webContents } = new BrowserWindow();
      for (const name of ['unresponsive', 'responsive']) webContents.on(name, () => say(name));
      webContents.on('render-process-gone', (_event, { reason }) => {
        say('gone', reason, webContents.isCrashed(), webContents.getOSProcessId());
        webContents.reload();
      });
      webContents.on('did-finish-load', () => say('loaded', webContents.getTitle(), webContents.isCrashed()));
      webContents.loadURL('data:text/html,<title>Page</title><iframe sandbox="allow-scripts" src="data:text/html,Frame">');
    });`);
  await using running = await launch({ main: application });
  const { page, electron } = running;
  const { targetInfos } = await page.protocol('Target.getTargets');
  const { targetId } = targetInfos.find(({ type }) => type === 'iframe')!;
  const { sessionId } = await page.protocol('Target.attachToTarget', { targetId });
  await page.protocol('Target.sendMessageToTarget', { sessionId, message: '{"id":1,"method":"Page.crash"}' });
  await electron.setHangPatience(200);
  await page.evaluate(() => {
    addEventListener('keydown', () => {
      for (const end = Date.now() + 800; Date.now() < end; );
    });
  });
  await page.press('a');
  await electron.crash(page.id);
  await running.waitForOutput('gone crashed true 0');
  await running.waitForOutput('true 0\nloaded');
  const said = linesOf(running.output());
  assert.deepEqual(said, [
    'loaded Page false',
    'unresponsive',
    'responsive',
    'gone crashed true 0',
    'loaded Page false',
  ]);
});

test('the profile stays, a killed application leaves no process, and its lock is free again', async t => {
  const folder = mkdtempSync(join(tmpdir(), 'kept-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const application = main(`
    if (!app.requestSingleInstanceLock({ more: 1 })) app.exit(7);
    app.on('second-instance', (_event, args, folder, data) => say('again', args.at(-1), JSON.stringify(data)));
    app.whenReady().then(() => new BrowserWindow().loadFile(import.meta.dirname + '/page.html'));`);
  const { writeFileSync } = await import('node:fs');
  writeFileSync(join(application, '../page.html'), '<!doctype html><title>File</title>');

  const first = await launch({ main: application, folder });
  const second = await launch({ main: application, folder, args: ['hello'], opensPage: false });
  assert.equal(await second.ended, 7);
  await first.waitForOutput('again hello {"more":1}');
  await first.page.evaluate(() => localStorage.setItem('kept', 'yes'));
  await first.close();

  const third = await launch({ main: application, folder });
  assert.equal(await third.page.evaluate(() => localStorage.getItem('kept')), 'yes');
  const profile = join(folder, 'user-data', 'Chromium');
  assert.ok(browsersOf(profile) > 0);
  third.kill();
  assert.equal(await third.ended, 'SIGKILL');
  await until('The browser ends with the application', () => browsersOf(profile) === 0);
  await using fourth = await launch({ main: application, folder });
  assert.equal(await fourth.page.evaluate(() => document.title), 'File');
});

/** How many processes run with this profile. Elsewhere than on Linux nobody tells. */
function browsersOf(profile: string): number {
  return readdirSync('/proc').filter(pid => {
    try {
      return /^\d+$/.test(pid) && readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(profile);
    } catch {
      return false;
    }
  }).length;
}
