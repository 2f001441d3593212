import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { askAsPage } from '../../shared/window/testing/askAsPage.ts';
import { runnerDesk } from '../testing/runnerDesk.ts';

test('what the Runner did with a folder before its line was cut is told as done', async t => {
  const desk = runnerDesk(t);
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'cut-')));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  const [site, moved] = [join(home, 'site'), join(home, 'moved')];
  for (const folder of [site, moved]) mkdirSync(folder);
  writeFileSync(join(moved, 'a.txt'), 'old');
  let picked = site;
  const app = desk.open(
    { pickFolder: async () => picked, timings: { healthTimeoutMs: 5_000, stableAfterMs: 0 } },
    { ownerKey: () => 'owner-a' },
  );
  app.start();
  await app.until('running');
  const { handlers } = app;
  const asPage = askAsPage(handlers);
  const looks = () => desk.asked().filter(([method]) => method === 'runner.health').length;
  const cut = async <T>(method: string, asked: () => Promise<T>): Promise<T> => {
    desk.set({ journal: true });
    // A Runner that breaks off before it was seen to be well is started later each time.
    for (const before = looks(); looks() < before + 2; ) await pause(10);
    desk.set({ lose: { [method]: 'cut' } });
    return asked();
  };

  const bound = await cut('binding.create', () => asPage('localRunner:bindFolder', null));
  assert.ok(bound.ok, JSON.stringify(bound));
  const { rootId } = bound.value.binding;
  picked = moved;
  const rebound = await cut('binding.rebind', () => handlers['localRunner:rebindFolder'](null, rootId));
  assert.ok(rebound.ok && rebound.value.binding.displayPath === moved, JSON.stringify(rebound));
  const read = await asPage('localRunner:filesRead', rootId, 'a.txt', null);
  const expectedRevision = read.ok ? read.value.revision : '';
  const write = () => asPage('localRunner:filesWrite', rootId, 'a.txt', 'new', { expectedRevision });
  const written = await cut('files.write', write);
  assert.ok(written.ok, JSON.stringify(written));
  assert.equal(readFileSync(join(moved, 'a.txt'), 'utf8'), 'new');
  const { revision } = written.value;
  const deleted = await cut('files.delete', () =>
    asPage('localRunner:filesDelete', rootId, 'a.txt', { expectedRevision: revision }),
  );
  assert.ok(deleted.ok && !existsSync(join(moved, 'a.txt')), JSON.stringify(deleted));
  const gone = await cut('binding.revoke', () => handlers['localRunner:revokeBinding'](null, rootId));
  assert.ok(gone.ok, JSON.stringify(gone));
  assert.deepEqual(handlers['localRunner:listBindings'](null), []);
});

test('of two folders with one name, each is known by its own files, although no answer came', async t => {
  const desk = runnerDesk(t);
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'cut-')));
  t.after(() => rmSync(home, { recursive: true, force: true }));
  const sites = ['a', 'b'].map(name => join(home, name, 'site'));
  for (const site of sites) {
    mkdirSync(site, { recursive: true });
    writeFileSync(join(site, 'where.txt'), site);
  }
  const next = [...sites];
  const app = desk.open(
    { pickFolder: async () => next.shift()!, timings: { healthTimeoutMs: 5_000, stableAfterMs: 0 } },
    { ownerKey: () => 'owner-a' },
  );
  app.start();
  await app.until('running');
  desk.set({ lose: { 'binding.create': 'cut' } });
  const bound = await Promise.all(sites.map(() => app.handlers['localRunner:bindFolder'](null, {})));
  for (const [at, one] of bound.entries()) {
    if (!one.ok) continue;
    const { rootId, displayPath } = one.value.binding;
    const read = await app.handlers['localRunner:filesRead'](null, rootId, 'where.txt', {
      offset: 0,
      length: 1_000,
      encoding: 'utf8',
    });
    assert.deepEqual([displayPath, read.ok && read.value.content], [sites[at], sites[at]]);
  }
  assert.ok(
    bound.some(({ ok }) => ok),
    JSON.stringify(bound),
  );
});
