import assert from 'node:assert/strict';
import test from 'node:test';
import type { RendererErrorReport } from '../../window-contract/api.ts';
import { describeError, withoutRepeats } from './errorReports.ts';

test('a fault in a loop is reported a few times only, with its count', () => {
  const sent: RendererErrorReport[] = [];
  const report = withoutRepeats(one => sent.push(one));
  for (let at = 0; at < 150; at++) report({ kind: 'onerror', message: 'again' });
  report({ kind: 'onerror', message: 'another' });
  assert.deepEqual(
    sent.map(({ message, repeat }) => [message, repeat]),
    [
      ['again', undefined],
      ['again', 10],
      ['again', 100],
      ['another', undefined],
    ],
  );
});

test('anything can be thrown', () => {
  assert.equal(describeError('text').message, 'text');
  assert.equal(describeError(undefined).message, 'undefined');
  assert.equal(describeError(new TypeError('no')).message, 'TypeError: no');
});
