import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { makeReleaseKey, signedPages } from '../../scripts/releases.ts';
import { silentLog } from '../../shared/log.ts';
import { TestClock } from '../../shared/testClock.ts';
import { openReleaseServer } from '../../stand-ins/releases/releaseServer.ts';
import { boundedUpdateFetch } from './boundedUpdateFetch.ts';
import { createHotFiles } from './hotFiles.ts';
import { createHotUpdateRuntime } from './hotUpdateRuntime.ts';

test('a download is bounded before and while it comes, and a broken one fails', async t => {
  const host = await openReleaseServer();
  t.after(host.close);
  host.publish({ '/a': Buffer.from('12345') });
  host.publish({ '/cut': Buffer.from('12345') }, { breaksAfter: 2 });
  assert.equal(Buffer.from(await boundedUpdateFetch(`${host.url}/a`, 5)).toString(), '12345');
  await assert.rejects(boundedUpdateFetch(`${host.url}/a`, 4), /update_fetch_failed/);
  await assert.rejects(boundedUpdateFetch(`${host.url}/none`, 4), /update_fetch_failed/);
  await assert.rejects(boundedUpdateFetch(`${host.url}/cut`, 5));
});

test('new pages wait for a page that keeps saying that nothing would be lost, and for a Core that fits', async t => {
  const key = makeReleaseKey();
  const host = await openReleaseServer();
  const folder = mkdtempSync(join(tmpdir(), 'runtime-'));
  t.after(() => {
    host.close();
    rmSync(folder, { recursive: true });
  });
  const pages = new Map([['index.html', Buffer.from('new')]]);
  host.publish((await signedPages(pages, { key })).files);
  const health = (answer: object) => host.publish({ '/health': Buffer.from(JSON.stringify(answer)) });
  const clock = new TestClock();
  let isBusy = false;
  let reloads = 0;
  const {
    manager,
    activity,
    pages: source,
  } = createHotUpdateRuntime({
    files: createHotFiles(folder),
    trust: { publicKey: key.publicKey, source: host.url },
    shellVersion: '1.1.1',
    gatewayUrl: `${host.url}/below`,
    builtIn: async name => Buffer.from(`built-in ${name}`),
    page: () => ({ isUp: () => true, reload: async () => void reloads++ }),
    isBusy: () => isBusy,
    emit() {},
    log: silentLog,
    clock,
  });
  const refused: [object, string][] = [
    [{ ok: true, version: '1.0.0' }, 'core_compatibility_unknown'],
    [{ ok: true, version: '1.0.0', contractVersion: 'c2.47.9' }, 'shell_contract_incompatible'],
  ];
  for (const [answer, code] of refused) {
    health(answer);
    await manager.check();
    assert.equal(manager.state().error, code);
  }
  health({ ok: true, version: '1.0.0', contractVersion: 'c2.80.0' });
  await manager.check();
  assert.equal(manager.state().phase, 'pending');

  activity(true);
  assert.equal(await manager.applyWhenIdle(), false);
  activity(false);
  clock.set(clock.now() + 10_000);
  assert.equal(await manager.applyWhenIdle(), false);
  activity(false);
  isBusy = true;
  assert.equal(await manager.applyWhenIdle(), false);
  isBusy = false;
  assert.equal(String(await source('assets/old.js')), 'built-in assets/old.js');
  assert.equal(await manager.applyWhenIdle(), true);
  assert.equal(reloads, 1);
  assert.equal(String(await source('index.html')), 'new');
  assert.equal(await source('assets/old.js'), null);
  // The pages that have just come have said nothing yet.
  assert.equal(await manager.useBuiltin(), false);
  manager.dispose();
});
