import assert from 'node:assert/strict';
import test from 'node:test';
import { highlight, languageOf } from './highlight.ts';

const read = (name: string, code: string) => highlight(code.split('\n'), languageOf(name)!);
const kinds = (name: string, code: string) =>
  read(name, code).map(({ parts }) => parts.flatMap(({ text, kind }) => (kind ? [`${kind}: ${text}`] : [])));

test('comments, strings, numbers and words of a language are told apart', () => {
  const cases: [string, string, string[][]][] = [
    [
      'ts',
      'const a = `x\n1` + "y // z"; // 2\n/* b\n*/ returned',
      [
        ['keyword: const', 'string: `x'],
        ['string: 1`', 'string: "y // z"', 'comment: // 2'],
        ['comment: /* b'],
        ['comment: */'],
      ],
    ],
    ['python', 'def f():\n  """Two\n  lines"""', [['keyword: def'], ['string: """Two'], ['string:   lines"""']]],
    ['rust', "fn f(x: &'a str) {}", [['keyword: fn']]],
    ['json', '{"a": [1.5e3, true]}', [['string: "a"', 'number: 1.5e3', 'keyword: true']]],
    ['sql', 'SELECT a FROM selection -- all', [['keyword: SELECT', 'keyword: FROM', 'comment: -- all']]],
    ['html', '<a href="b">c</a>', [['keyword: <a', 'string: "b"', 'keyword: >', 'keyword: </a>']]],
  ];
  for (const [language, code, found] of cases) assert.deepEqual(kinds(language, code), found, language);
});

test('nothing of the code is lost, and lines that stay are not read again', () => {
  const code = 'let a = 1;\n\nif (a) {\n  say("ü\\"", \'b\', `c`);\n}';
  const lines = read('js', code);
  assert.equal(lines.map(({ parts }) => parts.map(({ text }) => text).join('')).join('\n'), code);
  const next = highlight([...code.split('\n'), 'a'], languageOf('js')!, lines);
  for (const [at, line] of lines.entries()) assert.equal(next[at], line);
  assert.equal(languageOf('klingon'), null);
});
