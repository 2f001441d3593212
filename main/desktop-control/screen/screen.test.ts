import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Rectangle, ScreenshotBitmap } from '../../shared/pictures/bitmap.ts';
import { noteDesktopScreenshotInput } from '../../shared/pictures/desktopScreenshotMask.ts';
import type { DesktopAppCandidate } from '../companion/desktopControlError.ts';
import { resolveDesktopApp } from './desktopAppResolver.ts';
import { axFailureCode, shapeAxTree } from './desktopAxTree.ts';
import { keepDesktopControlScreenshot, readDesktopControlLocalEvidenceWork } from './desktopControlLocalEvidence.ts';
import {
  averageHash,
  desktopHitVerdict,
  drawZoomGrid,
  greyThumb,
  type HitFacts,
  hitImageFacts,
  picturesDiffer,
  type VerdictInput,
  zoomBitmap,
} from './desktopHitZoom.ts';
import { createInstalledApps } from './installedApps.ts';
import {
  cachedSensitiveRegionReader,
  createNativeSensitiveRegionReader,
  parseScreenshotRegions,
} from './sensitiveRegions.ts';

const app = (bundleId: string, path: string): DesktopAppCandidate => ({ bundleId, name: 'Paint', path });

test('a name means one app, or nobody is guessed', async () => {
  const system = app('com.apple.paint', '/System/Applications/Paint.app');
  const [mine, other] = [app('org.one.Paint', '/Applications/Paint.app'), app('org.two.Paint', '/Applications/P2.app')];
  const windows = app('com.parallels.winapp.abc.paint', '~/Applications (Parallels)/Paint.app');
  const cases: [found: DesktopAppCandidate[], asked: string, expected: unknown][] = [
    [[], ' Calculator.APP ', ['builtin', 'com.apple.calculator', 1]],
    [[], 'com.example.thing', ['explicit', 'com.example.thing', 1]],
    [[windows], windows.bundleId, ['explicit', windows.bundleId, 1]],
    [[mine, system, windows], 'Paint', ['name', system.bundleId, 3]],
    [[mine, other], 'Paint', ['desktop_app_ambiguous', 2]],
    [[windows], 'Paint', ['desktop_app_ambiguous', 1]],
    [[app('two.labels', '/Applications/Paint.app')], 'Paint', ['desktop_app_not_found', 0]],
    [[mine], ' ', ['desktop_app_not_found', 0]],
  ];
  for (const [found, appName, expected] of cases) {
    const got = await resolveDesktopApp({ appName }, async () => found);
    const told = got.ok ? [got.via, got.app.bundleId, got.candidateCount] : [got.code, got.candidates.length];
    assert.deepEqual(told, expected, appName);
  }
});

test('apps are looked up by the tools of macOS, whatever their names hold', async () => {
  const asked: string[][] = [];
  const apps = createInstalledApps({
    platform: 'darwin',
    home: '/Users/me',
    exists: async path => path.startsWith('/Users/me/'),
    async runTool(program, args) {
      asked.push([program, ...args]);
      if (program.endsWith('plutil')) return { code: 0, stdout: 'org.it.is\n', stderr: '' };
      return { code: program.endsWith('mdls') ? 0 : 1, stdout: '(null)', stderr: '' };
    },
  });
  const found = await apps.appCandidates({ name: "It's*.app" });
  assert.deepEqual(found, [{ bundleId: 'org.it.is', name: "It's*", path: "~/Applications/It's*.app" }]);
  assert.match(asked[0]!.at(-1)!, /kMDItemDisplayName == 'It\\'s\\\*'cd/);
  assert.deepEqual(await apps.appCandidates({ name: '../x' }), []);
  await assert.rejects(apps.openApp({ appName: 'X' }), { code: 'desktop_open_app_failed' });
});

const display = { originX: 1440, originY: 0, width: 1280, height: 800 };
const element = (more: object) => ({
  ref: 'ax1:7:0123abcd:0.1',
  role: 'AXTextField',
  frame: { x: 1500, y: 10, w: 100, h: 20 },
  value: 'seen',
  depth: 1,
  ...more,
});

test('the element tree is cut to the display, and never carries a secret', () => {
  const shaped = (...elements: object[]) =>
    shapeAxTree({ status: 'ok', app: { name: 'A\nB' }, elements }, { displayId: 1, display });
  const tree = shaped(
    element({}),
    element({ subrole: 'AXSecureTextField', value: 'hunter2' }),
    element({ frame: { x: 1380, y: 10, w: 100, h: 20 } }),
    element({ ref: 'ax1:7:0123ABCD:0' }),
    element({ frame: { x: 1500, y: 10, width: 0, height: 4 } }),
  );
  assert.deepEqual(
    tree.elements.map(({ frame, value, redacted }) => [frame.x, value, redacted]),
    [
      [60, 'seen', undefined],
      [60, undefined, true],
    ],
  );
  assert.deepEqual([tree.app?.name, tree.truncated], ['A B', false]);
  assert.equal(shaped(element({ depth: 5 })).truncated, true);
  const many = shaped(...Array.from({ length: 401 }, () => element({})));
  assert.deepEqual([many.elements.length, many.truncated], [400, true]);
  const reason = (raw: unknown) => shapeAxTree(raw, { displayId: 17, display }).reason;
  assert.deepEqual(
    [reason(null), reason({ reason: 'no_window' }), reason({ reason: 'x' })],
    ['error', 'no_window', 'error'],
  );
  assert.deepEqual(
    [axFailureCode('no-window'), axFailureCode('constructor')],
    ['desktop_element_stale', 'desktop_element_ax_failed'],
  );
});

const sheet = (
  width: number,
  height: number,
  paint: (x: number, y: number) => number = () => 255,
): ScreenshotBitmap => {
  const data = new Uint8Array(width * height * 4).fill(255);
  for (let at = 0; at < width * height; at++) data.fill(paint(at % width, Math.floor(at / width)), at * 4, at * 4 + 3);
  return { width, height, data };
};

test('what changed on the screen is told from what stayed', () => {
  const [white, halves] = [sheet(320, 160), sheet(320, 160, x => (x < 160 ? 255 : 0))];
  const all = { x: 0, y: 0, width: 320, height: 160 };
  assert.equal(
    averageHash(
      greyThumb(
        sheet(320, 160, () => 77),
        all,
      ),
    ),
    '0'.repeat(16),
  );
  assert.equal(averageHash(greyThumb(halves, all)), 'f0'.repeat(8));
  assert.deepEqual(hitImageFacts(white, sheet(10, 10), all, null), { region: null, screenDiff: null });
  // A stroke that none of the looked-at points hits.
  const large = sheet(1440, 900);
  const stroke = sheet(1440, 900, (x, y) => (x === 45 + 1 && y > 100 && y < 114 ? 0 : 255));
  assert.equal(hitImageFacts(large, stroke, { width: 1440, height: 900 }, null).screenDiff, 0);
  assert.deepEqual([picturesDiffer(large, stroke), picturesDiffer(large, large)], [true, false]);
  const facts = hitImageFacts(large, stroke, { width: 1440, height: 900 }, { x: 46, y: 107 });
  assert.ok(facts.region!.diff > 3);
});

test('a verdict follows from what was seen', () => {
  const still: HitFacts = { atPoint: null, focusBefore: null, focusAfter: null, region: null, screenDiff: 0 };
  const button = { role: 'AXButton', title: 'Save…', otherApp: false };
  const cases: [Partial<Omit<VerdictInput, 'hit'>>, Partial<HitFacts>, string][] = [
    [{ elementAction: 'ax_press' }, {}, 'hit'],
    [{}, { atPoint: { ...button, otherApp: true }, screenDiff: 99 }, 'missed other_app'],
    [{ expected: 'Open' }, { atPoint: button, screenDiff: 99 }, 'missed label_mismatch'],
    [{ expected: 'save as' }, { atPoint: button, screenDiff: 99 }, 'hit'],
    [{ expected: 'Save' }, { atPoint: button }, 'missed no_change'],
    [{ action: 'desktop.type' }, { focusBefore: button, focusAfter: button }, 'missed not_editable'],
    [{ action: 'desktop.key', modifierChord: true }, {}, 'unverified'],
    [{ action: 'desktop.key' }, {}, 'missed no_change'],
    [{}, { focusAfter: { role: 'AXTextField' } }, 'hit'],
    [{}, { screenDiff: null }, 'unverified'],
  ];
  for (const [input, facts, expected] of cases) {
    const { result, reason } = desktopHitVerdict({
      action: 'desktop.click',
      expected: null,
      elementAction: null,
      modifierChord: false,
      ...input,
      hit: { ...still, ...facts },
    });
    assert.equal(reason ? `${result} ${reason}` : result, expected);
  }
});

test('a zoom shows its region, with the points of the display', () => {
  const picture = sheet(2560, 1600, (x, y) => (x < 400 && y < 300 ? 10 : 200));
  const frame = { width: 1280, height: 800 };
  const zoom = zoomBitmap(picture, frame, { x: 100, y: 100, width: 200, height: 100 })!;
  assert.deepEqual([zoom.width, zoom.height, zoom.data[0], zoom.data.at(-4)], [1280, 640, 10, 200]);
  assert.equal(drawZoomGrid(zoom, { x: 100, y: 100, width: 200, height: 100 }), 20);
  const small = zoomBitmap(picture, frame, { x: 100, y: 100, width: 40, height: 30 })!;
  assert.deepEqual([small.width, small.height], [320, 240]);
  assert.equal(zoomBitmap(picture, frame, { x: 1275, y: 0, width: 40, height: 40 }), null);
});

test('secrets are looked for anew after each input, and wider where the first look was cut short', async () => {
  const secure = { role: 'AXSecureTextField', frame: { x: 1, y: 2, w: 3, h: 4 } };
  const banner = { ownerName: ' Notification Center ', bounds: { x: 5, y: 6, width: 7, height: 8 } };
  const [field, note] = [
    { x: 1, y: 2, width: 3, height: 4 },
    { x: 5, y: 6, width: 7, height: 8 },
  ];
  const scripted = { x: 9, y: 9, width: 9, height: 9 };
  let byScript: Rectangle[] | null = [scripted];
  const read = (tree: object, windows: unknown = [banner], platform = 'darwin') =>
    createNativeSensitiveRegionReader({
      platform,
      available: () => true,
      axTree: async () => tree,
      listWindows: async () => windows,
      fallback: async () => byScript,
    })();
  assert.deepEqual(await read({ status: 'ok', elements: [secure, { ...secure, frame: {} }] }), [field, note]);
  assert.deepEqual(await read({ status: 'ok', truncated: true, elements: [secure] }), [field, note, scripted]);
  assert.deepEqual(await read({ status: 'unavailable', reason: 'no_window' }), [note]);
  assert.deepEqual(await read({ status: 'unavailable', reason: 'self_app' }), [note, scripted]);
  assert.deepEqual(await read({ status: 'ok', elements: [] }, null), [scripted]);
  assert.equal(await read({}, [], 'linux'), null);
  byScript = null;
  assert.deepEqual(await read({ status: 'ok', truncated: true, elements: [secure] }), { partly: [field, note] });
  assert.deepEqual(await read({ status: 'ok', elements: [secure] }, null), { partly: [field] });
  assert.equal(await read({ status: 'unavailable', reason: 'timeout' }, null), null);
  assert.deepEqual(parseScreenshotRegions('{"secure":[[1,2,3,4],[1,2,3],[1,2,0,4]],"banners":[]}'), [field]);
  assert.equal(parseScreenshotRegions('{"secure":[]}'), null);

  let [reads, time] = [0, 0];
  const cached = cachedSensitiveRegionReader(
    async () => {
      reads++;
      return [];
    },
    { cacheMs: 100, now: () => time },
  );
  await Promise.all([cached(), cached()]);
  await cached();
  assert.equal(reads, 1);
  const before = cached();
  noteDesktopScreenshotInput();
  await Promise.all([before, cached()]);
  assert.equal(reads, 2);
  time = 101;
  await cached();
  assert.equal(reads, 3);
});

test('a picture stays on this computer only when the receipt can name it whole', async () => {
  const work = readDesktopControlLocalEvidenceWork({ runId: 'run:1', source: 'desktop_control' })!;
  assert.equal(readDesktopControlLocalEvidenceWork({ ...work, more: 1 }), null);
  const jpeg = Uint8Array.from([0xff, 0xd8, 0xff, 0xff, 0xc2, 0, 11, 8, 0, 3, 0, 5, 1, 1, 0x11, 0]);
  const evidence = {
    ref: `runner_evidence_${'a'.repeat(32)}`,
    holder: 'device',
    source: 'desktop_control',
    mimeType: 'image/jpeg',
    sha256: 'b'.repeat(64),
    width: 5,
    height: 3,
    bytes: 16,
    maskApplied: true,
    capturedAt: '2026-01-01T00:00:00.000Z',
  };
  const put = async (kept: object, picture: object = {}, ask: (request: object) => void = () => {}) => {
    const host = {
      available: () => true,
      thumbnail: () => new Uint8Array(300 * 1024),
      async put(request: object) {
        ask(request);
        return { ok: true as const, value: { evidence: kept } };
      },
    };
    const given = {
      work,
      purpose: 'screenshot_after' as const,
      bytes: jpeg,
      mimeType: 'image/jpeg',
      maskApplied: true,
    };
    const answer = await keepDesktopControlScreenshot(host, { ...given, capturedAt: evidence.capturedAt, ...picture });
    return answer.ok ? answer.screenshot.evidence.localRef : answer.code;
  };
  let asked: Record<string, unknown> = {};
  assert.equal(await put(evidence, {}, request => (asked = request as typeof asked)), evidence.ref);
  assert.deepEqual([asked['width'], asked['height'], 'thumbnail' in asked], [5, 3, false]);
  assert.equal(await put({ ...evidence, holder: 'core' }), 'evidence_answer_invalid');
  assert.equal(await put(evidence, { mimeType: 'image/gif' }), 'evidence_mime_unsupported');
  assert.equal(await put(evidence, { bytes: new Uint8Array(6 * 1024 * 1024) }), 'evidence_too_large');
  assert.equal(await put(evidence, { bytes: jpeg.subarray(0, 6) }), 'evidence_size_unknown');
});
