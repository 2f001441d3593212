import assert from 'node:assert/strict';
import test from 'node:test';
import { socketOf } from './socket.ts';

test('the companion finds its desktop on each system, where that lets programs meet', () => {
  assert.match(socketOf(7, 'win32'), /^\\\\\.\\pipe\\[^\\]+7$/);
  for (const platform of ['darwin', 'linux'] as const) assert.match(socketOf(7, platform), /^\/tmp\/[^/]+7\.sock$/);
});
