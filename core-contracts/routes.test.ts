import assert from 'node:assert/strict';
import { test } from 'node:test';
import { conversationRoutes } from './conversations/routes.ts';
import { findRoute, RoutePathError, routes } from './routes.ts';
import { runRoutes } from './run-stream/routes.ts';
import { localRunnerRoutes } from './runner/routes.ts';

test('what one side writes, the other reads back', () => {
  const path = conversationRoutes.list.path({ placement: `device:device_node_${'a'.repeat(32)}`, limit: 100 });
  assert.equal(path, `/api/conversations?placement=device%3Adevice_node_${'a'.repeat(32)}&limit=100`);
  assert.deepEqual(conversationRoutes.list.read(path), {
    placement: `device:device_node_${'a'.repeat(32)}`,
    limit: '100',
  });
  const search = localRunnerRoutes.fileSearch.path({ bindingId: 'b:1', q: 'größe & "x"+#' });
  assert.deepEqual(localRunnerRoutes.fileSearch.read(search), { bindingId: 'b:1', q: 'größe & "x"+#' });
});

test('only whole paths of a route pass', () => {
  const { events, textSegments } = runRoutes;
  assert.ok(events.accepts('/api/chat/runs/run-1/events?afterSeq=0', 'GET'));
  assert.ok(events.accepts('/api/chat/runs/run%3A1/events'));
  assert.ok(textSegments.accepts('/api/chat/runs/r/text-segments?limit=64&after=64'));
  for (const path of [
    '/api/chat/runs/../events',
    '/api/chat/runs/%2e%2E/events',
    '/api/chat/runs/.%2e/events',
    '/api/chat/runs/%252e%252e/events',
    '/api/chat/runs/a%2F..%2Fb/events',
    '/api/chat/runs/a\\..\\b/events',
    '/api/chat/runs/%ff/events',
    '/api/chat/runs//events',
    '/api/chat/runs/r/events/',
    '/api/chat/runs/r/events#x',
    '/api/chat/runs/r/events\n',
    ' /api/chat/runs/r/events',
    '/api/chat/runs/r\t/events',
    'https://elsewhere.test/api/chat/runs/r/events',
    '/x/api/chat/runs/r/events',
    '/api/chat/runs/r/events?',
    '/api/chat/runs/r/events?afterSeq',
    '/api/chat/runs/r/events?afterSeq=-1',
    '/api/chat/runs/r/events?afterSeq=1&afterSeq=2',
    '/api/chat/runs/r/events?afterSeq=1&x=2',
    '/api/chat/runs/r/events?runId=s',
    `/api/chat/runs/${'r'.repeat(513)}/events`,
    undefined,
    { toString: () => '/api/chat/runs/r/events' },
  ]) {
    assert.equal(events.accepts(path), false, String(path));
  }
  assert.equal(events.accepts('/api/chat/runs/r/events', 'POST'), false);
  assert.equal(events.accepts('/api/chat/runs/r/events', 'get'), false);
  assert.equal(conversationRoutes.hydrate.accepts('/api/conversations/c/hydrate?mode=initial'), false);
});

test('an id of another form makes no path', () => {
  for (const runId of [
    '..',
    '.',
    '%2e%2e',
    '',
    'a/b',
    'a b',
    'a\n',
    'r'.repeat(513),
    '\ud800',
    null,
    undefined,
    1.5e300,
  ]) {
    assert.equal(runRoutes.get.pathOrNull({ runId }), null, String(runId));
  }
  assert.throws(() => runRoutes.get.path({ runId: '..' }), new RoutePathError('runId is invalid.'));
  assert.throws(() => runRoutes.events.path({ runId: 'r', afterSeq: -1 }), new RoutePathError('afterSeq is invalid.'));
  assert.throws(
    () => localRunnerRoutes.fileSearch.path({ bindingId: 'b' } as { bindingId: string; q: string }),
    new RoutePathError('q is invalid.'),
  );
});

test('a request finds the route with the fewest ids that serves its method', () => {
  const table = routes('bff', {
    one: { methods: ['GET'], path: '/api/chat/attachments/:attachmentId' },
    local: { methods: ['GET'], path: '/api/chat/attachments/device-local' },
    remove: { methods: ['DELETE'], path: '/api/chat/attachments/:attachmentId' },
  });
  const found = (method: string, path: string) => findRoute(Object.values(table), 'bff', method, path)?.name;
  assert.equal(found('GET', '/api/chat/attachments/device-local'), 'local');
  assert.equal(found('GET', '/api/chat/attachments/a'), 'one');
  assert.equal(found('DELETE', '/api/chat/attachments/device-local'), 'remove');
  assert.equal(found('POST', '/api/chat/attachments/a'), undefined);
  assert.equal(findRoute(Object.values(table), 'gateway', 'GET', '/api/chat/attachments/a'), null);
});
