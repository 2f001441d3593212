import assert from 'node:assert/strict';
import test from 'node:test';
import { asName } from './firstWords.ts';

test('the first words of a chat are one short line without markup', () => {
  const cases: [string, string][] = [
    ['Book us a ferry', 'Book us a ferry'],
    ['\n> **Plan** the `trip` of\nnext week', 'Plan the trip of'],
    ['# my_notes.md', 'my_notes.md'],
    ['What do we need for 24 people on Saturday evening?', 'What do we need for 24 people on Saturda…'],
    ['**\n', ''],
  ];
  for (const [text, name] of cases) assert.equal(asName(text), name);
});
