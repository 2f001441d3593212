import assert from 'node:assert/strict';
import { createHash } from 'node:crypto';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { countWork } from '../../../shared/testing/countWork.ts';
import { inlineHash } from '../../shared/views/inlineDocument.ts';
import { askAsPage } from '../../shared/window/testing/askAsPage.ts';
import { needsCoreNetworkPreview } from '../previewRules.ts';
import { readLocalDraftCanvasRuntimeAnswer } from './canvasRuntime.ts';
import { applyLocalDraftFrame, localDraftFrameFailure, parseLocalDraftFrame } from './draftFrames.ts';
import { localDraftRenderCall } from './draftViewer.ts';
import {
  inlineScriptHashes,
  localDocumentCsp,
  localSandboxFrameAncestors,
  widenLocalPreviewCsp,
} from './localArtifactCsp.ts';
import { LOCAL_ARTIFACT_MAX_BYTES, LocalArtifactMounts, localArtifactAddress } from './localArtifactMounts.ts';
import { createLocalSandboxBridge } from './localSandboxBridge.ts';

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex');
const bytesOf = (text: string) => new TextEncoder().encode(text);
const directiveOf = (csp: string, name: string) =>
  csp
    .split('; ')
    .find(one => one.startsWith(`${name} `))
    ?.slice(name.length + 1);

test('no document holds this process up while it is looked through', { timeout: 20_000 }, () => {
  for (const part of [' ', '<img importmap>', '<script importmap>', "src= '", '<img src="', 'url( ', '<script type=']) {
    const html = `<img src=${part.repeat(4_000_000 / part.length)}`;
    needsCoreNetworkPreview(html);
    localDocumentCsp(html, []);
  }
});

test('a document gets the policy that its own content asks for', () => {
  const own = `'${inlineHash('a()')}'`;
  const cases: [string, string, boolean, Record<string, string>][] = [
    ['plain', '<p>Hi</p>', false, { 'script-src': "'none'", 'img-src': "'none'", 'frame-ancestors': 'file:' }],
    ['an inline picture', '<img src="data:image/png;base64,AA==">', false, { 'img-src': 'data:' }],
    ['a drawing inline', '<img src="data:image/svg+xml,x">', false, { 'img-src': "'none'" }],
    [
      'a picture of the web',
      '<img src="https://a.test/a.png">',
      false,
      { 'img-src': 'https: data: blob:', 'script-src': "'none'" },
    ],
    ['only a link', '<a href="https://a.test">a</a>', false, { 'img-src': "'none'", 'connect-src': "'none'" }],
    ['its own script', '<script>a()</script>', true, { 'script-src': own, 'connect-src': "'none'" }],
    ['a local file as script', '<script src="a.js"></script>', true, { 'script-src': "'none'" }],
    ['a script of the web', '<SCRIPT SRC="https://a.test/a.js"></SCRIPT>', true, { 'script-src': 'https:' }],
    [
      'a style of the web',
      '<style>@import "https://a.test/a.css"</style>',
      false,
      { 'style-src': "'unsafe-inline' https:" },
    ],
    [
      'modules of the web',
      '<script type="importmap">{"imports":{"a":"https://a.test/a.js"}}</script><script>a()</script>',
      true,
      {
        'script-src': `https: '${inlineHash('{"imports":{"a":"https://a.test/a.js"}}')}' ${own}`,
        'worker-src': "'none'",
      },
    ],
  ];
  for (const [name, html, executable, directives] of cases) {
    const found = localDocumentCsp(html, ['file:']);
    assert.equal(found.executable, executable, name);
    assert.match(found.csp, executable ? /; sandbox allow-scripts$/ : /; sandbox$/, name);
    for (const [key, value] of Object.entries(directives))
      assert.equal(directiveOf(found.csp, key), value, `${name}: ${key}`);
  }
  assert.equal(directiveOf(localDocumentCsp('', []).csp, 'frame-ancestors'), "'none'");
  assert.equal(
    widenLocalPreviewCsp("default-src 'none'; img-src data:", { connect: false }),
    "default-src 'none'; media-src https: blob:; font-src https: data:; img-src https: data: blob:",
  );
});

test('just the inline scripts that run are hashed, as the engine hashes them', () => {
  const scripts = (...all: string[]) => inlineScriptHashes(all.join(''));
  assert.deepEqual(scripts('<script>a\r\nb</script>', '<script type=module>a\nb</script>'), [
    `'${inlineHash('a\nb')}'`,
  ]);
  assert.deepEqual(scripts('<script type="application/json">{}</script>', '<script type="text/x">1</script>'), []);
  assert.deepEqual(scripts('İ<script>open'), [`'${inlineHash('open')}'`], 'up to the end of the text');
  assert.equal(scripts(...Array.from({ length: 40 }, (_, at) => `<script>${at}</script>`)).length, 33);
  const worked = countWork();
  localDocumentCsp('<script'.repeat(1_000_000), []);
  localDocumentCsp('<img src="'.repeat(500_000), []);
  assert.ok(worked() < 5_000, 'a hostile text holds nothing up');
});

test('only the plain address of a mount leads anywhere', () => {
  const mounts = new LocalArtifactMounts({ kinds: ['sandbox'] });
  const { host, url } = mounts.mountDocument('sandbox', bytesOf('<p>Hi</p>'), 'sandbox:a');
  assert.deepEqual(localArtifactAddress(url), { host, path: '/' });
  const status = (address: string, method = 'GET') => mounts.handle({ url: address, method }).status;
  assert.equal(status(url), 200);
  assert.equal(status(url, 'POST'), 405);
  const wrong = [`${url}?a`, `${url}#a`, `${url}other`, `vesk-artifact://me@${host}/`, `vesk-artifact://${host}:1/`];
  for (const address of [...wrong, 'vesk-artifact://elsewhere/', `https://${host}/`, 'x'])
    assert.equal(status(address), 404, address);

  const refusal = (work: () => unknown) => assert.throws(work, { name: 'Error', code: /^local_artifact_/ });
  refusal(() => mounts.mountDocument('committed', bytesOf('a'), 'a'));
  refusal(() => mounts.mountDocument('sandbox', new Uint8Array(LOCAL_ARTIFACT_MAX_BYTES + 1), 'a'));
  refusal(() => mounts.mountDocument('sandbox', Uint8Array.of(0xff), 'a'));
  refusal(() => mounts.mountDraft('a', { runtime: null }));
  assert.deepEqual(localSandboxFrameAncestors('http://localhost:5173/a'), [
    'file:',
    'app://renderer',
    'http://localhost:5173',
  ]);
  assert.deepEqual(localSandboxFrameAncestors('http://[::1]:5173'), ['file:', 'app://renderer']);
});

test('a component is served from what lies here or from Core, to the person who asked', async () => {
  const mounts = new LocalArtifactMounts({ kinds: ['sandbox'] });
  const landed = new Map([['v1', bytesOf('<p>here</p>')]]);
  const reads: string[] = [];
  let isIn = true;
  let late: Promise<unknown> | null = null;
  const bridge = createLocalSandboxBridge({
    signedIn: () => isIn,
    landed: async version => {
      reads.push(version);
      await late;
      return landed.get(version) ?? Promise.reject(new Error('gone'));
    },
    delivered: async (_artifact, version) => (version === 'none' ? null : bytesOf(`<p>${version}</p>`)),
    mounts,
    log: recordingLog(),
  });
  const ask = askAsPage({ 'localArtifact:mountSandbox': (_event, component) => bridge.mount(component) });
  const mount = (artifactVersionId: string, componentId = 'c') =>
    ask('localArtifact:mountSandbox', { artifactId: 'a', artifactVersionId, componentId });
  const urlOf = async (...asked: Parameters<typeof mount>) => {
    const answer = await mount(...asked);
    assert.ok(answer.ok);
    return answer.url;
  };

  const first = await urlOf('v1');
  assert.match(await mounts.handle({ url: first, method: 'GET' }).text(), /here/);
  const second = await urlOf('v1');
  assert.notEqual(first, second);
  assert.equal(mounts.handle({ url: first, method: 'GET' }).status, 404, 'one address at a time');
  assert.deepEqual(reads, ['v1']);
  assert.equal((await mount('v2', 'd')).ok && 'mounted', 'mounted');
  for (let at = 0; at < 8; at++) await mount(`w${at}`, 'd');
  await mount('v1');
  assert.equal(reads.filter(one => one === 'v1').length, 2, 'the oldest bytes were let go');

  for (const componentId of ['', 'a b', 'a/b', 'a'.repeat(513)]) {
    assert.deepEqual(await mount('v1', componentId), { ok: false, code: 'local_sandbox_request_invalid' }, componentId);
  }
  assert.deepEqual(await mount('none'), { ok: false, code: 'local_sandbox_unavailable' });
  assert.equal(bridge.unmount(`${second}?`), false);
  assert.equal(bridge.unmount('https://a.test'), false);

  late = Promise.resolve().then(() => bridge.clear());
  assert.deepEqual(await mount('v3'), { ok: false, code: 'not_signed_in' }, 'somebody else is signed in by then');
  isIn = false;
  assert.deepEqual(await mount('v1'), { ok: false, code: 'not_signed_in' });
});

test('the libraries of a canvas are taken only as Core has signed them off', () => {
  const script = 'var THREE = {}; // ü';
  const runtime = {
    type: 'assistant_webpage_draft.canvas_runtime.v1',
    libraries: [{ id: 'three', version: '0.180.0+build.1' }],
    globals: ['THREE'],
    script,
    sha256: sha256(script),
    integrity: `sha256-${createHash('sha256').update(script).digest('base64')}`,
    byteLength: Buffer.byteLength(script),
  };
  const read = (changes: object = {}, answer: object = {}) =>
    readLocalDraftCanvasRuntimeAnswer({ ok: true, runtime: { ...runtime, ...changes }, ...answer });
  assert.equal(read()?.script, script);
  const closing = '</SCRIPT>';
  const refused: object[] = [
    { byteLength: script.length },
    { extra: 1 },
    { libraries: [{ id: 'three', version: '1.0.0-a+b' }] },
    { sha256: sha256('other') },
    {
      script: closing,
      sha256: sha256(closing),
      integrity: `sha256-${createHash('sha256').update(closing).digest('base64')}`,
      byteLength: closing.length,
    },
  ];
  for (const changes of refused) assert.equal(read(changes), null, JSON.stringify(changes));
  assert.equal(read({}, { more: 1 }), null);
});

test('a draft grows by frames that fit what is held', () => {
  const expected = { runId: 'r', draftId: `webpage_draft_${'a'.repeat(32)}`, attemptGeneration: 1 };
  const frame = (after: string, changes: object) => ({
    type: 'assistant_webpage_draft.local_frame.v1',
    ...expected,
    seq: 1,
    snapshotSeq: 1,
    renderable: true,
    source: 'live',
    length: after.length,
    contentDigest: sha256(after),
    ...changes,
  });
  const apply = (previous: string | null, after: string, changes: object) => {
    const read = parseLocalDraftFrame(frame(after, changes), expected);
    return read && applyLocalDraftFrame(previous, read);
  };
  assert.equal(apply(null, '<p>a', { prefixHtml: '<p>a' }), '<p>a');
  assert.equal(apply('<p>a', '<p>ab', { patch: { from: 4, text: 'b' } }), '<p>ab');
  assert.equal(apply('<p>a', '<p>ab', { patch: { from: 5, text: 'b' } }), null);
  assert.equal(apply(null, '<p>ab', { patch: { from: 0, text: '<p>ab' } }), null);
  assert.equal(apply(null, '<p>a', { prefixHtml: '<p>b' }), null, 'another text than Core means');
  const refused = [
    {},
    { prefixHtml: 'a', patch: { from: 0, text: 'a' } },
    { prefixHtml: 'a', snapshotSeq: 65 },
    { prefixHtml: 'a', attemptGeneration: 2 },
  ];
  for (const changes of refused)
    assert.equal(parseLocalDraftFrame(frame('a', changes), expected), null, JSON.stringify(changes));

  const kinds: [object, string][] = [
    [{ status: 404, code: 'x_device_not_registered' }, 'unsupported'],
    [{ status: 409, code: 'assistant_draft_preview_device_not_registered' }, 'transient'],
    [{ status: 409, code: 'other' }, 'closed'],
    [{ status: 500, code: 'assistant_draft_gone' }, 'closed'],
    [new Error('no network'), 'transient'],
  ];
  for (const [error, kind] of kinds) assert.equal(localDraftFrameFailure(error), kind);
  assert.doesNotMatch(localDraftRenderCall('</script>\u2028'), /<\/script|\u2028/);
});
