import assert from 'node:assert/strict';
import { test } from 'node:test';
import { compileGlob, gitignored, parseGitignore } from './gitignore.ts';

/** What `git check-ignore` says of each. A path with a slash at its end is a folder. */
test('what the lines of a .gitignore leave out, and what they do not', () => {
  const rows: [lines: string, ignored: string[], kept: string[]][] = [
    ['build/', ['build/', 'a/build/'], ['build', 'a/build']],
    ['/build', ['build'], ['a/build']],
    ['a//', [], ['a/']],
    ['doc/*.txt', ['doc/a.txt'], ['doc/sub/a.txt', 'a/doc/a.txt']],
    ['*.log\n!keep.log', ['a.log'], ['keep.log']],
    ['!keep.log\r\n*.log', ['keep.log'], []],
    // Blanks, and what begins a line
    ['a\\ ', ['a '], ['a']],
    ['a\\ b  ', ['a b'], ['a b  ']],
    ['a  \r\nb\t\r', ['a', 'b\t'], ['a  ', 'b']],
    ['a\\\\ ', ['a\\'], ['a\\ ']],
    ['\\#a\n\\!b\n#c', ['#a', '!b'], ['#c', 'c']],
    // Stars
    ['doc/**/*.txt', ['doc/a.txt', 'doc/b/c/a.txt'], ['a.txt']],
    ['doc/**', ['doc/a', 'doc/b/c'], ['doc/']],
    ['/***/a', ['a', 'b/c/a'], ['b']],
    ['x/a**b', ['x/ab', 'x/acb'], ['x/a/b']],
    ['a**/b', ['ab', 'ac/b', 'ac/d/b'], ['b']],
    ['x/**\\/b', ['x/a/b', 'x/a/c/b'], ['x/b']],
    // Classes
    ['[[:alpha:]]1', ['a1', 'Z1'], ['11', '_1', ':1']],
    ['[![:alpha:]_]1', ['11', '-1'], ['a1', '_1']],
    ['[[:digit:][:upper:]-]', ['1', 'A', '-'], ['a', ':']],
    ['[[:punct:]]\n[[:space:]]x', ['~', ' x'], ['a', 'x']],
    ['[[:alpha]', ['[', ':', 'a'], ['b']],
    ['[[:letter:]]*\n[a\n[\n[z-b]\na\\', ['z'], ['a', '[a', '[', 'b', 'c', 'a\\']],
    ['[a-c]?.md\n[^a-c]1.md', ['b1.md', 'd1.md'], ['b.md', 'c/1.md']],
    ['[]-a]1\n[!]a]2\n[a-]3', [']1', '_1', 'b2', '-3'], ['b1', ']2', 'b3']],
    ['[\\]]1\n[a\\-c]2', [']1', '-2', 'c2'], ['\\1', 'b2']],
    ['a[/]b', [], ['a/b', 'ab']],
    // Git counts bytes and a person characters: either leaves out, and only the former takes back in.
    ['M??rz\nM?i\n[é]', ['März', 'Mai', 'Mäi', 'é'], ['Mi']],
    ['*\n!M?rz', ['März'], ['Marz']],
    ['/\n!\n\n \r\n', [], ['a', ' ']],
  ];
  for (const base of ['', 'é']) {
    for (const [lines, ...expected] of rows) {
      const rules = parseGitignore(lines, base);
      const isIgnored = (path: string) =>
        gitignored(rules, (base === '' ? path : `${base}/${path}`).replace(/\/$/, ''), path.endsWith('/'));
      const all = expected.flat();
      assert.deepEqual([all.filter(isIgnored), all.filter(path => !isIgnored(path))], expected, JSON.stringify(lines));
    }
  }
  assert.equal(gitignored(parseGitignore('x/y\nz', 'a'), 'b/x/y', false), false);
  assert.equal(gitignored(parseGitignore('x/y\nz', 'a'), 'b/z', false), false);
});

test('a disk that takes A for a leaves out both', () => {
  const rules = parseGitignore('Build\n[a-c]1\n[[:upper:]]2\nÉ', '', true);
  const isIgnored = (path: string) => gitignored(rules, path, false);
  assert.deepEqual(['bUILD', 'B1', 'a2', 'É', 'é', 'd1'].filter(isIgnored), ['bUILD', 'B1', 'a2', 'É']);
});

test('a pattern goes back as far as it must, and no further', () => {
  const isFound = (glob: string, subject: string) => compileGlob(glob)!(subject);
  assert.ok(isFound('**/?*', 'ab/aaa'));
  assert.ok(isFound('**/a*b/c', 'a1/a2b/b/c') === false);
  assert.ok(isFound('**/a*b/c', 'x/a1b/a2b/c'));
  // Of its own: others may keep the processors busy.
  const begun = process.cpuUsage();
  assert.equal(isFound(`${'a*'.repeat(60)}b`, 'a'.repeat(500)), false);
  assert.equal(isFound(`${'**/a*/'.repeat(30)}b`, Array(200).fill('a').join('/')), false);
  const wide = parseGitignore(`*[${'b-c'.repeat(80_000)}]`, '');
  for (let at = 0; at < 1_000; at++) assert.equal(gitignored(wide, `${at}.md`, false), false);
  for (const one of [' ', '/', '[', '[:', '\\', '*']) {
    const rules = parseGitignore(`${one.repeat(250_000)}x]\n*.md`, '');
    assert.deepEqual([gitignored(rules, 'a.md', false), gitignored(rules, 'a.txt', false)], [true, false], one);
  }
  assert.ok(process.cpuUsage(begun).user < 8_000_000);
});
