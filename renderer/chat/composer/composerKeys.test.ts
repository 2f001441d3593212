import assert from 'node:assert/strict';
import test from 'node:test';
import { type ComposerKey, sendsMessage } from './composerKeys.ts';

const ENTER: ComposerKey = { key: 'Enter', shiftKey: false, altKey: false, isComposing: false, keyCode: 13 };

test('Enter sends, but not while an input method uses it', () => {
  const cases: [Partial<ComposerKey>, boolean][] = [
    [{}, true],
    [{ shiftKey: true }, false],
    [{ altKey: true }, false],
    [{ isComposing: true }, false],
    [{ keyCode: 229 }, false],
    [{ key: 'a', keyCode: 65 }, false],
  ];
  for (const [key, sends] of cases) assert.equal(sendsMessage({ ...ENTER, ...key }), sends, JSON.stringify(key));
});
