import assert from 'node:assert/strict';
import { createSocket } from 'node:dgram';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { launch } from './testing/launch.ts';
import { smallApplication } from './testing/smallApplication.ts';

const views = (name: string) =>
  JSON.stringify(pathToFileURL(join(import.meta.dirname, `../main/shared/views/${name}.ts`)).href);

const server = createServer((request, response) => {
  response.setHeader('Content-Type', 'text/html');
  response.setHeader('Set-Cookie', 'visited=yes');
  const next = { '/leads': '/there', '/flees': 'https://elsewhere.test/' }[request.url ?? ''];
  if (next) return void response.end(`<script>location.replace('${next}')</script><p>More`);
  response.end(`<!doctype html><title>${request.headers.cookie ?? 'new'}</title><script src="/more.js"></script>`);
});
await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
const at = `http://127.0.0.1:${(server.address() as { port: number }).port}`;
after(() => {
  server.close();
  server.closeAllConnections();
});

/** Opens views as the application does, but for its wiring. */
const application = (code: string) =>
  smallApplication({
    'main.mjs': `
      import { app, BrowserWindow, session, WebContentsView } from 'electron';
      import { hardenPartition } from ${views('hardenedPartition')};
      import { viewHostOf } from ${views('viewHost')};
      import { watchPage } from ${views('watchedPage')};
      const say = (...words) => console.log(words.join(' '));
      const at = ${JSON.stringify(at)};
      const log = { info: say };
      const createSession = name => session.fromPartition(name);
      const open = (partition, rules = {}) => {
        const view = new WebContentsView({ webPreferences: { session: partition.session } });
        view.setBounds({ x: 10, y: 10, width: 300, height: 200 });
        return { view, page: watchPage(view.webContents, rules, { isPackaged: true }) };
      };
      app.whenReady().then(async () => {
        const window = new BrowserWindow({ width: 600, height: 400 });
        await window.loadURL('data:text/html,<title>Window</title>');
        ${code}
        app.exit();
      });`,
  });

const lines = (output: string) => output.trim().split('\n');

test('whatever happens to a page ends the calls that wait on it', async () => {
  const main = application(`
    const partition = hardenPartition({ name: 'asked', admits: () => true }, { createSession, isPackaged: true, log });
    const wait = page => page.executeJavaScript('new Promise(() => {})');
    const happen = {
      crashed: ({ view }) => view.webContents.forcefullyCrashRenderer(),
      navigated: ({ view }) => view.webContents.loadURL(at + '/next'),
      unreachable: ({ view }) => void view.webContents.loadURL('http://127.0.0.1:1/').catch(() => {}),
      opened_window: ({ view }) => view.webContents.executeJavaScript('void open("/window")', true),
      closed: ({ page }) => page.close(),
      destroyed: ({ view }) => view.webContents.close(),
      late: () => {},
    };
    for (const [name, make] of Object.entries(happen)) {
      const opened = open(partition, { onGone: reason => say('gone', reason) });
      viewHostOf(window).addBrowserView(opened.view);
      await opened.view.webContents.loadURL(at);
      const calls = [1, 2].map(() => opened.page.ask(wait, { withinMs: name === 'late' ? 100 : 60_000 }));
      const outliving = opened.page.ask(() => new Promise(resolve => setTimeout(resolve, 1000, 'answered')),
        { outlives: ['opened_window', 'navigated'] });
      make(opened);
      const ends = (await Promise.allSettled([...calls, outliving])).map(end => end.reason?.code ?? end.value);
      say(name, ...ends);
      await opened.page.close();
    }
    say('left', window.contentView.children.length);`);
  await using running = await launch({ main, opensPage: false });
  assert.equal(await running.ended, 0);
  assert.deepEqual(lines(running.output()), [
    'gone crashed',
    'crashed crashed crashed crashed',
    'navigated navigated navigated answered',
    'unreachable navigated navigated answered',
    'opened_window opened_window opened_window answered',
    'closed closed closed closed',
    'gone closed',
    'destroyed closed closed closed',
    'late late late answered',
    'left 0',
  ]);
});

test('a hardened partition admits what its row says, and keeps nothing for the next page', async () => {
  const main = application(`
    const admits = ({ url }) => url.startsWith(at) && !url.endsWith('.js');
    const row = { name: 'small', admits, refusal: 'refused a request' };
    const partition = hardenPartition(row, { createSession, isPackaged: true, log });
    const { view, page } = open(partition, {
      mayNavigate: url => url.startsWith(at),
      onWindowWanted: ({ url }) => say('window', url.replace(at, '')),
    });
    await view.webContents.loadURL(at);
    const ask = code => page.ask(it => it.executeJavaScript(code, true), { outlives: ['opened_window'] });
    say('first', await ask('document.title'));
    say(await ask('Notification.requestPermission()'));
    say(await ask('navigator.mediaDevices.getUserMedia({ audio: true }).catch(error => error.name)'));
    say(await ask('navigator.mediaDevices.getDisplayMedia().catch(error => error.name)'));
    await ask('void open("/other")');
    await ask('void (location.href = "https://elsewhere.test/")');
    await view.webContents.loadURL(at);
    say('second', await ask('document.title'));
    // The second comes while the page still closes.
    void partition.wipe(page.close());
    say('wiped', await partition.wipe());
    const next = open(partition);
    await next.view.webContents.loadURL(at);
    say('third', next.view.webContents.getTitle());`);
  await using running = await launch({ main, opensPage: false });
  assert.equal(await running.ended, 0);
  assert.deepEqual(
    lines(running.output()).filter(line => line !== 'refused a request'),
    [
      'first new',
      'denied',
      'NotAllowedError',
      'NotAllowedError',
      'window /other',
      'second visited=yes',
      'wiped true',
      'third new',
    ],
  );
  assert.ok(running.output().includes('refused a request'));
});

test('a page calls nobody but its own, and may lead elsewhere before all of it is there', async () => {
  const called: string[] = [];
  const neighbour = createSocket('udp4').on('message', () => called.push('called'));
  await new Promise<void>(resolve => neighbour.bind(0, '127.0.0.1', resolve));
  after(() => neighbour.close());
  const main = application(`
    const partition = hardenPartition({ name: 'calls', admits: () => true }, { createSession, isPackaged: true, log });
    const { page } = open(partition, { mayNavigate: url => url.startsWith(at) });
    for (const path of ['/leads', '/flees', '/']) {
      await page.load(at + path);
      say(page.page.getURL().replace(at, ''));
    }
    say(await page.ask(it => it.executeJavaScript(\`(async () => {
      const call = new RTCPeerConnection({ iceServers: [{ urls: 'stun:127.0.0.1:${neighbour.address().port}' }] });
      call.createDataChannel('secrets');
      const found = new Promise(resolve => (call.onicecandidate = ({ candidate }) => candidate || resolve('nobody')));
      await call.setLocalDescription(await call.createOffer());
      return found;
    })()\`)));`);
  await using running = await launch({ main, opensPage: false });
  assert.equal(await running.ended, 0);
  assert.deepEqual(lines(running.output()), ['/there', '/flees', '/', 'nobody']);
  assert.deepEqual(called, []);
});
