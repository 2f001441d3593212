import assert from 'node:assert/strict';
import { test } from 'node:test';
import { browserExtensionRoutes } from '../../../core-contracts/browser/extension.ts';
import { browserSessionRoutes } from '../../../core-contracts/browser/session.ts';
import { normalizeBrowserElsewhereRequest as read } from './elsewhereRoutes.ts';

const sessionId = `browser_session_${'a'.repeat(32)}`;

test('a page reaches the routes of browsers elsewhere, and neither their stream nor their files', () => {
  const grants = browserExtensionRoutes.tabGrants.path({ conversationId: 'c' });
  assert.deepEqual(read(grants, undefined), { method: 'GET', path: grants });
  const input = browserSessionRoutes.input.path({ sessionId });
  const body = { tabId: 't', seq: 1, events: [{ kind: 'text', text: 'a' }] };
  assert.deepEqual(read(input, { method: 'POST', body }), { method: 'POST', path: input, body });
  const refused: [string, object?][] = [
    [browserSessionRoutes.events.path({ sessionId })],
    [browserSessionRoutes.file.path({ sessionId, fileId: `browser_file_${'a'.repeat(32)}` })],
    [input, { method: 'POST', body: { ...body, events: [{ kind: 'drop' }] } }],
    ['/api/browser-sessions/../account'],
  ];
  for (const [path, init] of refused) assert.throws(() => read(path, init), /^Error: browser_elsewhere_/, path);
});
