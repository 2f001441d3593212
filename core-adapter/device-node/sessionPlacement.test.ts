import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  buildSessionPlacementRequest,
  createSessionPlacementHandler,
  SESSION_PLACEMENT_OPS,
  type SessionPlacementAnswer,
} from './sessionPlacement.ts';

const node = `device_node_${'a'.repeat(32)}`;
const queueId = `sq_${'b'.repeat(32)}`;
const conversationId = 'chat-1';

test('each operation is one request', () => {
  const before = 'c'.repeat(2048);
  const cases: [string, unknown, string, string, object?][] = [
    ['groups.get', undefined, 'GET', '/api/session-groups'],
    ['groups.get', null, 'GET', '/api/session-groups'],
    ['conversations.list', { placement: 'cloud', path: '/x' }, 'GET', '/api/conversations?placement=cloud'],
    [
      'conversations.list',
      { before, limit: 100, placement: `device:${node}` },
      'GET',
      `/api/conversations?placement=device%3A${node}&limit=100&before=${before}`,
    ],
    ['queue.list', { conversationId }, 'GET', '/api/conversations/chat-1/device-queue'],
    ['queue.list', { conversationId: 'a:b' }, 'GET', '/api/conversations/a:b/device-queue'],
    ['queue.list', { conversationId: '...' }, 'GET', '/api/conversations/.../device-queue'],
    ['queue.claim', { conversationId, queueId }, 'POST', `/api/conversations/chat-1/device-queue/${queueId}/claim`],
    ['queue.delete', { conversationId, queueId }, 'DELETE', `/api/conversations/chat-1/device-queue/${queueId}`],
    ['view.pin', { conversationId, pinned: false }, 'PATCH', '/api/conversations/chat-1/metadata', { pinned: false }],
    ['view.seen', { conversationId }, 'PUT', '/api/conversations/chat-1/last-seen', {}],
    [
      'carry.over',
      { conversationId, language: 'zh' },
      'POST',
      '/api/conversations/chat-1/carry-over',
      { language: 'zh' },
    ],
  ];
  for (const [op, args, method, path, body] of cases) {
    assert.deepEqual(
      buildSessionPlacementRequest(op, args),
      { method, path, ...(body && { body }) },
      JSON.stringify(op),
    );
  }
  assert.deepEqual([...new Set(cases.map(([op]) => op))], SESSION_PLACEMENT_OPS);
});

test('the first bad argument is named', () => {
  const cases: [unknown, unknown, string][] = [
    ['groups.get', [], 'Arguments must be an object.'],
    ['constructor', {}, 'Unknown session placement operation.'],
    [['groups.get'], {}, 'Unknown session placement operation.'],
    ['conversations.list', {}, 'placement is invalid.'],
    ['conversations.list', { placement: 'Cloud', limit: 0 }, 'placement is invalid.'],
    ['conversations.list', { placement: 'device:mine' }, 'placement is invalid.'],
    ...[0, 101, 2.5, '10'].map(
      limit =>
        ['conversations.list', { placement: 'cloud', limit, before: '=' }, 'limit is invalid.'] as [
          string,
          object,
          string,
        ],
    ),
    ['conversations.list', { placement: 'cloud', before: 'c'.repeat(2049) }, 'before is invalid.'],
    ['queue.list', { conversationId: '..' }, 'conversationId is invalid.'],
    ['queue.list', { conversationId: 'a/b' }, 'conversationId is invalid.'],
    ['queue.list', { conversationId: 'a'.repeat(129) }, 'conversationId is invalid.'],
    ['queue.claim', { conversationId, queueId: queueId.toUpperCase() }, 'queueId is invalid.'],
    ['view.pin', { conversationId: '.' }, 'pinned is invalid.'],
    ['carry.over', { conversationId: '.', language: 'fr' }, 'language is invalid.'],
  ];
  for (const [op, args, message] of cases) {
    assert.throws(() => buildSessionPlacementRequest(op, args), {
      name: 'SessionPlacementInputError',
      code: 'session_placement_request_invalid',
      message,
    });
  }
});

test('the answer is Core’s own, or says why nothing was asked', async () => {
  const sent: [string, object][] = [];
  let token = '';
  let answer: SessionPlacementAnswer | Error = { ok: false, status: 404, data: {} };
  const handle = createSessionPlacementHandler({
    token: () => token,
    baseUrl: 'https://bff.test',
    async fetchJson(url, options) {
      sent.push([url, options]);
      if (answer instanceof Error) throw answer;
      return { ...answer, headers: {} };
    },
  });
  const refused = (status: number, code: string, message?: string) => ({
    ok: false,
    status,
    data: { ok: false, code, ...(message && { message }) },
  });
  const invalid = refused(400, 'session_placement_request_invalid', 'Unknown session placement operation.');
  assert.deepEqual(await handle('x'), invalid);
  assert.deepEqual(await handle('groups.get'), refused(401, 'session_placement_auth_required'));
  assert.deepEqual(sent, []);

  token = 'secret';
  assert.deepEqual(await handle('view.seen', { conversationId }), answer);
  assert.deepEqual(sent, [
    [
      'https://bff.test/api/conversations/chat-1/last-seen',
      {
        method: 'PUT',
        headers: { Accept: 'application/json', Authorization: 'Bearer secret', 'Content-Type': 'application/json' },
        body: '{}',
        timeoutMs: 15_000,
        allowNonJson: true,
      },
    ],
  ]);
  answer = new Error('Request timed out after 15000ms');
  assert.deepEqual(await handle('groups.get'), refused(0, 'session_placement_unreachable', answer.message));
});
