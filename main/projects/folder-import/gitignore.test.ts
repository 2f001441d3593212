import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compileGlob, gitignored, parseGitignore } from './gitignore.ts';

test('what the lines of a .gitignore leave out', () => {
  const rows: [lines: string, base: string, path: string, ignored: boolean][] = [
    ['build/', '', 'a/build/', true],
    ['build/', '', 'a/build', false],
    ['/build', '', 'build', true],
    ['/build', '', 'a/build', false],
    ['doc/*.txt', '', 'doc/a.txt', true],
    ['doc/*.txt', '', 'doc/sub/a.txt', false],
    ['doc/**/*.txt', '', 'doc/a.txt', true],
    ['doc/**/*.txt', '', 'doc/sub/a.txt', true],
    ['doc/**', '', 'doc/sub/a.txt', true],
    ['*.log\n!keep.log', '', 'keep.log', false],
    ['!keep.log\r\n*.log', '', 'keep.log', true],
    ['a\\ ', '', 'a ', true],
    ['a ', '', 'a', true],
    ['\\#notes', '', '#notes', true],
    ['#notes', '', '#notes', false],
    ['\\!x', '', '!x', true],
    ['x/y', 'a', 'a/x/y', true],
    ['x/y', 'a', 'b/x/y', false],
    ['[a-c]?.md', '', 'b1.md', true],
    ['[!a-c]1.md', '', 'b1.md', false],
    ['[', '', '[', true],
    ['[z-a]\n*.md', '', 'a.md', true],
    ['/', '', 'a', false],
  ];
  for (const [lines, base, path, ignored] of rows) {
    const isFolder = path.endsWith('/');
    const given = gitignored(parseGitignore(lines, base), path.replace(/\/$/, ''), isFolder);
    assert.equal(given, ignored, `${JSON.stringify(lines)} ${path}`);
  }
});

test('a pattern goes back as far as it must, and no further', () => {
  const isFound = (glob: string, subject: string) => compileGlob(glob)!(subject);
  assert.ok(isFound('**/?*', 'ab/aaa'));
  assert.ok(isFound('**/a*b/c', 'a1/a2b/b/c') === false);
  assert.ok(isFound('**/a*b/c', 'x/a1b/a2b/c'));
  const begun = performance.now();
  assert.equal(isFound(`${'a*'.repeat(60)}b`, 'a'.repeat(500)), false);
  assert.equal(isFound(`${'**/a*/'.repeat(30)}b`, Array(200).fill('a').join('/')), false);
  for (const one of [' ', '/', '[']) assert.equal(parseGitignore(`${one.repeat(500_000)}x\n*.md`, '').length, 1, one);
  assert.ok(performance.now() - begun < 1_000);
});
