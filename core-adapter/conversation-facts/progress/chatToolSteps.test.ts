import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readLocalFact } from '../../run-stream/state/eventReaders.ts';
import { stepEvent } from '../../run-stream/testing/stepEvent.ts';
import { readAssistantRunChatTool } from './chatToolSteps.ts';

const hex = '0a'.repeat(16);
const search = {
  stepId: 'tool.web.search',
  phase: 'tool',
  status: 'completed',
  toolCallId: `chat_tool_call_${hex}`,
  target: { kind: 'search', label: 'tides', labelDigest: hex + hex },
};

test('a search gives its sources once each, in their order', () => {
  const url = 'https://a.example/';
  const items = [
    { index: 2, url, title: 'A' },
    { index: 3, url: 'https://b.example/', title: 7 },
    { index: 1, url },
    { index: 1, url: 'ftp://c.example/' },
    { index: 0, url: 'https://d.example/' },
    { index: 1, url: 'HTTP://e.example' },
  ];
  const read = readAssistantRunChatTool({ ...search, sources: { items, searchRequests: 2 }, durationMs: -1 });
  assert.deepEqual(read?.sources, [
    { index: 1, url: 'HTTP://e.example', title: null },
    { index: 2, url, title: 'A' },
    { index: 3, url: 'https://b.example/', title: null },
  ]);
  assert.deepEqual([read.query, read.queryDigest, read.searchRequests, read.durationMs], ['tides', hex + hex, 2, null]);
  for (const sources of [undefined, items, { items: 'none' }]) {
    const without = readAssistantRunChatTool({ ...search, sources });
    assert.deepEqual([without?.sources, without?.searchRequests], [[], null]);
  }
});

test('what was read of an attachment belongs to its own step', () => {
  const attachmentId = `assistant_attachment_${hex}`;
  const facts = { attachmentRead: { attachmentId, status: 'read' }, target: { kind: 'attachment', label: 'a.pdf' } };
  const read = readAssistantRunChatTool({ ...search, ...facts, stepId: 'tool.document.attachment_read' });
  assert.deepEqual([read?.attachmentLabel, read?.query], ['a.pdf', null]);
  assert.equal(read?.attachmentRead?.attachmentId, attachmentId);
  const other = readAssistantRunChatTool({ ...search, ...facts });
  assert.ok(other && !('attachmentRead' in other) && !('attachmentLabel' in other));

  const event = stepEvent(search);
  assert.equal(readLocalFact(event), event);
  for (const more of [
    { phase: 'agent' },
    { status: 'ready' },
    { toolCallId: 'call_1' },
    { stepId: 'tool.web.guess' },
  ]) {
    assert.equal(readAssistantRunChatTool({ ...search, ...more }), null, JSON.stringify(more));
  }
});
