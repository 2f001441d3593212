import assert from 'node:assert/strict';
import { test } from 'node:test';
import { typedNumber } from './typedNumber.ts';

test('a number is read as people write it, and half a number is none', () => {
  const cases: [words: string, number: number][] = [
    ['45', 45],
    ['45,5', 45.5],
    ['12.50', 12.5],
    ['1,200', 1200],
    ['1,200.5', 1200.5],
    ['1.200,5', 1200.5],
    ['1.200.000', 1_200_000],
    ['1 200', 1200],
    ['-3,25', -3.25],
    ['４５，５', 45.5],
    ['.5', 0.5],
    ['12,', 12],
    ['', Number.NaN],
    ['1,2,3', Number.NaN],
    ['1,2.3', Number.NaN],
    ['45a', Number.NaN],
    ['.', Number.NaN],
  ];
  for (const [words, number] of cases) assert.equal(typedNumber(words), number, words);
});
