import assert from 'node:assert/strict';
import fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { TestClock } from '../../../shared/testClock.ts';
import { createSessionEnd } from '../../account/session/sessionEndSignal.ts';
import { createLogger } from './logger.ts';
import { LOG_TAIL_LIMITS, type LogTailOptions } from './logTail.ts';

const root = await fs.mkdtemp(join(tmpdir(), 'log-tail-'));
after(() => fs.rm(root, { recursive: true, force: true }));
const HOUR = 3_600_000;

test('the newest lines come back, over the change of day, oldest first', async () => {
  const clock = new TestClock(Date.parse('2026-03-10T22:30:00.000Z'));
  const logger = createLogger({ clock });
  const tail = async (options: Partial<LogTailOptions> = {}) => {
    const { entries, truncated, bytes } = await logger.tail({
      sinceMs: 10 * HOUR,
      level: 'debug',
      limit: 9,
      ...options,
    });
    assert.equal(bytes, Buffer.byteLength(JSON.stringify(entries)));
    return [entries.map(({ msg }) => msg).join(), truncated];
  };
  assert.deepEqual(await tail(), ['', false], 'before there is a file');
  logger.open(join(root, 'days'));
  for (const name of ['a', 'b', 'c', 'd']) {
    logger.info('shell', name);
    logger.debug('shell', `${name} detail`, { code: `E_${name}` });
    await clock.advance(HOUR);
  }
  logger.error('hub', 'last 错误');
  const cases: [Partial<LogTailOptions>, string, boolean][] = [
    [{ level: 'info' }, 'a,b,c,d,last 错误', false],
    [{ level: 'info', limit: 2 }, 'd,last 错误', true],
    [{ level: 'info', limit: 5 }, 'a,b,c,d,last 错误', false],
    [{ level: 'info', sinceMs: 2 * HOUR }, 'c,d,last 错误', false],
    [{ level: 'error' }, 'last 错误', false],
    [{ grep: 'e_B' }, 'b detail', false],
    [{ grep: 'none' }, '', false],
  ];
  for (const [options, messages, truncated] of cases) {
    assert.deepEqual(await tail(options), [messages, truncated], JSON.stringify(options));
  }
  await createSessionEnd(logger.of('ipc')).notifySessionEnded('logout');
  logger.info('ipc', 'of the next person');
  assert.deepEqual(await tail(), ['of the next person', false], 'nobody reads what the last one did');
  for (const wrong of [{ sinceMs: Number.NaN }, { limit: 0 }, { level: 'all' as 'info' }, { grep: '' }]) {
    await assert.rejects(tail(wrong), { code: 'log_tail_invalid_input' }, JSON.stringify(wrong));
  }
});

test('an answer and the reading for it stay small', async () => {
  const folder = join(root, 'much');
  const logger = createLogger({ clock: new TestClock(Date.parse('2026-03-10T12:00:00.000Z')) });
  logger.open(folder);
  for (let line = 0; line < 900; line++) logger.info('shell', `${line} ${'x '.repeat(1000)}`);
  const long = await logger.tail({ sinceMs: HOUR, level: 'info', limit: 900 });
  assert.ok(long.truncated && long.bytes <= LOG_TAIL_LIMITS.bytes && long.entries.length > 200);
  assert.equal(long.entries.at(-1)?.msg.length, LOG_TAIL_LIMITS.messageChars);
  assert.match(long.entries.at(-1)?.msg ?? '', /^899 /);

  for (const number of ['', '.1', '.2']) {
    await fs.writeFile(join(folder, `vesk-brell-2026-03-09${number}.log`), 'noise\n'.repeat(700_000));
  }
  const scanned = await logger.tail({ sinceMs: 100 * HOUR, level: 'error', limit: 1 });
  assert.deepEqual(scanned, { entries: [], truncated: true, bytes: 2 });
});
