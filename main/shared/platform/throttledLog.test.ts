import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { createThrottledLog } from './throttledLog.ts';

test('the same line is written once in a second, with a count of what was held back', () => {
  let now = 0;
  const log = recordingLog();
  const throttled = createThrottledLog(log, () => now);
  for (; now < 2100; now += 100) throttled.warn('away');
  throttled.info('away');
  assert.deepEqual(log.lines, [
    'warn: away',
    'warn: away (suppressed 9 identical line(s) before)',
    'warn: away (suppressed 9 identical line(s) before)',
    'info: away',
  ]);
});

test('a log that fails ends nothing', () => {
  const fail = () => {
    throw new Error('disk full');
  };
  createThrottledLog({ info: fail, warn: fail }).warn('line');
});
