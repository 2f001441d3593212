import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { parseLiveSurfaceSelection } from '../../core-adapter/live-surface/liveSurfaceBridge.ts';
import { builtApplication } from '../../journeys/testing/builtApplication.ts';
import { launch } from '../../journeys/testing/launch.ts';
import { smallApplication } from '../../journeys/testing/smallApplication.ts';

type Report = { type: string; value?: Record<string, unknown> | null };

/** It names its fields like members that a script uses, and takes every click that it gets. */
const HOSTILE = `<!doctype html><title>Page</title>
<style>body{margin:0}div{display:none!important}p{height:40px;margin:0}</style>
<p>One</p><p id="twice">Two</p><p id="twice" class="third">Three <b>words</b></p>
<form id="form" style="height:60px"><input name="attributes"><input name="childNodes"><input name="getAttribute">Ask</form>
<img name="querySelectorAll"><img name="createElement"><img name="activeElement">
<p style="position:absolute;top:-500px">Above</p>
<section id="far" style="margin-top:3000px">Far</section>
<script>
  addEventListener('click', event => { event.stopImmediatePropagation(); taken++; }, true);
  Element.prototype.getAttribute = () => 'x';
  var taken = 0, reports = [], ran = 0;
</script>`;

async function openPage() {
  const preload = join(await builtApplication(), '..', '..', 'window-bridge', 'previewSelection.js');
  const main = smallApplication({
    'main.mjs': `
      import { app, BrowserWindow, ipcMain } from 'electron';
      app.whenReady().then(() => {
        const window = new BrowserWindow({ width: 800, height: 600, webPreferences: { preload: ${JSON.stringify(preload)} } });
        const page = window.webContents;
        ipcMain.on('previewSelection:event', (_event, report) =>
          page.executeJavaScript('reports.push(' + JSON.stringify(report) + ')'));
        page.on('page-title-updated', (_event, title) => {
          if (title.startsWith('{')) page.send('previewSelection:command', JSON.parse(title));
        });
        window.loadURL('data:text/html;charset=utf-8,' + encodeURIComponent(${JSON.stringify(HOSTILE)}));
      });`,
  });
  const application = await launch({ main });
  const { page } = application;
  type Held = typeof globalThis & { reports: Report[] };
  return {
    application,
    page,
    /** Sends a command, and gives the next report of that type. */
    async ask(command: Record<string, unknown> | null, type: string): Promise<Report['value']> {
      await page.evaluate(title => {
        (window as unknown as Held).reports.length = 0;
        if (title) document.title = title;
      }, command && JSON.stringify(command));
      const report = await page.waitFor(
        kind => (window as unknown as Held).reports.find(one => one.type === kind),
        type,
      );
      return report.value;
    },
  };
}

test('a person points at an element of a page that would rather decide that itself', async () => {
  const { application, page, ask } = await openPage();
  await using _ = application;
  const pointedAt = async (act: () => Promise<unknown>) => {
    const [value] = await Promise.all([ask(null, 'selection'), new Promise(go => setTimeout(go, 100)).then(act)]);
    assert.ok(parseLiveSurfaceSelection(value), JSON.stringify(value));
    return [value!['selector'], value!['text'], value!['role']];
  };
  await page.evaluate(title => void (document.title = title), '{"type":"select","enabled":true}');
  assert.deepEqual(await pointedAt(() => page.click('.third b')), ['body > p:nth-of-type(3) > b', 'words', undefined]);
  assert.deepEqual(await pointedAt(() => page.click('#form')), ['#form', 'Ask', 'form']);
  await page.evaluate(() => document.querySelector('p')!.click());
  assert.equal(await page.evaluate(() => (window as unknown as { taken: number }).taken), 1, 'only its own click');
  await page.press('ArrowUp');
  await page.press('ArrowDown');
  assert.deepEqual(await pointedAt(() => page.press('Enter')), ['body > p:nth-of-type(1)', 'One', 'paragraph']);
  await Promise.all([ask(null, 'exit'), new Promise(go => setTimeout(go, 100)).then(() => page.press('Escape'))]);
  await page.click('p');
  assert.equal(await page.evaluate(() => (window as unknown as { taken: number }).taken), 2);
});

test('an element shows what becomes of it, harmless, and has its own content back', async () => {
  const { application, page, ask } = await openPage();
  await using _ = application;
  const selector = '.third';
  let seq = 0;
  const edit = async (type: string, more: object = {}) => {
    const ack = await ask({ type, selector, seq: ++seq, ...more }, 'edit.ack');
    assert.equal(ack!['seq'], seq);
    return ack!['reason'];
  };
  const now = () => page.evaluate(() => document.getElementsByTagName('p')[2]!.outerHTML);
  const busy = ' aria-busy="true"';
  assert.equal(await edit('edit.preview', { html: 'x' }), 'not_editing');
  assert.equal(await edit('edit.begin'), 'ok');
  assert.equal(await edit('edit.begin', { selector: '#far' }), 'busy');
  for (const [html, shown] of [
    ['<p id="new">Hi</p>', `<p id="new"${busy}>Hi</p>`],
    ['a<script>ran++</script><i onclick="ran++">b</i><!-- c --><blink>d</blink>', `<p id="new"${busy}>a<i>b</i>d</p>`],
    ['<img src="x" onerror="ran++">', `<p id="new"${busy}><img src="x"></p>`],
    ['<a href=" java\tscript:ran++">a</a>', `<p id="new"${busy}><a>a</a></p>`],
    ['<a href="/x" rel="opener">a</a>', `<p id="new"${busy}><a href="/x" rel="noopener noreferrer">a</a></p>`],
    ['<b style="background:url(x) @import">a</b>', `<p id="new"${busy}><b>a</b></p>`],
    [
      '<svg><use href="#a"></use><script>ran++</script><path d="M0"></path></svg>',
      `<p id="new"${busy}><svg><path d="M0"></path></svg></p>`,
    ],
    [
      '<form><input name="childNodes"><input name="attributes"><script>ran++</script><i onclick="ran++">a</i></form>',
      `<p id="new"${busy}><input name="childNodes"><input name="attributes"><i>a</i></p>`,
    ],
    [
      '<iframe srcdoc="<script>parent.ran++</script>"></iframe><template><img onerror="ran++"></template>b',
      `<p id="new"${busy}>b</p>`,
    ],
  ] as const) {
    assert.equal(await edit('edit.preview', { html }), 'ok', html);
    assert.equal(await now(), shown);
    assert.equal(await page.evaluate(() => (window as unknown as { ran: number }).ran), 0, html);
  }
  for (let times = 2; times > 0; times--) {
    assert.equal(await edit('edit.rollback'), 'ok');
    assert.equal(await now(), `<p id="twice"${busy} class="third">Three <b>words</b></p>`);
  }
  assert.equal(await edit('edit.end', { status: 'cancelled' }), 'invalid');
  assert.equal(await edit('edit.end', { status: 'failed' }), 'ok');
  assert.equal(await now(), '<p id="twice" class="third">Three <b>words</b></p>');
  assert.equal(await edit('edit.begin', { selector: '<<' }), 'selector_unresolved');
  assert.equal(await edit('edit.begin', { selector: '' }), 'invalid');
});
