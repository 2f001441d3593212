import assert from 'node:assert/strict';
import { test } from 'node:test';
import { OutputBacklog } from './outputBacklog.ts';

/** Printed lines in the pieces in which a shell gives them. */
function printed(from: number, to: number): string[] {
  const text = Array.from({ length: to - from }, (_, at) => `line ${from + at}\r\n`).join('');
  return text.match(/[\s\S]{1,8191}/g) ?? [];
}
function sent(pieces: readonly string[]): string {
  const backlog = new OutputBacklog();
  for (const piece of pieces) backlog.push(piece);
  const text = backlog.take().join('');
  assert.equal(backlog.length, 0);
  return text;
}

test('of a flood the view gets what it can hold, and whatever is more than lines', () => {
  const flood = printed(0, 100_000);
  const end = sent([...flood, 'done\r\n$ ']);
  assert.ok(end.length < 200_000, `${end.length} characters`);
  assert.ok(printed(94_699, 100_000).join('').concat('done\r\n$ ') === end.slice(end.indexOf('line 94699\r\n')));

  const green = sent(['\x1b[1;3', `1m\x1b[0m${'.'.repeat(64)}`, '\x1b[4', '1m\x1b[32m', ...flood]);
  assert.ok(green.length < 200_000 && green.includes('\x1b[41m\x1b[32m\r\n'), 'its colours stay');

  const coloured = '\x1b]0;title\x07\x1b[31mred\x1b[3';
  const mixed = sent([...flood, coloured, '2m green', ...flood]);
  assert.ok(mixed.includes(`${coloured}2m green`));
  const without = printed(0, 100_000).map(piece => piece.replaceAll('\r', ''));
  assert.equal(sent(without), without.join(''), 'where a line begins depends on those before it');
});
