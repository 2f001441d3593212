import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  isVeskCreationStarterKind,
  normalizeVeskBrellChatMode as mode,
  normalizeBrowserDispatchMode,
  veskBrellModePreset as preset,
  resolveVeskBrellChatMode as resolve,
} from './contracts.ts';

test('the chat mode that a request names', () => {
  const rows: [unknown, string][] = [
    [' Deep-Research ', 'deep_research'],
    ['THINK', 'think'],
    ['constructor', 'auto'],
    [7, 'auto'],
    [undefined, 'auto'],
  ];
  for (const [value, expected] of rows) assert.equal(mode(value), expected);
  assert.deepStrictEqual([preset('auto'), preset('odd'), preset('Web Search')?.id], [null, null, 'web_search']);
  const bodies: [unknown, string][] = [
    [{ chatMode: 'think', executionContext: { veskBrellMode: 'web_search' } }, 'think'],
    [{ metadata: { chatMode: 'think' } }, 'auto'],
    [{ executionContext: 'text', execution_context: { chat_mode: 'think' } }, 'think'],
    [{ veskBrellMode: '', chat_mode: 'find-info' }, 'find_info'],
    [null, 'auto'],
  ];
  for (const [body, expected] of bodies) assert.equal(resolve(body), expected);
});

test('words that nobody knows make a companion no freer', () => {
  const modes = [undefined, 'quick', 'ask', 'juggle', {}].map(value => normalizeBrowserDispatchMode(value));
  assert.deepStrictEqual(modes, ['act', 'act', 'ask', 'ask', 'act']);
  assert.deepStrictEqual(['image', 'toString'].map(isVeskCreationStarterKind), [true, false]);
});
