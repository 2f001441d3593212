import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { test } from 'node:test';
import type { IsolatedImageViewState } from '../../window-contract/viewers/isolatedImage.ts';
import { nextIsolatedImageZoom } from './imagePage.ts';
import {
  createAttachedImageReader,
  createIsolatedImageSourceReader,
  type IsolatedImageReaders,
} from './imageSources.ts';
import { IsolatedImageView } from './isolatedImageView.ts';
import { playedViews } from './testing/playedViews.ts';

/** Taken in several pieces. */
const PNG = randomBytes(100_000);
PNG.write('\x89PNG\r\n\x1a\n', 0, 'latin1');
PNG.write('IHDR', 12, 'latin1');
PNG.writeUInt32BE(400, 16);
PNG.writeUInt32BE(300, 20);
const inline = { kind: 'inline', base64: PNG.toString('base64') };
const bounds = { x: 0, y: 0, width: 200, height: 200 };
const asked = (viewId: string, source: object = inline) => ({ viewId, source, title: '<b>', bounds });

function setUp(readers: IsolatedImageReaders = {}) {
  const played = playedViews();
  const told: IsolatedImageViewState[] = [];
  const view = new IsolatedImageView({
    ...played.platform,
    readSource: createIsolatedImageSourceReader(readers),
    emit: state => void told.push(state),
  });
  return { ...played, told, view, told1: () => told.map(({ status, viewId, code }) => [status, viewId, code]) };
}

test('its page and its picture are handed over once, to a page without scripts that reaches nothing else', async () => {
  const { view, held, views, ask, opened, told1 } = setUp();
  const opening = view.open(asked('a'));
  const { address, preferences, rules } = await opened();
  assert.equal(preferences.javascript, false);
  const admitted = ['https://example.com/', 'data:text/html,x', 'file:///etc/hosts', address];
  assert.deepEqual(
    admitted.map(url => held.row?.admits({ url } as never)),
    [false, false, false, true],
  );
  const [, token = ''] = /([0-9a-f]{48})$/.exec(address) ?? [];
  const refused = [
    ...[
      `${address}?a`,
      `${address}/`,
      `${address}#a`,

      address.replace('view/', 'x/'),
    ],
    address.replace(token, token.toUpperCase()),
  ];
  for (const one of refused) assert.equal((await ask(one)).status, 404, one);
  assert.equal((await ask(address, { method: 'POST' })).status, 404);

  const page = await ask(address);
  const html = await page.text();
  assert.match(page.headers.get('content-security-policy') ?? '', /^default-src 'none'; img-src vesk-image:;/);
  assert.ok(html.includes('<title>&lt;b&gt;</title>') && !html.includes('<script'));
  const picture = /src="([^"]+)"/.exec(html)![1]!;
  const bytes = await ask(picture);
  assert.deepEqual(Buffer.from(await bytes.arrayBuffer()), PNG);
  assert.deepEqual([view.holdsBytes(), (await ask(picture)).status, (await ask(address)).status], [false, 404, 404]);
  rules.onLoaded?.();
  assert.equal((await opening).status, 'open');
  assert.equal(views[0]!.isInWindow, true);
  assert.deepEqual(told1(), [['open', 'a', null]]);
});

test('without a sandbox that is confirmed nobody gets the picture', async () => {
  for (const [isSandboxed, code] of [
    [false, 'image_view_process_unsandboxed'],
    [null, 'image_view_sandbox_unverified'],
  ] as const) {
    const { view, held, ask, load, opened, views } = setUp();
    held.isSandboxed = isSandboxed;
    const opening = view.open(asked('a'));
    await opened();
    assert.equal((await ask(await load())).status, 403);
    assert.deepEqual([(await opening).code, view.holdsBytes(), views[0]!.isInWindow], [code, false, false]);
  }
  const { view, held, views } = setUp();
  held.isSandboxOff = true;
  assert.equal((await view.open(asked('a'))).code, 'image_view_sandbox_disabled');
  held.isWindowThere = false;
  assert.equal((await view.open(asked('a'))).code, 'image_view_window_unavailable');
  assert.equal(views.length, 0);
});

test('what can’t be shown says why, and opens no view', async () => {
  const artifact = { kind: 'artifact', artifactId: 'a', artifactVersionId: 'v', filePath: 'a/b.png', byteLength: 10 };
  const evidence = { kind: 'evidence', localRef: `runner_evidence_${'a'.repeat(32)}` };
  const gif = `data:image/gif;base64,${PNG.toString('base64')}`;
  const { view, views } = setUp({
    readArtifactMedia: async () => ({ success: false, code: 'core_http_404' }),
    getEvidence: async () => ({ ok: true, value: { dataUrl: gif } }),
    readBoundImageBytes: async () => ({ ok: false, code: 'image_file_too_large' }),
  });
  const page = Buffer.from('<!doctype html><script>').toString('base64');
  const cases: [object, string][] = [
    [{ kind: 'inline', base64: page, label: 'photo.png' }, 'image_html_refused'],
    [{ kind: 'inline', base64: 'not base64' }, 'image_view_request_invalid'],
    [{ kind: 'unheard' }, 'image_view_request_invalid'],
    [artifact, 'core_http_404'],
    [{ ...artifact, byteLength: 33_554_433 }, 'image_too_large'],
    [{ ...artifact, filePath: '../b.png' }, 'image_view_request_invalid'],
    [{ ...artifact, filePath: 'c:b.png' }, 'image_view_request_invalid'],
    [evidence, 'image_source_failed'],
    [{ kind: 'bound_file', rootId: 'r', path: 'a//b.png' }, 'image_view_request_invalid'],
    [{ kind: 'bound_file', rootId: 'r', path: 'a/b.png' }, 'image_too_large'],
    [
      { kind: 'browser_attachment', taskId: `browser_task_${'a'.repeat(32)}`, attachmentId: 'x' },
      'image_view_request_invalid',
    ],
  ];
  for (const [source, code] of cases) assert.equal((await view.open(asked('a', source))).code, code, code);
  assert.equal((await view.open(asked('no spaces'))).code, 'image_view_request_invalid');
  assert.equal(views.length, 0);
});

test('a picture of a message is fetched from Core here, in the name of its conversation', async () => {
  const { view, ask, load, opened } = setUp();
  const sent: (string | null)[] = [];
  const core = {
    baseUrl: 'https://core.test',
    token: () => 't',
    async fetch(url: string, init: RequestInit) {
      sent.push(`${url} ${new Headers(init.headers).get('x-scope')}`);
      const isGone = sent.length > 1;
      return new Response(isGone ? null : PNG, { status: isGone ? 404 : 200 });
    },
  };
  const read = createAttachedImageReader(core as never, conversation => ({ 'x-scope': conversation }));
  const attachmentId = `assistant_attachment_${'a'.repeat(32)}`;
  const open = () => view.openRead(asked('a'), () => read({ attachmentId, conversationId: 'c', name: 'hut.png' }));
  const opening = open();
  const { rules } = await opened();
  assert.deepEqual(Buffer.from(await (await ask(await load())).arrayBuffer()), PNG);
  rules.onLoaded?.();
  assert.equal((await opening).image?.width, 400);
  assert.deepEqual(sent, [`https://core.test/api/chat/attachments/${attachmentId}/content c`]);
  assert.equal((await open()).code, 'http_404');
});

test('only the newest opening counts, and a close ends what is still being read', async () => {
  const reads: PromiseWithResolvers<void>[] = [];
  const { view, views, told1, opened, load, ask, held } = setUp({
    async readBoundImageBytes() {
      const read = Promise.withResolvers<void>();
      reads.push(read);
      await read.promise;
      return { ok: true, value: { bytes: PNG, name: 'b.png' } };
    },
  });
  const slow = { kind: 'bound_file', rootId: 'r', path: 'b.png' };
  const first = view.open(asked('first', slow));
  const second = view.open(asked('second'));
  const { rules } = await opened();
  reads[0]!.resolve();
  await first;
  await ask(await load());
  rules.onLoaded?.();
  await second;
  assert.deepEqual([views.length, told1()], [1, [['open', 'second', null]]]);

  const third = view.open(asked('third', slow));
  assert.equal(views[0]!.isInWindow, false);
  await view.close('signed_out');
  reads[1]!.resolve();
  await third;
  rules.onGone?.('crashed');
  assert.deepEqual([views.length, view.state().status, held.wipes], [1, 'idle', 1]);

  const fourth = view.open(asked('fourth'));
  (await opened(2)).rules.onGone?.('crashed');
  assert.equal((await fourth).code, 'image_view_crashed');
  const closing = view.close();
  const fifth = view.open(asked('fifth'));
  await closing;
  (await opened(3)).rules.onLoaded?.();
  await fifth;
  assert.deepEqual(told1().slice(2), [
    ['error', 'fourth', 'image_view_crashed'],
    ['error', 'fifth', 'image_view_load_failed'],
  ]);
});

test('zoom is drawn by the page’s style, one at a time', async () => {
  const { view, views, ask, load, opened } = setUp();
  assert.equal((await view.setZoom('in')).code, 'image_view_unavailable');
  const opening = view.open(asked('a'));
  const { rules, styles } = await opened();
  await ask(await load());
  rules.onLoaded?.();
  await opening;
  const steps = await Promise.all(['in', 'in', 'actual', 'sideways', 'out'].map(step => view.setZoom(step)));
  assert.deepEqual(
    steps.map(step => step.zoom),
    [0.625, 0.781, 1, null, 0.8],
  );
  assert.equal(styles.size, 1);
  assert.match([...styles.values()][0]!, /width: 320px !important; height: 240px/);
  assert.deepEqual([await view.setZoom('fit'), styles.size], [{ zoom: 'fit' }, 0]);
  assert.equal(nextIsolatedImageZoom(8, 'in', { width: 10, height: 10 }, null), 8);

  view.setObscured(true);
  assert.equal(views[0]!.isInWindow, false);
  view.setObscured(false);
  assert.equal(views[0]!.isInWindow, true);
});
