import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { recordingLog, silentLog } from '../../../shared/log.ts';
import { privateFiles } from '../files/privateFiles.ts';
import { openKeyValueStore } from './keyValueStore.ts';

const root = fs.mkdtempSync(join(tmpdir(), 'key-value-'));
after(() => fs.rmSync(root, { recursive: true, force: true }));
let stores = 0;
const freshPath = () => join(root, `${++stores}.json`);
const open = (path: string, defaults = {}) => openKeyValueStore({ path, defaults, log: silentLog });

/** Real files, but for what the test lets fail. */
function failingFiles() {
  const disk = { writes: 0, full: false, locked: false };
  const files = {
    ...privateFiles,
    readText: (path: string) =>
      disk.locked ? ({ state: 'unreadable', code: 'EBUSY' } as const) : privateFiles.readText(path),
    writeText(path: string, text: string) {
      if (disk.full) throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
      disk.writes++;
      privateFiles.writeText(path, text);
    },
  };
  return { disk, files };
}

test('values outlive the process, dots in keys are plain, and defaults stand behind what was set', () => {
  const path = freshPath();
  const store = open(path, { theme: 'system' });
  assert.equal(store.get('theme', 'light'), 'system');
  assert.equal(store.get('absent', 7), 7);
  assert.equal(store.has('theme'), false);
  store.set('inAppBrowser.tabs.v1.a', { tabs: [1] });
  store.set('__proto__', 'plain');
  store.set('theme', null);

  const again = open(path, { theme: 'system' });
  assert.deepEqual(again.get('inAppBrowser.tabs.v1.a'), { tabs: [1] });
  assert.equal(again.get('inAppBrowser'), undefined);
  assert.equal(again.get('__proto__'), 'plain');
  assert.equal(again.get('theme'), null);
  again.delete('theme');
  assert.equal(open(path, { theme: 'system' }).get('theme'), 'system');
});

test('an equal value writes nothing, a value changed in place does', () => {
  const { disk, files } = failingFiles();
  const store = openKeyValueStore({ path: freshPath(), log: silentLog, files });
  store.set('list', [1]);
  store.set('list', [1]);
  store.delete('absent');
  assert.equal(disk.writes, 1);
  const list = store.get('list') as number[];
  list.push(2);
  assert.deepEqual(store.get('list'), [1]);
  store.set('list', list);
  assert.equal(disk.writes, 2);
  assert.throws(() => store.set('list', undefined), TypeError);
});

test('a file cut off in mid-write is kept aside, and its whole entries are saved', () => {
  const path = freshPath();
  const store = open(path);
  store.set('key', { text: 'a "quoted", line,\n' });
  store.set('count', 12345);
  const whole = fs.readFileSync(path, 'utf8');
  const cut = whole.slice(0, whole.indexOf('345'));
  fs.writeFileSync(path, cut);

  const log = recordingLog();
  const again = openKeyValueStore({ path, log });
  assert.deepEqual(again.get('key'), { text: 'a "quoted", line,\n' });
  assert.equal(again.has('count'), false);
  assert.equal(fs.readFileSync(`${path}.damaged`, 'utf8'), cut);
  assert.equal(log.lines.length, 1);
  assert.equal(again.trouble(), 'damaged');
  again.set('count', 2);
  assert.equal(open(path).get('count'), 2);
});

test('rubbish is kept byte for byte, and clearing removes it too', () => {
  for (const rubbish of [Buffer.from([0xff, 0x00, 0x7b]), Buffer.from(''), Buffer.from('[1]'), Buffer.from('null')]) {
    const path = freshPath();
    fs.writeFileSync(path, rubbish);
    const store = open(path, { theme: 'system' });
    assert.equal(store.get('theme'), 'system');
    store.set('a', 1);
    assert.deepEqual(fs.readFileSync(`${path}.damaged`), rubbish);
    store.clear();
    assert.equal(fs.existsSync(`${path}.damaged`), false);
    assert.equal(store.trouble(), null);
  }
});

test('what the disk refuses stays in memory, is named, and is written with the next change or by itself', t => {
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const { disk, files } = failingFiles();
  const path = freshPath();
  const log = recordingLog();
  open(path).set('token', 'old');
  const store = openKeyValueStore({ path, log, files });
  disk.full = true;
  store.set('a', 'more than before');
  assert.equal(store.get('a'), 'more than before');
  assert.deepEqual(store.unsaved(), ['a']);
  assert.equal(store.trouble(), 'unsaved');
  assert.equal(log.lines.length, 1);
  store.delete('a');
  store.delete('token');
  assert.deepEqual([store.unsaved(), fs.readFileSync(path, 'utf8')], [[], '{}\n'], 'what is to go needs no room');
  disk.full = false;
  store.set('b', 2);
  assert.deepEqual(store.unsaved(), []);
  assert.equal(store.trouble(), null);
  assert.equal(fs.readFileSync(path, 'utf8'), '{\n  "b": 2\n}\n');

  disk.full = true;
  store.set('c', 'more than before');
  t.mock.timers.tick(3_000);
  assert.deepEqual(store.unsaved(), ['c']);
  disk.full = false;
  t.mock.timers.tick(3_000);
  assert.equal(open(path).get('c'), 'more than before');
});

test('a file that cannot be read now is never replaced', () => {
  const { disk, files } = failingFiles();
  const path = freshPath();
  open(path).set('token', 'kept');
  disk.locked = true;
  const store = openKeyValueStore({ path, log: silentLog, files });
  assert.equal(store.unread, true);
  assert.equal(store.trouble(), 'unsaved');
  store.set('token', 'new');
  assert.equal(store.get('token'), 'new');
  assert.deepEqual(store.unsaved(), ['token']);
  assert.throws(() => store.clear(), /cannot be cleared/);
  assert.equal(open(path).get('token'), 'kept');
});

test('clearing goes back to the defaults and keeps what it is told to', () => {
  const path = freshPath();
  const store = open(path, { theme: 'system' });
  store.set('theme', 'dark');
  store.set('key', 'k');
  store.clear(['key', 'absent']);
  const again = open(path, { theme: 'system' });
  assert.deepEqual([again.get('theme'), again.get('key'), again.has('theme')], ['system', 'k', false]);
});

test('the draft of a process that was killed while it wrote does not stay', () => {
  const path = freshPath();
  open(path).set('secret', 1);
  const drafts = [4711, process.pid].map(writer => `${path}.${writer}.tmp`);
  for (const draft of drafts) fs.writeFileSync(draft, '{"secret": 1}');
  open(path);
  assert.deepEqual([drafts.filter(fs.existsSync), open(path).get('secret')], [[], 1]);
});
