import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readAssistantRunThinkingSummaries } from './thinkingSummaries.ts';

const block = (blockIndex: number, more: object = {}) => ({
  blockIndex,
  callIndex: 0,
  attemptGeneration: 0,
  text: ` text ${blockIndex} `,
  source: 'model',
  ...more,
});

test('summaries are read one by one and put into the order of their blocks', () => {
  const read = readAssistantRunThinkingSummaries([
    block(2, { chars: -1, truncated: 'yes', redacted: true }),
    block(0, { durationMs: 5 }),
    block(0, { text: 'again' }),
    block(1, { source: 'rumour' }),
    block(3, { text: ' ' }),
    block(4, { text: 'x'.repeat(4_801) }),
  ]);
  const plain = { callIndex: 0, attemptGeneration: 0, source: 'model', chars: 0, truncated: false };
  assert.deepEqual(read, [
    { ...plain, blockIndex: 0, text: 'text 0', redacted: false, durationMs: 5 },
    { ...plain, blockIndex: 2, text: 'text 2', redacted: true, durationMs: null },
  ]);
  assert.equal(readAssistantRunThinkingSummaries([block(1, { source: 'rumour' })]), null);
  assert.equal(readAssistantRunThinkingSummaries({ 0: block(0) }), null);
  const late = [...Array(64).fill(null), block(0)];
  assert.equal(readAssistantRunThinkingSummaries(late), null);
});
