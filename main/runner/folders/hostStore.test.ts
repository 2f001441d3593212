import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { createJsonFileHostStore } from './hostStore.ts';

test('settings and folders are kept beside each other, and a damaged file loses no folder', t => {
  const folder = mkdtempSync(join(tmpdir(), 'store-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const path = join(folder, 'inner', 'store.json');
  const log = recordingLog();
  const store = createJsonFileHostStore(path, log);
  assert.deepEqual([store.getSettings(), store.getBindings()], [{}, []]);
  store.set('other', 1);
  store.setBindings([{ rootId: 'local_root_1', label: 'a' }]);
  store.setSettings({ keepAliveOnQuit: true });
  assert.deepEqual(store.getBindings(), [{ rootId: 'local_root_1', label: 'a' }]);
  assert.equal(store.get('other'), 1);
  assert.equal(statSync(path).mode & 0o777, 0o600);

  for (const damaged of ['{"bindings": [{"rootId": "local_ro', '[]']) {
    writeFileSync(path, damaged);
    assert.deepEqual(store.getBindings(), [{ rootId: 'local_root_1', label: 'a' }]);
    assert.equal(readFileSync(path, 'utf8'), damaged, 'reading changes nothing');
    const inTheWay = `${path}.${process.pid}.tmp`;
    mkdirSync(inTheWay);
    assert.throws(() => store.setSettings({}));
    assert.equal(store.getBindings().length, 1, 'what cannot be written takes nothing along');
    rmSync(inTheWay, { recursive: true });
    store.setSettings({});
    const aside = readdirSync(join(folder, 'inner')).filter(name => name.includes('damaged'));
    assert.ok(
      aside.some(name => readFileSync(join(folder, 'inner', name), 'utf8') === damaged),
      damaged,
    );
    assert.equal(store.getBindings().length, 1);
  }
  assert.equal(log.lines.length, 4);
});
