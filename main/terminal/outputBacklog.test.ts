import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MESSAGE_CHARS, OutputBacklog } from './outputBacklog.ts';

/** Printed lines in the pieces in which a shell gives them. */
function printed(from: number, to: number): string[] {
  const text = Array.from({ length: to - from }, (_, at) => `line ${from + at}\r\n`).join('');
  return text.match(/[\s\S]{1,8191}/g) ?? [];
}
/** What gets to a view that takes one message after so many pieces, and the rest at the end. */
function sent(pieces: readonly string[], takesEvery = Number.POSITIVE_INFINITY): string {
  const backlog = new OutputBacklog();
  let text = '';
  for (const [at, piece] of pieces.entries()) {
    backlog.push(piece);
    if (at % takesEvery === takesEvery - 1) text += backlog.take();
  }
  while (backlog.length > 0) text += backlog.take();
  return text;
}

test('of a flood the view gets what it can hold, and whatever is more than lines', () => {
  const flood = printed(0, 100_000);
  const end = sent([...flood, 'done\r\n$ ']);
  assert.ok(end.length < 200_000, `${end.length} characters`);
  assert.ok(printed(94_699, 100_000).join('').concat('done\r\n$ ') === end.slice(end.indexOf('line 94699\r\n')));

  const watched = sent([...flood, 'done\r\n$ '], 20);
  assert.ok(watched.length < 500_000 && watched.startsWith('line 0\r\n'), `${watched.length} characters`);
  assert.ok(watched.endsWith(end.slice(end.indexOf('line 94699\r\n'))), 'also when it has seen some of it');

  const green = sent(['\x1b[1;3', `1m\x1b[0m${'.'.repeat(64)}`, '\x1b[4', '1m\x1b[32m', ...flood]);
  assert.ok(green.length < 200_000 && green.includes('\x1b[41m\x1b[32m\r\n'), 'its colours stay');

  const coloured = '\x1b]0;title\x07\x1b[31mred\x1b[3';
  const mixed = sent([...flood, coloured, '2m green', ...flood]);
  assert.ok(mixed.includes(`${coloured}2m green`));
  const without = printed(0, 100_000).map(piece => piece.replaceAll('\r', ''));
  assert.equal(sent(without), without.join(''), 'where a line begins depends on those before it');
});

test('what must be drawn goes in its order in short messages, and soon lets the shell wait', () => {
  const moves = Array.from({ length: 20_000 }, (_, at) => `\x1b[1;1H${at}`).join('');
  const pieces = moves.match(/[\s\S]{1,60000}/g) ?? [];
  for (const every of [1, 2, 100]) assert.ok(sent(pieces, every) === moves);
  const backlog = new OutputBacklog();
  backlog.push(moves);
  assert.ok(backlog.fullness > 1);
  assert.ok(backlog.take().length <= MESSAGE_CHARS);

  const lines = new OutputBacklog();
  for (const piece of printed(0, 100_000)) {
    lines.push(piece);
    assert.ok(lines.fullness < 1, 'lines will be left out');
  }
});
