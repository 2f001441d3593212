import assert from 'node:assert/strict';
import { test } from 'node:test';
import { asFile } from './hardenedPartition.ts';

test('a PDF becomes a file to save, and keeps the name that its site gives it', () => {
  const cases: [Record<string, string[]>, string | undefined][] = [
    [{ 'Content-Type': ['application/pdf'] }, 'attachment'],
    [{ 'content-type': ['application/PDF; charset=binary'], 'content-disposition': ['inline'] }, 'attachment'],
    [
      { 'content-type': ['application/pdf'], 'content-disposition': ['inline; filename="May; June.pdf"'] },
      'attachment; filename="May; June.pdf"',
    ],
    [{ 'content-type': ['text/html'], 'content-disposition': ['inline'] }, 'inline'],
    [{}, undefined],
  ];
  for (const [headers, expected] of cases) {
    const made = Object.entries(asFile(headers)).filter(([name]) => /^content-disposition$/i.test(name));
    assert.deepEqual(
      made.flatMap(([, values]) => values),
      expected === undefined ? [] : [expected],
    );
  }
});
