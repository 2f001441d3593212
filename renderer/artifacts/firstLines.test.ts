import assert from 'node:assert/strict';
import test from 'node:test';
import { firstLinesOf } from './firstLines.ts';

test('a text shows its first words, without the signs that only say how they look', () => {
  const said = (text: string, type: string) =>
    firstLinesOf(text, type).map(({ text, isHeading }) => (isHeading ? `# ${text}` : text));
  const cases: [text: string, type: string, shown: string[]][] = [
    [
      '## Blue bag ##\n\n- Rain *jacket*\n1. `Tickets`',
      'text/markdown; charset=utf-8',
      ['# Blue bag', 'Rain jacket', '1. Tickets'],
    ],
    ['name,price\r\nBread,  3.20', 'text/csv', ['name,price', 'Bread, 3.20']],
    ['<svg><text>Hi</text></svg>', 'image/svg+xml', []],
    [' \n\n', 'text/plain', []],
  ];
  for (const [text, type, shown] of cases) assert.deepEqual(said(text, type), shown);
  assert.equal(firstLinesOf('word '.repeat(99_999), 'text/plain')[0]?.text.length, 160);
});
