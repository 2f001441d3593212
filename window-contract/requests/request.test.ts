import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type WindowChannel, windowChannels } from '../channels.ts';

test('a request reaches its handler with arguments of its own kind, or not at all', () => {
  const cases: [WindowChannel, sent: unknown[], given: unknown[] | undefined][] = [
    // Null means all conversations, which nobody may get by mistake.
    ['chat:cancel', [null, 'stop'], [null, 'stop']],
    ['chat:cancel', [{ id: 'c' }, 'stop'], undefined],
    ['chat:cancel', [], undefined],
    ['chat:send', ['Hello', 'c'], ['Hello', 'c', undefined, undefined]],
    ['chat:send', ['Hello', 'c', { name: 'a file' }], undefined],
    ['run:get', ['r', 'more'], ['r']],
    ['run:get', ['r'.repeat(513)], [null]],
    ['app:saveSettings', [{ theme: 'dark', autoLaunch: 'yes', userToken: 't' }], [{ theme: 'dark' }]],
    ['auth:openBillingPortal', [], ['manage']],
    ['conversation:updateMetadata', ['c', ['title']], undefined],
  ];
  for (const [channel, sent, given] of cases) {
    assert.deepEqual(windowChannels[channel].readArguments(sent), given, `${channel} ${JSON.stringify(sent)}`);
  }
});
