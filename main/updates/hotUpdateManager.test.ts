import assert from 'node:assert/strict';
import fs, { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { makeReleaseKey, type PageUpdate, type PageUpdateOptions, signedPages } from '../../scripts/releases.ts';
import { silentLog } from '../../shared/log.ts';
import { TestClock } from '../../shared/testClock.ts';
import { until } from '../../shared/testing/until.ts';
import type { ReleaseFiles } from '../../stand-ins/releases/releaseServer.ts';
import type { HotState } from '../../window-contract/requests/updates.ts';
import { whileUnreadable } from '../shared/files/testing/whileUnreadable.ts';
import { createHotFiles, type FileFunctions } from './hotFiles.ts';
import { HotUpdateManager, type HotUpdateOptions } from './hotUpdateManager.ts';

const key = makeReleaseKey();
const SOURCE = 'https://releases.test';
const update = (version: number, options: Partial<PageUpdateOptions> = {}): Promise<PageUpdate> =>
  signedPages(new Map([['index.html', Buffer.from(`pages ${version}`)]]), { key, version, ...options });

/** A computer with its folder of updates, the host that it asks, and any number of starts of the application. */
async function desk(t: TestContext) {
  const root = await mkdtemp(join(tmpdir(), 'hot-'));
  t.after(() => rm(root, { recursive: true, force: true }));
  const clock = new TestClock();
  /** `worksAt`: the person begins to work just then. */
  const now = { idle: true, core: true, isFull: false, worksAt: null as 'loading' | 'saving' | null };
  const reach = (at: typeof now.worksAt) => void (now.worksAt === at && (now.idle = false));
  const seen: string[] = [];
  let loads = 0;
  let onReload: (() => void) | null = null;
  let host: ReleaseFiles = {};
  const full = () => Promise.reject(Object.assign(new Error('No space left'), { code: 'ENOSPC' }));
  const disk: FileFunctions = {
    ...fs,
    writeFile(...args) {
      reach('saving');
      return now.isFull ? full() : fs.writeFile(...args);
    },
  };

  async function start(options: Partial<HotUpdateOptions> = {}) {
    const manager = new HotUpdateManager({
      files: createHotFiles(root, disk),
      trust: { publicKey: key.publicKey, source: SOURCE },
      shellVersion: '1.1.1',
      core: async () => {
        reach('loading');
        if (!now.core) throw new Error('core_compatibility_unknown');
        return { version: '1.0.0', contractVersion: 'c2.80.0' };
      },
      idle: () => now.idle,
      async reload() {
        loads++;
        onReload?.();
      },
      emit: ({ phase, error }: HotState) => void seen.push(error ? `${phase} ${error}` : phase),
      async fetchBytes(url, max) {
        const found = host[url.slice(SOURCE.length)];
        if (!found) throw new Error('update_fetch_failed');
        assert.ok(found.length <= max);
        return found;
      },
      log: silentLog,
      clock,
      ...options,
    });
    await manager.init();
    return manager;
  }
  return {
    root,
    clock,
    now,
    start,
    loads: () => loads,
    /** What the window did since it was last asked. */
    seen: () => seen.splice(0),
    publish: (made: PageUpdate) => void (host = { ...host, ...made.files }),
    onReload: (work: (() => void) | null) => void (onReload = work),
    stored: async () => JSON.parse(await readFile(join(root, 'state.json'), 'utf8')),
  };
}
const shown = (manager: HotUpdateManager) => manager.resource('index.html')?.toString() ?? 'built in';

test('new pages wait until nobody would notice, are on trial, and stay over a restart', async t => {
  const { now, start, publish, seen, loads, stored, clock } = await desk(t);
  const manager = await start();
  assert.deepEqual([shown(manager), seen()], ['built in', []]);
  now.idle = false;
  const first = await update(1);
  publish(first);
  await manager.check();
  assert.equal(await manager.applyWhenIdle(), false);
  assert.deepEqual([shown(manager), seen(), loads()], ['built in', ['checking', 'pending'], 0]);

  now.idle = true;
  assert.equal(await manager.applyWhenIdle(), true);
  assert.deepEqual([shown(manager), loads(), (await stored()).trial], ['pages 1', 1, first.id]);
  assert.equal(await manager.ready(''), false);
  assert.equal(await manager.ready('0'.repeat(48)), false);
  assert.equal(await manager.ready(manager.nonce()), true);
  assert.equal(await manager.ready(manager.nonce()), false);

  // The same once more is none.
  seen();
  await manager.check();
  assert.deepEqual([seen(), loads(), (await stored()).pending], [['checking', 'active'], 1, null]);

  // A second one comes no sooner than the first has proved itself.
  publish(await update(2));
  await manager.check();
  assert.equal(shown(manager), 'pages 1');
  await clock.advance(60_000);
  assert.equal(await manager.applyWhenIdle(), true);
  await manager.ready(manager.nonce());
  assert.equal(shown(await start()), 'pages 2');

  // Without Core nobody knows whether they fit.
  now.core = false;
  seen();
  assert.equal(shown(await start()), 'built in');
  assert.deepEqual(seen(), ['error stored_bundle_invalid_or_core_unavailable']);
  now.core = true;
  assert.equal(shown(await start()), 'pages 2');
});

test('who begins to work while new pages are put in place keeps the page, and gets them later', async t => {
  const { now, start, publish, loads, stored } = await desk(t);
  const manager = await start();
  now.idle = false;
  const made = await update(1);
  publish(made);
  await manager.check();
  for (const worksAt of ['loading', 'saving'] as const) {
    Object.assign(now, { idle: true, worksAt });
    assert.equal(await manager.applyWhenIdle(), false, worksAt);
    assert.deepEqual([shown(manager), loads(), (await stored()).pending], ['built in', 0, made.id], worksAt);
  }
  Object.assign(now, { idle: true, worksAt: null });
  assert.equal(await manager.applyWhenIdle(), true);
});

test('pages that do not work are given up for good, and the earlier ones come back', async t => {
  const { start, publish, seen, clock, onReload, stored, loads, now } = await desk(t);
  const manager = await start();
  const apply = async (made: PageUpdate) => {
    publish(made);
    await manager.check();
  };
  await apply(await update(1));
  await manager.ready(manager.nonce());
  await clock.advance(60_000);

  // Never says that it works.
  await apply(await update(2));
  assert.equal(shown(manager), 'pages 2');
  await clock.advance(59_999);
  assert.equal(shown(manager), 'pages 2');
  seen();
  await clock.advance(1);
  const isBack = () => shown(manager) === 'pages 1' && seen().length > 0;
  await until('The pages before are back', isBack, () => clock.advance(0));

  // Crashes twice, the second time after it had said that it works.
  const third = await update(3);
  await apply(third);
  assert.equal(shown(manager), 'pages 3');
  const nonce = manager.nonce();
  await manager.crashed();
  assert.notEqual(manager.nonce(), nonce);
  assert.equal(await manager.ready(manager.nonce()), true);
  assert.equal(manager.minds(), true);
  await manager.crashed();
  assert.equal(shown(manager), 'pages 1');
  assert.equal(manager.minds(), false);

  // Does not load.
  let isFirst = true;
  onReload(() => {
    if (!isFirst) return;
    isFirst = false;
    throw new Error('not loaded');
  });
  await apply(await update(4));
  assert.deepEqual([shown(manager), seen().at(-1)], ['pages 1', 'rolled_back renderer_load_failed']);
  onReload(null);

  // The process ends before it can say anything.
  await apply(await update(5));
  assert.equal(shown(manager), 'pages 5');
  const before = loads();
  const next = await start();
  assert.deepEqual([shown(next), loads()], ['pages 1', before]);
  assert.equal((await stored()).bad.length, 4);

  // Signed anew with a higher version, it is the same.
  publish(await signedPages(new Map([['index.html', Buffer.from('pages 3')]]), { key, version: 9 }));
  seen();
  await next.check();
  assert.deepEqual(seen(), ['checking', 'error known_bad_bundle']);

  now.idle = false;
  assert.equal(await next.useBuiltin(), false);
  now.idle = true;
  assert.equal(await next.useBuiltin(), true);
  assert.equal(shown(await start()), 'built in');
});

test('no update is taken that is not whole, signed and fitting', async t => {
  const { start, publish, seen, root } = await desk(t);
  const manager = await start();
  const good = await update(1);
  const other = makeReleaseKey();
  const broken = (path: RegExp, change: (bytes: Uint8Array) => Uint8Array): PageUpdate => ({
    ...good,
    files: Object.fromEntries(
      Object.entries(good.files).map(([name, bytes]) => [name, path.test(name) ? change(bytes) : bytes]),
    ),
  });
  const cases: [PageUpdate, string][] = [
    [await update(1, { key: other }), 'invalid_signature'],
    [broken(/sig$/, bytes => bytes.subarray(1)), 'invalid_manifest'],
    [broken(/zst$/, bytes => bytes.subarray(0, 40)), 'archive_digest_mismatch'],
    [await update(1, { treeDigest: '1'.repeat(64) }), 'tree_digest_mismatch'],
    [await update(1, { size: 12 }), 'archive_digest_mismatch'],
    [await update(1, { minShell: '2.0.0' }), 'hot_update_incompatible'],
    [await update(1, { contract: { min: 'c2.81.0', max: 'c2.90.0' } }), 'hot_update_incompatible'],
    [await update(1, { minCore: '1.0.1' }), 'hot_update_incompatible'],
  ];
  for (const [made, code] of cases) {
    publish(made);
    await manager.check();
    assert.deepEqual(seen(), ['checking', `error ${code}`]);
  }
  assert.equal(shown(manager), 'built in');
  assert.deepEqual(await readdir(root), []);
  publish(good);
  await manager.check();
  assert.equal(shown(manager), 'pages 1');
});

test('a full disk or a cut-off file costs neither the running pages nor the update', async t => {
  const { start, publish, seen, now, root, clock, stored } = await desk(t);
  const manager = await start();
  const first = await update(1);
  publish(first);
  now.isFull = true;
  await manager.check();
  assert.deepEqual(
    [shown(manager), seen(), await readdir(root)],
    ['built in', ['checking', 'error hot_update_failed'], []],
  );
  now.isFull = false;
  now.idle = false;
  await manager.check();
  now.idle = true;
  now.isFull = true;
  assert.equal(await manager.applyWhenIdle(), false);
  assert.equal(shown(manager), 'built in');
  now.isFull = false;
  await clock.advance(60_000);
  assert.equal(await manager.applyWhenIdle(), true);

  // What could not be saved is saved later, so that the next start does not condemn good pages.
  now.isFull = true;
  assert.equal(await manager.ready(manager.nonce()), true);
  assert.equal((await stored()).trial, first.id);
  now.isFull = false;
  await clock.advance(10_000);
  await until(
    'It is kept that the pages work',
    async () => (await stored()).trial === null,
    () => clock.advance(0),
  );
  assert.equal(shown(await start()), 'pages 1');

  // After a loss of power the archive is cut short: it counts no more, and is fetched anew.
  const archive = join(root, first.id, 'bundle.tar.zst');
  await rm(archive);
  await writeFile(archive, first.archive.subarray(0, 30));
  assert.equal(shown(await start()), 'built in');
  await writeFile(join(root, 'state.json'), '{"highWater":');
  seen();
  const after = await start();
  assert.deepEqual([shown(after), seen()], ['built in', ['error stored_bundle_invalid_or_core_unavailable']]);
  await after.check();
  assert.equal(shown(after), 'pages 1');
});

test('which updates are bad is still known after a start at which that could not be read', async t => {
  const { start, publish, seen, root, stored } = await desk(t);
  const bad = await update(1);
  publish(bad);
  const first = await start();
  await first.check();
  await first.rollback('renderer_load_failed', false);
  let next = first;
  await whileUnreadable(join(root, 'state.json'), async () => {
    next = await start();
    await next.check();
    assert.equal(await next.useBuiltin(), false);
  });
  seen();
  await next.check();
  assert.deepEqual([seen(), (await stored()).bad], [['checking', 'error known_bad_bundle'], [bad.id]]);
});

test('a return to the built-in pages drops what a check is just bringing', async t => {
  const { start, publish, seen } = await desk(t);
  const made = await update(1);
  publish(made);
  const asked = Promise.withResolvers<void>();
  const answer = Promise.withResolvers<void>();
  const manager = await start({
    async fetchBytes(url) {
      if (!url.endsWith('.zst')) return made.files[url.slice(SOURCE.length)]!;
      asked.resolve();
      await answer.promise;
      return made.archive;
    },
  });
  const checked = manager.check();
  assert.equal(manager.check(), checked);
  await asked.promise;
  assert.equal(await manager.useBuiltin(), true);
  answer.resolve();
  await checked;
  assert.deepEqual([shown(manager), seen()], ['built in', ['checking', 'builtin']]);
});
