import assert from 'node:assert/strict';
import fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { TestClock } from '../../../shared/testClock.ts';
import { LOG_FILE_MAX_BYTES } from './logFiles.ts';
import { createLogger } from './logger.ts';

const root = await fs.mkdtemp(join(tmpdir(), 'logger-'));
after(() => fs.rm(root, { recursive: true, force: true }));
const now = Date.parse('2026-03-10T23:59:59.000Z');
const mode = async (path: string) => ((await fs.stat(path)).mode & 0o777).toString(8);
const read = async (folder: string, name: string) => {
  const text = await fs.readFile(join(folder, name), 'utf8');
  return text
    .split('\n')
    .filter(Boolean)
    .map(line => JSON.parse(line));
};

test('lines are JSON without credentials, in a file of their day that only the owner reads', async () => {
  const folder = join(root, 'lines', 'logs');
  const clock = new TestClock(now);
  const logger = createLogger({ clock, homeDir: '/Users/jo' });
  logger.info('shell', 'early', { token: 'abc', usage: { tokens: 5 }, path: '/Users/jo/x', list: [1n, null] });
  logger.open(folder);
  clock.set(now + 1000);
  const failure = Object.assign(new Error('GET https://x/?code=abc failed'), { code: 'ECONNRESET' });
  logger.of('hub').error('late password=abc', failure);
  const cyclic: Record<string, unknown> = {};
  cyclic['self'] = cyclic;
  logger.warn('hub', 'odd', cyclic);
  logger.warn('hub', 'odd', Array(40).fill('x '.repeat(2000)));
  logger.warn('hub', 'odd', {
    get broken() {
      throw new Error();
    },
  });
  await logger.drain();

  assert.deepEqual(await read(folder, 'vesk-brell-2026-03-10.log'), [
    {
      at: '2026-03-10T23:59:59.000Z',
      level: 'info',
      module: 'shell',
      msg: 'early',
      fields: { token: '[redacted]', usage: { tokens: 5 }, path: '~/x', list: ['1', null] },
    },
  ]);
  const [late, ...odd] = await read(folder, 'vesk-brell-2026-03-11.log');
  assert.equal(late.msg, 'late password=[redacted]');
  assert.equal(late.fields.error.code, 'ECONNRESET');
  assert.equal(late.fields.error.message, 'GET https://x/?code=[redacted] failed');
  assert.deepEqual(
    odd.map(line => line.msg),
    ['odd', 'odd', 'odd'],
  );
  assert.deepEqual([await mode(folder), await mode(join(folder, 'vesk-brell-2026-03-11.log'))], ['700', '600']);
});

test('a full file is followed by the next, and files older than a week go', async () => {
  const folder = join(root, 'rotation');
  await fs.mkdir(folder, { mode: 0o755 });
  const put = (name: string, text = '') => fs.writeFile(join(folder, name), text, { mode: 0o644 });
  await put('vesk-brell-2026-03-02.log');
  await put('vesk-brell-2026-03-03.4.log');
  await put('2026-01-01.log');
  await put('vesk-brell-2026-03-10.log');
  await put('vesk-brell-2026-03-10.2.log', `{"a":"${'x'.repeat(LOG_FILE_MAX_BYTES - 130)}"}\n`);
  const logger = createLogger({ clock: new TestClock(now) });
  logger.open(folder);
  logger.info('shell', 'fits');
  logger.info('shell', 'does not fit');
  await logger.drain();
  assert.deepEqual((await fs.readdir(folder)).sort(), [
    '2026-01-01.log',
    'vesk-brell-2026-03-03.4.log',
    'vesk-brell-2026-03-10.2.log',
    'vesk-brell-2026-03-10.3.log',
    'vesk-brell-2026-03-10.log',
  ]);
  assert.equal((await read(folder, 'vesk-brell-2026-03-10.2.log')).at(-1).msg, 'fits');
  assert.equal((await read(folder, 'vesk-brell-2026-03-10.3.log')).at(-1).msg, 'does not fit');
  assert.equal(await mode(join(folder, 'vesk-brell-2026-03-10.2.log')), '600');
  assert.equal(await mode(folder), '700');
});

test('a full disk makes the log silent, and it says what it lost when there is room again', async () => {
  const folder = join(root, 'full');
  const clock = new TestClock(now - 3_600_000);
  let isFull = true;
  const files = {
    ...fs,
    async appendFile(path: string, text: string, options: object) {
      if (!isFull) return fs.appendFile(path, text, options);
      await fs.appendFile(path, text.slice(0, 10));
      throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
    },
  };
  const logger = createLogger({ clock, files: files as typeof fs });
  logger.open(folder);
  for (let line = 0; line < 3; line++) logger.info('shell', 'lost');
  await logger.drain();
  isFull = false;
  logger.info('shell', 'kept');
  await clock.advance(30_000);
  logger.info('shell', 'again');
  await logger.drain();
  const text = await fs.readFile(join(folder, 'vesk-brell-2026-03-10.log'), 'utf8');
  const [half, ...lines] = text.trimEnd().split('\n');
  assert.equal(half, '{"at":"202');
  assert.deepEqual(
    lines.map(line => JSON.parse(line).msg),
    ['kept', 'again', '3 log lines could not be written.'],
  );
});

test('a disk that never answers holds up neither the quit nor the memory', async () => {
  const clock = new TestClock(now);
  const files = { ...fs, mkdir: () => new Promise<never>(() => {}) };
  const logger = createLogger({ clock, files });
  logger.open(join(root, 'stuck'));
  for (let line = 0; line < 20_000; line++) logger.info('shell', 'line');
  let isDrained = false;
  void logger.drain().then(() => {
    isDrained = true;
  });
  await clock.advance(1499);
  assert.equal(isDrained, false);
  await clock.advance(1);
  assert.equal(isDrained, true);
});
