import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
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

test('a file that can’t be read for a moment is not written over with nothing', t => {
  const folder = mkdtempSync(join(tmpdir(), 'store-'));
  t.after(() => rmSync(folder, { recursive: true, force: true }));
  const path = join(folder, 'store.json');
  const known = { rootId: 'local_root_1' };
  const open = () => createJsonFileHostStore(path, recordingLog());
  const addOne = (store: ReturnType<typeof open>, whenRead = () => {}) => {
    const held = store.getBindings();
    whenRead();
    store.setBindings([...held, { rootId: 'local_root_2' }]);
  };
  const close = () => {
    renameSync(path, `${path}.held`);
    // It can't be read, and can be replaced.
    symlinkSync(path, path);
  };
  const free = () => {
    rmSync(path);
    renameSync(`${path}.held`, path);
  };
  const before = open();
  before.setBindings([known]);
  const [running, started] = [before, open()];
  close();
  assert.throws(() => addOne(started), { code: 'host_store_unreadable' });
  assert.throws(() => addOne(started, free), { code: 'host_store_unreadable' }, 'not even once it can be read again');
  assert.deepEqual(open().getBindings(), [known]);
  assert.deepEqual(running.getBindings(), [known]);
  close();
  assert.throws(() => addOne(running), { code: 'host_store_unreadable' });
  addOne(running, free);
  addOne(started);
  assert.deepEqual(open().getBindings().length, 3);
});
