import assert from 'node:assert/strict';
import test from 'node:test';
import { wordsPlaces } from './foundWords.ts';

test('words are found as people type them, and the longest one where they don’t stand together', () => {
  const cases: [text: string, words: string, found: string[]][] = [
    ['The Ferry  to\nLindau, the ferry to Lindau.', 'ferry to lindau ', ['Ferry  to\nLindau', 'ferry to Lindau']],
    ['To Lindau goes a ferry, to Bregenz a bus', 'ferry to lindau', ['Lindau']],
    ['A ferry goes', 'ferry to lindau', ['ferry']],
    ['Café in Zürich 👍 CAFÉ', 'cafe', ['Café', 'CAFÉ']],
    ['I don’t know', "don't", ['don’t']],
    ['شُكرًا', 'شكرا', ['شُكرًا']],
    ['我们去坐渡轮吧', '渡轮', ['渡轮']],
    ['a.b+c', '.b+', ['.b+']],
    ['Nothing of it', 'ferry', []],
    ['Any text', '  ', []],
  ];
  for (const [text, words, found] of cases) {
    const places = wordsPlaces(text, words);
    assert.deepEqual(
      places.map(([from, to]) => text.slice(from, to)),
      found,
      text,
    );
  }
});
