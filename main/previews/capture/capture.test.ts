import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sanitizeHostRequest } from '../../../core-contracts/runner/hostRequest.ts';
import { recordingLog } from '../../../shared/log.ts';
import {
  answerFileOpenCheck,
  FileOpenCheckCollector,
  fileOpenCheckPathAllowed,
  fileOpenCheckResult,
  sanitizeFileOpenCheckRequest,
} from './fileOpenCheck.ts';
import { createHostCapture, type HostCaptureOptions } from './hostCapture.ts';
import { readHostLayoutProbe } from './layoutProbe.ts';
import type { PagePicture } from './pagePicture.ts';
import {
  bitmapLooksBlank,
  fullPageHeight,
  hostCaptureFinalUrl,
  hostScreenshotLoopbackUrl,
  makeHostScreenshotThumbnail,
  thumbnailTopCrop,
} from './pictureRules.ts';

const filled = (width: number, height: number, value = 200) => ({
  width,
  height,
  data: new Uint8Array(width * height * 4).fill(value),
});

test('only pages on a named port of this computer are looked at, and told without what is for them alone', () => {
  const cases: [string, string | null][] = [
    ['http://localhost:3000/a#b', 'http://localhost:3000/a'],
    ['http://127.0.0.1/', null],
    ['http://127.0.0.1:80/', null],
    ['https://127.0.0.1:3000/', null],
    ['http://192.168.0.2:3000/', null],
    ['http://me@127.0.0.1:3000/', null],
    [`http://127.0.0.1:3000/${'a'.repeat(2_048)}`, null],
  ];
  for (const [address, told] of cases) assert.equal(hostScreenshotLoopbackUrl(address)?.href ?? null, told, address);
  assert.equal(hostCaptureFinalUrl('http://127.0.0.1:3000/a?token=1', 3_000), 'http://127.0.0.1:3000/a');
  assert.equal(hostCaptureFinalUrl('http://localhost:3000/a', 3_000), null);
  assert.equal(hostCaptureFinalUrl('http://127.0.0.1:3001/a', 3_000), null);
  for (const url of ['http://127.0.0.1:80@example.com/', 'http://127.0.0.1.example.com/', 'http://localhost:1/']) {
    assert.ok('invalid' in sanitizeHostRequest({ requestId: 'r', kind: 'preview.capture', args: { url } }), url);
  }
});

test('a whole page is as tall as it says, and no taller than a picture can be kept', () => {
  assert.deepEqual(
    [fullPageHeight(Number.NaN, 800), fullPageHeight(2_000.2, 800), fullPageHeight(90_000, 800, 2)],
    [800, 2_001, 8_192],
  );
});

test('a thumbnail shows the first screen, and is left out when it cannot be small', () => {
  assert.deepEqual(thumbnailTopCrop({ width: 1280, height: 4000 }, 800 / 1280), { width: 1280, height: 800 });
  assert.equal(thumbnailTopCrop({ width: 1280, height: 700 }, 800 / 1280), null);
  const size = { width: 320, height: 200 };
  const make = (bytes: (quality: number) => number) =>
    makeHostScreenshotThumbnail(
      (_, { quality }) => ({ ...size, bytes: new Uint8Array(bytes(quality)) }),
      new Uint8Array(),
      size,
      null,
    );
  assert.equal(make(quality => quality * 5_000)?.bytes.length, 50 * 5_000);
  assert.equal(
    make(() => 300_000),
    null,
  );
});

test('a page of one colour is blank, whatever its transparency', () => {
  const withDots = (share: number) => {
    const page = filled(100, 100);
    for (let at = 0; at < share * 10_000; at++) page.data.set([0, 0, 0, 9], at * 4);
    return bitmapLooksBlank(page);
  };
  assert.deepEqual([0, 0.004, 0.006].map(withDots), [true, true, false]);
  assert.equal(bitmapLooksBlank({ ...filled(2, 2), width: 3 }), null);
});

test('of what a page says about its layout, only measures and plain values are kept', () => {
  const box = { x: 1.239, y: 0, width: 5e9, height: 2 };
  const answer = {
    viewport: { width: 1, height: 1, deviceScaleFactor: 9 },
    document: { scrollWidth: 700.4, clientWidth: 390 },
    elements: [
      {
        count: 2,
        rect: box,
        scrollWidth: 5,
        clientWidth: 4,
        styles: { color: 'red', background: 'url(x)', other: '1' },
      },
      { invalid: true },
    ],
  };
  const request = { selectors: ['p', '::', 'b'], properties: ['color', 'background'] };
  const read = readHostLayoutProbe(answer, request, null);
  assert.deepEqual(read?.viewport, { width: 100, height: 100, deviceScaleFactor: 4 });
  assert.equal(read?.document.scrollWidth, 700);
  assert.deepEqual(read?.elements[0]?.rect, { x: 1.24, y: 0, width: 1_000_000, height: 2 });
  assert.deepEqual(read?.elements[0]?.styles, { color: 'red' });
  assert.deepEqual([read?.elements[1]?.invalid, read?.elements[2]?.count], [true, 0]);
});

function setUp(changed: Partial<HostCaptureOptions> = {}, picture: Partial<PagePicture> = {}) {
  const kept: Record<string, unknown>[] = [];
  const encoded: Uint8Array[] = [];
  const taken: PagePicture = {
    bitmap: filled(20, 10),
    viewport: { width: 10, height: 5 },
    title: null,
    finalUrl: null,
    sensitive: [{ x: 1, y: 1, width: 1, height: 1 }],
    ...picture,
  };
  const encode = ({ data }: { data: Uint8Array }) => {
    encoded.push(data);
    return { bytes: new Uint8Array(9), width: 20, height: 10 };
  };
  const log = recordingLog();
  const capture = createHostCapture({
    resolvePreview: id => (id.endsWith('1') ? { url: 'http://127.0.0.1:4000/?token=1', port: 4_000 } : null),
    captureShown: async () => null,
    window: { capture: async () => ({ ...taken, probe: null, failedRequests: [] }) },
    encoder: { png: encode, jpeg: encode, thumbnail: () => null },
    put: () => async record => {
      kept.push(record as Record<string, unknown>);
      return { ok: true, value: { evidence: { ref: 'runner_evidence_1' }, reported: true } };
    },
    log,
    ...changed,
  });
  return { ...capture, kept, encoded, log, taken };
}
const previewId = (digit: string) => `preview_session_${digit.repeat(32)}`;

test('secrets are painted over on a copy, and a picture without a known mask says so', async () => {
  const known = setUp();
  const answer = await known.answerHostPreviewScreenshot({ target: { previewId: previewId('1') }, runId: 'run-1' });
  assert.ok(answer.ok);
  assert.deepEqual([answer.localRef, answer.reported, answer.maskApplied], ['runner_evidence_1', true, true]);
  assert.equal(known.encoded[0]?.[(2 * 20 + 2) * 4], 128);
  assert.equal(known.taken.bitmap.data[(2 * 20 + 2) * 4], 200);
  assert.deepEqual([known.kept[0]?.['runId'], known.kept[0]?.['maskApplied']], ['run-1', true]);
  assert.ok(!('data' in answer));

  const unknown = await setUp({}, { sensitive: null }).answerHostPreviewScreenshot({
    target: { url: 'http://127.0.0.1:1/' },
  });
  assert.ok(unknown.ok && !unknown.maskApplied);
});

test('whatever goes wrong with a picture has its word, and one that was not kept is still told', async () => {
  const target = { url: 'http://127.0.0.1:4000/' };
  const big = { png: () => ({ bytes: new Uint8Array(5 * 1024 * 1024 + 1), width: 1, height: 1 }) };
  const { encoder } = { encoder: { jpeg: () => null, thumbnail: () => null } };
  const cases: [unknown, Partial<HostCaptureOptions>, string][] = [
    [{ target: { ...target, previewId: previewId('1') } }, {}, 'host_screenshot_request_invalid'],
    [{ target: {} }, {}, 'host_screenshot_request_invalid'],
    [{ target: { previewId: `preview_link_${'1'.repeat(32)}` } }, {}, 'host_screenshot_request_invalid'],
    [{ target: { previewId: previewId('2') } }, {}, 'host_screenshot_preview_unknown'],
    [{ target: { url: 'http://example.com:1/' } }, {}, 'host_screenshot_target_rejected'],
    [
      { target: { previewId: previewId('1') } },
      { resolvePreview: () => ({ url: 'http://127.0.0.1:4001/', port: 4_000 }) },
      'host_screenshot_target_rejected',
    ],
    [{ target }, { window: { capture: async () => 'unreachable' } }, 'host_screenshot_capture_failed'],
    [{ target }, { encoder: { ...encoder, ...big } }, 'host_screenshot_too_large'],
  ];
  for (const [request, changed, code] of cases) {
    const answer = await setUp(changed).answerHostPreviewScreenshot(request);
    assert.equal(answer.ok ? 'ok' : answer.code, code);
  }
  const refused = setUp({ put: () => async () => ({ ok: false, code: 'evidence_full' }) });
  const answer = await refused.answerHostPreviewScreenshot({ target });
  assert.ok(answer.ok && answer.localRef === null);
  assert.match(String(refused.log.lines.at(-1)), /evidence_full/);
});

test('the check of a file is asked for exactly, and stays in its folder', async () => {
  const args = { runId: 'run-1', rootId: `local_root_${'1'.repeat(32)}`, path: 'a/index.html' };
  const ask = (more: object, top: object = {}) =>
    sanitizeFileOpenCheckRequest({ requestId: 'r', kind: 'preview.fileOpenCheck', args: { ...args, ...more }, ...top });
  assert.deepEqual(ask({}), { requestId: 'r', args: { ...args, settleMs: 1_500 } });
  for (const more of [{ settleMs: -1 }, { settleMs: 1.5 }, { settleMs: 10_001 }, { other: 1 }]) {
    assert.deepEqual(ask(more), { invalid: true, requestId: 'r' }, JSON.stringify(more));
  }
  assert.ok('invalid' in ask({}, { other: 1 }));
  for (const path of ['', '/a.html', 'a//b.html', './a.html', 'a/../b.html', 'a\\b.html', 'a\tb.html']) {
    assert.ok(!fileOpenCheckPathAllowed(path), path);
  }

  const collector = new FileOpenCheckCollector('/home/site');
  const cases: [string, boolean][] = [
    ['data:,a', true],
    ['file:///home/site/a.css', true],
    ['file:///home/site/../other/a.css', false],
    ['file:///home/site-2/a.css', false],
    ['https://example.com/a.js', false],
  ];
  for (const [url, isLetThrough] of cases) assert.equal(collector.admit(url), isLetThrough, url);
  collector.noteError('https://example.com/a.js');
  collector.noteError('file:///home/site/a.css');
  for (const level of ['error', 3, 'warning']) collector.noteConsole(level);
  const counts = { consoleErrors: 2, failedRequests: 1, blockedRequests: 1, outsideRootRequests: 2 };
  assert.deepEqual(collector.counts, counts);

  const clean = { consoleErrors: 0, failedRequests: 0, blockedRequests: 0, outsideRootRequests: 0 };
  const told = fileOpenCheckResult({ loaded: true, title: 'A\tb\n', ...clean }, new Date(0));
  assert.deepEqual([told.verdict, told.title], ['passed', 'A b']);
  assert.equal(fileOpenCheckResult({ loaded: false, title: ' ', ...clean }, new Date(0)).verdict, 'failed');

  const reasonFor = async (realTarget: string | { code: string }, isFile = true) => {
    const answer = await answerFileOpenCheck(
      {
        log: recordingLog(),
        observe: async () => Promise.reject(new Error('gone')),
        resolve() {
          if (typeof realTarget !== 'string') throw realTarget;
          return { realTarget, realRoot: '/home/site', stats: { isFile: () => isFile } };
        },
      },
      { ...args, settleMs: 0 },
    );
    return answer.checked ? 'checked' : answer.reason;
  };
  assert.equal(await reasonFor({ code: 'binding_not_found' }), 'target_not_owned');
  assert.equal(await reasonFor({ code: 'file_open_not_found' }), 'not_found');
  assert.equal(await reasonFor('/home/site/a.html', false), 'not_found');
  assert.equal(await reasonFor('/home/site/a.html.txt'), 'not_html');
  assert.equal(await reasonFor('/home/site/A.HTM'), 'check_failed');
});
