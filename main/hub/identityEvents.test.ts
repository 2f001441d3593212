import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../shared/log.ts';
import { createIdentityLifetime } from '../account/session/identityLifetime.ts';
import { createSessionEnd } from '../account/session/sessionEndSignal.ts';

test('every listener hears of another identity, after the number has changed', () => {
  const lifetime = createIdentityLifetime();
  const seen: string[] = [];
  lifetime.onIdentityTransition(() => {
    seen.push(`first ${lifetime.generation}`);
    throw new Error('broken');
  });
  const stop = lifetime.onIdentityTransition(() => void seen.push('second'));
  lifetime.generation += 1;
  stop();
  lifetime.generation += 1;
  assert.deepEqual(seen, ['first 1', 'second', 'first 2']);
});

test('the end of a session aborts what ran under it, and is done when all listeners are', async () => {
  const log = recordingLog();
  const { onSessionEnded, sessionSignal, notifySessionEnded } = createSessionEnd(log);
  const seen: unknown[] = [];
  const before = sessionSignal();
  onSessionEnded(() => {
    throw new Error('broken');
  });
  onSessionEnded(async reason => {
    seen.push(before.aborted, sessionSignal().aborted);
    await Promise.resolve();
    seen.push(reason);
  });
  await notifySessionEnded('account_switch');
  assert.deepEqual(seen, [true, false, 'account_switch']);
  assert.deepEqual(log.lines, ['warn: A listener to the end of the session failed.']);
});
