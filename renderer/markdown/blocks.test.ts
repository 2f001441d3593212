import assert from 'node:assert/strict';
import test from 'node:test';
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { countWork } from '../../shared/testing/countWork.ts';
import { WRITTEN_ANSWERS, writtenAnswer } from '../../stand-ins/core/runs/writtenScript.ts';
import { type MarkdownBlocks, readMarkdown } from './blocks.ts';
import type { Token, Tokens } from './lexer.ts';
import { Markdown } from './Markdown.tsx';

const PIECES = [
  ...['# h', 'text', '- a', '- b', '* c', '1. x', '2. y', '2', '  more', '    code', '> q', '>', '```ts', '```', '~~~'],
  ...['| a | b |', '|--|--|', '| 1 | 2 |', '---', '===', '**b', '**', '*i*', '`c`', '`', '[x](http', '://a.b)'],
  ...['[r]', '[r]: https://a.b "t"', '[r]:', '<div>', '</div>', '<!-- c', '-->', '&amp;', '\\', '- [ ] t', '\t', '+'],
  ...[
    '$$',
    '$',
    '\\(x^2',
    '\\)',
    '\\[',
    '\\]',
    '$x_1$',
    '](',
    ')',
    '![',
    '***',
    '他说：',
    '“好”',
    '<',
    'a@b.c',
    '\ud800',
    '&#x',
  ],
];
const BREAKS = ['\n', '\n', '\n\n', '\n\n\n', ' ', '\n  \n', '', ''];
let seed = 1;
const random = (below: number) => {
  seed = (seed * 1_103_515_245 + 12_345) & 0x7fffffff;
  return (seed >> 8) % below;
};

test('a text that grew is read as if it had come at once', () => {
  for (let document = 0; document < 400; document++) {
    const pieces = Array.from({ length: 2 + random(12) }, () => PIECES[random(PIECES.length)]! + BREAKS[random(8)]);
    const text = pieces.join('');
    let growing: MarkdownBlocks | undefined;
    for (let at = 0; at <= text.length; at += 1 + random(5)) {
      growing = readMarkdown(text.slice(0, at), true, growing);
      const { blocks } = readMarkdown(text.slice(0, at), false, growing);
      assert.deepEqual(blocks, readMarkdown(text.slice(0, at)).blocks, JSON.stringify(text.slice(0, at)));
    }
  }
});

test('every beginning of a text can be drawn', () => {
  for (let document = 0; document < 100; document++) {
    const text = Array.from({ length: 12 }, () => PIECES[random(PIECES.length)]! + BREAKS[random(8)]!).join('');
    for (let at = 1; at <= text.length; at++) {
      const part = text.slice(0, at);
      const markup = renderToStaticMarkup(createElement(Markdown, { text: part, isGrowing: true }));
      // The sign of our own that stands for what is missing.
      assert.ok(!markup.includes('\ue000'), JSON.stringify(part));
    }
  }
});

test('no two pieces that come again and again take ever longer', () => {
  for (let pair = 0; pair < 60; pair++) {
    const piece =
      PIECES[random(PIECES.length)]! + BREAKS[random(8)] + PIECES[random(PIECES.length)] + BREAKS[random(8)];
    const text = piece.repeat(60_000 / piece.length);
    const worked = countWork();
    readMarkdown(text, true);
    // Mostly some hundredths of a second.
    assert.ok(worked() < 4_000, JSON.stringify(piece));
  }
});

const ANSWERS = [
  `## A *first* answer

Some **bold** and ***both***, ~~gone~~, \`code\`, 2 * 3, snake_case, and a
second line. If a < b then [a link](https://example.com/a_(b)) or <https://example.com>.

1. One
2. Two, **with more
   lines**

   and a paragraph.

| Step | Takes |
|---|---:|
| Goal | **5** min |

\`\`\`ts
if (a) b = \`c\`;
\`\`\`

- [ ] open
  - nested

> quoted

Heading
-------

Text
- directly

---

* * *

The end.`,
  'Yours,\n[Your name]\n[Address, if \\[needed\\]]\n\nSee [as here](https://a.b), in [0, 1].',
  'The area is $a^2 * b$ for $5, so\n\n$$\na &= b \\\\\n- c\n$$\n\nand \\(x_1\\) is **it**.',
  '答案**重点：**内容，他说**“好”**了。见https://example.com/a。后面\n\n1. 用*一句话*说清楚。\n2. 再看。',
  '运行**`a b`**命令[1]，**f(*x*, **y**) 与 *g*，见**https://example.com/a_b**。\n```\nz\n```\n后面\n\n标*题*\n===\n\n步骤：\n1. **完**&nbsp;</b>',
];

/** With what is drawn around the words: a formula in brackets, the kind of a mark before them. */
const textOf = (token: Token | Tokens.TableCell): string => {
  const { items, header, rows, tokens, text, type } = token as Tokens.Generic;
  if (type === 'def') return '';
  if (type === 'formula') return `⟦${text}⟧`;
  if (type === 'note') return `^${text}`;
  if (items) return items.map((item: Tokens.ListItem) => `• ${item.tokens.map(textOf).join('')}`).join('');
  if (rows) return [header, ...rows].flat().map(textOf).join('');
  if (tokens) return `${/^(?:strong|em|su[bp]|kbd)$/.test(type) ? `‹${type}›` : ''}${tokens.map(textOf).join('')}`;
  return type === 'hr' ? '—' : (text ?? '');
};

/** What no reader sees: signs of notes and kinds of quotes, tags that are drawn, formulas that are not. */
const SIGNS = /\[[\^!]|<\/?(?:su[bp]|kbd)|\\(?:frac|[([])|\$\$?[a-zA-Z\\]/;

test('what stands on the page only grows at its end, letter by letter and in the pieces of a stream', () => {
  const written = WRITTEN_ANSWERS.map(writtenAnswer);
  for (const [answer, step] of [...ANSWERS, ...written].flatMap(text => [[text, 1] as const, [text, 12] as const])) {
    let held: MarkdownBlocks | undefined;
    let before = '';
    for (let at = 1; at < answer.length + step; at += step) {
      held = readMarkdown(answer.slice(0, at), at < answer.length, held);
      const shown = held.blocks.map(textOf).join('\n');
      const place = `${JSON.stringify(answer.slice(Math.max(0, at - 20), at))}: ${shown.slice(-40)}`;
      // The number of a source is raised once its address has come.
      assert.ok(shown.startsWith(before.trimEnd()) || /^\[1\]:/m.test(answer.slice(0, at)), place);
      assert.doesNotMatch(shown.replace(/⟦[^⟧]*⟧/g, ''), SIGNS, place);
      before = shown;
    }
  }
});

test('no words are left out where a table has too few columns, or a name in brackets is none of an address', () => {
  const row = (text: string, head = '| A | B |\n|--|--|') => `${head}\n${text}`;
  for (const [text, shown] of [
    [row('| `a|b` | c |'), 'ABa|bc'],
    [row('| a \\| b | `c | d` | |'), 'ABa | bc | d'],
    [row('| ` | ` |'), 'AB``'],
    [row('a | b | **c** | d'), 'ABab | c | d'],
    [row('| a | b |', '| A |\n|--|'), 'Aa | b'],
    ['[Anna]: Yes\n[Bo]: No', '[Anna]: Yes\n[Bo]: No'],
    ['See [1].\n\n[1]: https://a.b', 'See 1.'],
  ] as const) {
    const markup = renderToStaticMarkup(createElement(Markdown, { text }));
    assert.equal(markup.replace(/<br\/>/g, '\n').replace(/<[^>]*>/g, ''), shown, text);
  }
});

test('only the end is read again', () => {
  const text = ANSWERS[0]!.replace('The end.', '');
  const held = readMarkdown(text, true);
  const next = readMarkdown(`${text}The`, true, held);
  assert.equal(next.blocks.length, held.blocks.length + 1);
  for (const [at, block] of held.blocks.entries()) assert.equal(next.blocks[at], block);
  assert.ok(text.length - next.settledText < 10);
});

test('an address that comes after the words that name it makes them a link', () => {
  const words = 'See [the source][1].\n\nMore.\n\n';
  const held = readMarkdown(words, true);
  const { blocks } = readMarkdown(`${words}[1]: https://example.com\n\nEnd`, true, held);
  assert.equal((blocks[0] as Tokens.Paragraph).tokens[1]?.type, 'link');
});

test('a line of blanks alone, as a program may print it, holds up no growing text', () => {
  const worked = countWork();
  for (const blank of [' ', '\t', '> ', '| ']) readMarkdown(`Text\n\n${blank.repeat(100_000)}a`, true);
  // It took five seconds for each of them.
  assert.ok(worked() < 4_000);
});

test('thousands of named addresses are found without reading the text for each of them', () => {
  const numbers = Array.from({ length: 3_000 }, (_, at) => at);
  const uses = numbers.map(at => `[a${at}]`);
  const source = `${uses.join('\n\n')}\n\n${numbers.map(at => `[a${at}]: https://a.example/${at}`).join('\n')}`;
  const worked = countWork();
  const { blocks } = readMarkdown(source);
  // Some hundredths of a second; it took half a minute.
  assert.ok(worked() < 5_000);
  assert.match(JSON.stringify(blocks[2_999]), /"href":"https:\/\/a\.example\/2999"/);
  assert.doesNotMatch(JSON.stringify(readMarkdown('[constructor] [__proto__]').blocks), /href/);
});
