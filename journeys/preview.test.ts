import assert from 'node:assert/strict';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { after, test } from 'node:test';
import { previewRoutes } from '../core-contracts/previews/routes.ts';
import { until } from '../shared/testing/until.ts';
import { reply } from '../stand-ins/core/runs/script.ts';
import { setUpDesk } from './testing/desk.ts';
import { closeView, openResult, say, signIn, typeOn, wholeAnswer } from './testing/person.ts';

test('a document is looked at beside the chat, from Core and then from this computer', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  const { core } = desk;
  await signIn(page, core.people.user);
  await say(page, '/document');
  await wholeAnswer(page);
  await openResult(page);
  const rendered = await application.pageAt('/renderer/v1/pages/');
  await rendered.waitForText('A weekend in the mountains');
  await rendered.evaluate(() => void Object.assign(window, { written: 'Bring a lamp' }));
  await page.evaluate(() => location.reload());
  await page.waitFor(() => document.querySelector('.Pane .ViewPlace') !== null);
  const left = await rendered.waitFor(() => innerWidth > 100 && Reflect.get(window, 'written'));
  assert.equal(left, 'Bring a lamp', 'it goes on beside the next page of the window');
  // One of its files takes its place for a while, and it is there again as it was.
  await electron.answerMenu('document.html');
  await page.click({ role: 'button', name: '2 files' });
  await page.waitForText('<h1>A weekend in the mountains');
  await electron.answerMenu('Preview');
  await page.click({ role: 'button', name: 'document.html' });
  await page.waitFor(() => document.querySelector('.Pane .ViewPlace') !== null);
  await page.click({ role: 'button', name: 'Close “A weekend in the mountains”' });
  await core.requestTo(previewRoutes.artifactRevoke);

  await electron.answerMessageBox('Use this folder');
  await page.click({ role: 'button', name: 'Save' });
  await page.waitForText('Saved to');
  await openResult(page);
  const local = await application.pageAt('vesk-artifact:');
  await local.waitForText('A weekend in the mountains');
  assert.equal(core.requests(previewRoutes.artifactLaunch).length, 1, 'what lies here needs no Core');
});

test('who presses a result and writes on writes in the chat, but for a page with scripts or fields', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  const made = (content: string) =>
    desk.core.runs.playNext(function* (turn) {
      const files = [{ filePath: 'index.html', mimeType: 'text/html', content }];
      const ids = { artifactId: turn.id('artifact'), artifactVersionId: turn.id('artifact_version') };
      yield { commits: { ...ids, title: 'Made', artifactKind: 'web_page', files } };
      yield* reply('Here it is.');
    });
  const CORE = '/renderer/v1/pages/';
  const cases: [what: string, inAddress: string, writes: boolean][] = [
    ['/document', CORE, true],
    ['/picture', 'vesk-image:', true],
    ['<title>Packing</title><label><input type="checkbox"> Bread</label>', CORE, true],
    ['<title>Game</title><script>onkeydown = ({ key }) => (document.title += key)</script>', CORE, false],
    ['<title>Form</title><textarea oninput="x" style="position:fixed;inset:0"></textarea>', CORE, false],
  ];
  for (const [what, inAddress, writes] of cases) {
    if (!what.startsWith('/')) made(what);
    await page.click({ role: 'button', name: 'New chat' });
    await say(page, what.startsWith('/') ? what : 'Make a page');
    await wholeAnswer(page);
    await openResult(page);
    const shown = await application.pageAt(inAddress);
    const place = await page.waitFor(() =>
      document.querySelector('.Pane .ViewPlace')?.getBoundingClientRect().toJSON(),
    );
    await shown.waitFor(() => innerWidth > 100);
    await electron.clickWindow({ x: place.x + place.width / 2, y: place.y + place.height / 2 });
    await typeOn(application, ' a b');
    const message = await page.evaluate(() => document.querySelector<HTMLTextAreaElement>('.Composer-field')!.value);
    assert.equal(message, writes ? 'a b' : '', what);
    const kept = await shown.evaluate(() => document.querySelector('textarea')?.value ?? document.title);
    assert.equal(/a ?b$/.test(kept), !writes, `${what}: ${kept}`);
    await closeView(page);
    await until('its page goes', async () => !(await electron.pages()).some(({ url }) => url.includes(inAddress)));
  }
});

/** Tries every way out that a page has, by itself and with the clicks of a person. */
const hostile = (at: string) => `<!doctype html><title>Hostile</title><link rel="preconnect" href="${at}">
<img src="${at}/picture"><a href="${at}/link">Link</a><a target="_blank" href="${at}/window">Window</a>
<form action="${at}/form"><button>Send</button></form><iframe src="${at}/frame"></iframe>
<script>
  window.widthAtFirst = innerWidth;
  const tries = [
    () => fetch('${at}/fetch'), () => navigator.sendBeacon('${at}/beacon'), () => new WebSocket('${at}/line'),
    () => open('${at}/open'), () => alert('Stop'), () => print(), () => localStorage.setItem('a', 'b'),
    () => (location.href = '${at}/away'), () => addEventListener('beforeunload', event => event.preventDefault()),
  ];
  for (const one of tries) try { Promise.resolve(one()).catch(() => {}); } catch {}
</script>`;

test('a hostile page reaches nobody, and one that hangs is closed alone', async () => {
  const asked: unknown[] = [];
  const neighbour = createServer((request, response) => {
    asked.push(request.url);
    response.end();
  });
  await new Promise<void>(resolve => neighbour.listen(0, '127.0.0.1', resolve));
  after(() => neighbour.close());
  const html = hostile(`http://127.0.0.1:${(neighbour.address() as { port: number }).port}`);
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  desk.core.runs.playNext(function* (turn) {
    const files = [{ filePath: 'index.html', mimeType: 'text/html', content: html }];
    const ids = { artifactId: turn.id('artifact'), artifactVersionId: turn.id('artifact_version') };
    yield { commits: { ...ids, title: 'Hostile', artifactKind: 'web_page', files } };
    yield* reply('Here it is.');
  });
  await say(page, 'Make a page');
  await wholeAnswer(page);
  await electron.answerMessageBox('Use this folder');
  await page.click({ role: 'button', name: 'Save' });
  await page.waitForText('Saved to');

  const openIt = async () => {
    await openResult(page);
    const opened = await application.pageAt('vesk-artifact:');
    await opened.waitForText('Link');
    return opened;
  };
  const opened = await openIt();
  const atFirst = await opened.evaluate(() => Reflect.get(window, 'widthAtFirst') as number);
  assert.ok(atFirst > 100, 'a page that draws itself as it loads has room from the beginning');
  for (const way of ['a', 'a + a', 'button']) await opened.click(way);
  opened
    .evaluate(() => {
      for (;;);
    })
    .catch(() => {});
  await closeView(page);
  await openIt();
  assert.deepEqual(asked, []);
});

test('a link of the web opens beside the chat, or in the browser of a person who prefers that', async () => {
  const site = createServer((_, response) => response.end('<title>Rowing club</title>'));
  await new Promise<void>(done => site.listen(0, '127.0.0.1', done));
  const { port } = site.address() as AddressInfo;
  await using desk = await setUpDesk();
  await using application = await desk.start({ sites: { 'club.example.com': port } });
  const { page, electron } = application;
  await signIn(page, desk.core.people.user);
  const open = () => page.evaluate(() => void window.open('http://club.example.com/'));
  await open();
  await (await application.pageAt('club.example.com')).waitFor(() => document.title === 'Rowing club');
  await page.click({ role: 'tab', name: 'club.example.com' });

  await page.click('nav button[aria-haspopup="menu"]');
  await page.click({ role: 'menuitem', name: 'Settings' });
  await page.click({ role: 'combobox', name: 'Open links' });
  await page.click({ role: 'option', name: 'In your browser' });
  await open();
  const { args } = await electron.nextCall('shell.openExternal');
  assert.equal(args[0], 'http://club.example.com/');
  site.close();
});
