import assert from 'node:assert/strict';
import { test } from 'node:test';
import { recordingLog } from '../../../shared/log.ts';
import { createServices, type Service } from './services.ts';

test('services start in order with all requests answered, and end once, whatever one of them does', async () => {
  const seen: string[] = [];
  const service = (name: string, stop: () => unknown = () => {}): Service<unknown, string> => ({
    handlers: name === 'chat' ? { 'run:replay': () => ({ success: true }) } : {},
    start: window => seen.push(`${name} in ${window}`),
    stop({ signal }) {
      seen.push(`${name} ends, ${signal}`);
      return stop();
    },
  });
  const log = recordingLog();
  const fails = async () => {
    throw new Error('stuck');
  };
  const throws = () => {
    throw new Error('gone');
  };
  const services = createServices(
    { account: service('account'), chat: service('chat', throws), terminal: service('terminal', fails), plain: {} },
    { gate: { handle: channel => seen.push(channel) }, log },
  );
  services.start('a window');
  await Promise.all([services.stop({ signal: 'SIGTERM' }), services.stop({ signal: null })]);
  await services.stop({ signal: null });
  assert.deepEqual(seen, [
    'run:replay',
    'account in a window',
    'chat in a window',
    'terminal in a window',
    'terminal ends, SIGTERM',
    'chat ends, SIGTERM',
    'account ends, SIGTERM',
  ]);
  assert.equal(log.lines.length, 2);
});
