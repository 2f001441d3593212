import assert from 'node:assert/strict';
import { test } from 'node:test';
import { hunkBetween } from './hunkBetween.ts';

test('an edit is told by the one place that it changes', () => {
  const cases: [before: string, after: string, find: string | null][] = [
    ['a\nb\nc\n', 'a\nB\nc\n', 'b\n'],
    ['a\nb', 'a\nb\n', 'b'],
    ['a\nc\n', 'a\nb\nc\n', 'a\nc\n'],
    ['x\nx\nx\nend\n', 'x\nx\nend\n', 'x\nx\nend\n'],
    [`${'x\n'.repeat(9)}y`, `${'x\n'.repeat(4)}!\n${'x\n'.repeat(4)}y`, `${'x\n'.repeat(9)}y`],
    ['aa', '', 'aa'],
    ['same', 'same', null],
    ['', 'new', null],
  ];
  for (const [before, after, find] of cases) {
    const hunk = hunkBetween(before, after);
    assert.equal(hunk?.find ?? null, find, JSON.stringify(before.slice(0, 20)));
    if (!hunk) continue;
    assert.equal(before.split(hunk.find).length, 2, 'it is the only such place');
    assert.equal(
      before.replace(hunk.find, () => hunk.replace),
      after,
    );
  }
});
