import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { LOCAL_DRAFT_CANVAS_SOURCE } from '../main/previews/local/draftCanvas.ts';
import { draftCanvasPage } from '../main/previews/local/draftViewer.ts';
import { openPages } from '../renderer/testing/pages.ts';

test('a draft grows without touching what stayed, and each of its scripts runs once', async () => {
  const pages = await openPages();
  after(() => pages.close());
  const page = await pages.openUrl('about:blank', { width: 600, height: 400 });
  const probe = `<script>
    globalThis.runs = [];
    addEventListener('message', ({ data }) => data === 'look' && parent.postMessage({
      html: document.body.innerHTML, typed: document.querySelector('input')?.value, runs, title: document.title,
      kept: document.querySelector('input') === (globalThis.first ??= document.querySelector('input')),
    }, '*'));
  </script>`;
  const { html } = draftCanvasPage('a', null);
  await page.evaluate(
    async canvas => {
      const frame = document.createElement('iframe');
      frame.setAttribute('sandbox', 'allow-scripts');
      frame.srcdoc = canvas;
      const ready = new Promise(done => addEventListener('message', done, { once: true }));
      document.body.append(frame);
      await ready;
    },
    html.replace('<head>', `<head>${probe}`),
  );
  const shown = (document: string) =>
    page.evaluate(
      async (source, html) => {
        const frame = window.document.querySelector('iframe')!.contentWindow!;
        const answer = new Promise<MessageEvent>(done => addEventListener('message', done, { once: true }));
        frame.postMessage({ source, type: 'document', html }, '*');
        frame.postMessage('look', '*');
        return (await answer).data as { html: string; typed: string; runs: string[]; kept: boolean; title: string };
      },
      LOCAL_DRAFT_CANVAS_SOURCE,
      document,
    );

  const form = '<input value="a"><script>runs.push("one"); document.querySelector("input").value = "typed"</script>';
  const first = await shown(`<title>A</title><body class="x"><h1>Hello</h1>${form}<p>on`);
  assert.deepEqual([first.typed, first.runs, first.title], ['typed', ['one'], 'A']);
  const second = await shown(
    `<title>B</title><body class="y"><h1>Hello you</h1><nav>New</nav>${form}<p>one</p><p>two</p><script>runs.push("two")</script>`,
  );
  assert.deepEqual([second.typed, second.runs, second.kept, second.title], ['typed', ['one', 'two'], true, 'B']);
  assert.match(second.html, /^<h1>Hello you<\/h1><nav>New<\/nav><input/);
  assert.match(second.html, /<p>one<\/p><p>two<\/p>/);
  const third = await shown(`<body><p>two</p><script>runs.push("two")</script>`);
  assert.deepEqual([third.runs, third.html], [['one', 'two'], '<p>two</p><script>runs.push("two")</script>']);
});
