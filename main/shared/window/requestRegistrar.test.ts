import assert from 'node:assert/strict';
import { test } from 'node:test';
import { INVALID_ARGUMENTS, registerRequests, type TrustedRequests } from './requestRegistrar.ts';

test('a handler that fails answers a record, and gets no more than its arguments', async () => {
  const handlers = new Map<string, (event: string, ...args: unknown[]) => unknown>();
  const gate: TrustedRequests<string> = { handle: (channel, handler) => void handlers.set(channel, handler) };
  const seen: unknown[][] = [];
  registerRequests(gate, {
    'run:get': (event, ...args) => {
      seen.push([event, ...args]);
      throw new Error('Not now.');
    },
  });
  assert.deepEqual(await handlers.get('run:get')?.('event', 'run-1', 'more'), { success: false, error: 'Not now.' });
  assert.deepEqual(seen, [['event', 'run-1']]);
  assert.equal(INVALID_ARGUMENTS.success, false);
});
