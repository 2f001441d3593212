import assert from 'node:assert/strict';
import { existsSync, readFileSync } from 'node:fs';
import { createServer as createSecureServer } from 'node:https';
import { join } from 'node:path';
import { test } from 'node:test';
import { launch } from '../../journeys/testing/launch.ts';
import { smallApplication } from '../../journeys/testing/smallApplication.ts';
import { until } from '../../shared/testing/until.ts';
import { makeCertificate } from '../connectors/certificate.ts';
import { nativeImage } from './surfaces/nativeImage.ts';

const page = (body: string) =>
  `data:text/html,${encodeURIComponent(`<!doctype html><style>*{margin:0}</style>${body}`)}`;
const colour = (name: string) =>
  page(
    `<title>${name}</title><body style="height:100vh;background:${name}" onclick="document.title='clicked ${name}'"><input>`,
  );

/** A window with two views, of which the second lies over a part of the first. */
const application = (code: string) =>
  smallApplication({
    'main.mjs': `
      import { app, BrowserWindow, desktopCapturer, nativeImage, WebContentsView } from 'electron';
      const say = (...words) => console.log(words.join(' '));
      const until = (page, title) => new Promise(resolve => {
        const look = () => page.getTitle() === title && resolve();
        page.on('page-title-updated', look);
        look();
      });
      app.whenReady().then(async () => {
        const window = new BrowserWindow({ width: 600, height: 400 });
        await window.loadURL(${JSON.stringify(colour('white'))});
        const open = async (name, bounds) => {
          const view = new WebContentsView({ webPreferences: { partition: name } });
          view.setBounds(bounds);
          await view.webContents.loadURL({
            red: ${JSON.stringify(colour('red'))}, blue: ${JSON.stringify(colour('blue'))},
          }[name]);
          return view;
        };
        const red = await open('red', { x: 100, y: 100, width: 200, height: 200 });
        const blue = await open('blue', { x: 200, y: 200, width: 200, height: 150 });
        ${code}
      });`,
  });

test('views lie over the window in their order, and get the clicks, keys and pictures that are theirs', async () => {
  const main = application(`
    window.contentView.addChildView(red);
    window.contentView.addChildView(blue);
    say('laid');
    await until(blue.webContents, 'clicked blue');
    window.contentView.addChildView(red);
    say('turned');
    await until(red.webContents, 'clicked red');
    red.setVisible(false);
    blue.setBounds({ x: 0, y: 0, width: 50, height: 50 });
    say(await red.webContents.capturePage().catch(error => error.message), red.webContents.isFocused());
    const protocol = red.webContents.debugger;
    protocol.attach('1.3');
    await protocol.sendCommand('Emulation.setFocusEmulationEnabled', { enabled: true });
    const { data } = await protocol.sendCommand('Page.captureScreenshot');
    const picture = nativeImage.createFromBuffer(Buffer.from(data, 'base64'));
    say('hidden', ...Object.values(picture.getSize()), ...picture.toBitmap().subarray(0, 4));
    await until(window.webContents, 'clicked white');
    say(await blue.webContents.executeJavaScript('innerWidth + document.title'));
    window.contentView.removeChildView(blue);
    blue.webContents.on('destroyed', () => say('destroyed', blue.webContents.isDestroyed()));
    blue.webContents.close();`);
  await using running = await launch({ main });
  const { electron } = running;
  const shared = { x: 250, y: 250 };
  /** Each view is drawn in its own time. */
  const shows = (colour: string, { x, y } = shared) =>
    until(`${colour} at ${x}, ${y}`, async () => {
      const picture = nativeImage.createFromBuffer(Buffer.from(await electron.windowPicture(), 'base64'));
      assert.deepEqual(picture.getSize(), { width: 600, height: 400 });
      const [blue, green, red] = picture.crop({ x, y, width: 1, height: 1 }).toBitmap();
      return [red, green, blue].join() === colour;
    });
  await running.waitForOutput('laid');
  await shows('0,0,255');
  await shows('255,0,0', { x: 150, y: 250 });
  await shows('255,255,255', { x: 50, y: 350 });
  await electron.clickWindow(shared);
  await running.waitForOutput('turned');
  await shows('255,0,0');
  await electron.clickWindow(shared);
  await running.waitForOutput('not available for capture false');
  await running.waitForOutput('hidden 200 200 0 0 255 255');
  await shows('255,255,255');
  await electron.clickWindow(shared);
  await running.waitForOutput('destroyed true');
  assert.match(running.output(), /^50clicked blue$/m);
});

test('one page of a window has the keys, and a page in no window has neither keys nor a size', async () => {
  const main = application(`
    const gets = page => page.isFocused() || new Promise(resolve => page.once('focus', () => resolve(true)));
    const size = page => page.executeJavaScript('innerWidth + "x" + innerHeight');
    await gets(window.webContents);
    say('out of it', await size(red.webContents), red.webContents.isFocused());
    window.contentView.addChildView(red);
    while (await size(red.webContents) !== '200x200');
    await red.webContents.loadURL(${JSON.stringify(colour('green'))});
    await gets(red.webContents);
    const quiet = new WebContentsView({ webPreferences: { partition: 'quiet', focusOnNavigation: false } });
    quiet.setBounds({ x: 0, y: 0, width: 50, height: 50 });
    window.contentView.addChildView(quiet);
    await quiet.webContents.loadURL(${JSON.stringify(colour('white'))});
    window.focus();
    quiet.webContents.debugger.attach('1.3');
    const send = (method, params) => quiet.webContents.debugger.sendCommand(method, params);
    await send('Emulation.setFocusEmulationEnabled', { enabled: true });
    await quiet.webContents.executeJavaScript('document.querySelector("input").focus()');
    await send('Input.insertText', { text: 'by protocol' });
    say('typed', await quiet.webContents.executeJavaScript('document.querySelector("input").value'));
    say('kept', red.webContents.isFocused(), window.webContents.isFocused());
    const other = new BrowserWindow({ width: 100, height: 100 });
    say('away', red.webContents.isFocused());
    window.focus();
    say('back', await gets(window.webContents), red.webContents.isFocused());
    other.focus();
    red.webContents.focus();
    say('forward', await gets(red.webContents), window.isFocused());
    app.exit();`);
  await using running = await launch({ main, opensPage: false });
  const late = setTimeout(running.kill, 30_000);
  await running.ended;
  clearTimeout(late);
  assert.deepEqual(running.output().trim().split('\n'), [
    'out of it 0x0 false',
    'typed by protocol',
    'kept true false',
    'away false',
    'back true false',
    'forward true true',
  ]);
});

test('the application speaks the protocol of a page, hears its input and loads what it wants to save', async t => {
  const { createServer } = await import('node:http');
  const server = createServer((request, response) => {
    const isFile = request.url === '/table.csv';
    if (isFile && request.headers.cookie !== 'who=me') response.writeHead(403);
    response.setHeader('Content-Type', isFile ? 'text/csv' : 'text/html');
    if (isFile) response.setHeader('Content-Disposition', 'attachment; filename="table.csv"');
    else response.setHeader('Set-Cookie', 'who=me');
    response.end(isFile ? 'a,b' : `<!doctype html><title>${request.url}</title><a href="/table.csv">Save</a>`);
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  const at = `http://127.0.0.1:${(server.address() as { port: number }).port}`;
  const main = application(`
    const view = new WebContentsView({ webPreferences: { partition: 'persist:kept' } });
    const page = view.webContents;
    view.setBounds({ x: 0, y: 0, width: 300, height: 300 });
    window.contentView.addChildView(view);
    const heard = [];
    page.on('input-event', (_event, { type, x }) => type !== 'mouseMove' && heard.push(type + (x ?? '')));
    page.on('before-input-event', (event, { key }) => key === 'x' && event.preventDefault());
    await page.loadURL('${at}/one');
    page.debugger.attach('1.3');
    page.debugger.on('detach', (_event, reason) => say('detached', reason, page.debugger.isAttached()));
    const named = name => new Promise(resolve => page.debugger.on('message', (_event, method) => method === name && resolve()));
    const send = (method, params) => page.debugger.sendCommand(method, params);
    await send('Page.enable');
    const loaded = named('Page.loadEventFired');
    await send('Page.reload');
    await loaded;
    const { result } = await send('Runtime.evaluate', { expression: 'document.title' });
    say('reloaded', result.value);
    const frame = named('Page.screencastFrame');
    await send('Page.startScreencast', { format: 'jpeg' });
    await frame;
    await send('Page.stopScreencast');
    for (const type of ['mousePressed', 'mouseReleased']) {
      await send('Input.dispatchMouseEvent', { type, x: 90, y: 90, button: 'left', clickCount: 1 });
    }
    for (const key of ['x', 'a']) await send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key });
    await page.executeJavaScript('1');
    say('heard', ...heard);
    await page.loadURL('${at}/two');
    const { navigationHistory: history } = page;
    const moved = new Promise(resolve => page.once('did-navigate-in-page', resolve));
    await page.executeJavaScript('history.pushState({}, "", "/three")');
    await moved;
    say(history.canGoBack(), history.canGoForward(), history.length());
    const returned = new Promise(resolve => page.once('did-finish-load', resolve));
    history.goToOffset(-2);
    await returned;
    say('back at', page.getURL().replace('${at}', ''), history.canGoBack(), history.canGoForward());
    const times = [];
    page.session.on('will-download', (event, item) => {
      say('download', item.getFilename(), item.getTotalBytes());
      if (times.push(1) === 1) event.preventDefault();
    });
    const refused = new Promise(resolve => page.session.once('will-download', resolve));
    await page.executeJavaScript('document.querySelector("a").click()', true);
    await refused;
    page.downloadURL('${at}/table.csv');
    await until(window.webContents, 'saved');
    page.once('destroyed', () => app.exit());
    page.close();`);
  await using running = await launch({ main });
  const table = join(running.folder, 'table.csv');
  await running.electron.answerSaveDialog(table);
  await until(
    () => `The table is saved. It wrote:\n${running.output()}`,
    () => existsSync(table) && readFileSync(table).length > 0,
  );
  assert.equal(readFileSync(table, 'utf8'), 'a,b');
  await running.page.evaluate(() => void (document.title = 'saved'));
  assert.equal(await running.ended, 0);
  assert.deepEqual(running.output().trim().split('\n'), [
    'reloaded /one',
    'heard mouseDown90 mouseUp90 rawKeyDown char',
    'true false 3',
    'back at /one false true',
    'download table.csv 3',
    'download table.csv 3',
    'detached target closed false',
  ]);
});

test('a frameless child lies over the views, lets clicks through or takes them, and screens show what is not protected', async () => {
  const main = application(`
    window.setBounds({ x: 100, y: 50 });
    window.contentView.addChildView(red);
    const page = ${JSON.stringify(page(`<title>shield</title><body style="height:100vh;background:#0f08" onclick="document.title='taken'">`))};
    const shield = new BrowserWindow({
      parent: window, frame: false, transparent: true, show: false, focusable: false, x: 200, y: 150, width: 200, height: 200,
    });
    await shield.loadURL(page);
    shield.setIgnoreMouseEvents(true, { forward: true });
    shield.showInactive();
    say('through');
    await until(red.webContents, 'clicked red');
    shield.setIgnoreMouseEvents(false);
    say('shielded');
    await until(shield.webContents, 'taken');
    const look = async () => {
      const sources = await desktopCapturer.getSources({ types: ['screen'], thumbnailSize: { width: 1440, height: 1440 } });
      const at = ({ thumbnail }, x, y) => thumbnail.crop({ x, y, width: 1, height: 1 }).toBitmap().subarray(0, 3).join();
      return sources.map(it => [it.display_id, ...Object.values(it.thumbnail.getSize()), at(it, 120, 60), at(it, 250, 200)].join(' '));
    };
    say(...(await look()));
    window.setContentProtection(true);
    say(...(await look()));
    shield.destroy();
    say('children', window.getChildWindows().length);
    app.exit();`);
  // On Linux no window lets clicks through.
  await using running = await launch({ main, onMac: true });
  const { electron } = running;
  await electron.set({
    displays: [
      { id: 7, bounds: { x: 0, y: 0, width: 1440, height: 900 } },
      { id: 8, bounds: { x: 1440, y: 0, width: 720, height: 450 } },
    ],
  });
  await running.waitForOutput('through');
  await electron.clickWindow({ x: 150, y: 150 });
  await running.waitForOutput('shielded');
  // The browser knows of the change only once it has drawn again: a press before that goes through.
  await electron.windowPicture();
  await electron.clickWindow({ x: 150, y: 150 });
  assert.equal(await running.ended, 0);
  assert.deepEqual(running.output().trim().split('\n'), [
    'through',
    'shielded',
    '7 1440 900 255,255,255 0,136,119 8 1440 900 138,124,77 138,124,77',
    '7 1440 900 138,124,77 255,255,255 8 1440 900 138,124,77 138,124,77',
    'children 0',
  ]);
});

test('a view sends what its load brings along, and no page stops anybody with a question', async t => {
  const { createServer } = await import('node:http');
  const server = createServer(async (request, response) => {
    response.setHeader('Content-Type', 'text/html');
    if (request.url === '/locked') response.writeHead(401, { 'WWW-Authenticate': 'Basic realm="Safe"' });
    let body = '';
    for await (const part of request) body += part;
    const { 'x-grant': grant } = request.headers;
    response.end(`<!doctype html><title>${request.method} ${body} ${grant}</title><link rel="icon" href="/own.png">`);
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  const at = `http://127.0.0.1:${(server.address() as { port: number }).port}`;
  const unknown = createSecureServer(makeCertificate(['pictures.example.com']), (_, response) => response.end());
  await new Promise<void>(resolve => unknown.listen(0, '127.0.0.1', resolve));
  t.after(() => unknown.close());
  const picture = `https://127.0.0.1:${(unknown.address() as { port: number }).port}/`;
  const main = application(`
    const view = new WebContentsView({ webPreferences: { partition: 'posts' } });
    const page = view.webContents;
    const refused = new Promise(resolve => page.once('certificate-error', (event, url) => resolve(url)));
    page.on('login', (_event, { url }, { realm }) => say('login', url.replace('${at}', ''), realm));
    const icons = new Promise(resolve => page.once('page-favicon-updated', (_event, found) => resolve(found)));
    const postData = [{ type: 'rawData', bytes: Buffer.from('grant=1') }];
    await page.loadURL('${at}/', { postData, extraHeaders: 'X-Grant: yes' });
    say(await page.executeJavaScript('document.title'), String(await icons).replace('${at}', ''));
    say('asked', await page.executeJavaScript('alert(1); String(confirm("Sure?"))', true));
    page.executeJavaScript('new Image().src = "${picture}"');
    say('not trusted', (await refused) === '${picture}');
    await page.loadURL('${at}/locked');
    say(await page.executeJavaScript('document.title'));
    app.exit();`);
  await using running = await launch({ main, opensPage: false });
  const late = setTimeout(running.kill, 30_000);
  await running.ended;
  clearTimeout(late);
  assert.deepEqual(running.output().trim().split('\n'), [
    'POST grant=1 yes /own.png',
    'asked false',
    'not trusted true',
    'login /locked Safe',
    'GET undefined',
  ]);
});
