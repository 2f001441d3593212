import assert from 'node:assert/strict';
import { test } from 'node:test';
import { launch } from '../../journeys/testing/launch.ts';
import { smallApplication } from '../../journeys/testing/smallApplication.ts';

/** Serves the files of `pages` under `app://renderer/` in a window with a preload script. */
const application = (pages: Record<string, string>, preload: string, main = '', preferences = '') =>
  smallApplication({
    'preload.js': preload,
    'main.mjs': `
      import { app, BrowserWindow, ipcMain, protocol, session } from 'electron';
      import { join } from 'node:path';
      protocol.registerSchemesAsPrivileged([
        { scheme: 'app', privileges: { standard: true, secure: true, supportFetchAPI: true } },
      ]);
      const pages = ${JSON.stringify(pages)};
      const policy = "default-src 'self'; frame-src 'self' data:; object-src 'none'";
      ${main}
      app.whenReady().then(() => {
        session.defaultSession.protocol.handle('app', ({ url }) => {
          const { host, pathname } = new URL(url);
          const page = host === 'renderer' ? pages[pathname] : undefined;
          if (page === undefined) return new Response('', { status: 404 });
          const type = pathname.endsWith('.js') ? 'text/javascript' : 'text/html';
          return new Response(page, { headers: { 'Content-Type': type, 'Content-Security-Policy': policy } });
        });
        const preload = join(import.meta.dirname, 'preload.js');
        new BrowserWindow({ webPreferences: { preload, additionalArguments: ['--given=1'], ${preferences} } })
          .loadURL('app://renderer/index.html');
      });`,
  });

test('a preload script runs before the page, shares functions with it at once and stays hidden', async () => {
  const main = application(
    {
      '/index.html': '<!doctype html><title>Page</title><script type="module" src="/page.js"></script>',
      '/data.json': '{"loaded":true}',
      '/module.js': 'export const more = "module";',
      '/page.js': `
        import { more } from './module.js';
        const heard = [];
        const stop = api.listen(value => heard.push(value));
        api.say('one');
        stop();
        api.say('two');
        const failure = await api.fail().catch(error => error.message);
        const bytes = await api.invert(new Uint8Array([1, 2, 250]));
        window.result = {
          heard, failure, more,
          inverted: [bytes instanceof Uint8Array, ...bytes],
          fetched: await (await fetch('/data.json')).json(),
          facts: api.facts,
          thrown: (() => { try { api.refuse() } catch (error) { return error.message } })(),
          isFrozen: Object.isFrozen(api),
          hidden: [typeof require, typeof process, typeof secret],
          traces: Object.getOwnPropertyNames(window).filter(name => /send|receive|link/.test(name) && name.length > 30),
        };`,
    },
    `const { contextBridge, ipcRenderer } = require('electron');
     globalThis.secret = 1;
     const listeners = new Set();
     contextBridge.exposeInMainWorld('api', {
       facts: [process.sandboxed, process.contextIsolated, process.type, process.argv.includes('--given=1'), document.title],
       listen(listener) { listeners.add(listener); return () => listeners.delete(listener); },
       say: value => listeners.forEach(listener => listener(value)),
       refuse() { throw new Error('refused'); },
       invert: bytes => ipcRenderer.invoke('invert', bytes),
       fail: () => ipcRenderer.invoke('fail'),
     });`,
    `ipcMain.handle('invert', (_event, bytes) => bytes.map(byte => 255 - byte));
     ipcMain.handle('fail', () => { throw new TypeError('on purpose'); });`,
  );
  await using app = await launch({ main });
  const result = await app.page.waitFor(() => (window as unknown as { result: Record<string, unknown> }).result);
  assert.deepEqual(result, {
    heard: ['one'],
    failure: "Error invoking remote method 'fail': TypeError: on purpose",
    more: 'module',
    inverted: [true, 254, 253, 5],
    fetched: { loaded: true },
    facts: [true, true, 'renderer', true, ''],
    thrown: 'refused',
    isFrozen: true,
    hidden: ['undefined', 'undefined', 'undefined'],
    traces: [],
  });
});

test('the main process knows which frame speaks, and an answer reaches only who asked', async () => {
  const main = application(
    {
      '/index.html': '<!doctype html><title>Top</title><iframe src="/frame.html"></iframe>',
      '/frame.html': '<!doctype html><title>Frame</title>',
    },
    `const { ipcRenderer } = require('electron');
     ipcRenderer.on('greet', (_event, name) => ipcRenderer.send('greeted', location.pathname, name));
     ipcRenderer.send('here', location.pathname);`,
    `const seen = [];
     const place = event => [event.senderFrame?.url, event.senderFrame?.parent?.url ?? null,
       event.senderFrame === event.sender.mainFrame];
     ipcMain.on('here', (event, path) => { seen.push([path, ...place(event)]); event.sender.send('greet', path); });
     ipcMain.on('greeted', (event, path, name) => {
       seen.push([path, name]);
       if (seen.length === 4) console.log(JSON.stringify(seen.sort()));
     });`,
    'nodeIntegrationInSubFrames: true',
  );
  await using app = await launch({ main });
  await app.page.waitFor(() => document.readyState === 'complete');
  await app.waitForOutput('[[');
  assert.deepEqual(JSON.parse(app.output().trim()), [
    ['/frame.html', 'app://renderer/frame.html', 'app://renderer/index.html', false],
    ['/index.html', '/frame.html'],
    ['/index.html', '/index.html'],
    ['/index.html', 'app://renderer/index.html', null, true],
  ]);
});

test('what a page before has left takes nothing from the one that came', async () => {
  const main = application(
    { '/index.html': '<!doctype html><iframe src="/frame.html"></iframe>', '/frame.html': '<!doctype html>' },
    `require('electron').contextBridge.exposeInMainWorld('api', { make: () => () => 'made' });`,
    '',
    'nodeIntegrationInSubFrames: true',
  );
  await using app = await launch({ main });
  type Frame = { api: { make(): () => string }; made?: () => string };
  await app.page.evaluate(async () => {
    const frame = document.querySelector('iframe')!;
    const made = () => (frame.contentWindow as unknown as Frame).api.make();
    made();
    // The page before is held by somebody, and clears away what it no longer needs.
    Object.assign(window, { held: (frame.contentWindow as unknown as Frame).api.make });
    const loaded = new Promise(resolve => (frame.onload = resolve));
    frame.contentWindow!.location.reload();
    await loaded;
    Object.assign(window, { made: made() });
  });
  for (let times = 0; times < 3; times++) await app.page.protocol('HeapProfiler.collectGarbage');
  assert.equal(await app.page.evaluate(() => (window as unknown as Required<Frame>).made()), 'made');
});

test('a page reaches other private schemes by frames, scripts and fetch', async () => {
  const main = smallApplication({
    'main.mjs': `
      import { app, BrowserWindow, protocol, session } from 'electron';
      const privileges = { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true };
      protocol.registerSchemesAsPrivileged([{ scheme: 'app', privileges }, { scheme: 'made-up', privileges }]);
      app.whenReady().then(() => {
        const { protocol } = session.defaultSession;
        const answer = (type, text) => new Response(text, {
          headers: {
            'Content-Type': type,
            'Access-Control-Allow-Origin': '*',
            'Content-Security-Policy': "default-src 'self' made-up:; frame-src made-up:",
          },
        });
        protocol.handle('app', () => answer('text/html', '<!doctype html><title>App</title>'));
        protocol.handle('made-up', ({ url }) => url.endsWith('.js')
          ? answer('text/javascript', 'window.ran = true')
          : answer('text/html', url));
        new BrowserWindow().loadURL('app://renderer/index.html');
      });`,
  });
  await using running = await launch({ main });
  const found = await running.page.evaluate(async () => {
    const add = (element: HTMLIFrameElement | HTMLScriptElement, address: string) =>
      new Promise(resolve => {
        element.onload = resolve;
        element.setAttribute('src', address);
        document.body.append(element);
      });
    await add(document.createElement('iframe'), 'made-up://one/frame');
    await add(document.createElement('script'), 'made-up://two/script.js');
    return ['ran' in window, await (await fetch('made-up://three/file')).text()];
  });
  assert.deepEqual(found, [true, 'made-up://three/file']);
});
