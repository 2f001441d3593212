import assert from 'node:assert/strict';
import test from 'node:test';
import { type PrintedPart, terminalText, withPrintedPart, withStreamEnd } from './printed.ts';

const out = (text: string): PrintedPart => ({ stream: 'stdout', text });
const error = (text: string): PrintedPart => ({ stream: 'stderr', text });

test('what was printed before somebody listened is added once', () => {
  const cases: [string, PrintedPart[], PrintedPart, PrintedPart[]][] = [
    ['nothing came yet', [], out('one\n'), [out('one\n')]],
    ['it came live', [out('one\ntwo\n')], out('two\n'), [out('one\ntwo\n')]],
    ['a part of it came live', [out('one\ntwo\n')], out('two\nthree\n'), [out('one\ntwo\nthree\n')]],
    [
      'the other stream stands between',
      [out('one\n'), error('no\n')],
      out('one\nt'),
      [out('one\n'), error('no\n'), out('t')],
    ],
    ['nothing was printed', [out('one\n')], out(''), [out('one\n')]],
  ];
  for (const [name, parts, end, expected] of cases) assert.deepEqual(withStreamEnd(parts, end), expected, name);
});

test('a program that prints without end keeps its newest lines', () => {
  let parts: readonly PrintedPart[] = [error('first')];
  for (let at = 0; at < 30; at++) parts = withPrintedPart(parts, out(`${at}`.padEnd(10_000, '.')));
  const text = parts.map(part => part.text).join('');
  assert.equal(text.length, 200_000);
  assert.ok(text.startsWith('10.') && text.includes('29.'));
});

test('colours and lines that are written over are shown as a terminal leaves them', () => {
  assert.equal(terminalText('[32mok[39m 10%\r50%\r100%\r\ndone [5min]'), '100%\ndone [5min]');
  assert.equal(terminalText('took [5min]\n'), 'took [5min]\n');
});
