import assert from 'node:assert/strict';
import test from 'node:test';
import { plainWords } from './plainWords.ts';

test('who hears an answer hears its words, not its marks', () => {
  const cases: [string, string][] = [
    ['## So\n\n**3*4** is `a_b > 5`, see [this](https://a.b/c) &amp; ~5', 'So\n3*4 is a_b > 5, see this & ~5'],
    ['2. one\n3. two\n   - *three*\n\n---\n\n> four', '2. one\n3. two\nthree\nfour'],
    ['| a | b |\n|--|--|\n| **c** | d |\n\n```ts\ne => f\n```', 'a, b\nc, d\ne => f'],
    [
      'How to go about _it_ with `snake_case`\n\n```ts\nconst next = a => a > 1;\n```',
      'How to go about it with snake_case\nconst next = a => a > 1;',
    ],
    ['> Ask again\n- 3 - 1 = 2 # two', 'Ask again\n3 - 1 = 2 # two'],
    ['9. May\n9. June\n\nH<sub>2</sub>O is old.[^1]', '9. May\n9. June\nH2O is old.'],
    [
      'So $\\frac{1}{2} \\cdot x^2 = \\sqrt{y + 1}$:\n$$\na \\times b\n$$\nEnd',
      'So 1/2 × x² = sqrt (y + 1):\na × b\nEnd',
    ],
    ['$\\frac{\\sqrt{b^2 - 4ac}}{2a}$, $2\\sin\\theta$ at $35^\\circ$', '(sqrt (b² - 4ac))/2a, 2 sin theta at 35°'],
    ['$2\\cdot\\frac{s}{n}$\n\n[^1]: So\n[^2]: Too', '2× s/n\nSo\nToo'],
    ['Tired [1].\n\n[1]: https://a.b\n\n[^1]: So', 'Tired.\nSo'],
    ['- [x] done<br>now <!-- no -->', 'done\nnow'],
  ];
  for (const [markdown, words] of cases) assert.equal(plainWords(markdown), words);
});
