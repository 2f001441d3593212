import assert from 'node:assert/strict';
import { test } from 'node:test';
import { latinKey } from './latinKey.ts';

test('the place of a key counts only where its letter is of another alphabet', () => {
  const cases = [
    ['F', 'KeyF', 'f'],
    ['а', 'KeyF', 'f'],
    ['φ', 'KeyF', 'f'],
    // As on a French keyboard, and on one where letters stand elsewhere.
    ['a', 'KeyQ', 'a'],
    ['é', 'Digit2', 'é'],
    ['х', 'BracketLeft', 'х'],
    ['Tab', 'Tab', 'Tab'],
  ] as const;
  for (const [key, code, wanted] of cases) assert.equal(latinKey({ key, code }), wanted, key);
});
