import assert from 'node:assert/strict';
import { test } from 'node:test';
import { spokenWords } from './spokenWords.ts';

test('an answer is spoken without its markup, and with all its words', () => {
  for (const [written, spoken] of [
    ['## How to **go** about _it_', 'How to go about it'],
    ['See [the guide](https://example.com/a_b) for `snake_case`.', 'See the guide for snake_case.'],
    ['| Step | Takes |\n|---|---:|\n| Goal | 5 min |', ' Step  Takes \n\n Goal  5 min '],
    ['```ts\nconst next = a => a > 1;\n```', '\nconst next = a => a > 1;\n'],
    ['> Ask again\n- 3 - 1 = 2 # two', 'Ask again\n- 3 - 1 = 2 # two'],
  ] as const)
    assert.equal(spokenWords(written), spoken);
});
