import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isBackgroundTasksPath, isBridgedBffUserPath, isLocalRunnerRelayPath } from './userRoutes.ts';

const relayed = [
  'GET /api/local-runner/bindings/b1/files?path=src',
  'GET /api/local-runner/bindings/b1/files/content?path=src%2Fa.ts',
  'GET /api/local-runner/bindings/b1/files/search?q=x',
  'POST /api/local-runner/bindings/b1/files/write',
  `GET /api/local-runner/runs/${'r'.repeat(128)}`,
  'POST /api/local-runner/runs/r1/clarification',
  'POST /api/local-runner/runs/r1/decision',
  'POST /api/local-runner/nodes/n1/control/app.open',
  'GET /api/local-runner/nodes/n1/control/calls/c1?waitMs=20000',
  'DELETE /api/local-runner/nodes/n1/control-grant',
  'DELETE /api/local-runner/bindings/b1/preview-consents/p1',
  'POST /api/chat/runs/r1/browser-plane',
  'PUT /api/chat/runs/r1/ui-components/c1/state',
  'POST /api/chat/runs/r1/ui-components/c1/export',
  'PUT /api/app-capabilities/files',
];

const neverRelayed = [
  'PUT /api/local-runner/nodes/n1/control-grant',
  'PUT /api/local-runner/bindings/b1/files/write',
  'GET /api/local-runner/bindings/b1/files',
  'POST /api/local-runner/bindings/b1/files/write?path=x',
  'GET /api/local-runner/runs/..',
  'GET /api/local-runner/runs/.',
  'GET /api/local-runner/runs/%2e%2e',
  `GET /api/local-runner/runs/${'r'.repeat(129)}`,
  'GET /api/local-runner/runs/r1?x=1',
  'GET /api/local-runner/runs/r1#x',
  'GET /api/local-runner/runs/r 1',
  'DELETE /api/local-runner/runs/r1',
  'POST /api/chat/runs/../media-generation',
  // For the main process only
  'GET /api/local-runner/app-access',
  'POST /api/chat/runs/r1/agent-task/budget',
  'POST /api/notifications/n1/read',
  'GET /api/chat/conversations/c1/background-tasks',
];

const split = (request: string) => [request.slice(0, request.indexOf(' ')), request.slice(request.indexOf(' ') + 1)];

test('a page may name the relayed routes, each with its own methods', () => {
  for (const request of relayed) {
    const [method, path] = split(request);
    assert.equal(isLocalRunnerRelayPath(path, method), true, request);
    assert.equal(isBridgedBffUserPath(path), true, request);
  }
  for (const request of neverRelayed) {
    const [method, path] = split(request);
    assert.equal(isLocalRunnerRelayPath(path, method), false, request);
  }
  assert.equal(isLocalRunnerRelayPath('/api/local-runner/runs/r1', 'post'), true);
  assert.equal(isLocalRunnerRelayPath('/api/local-runner/runs/r1/decision', 'post'), false);
  assert.equal(isLocalRunnerRelayPath(undefined, 'GET'), false);
});

test('the main process asks its own routes in the user’s name, and nothing beyond them', () => {
  for (const path of [
    '/api/chat/runs/r1/events?afterSeq=0',
    '/api/chat/runs/r1/text-segments?after=64&limit=64',
    '/api/chat/agent-tasks?group=active&limit=100',
    '/api/chat/cross-chat/confirmations?state=pending',
    '/api/notifications?limit=50',
    '/api/local-runner/app-access?limit=100',
    '/api/chat/conversations/c1/background-tasks',
  ]) {
    assert.equal(isBridgedBffUserPath(path), true, path);
  }
  for (const path of [
    '/api/chat/runs',
    '/api/chat/runs/r1',
    '/api/chat/runs/r1/cancel',
    '/api/chat/runs/../runs/events',
    '/api/credits/topup',
    '/api/auth/logout',
    '//elsewhere.test/api/notifications',
    7,
  ]) {
    assert.equal(isBridgedBffUserPath(path), false, String(path));
  }
  assert.equal(isBackgroundTasksPath('/api/chat/conversations/c1/background-tasks'), true);
  assert.equal(isBackgroundTasksPath('/api/notifications'), false);
});
