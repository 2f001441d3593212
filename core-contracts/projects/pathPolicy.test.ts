import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  projectWorkspaceLocalImportMediaTypeAllowed as allowed,
  projectWorkspaceLocalImportPathViolation as violation,
} from './pathPolicy.ts';

test('each path has the one reason that comes first', () => {
  const rows: [unknown, string | null][] = [
    ['a/b/c.txt', null],
    [Array(16).fill('a').join('/'), null],
    [`${'é'.repeat(255)}ab`, null],
    ['.gitignore', null],
    ['.github/workflows/ci.yml', null],
    ['id_rsa.pub', null],
    ['.ssh', null],
    ['state.tfstate.backup', null],
    ['secretary.json', null],
    [7, 'path_empty'],
    ['', 'path_empty'],
    ['\ta', 'path_whitespace'],
    ['a\u00a0', 'path_whitespace'],
    ['e\u0301', 'path_not_nfc'],
    [`${'é'.repeat(256)}a`, 'path_too_long'],
    ['a\tb', 'path_control_character'],
    ['C:\\x', 'path_backslash'],
    ['c:x', 'path_absolute'],
    ['~notes.md', 'path_absolute'],
    ['a//b', 'path_empty_segment'],
    ['a/', 'path_empty_segment'],
    ['a/./b', 'path_traversal'],
    [Array(17).fill('a').join('/'), 'path_too_deep'],
    ['.git', 'vcs_directory'],
    ['src/.GIT/config', 'vcs_directory'],
    ['.git/id_rsa', 'vcs_directory'],
    ['node_modules/x/readme.md', 'dependency_directory'],
    ['photos/._IMG_1.jpg', 'system_item'],
    ['Thumbs.db', 'system_item'],
    ['.ssh/config', 'secret_directory'],
    ...['.env', '.env.local', '.envrc', 'server.PEM', 'my-secrets.json', 'secret.json', 'credentials.json'].map(
      name => [name, 'secret_file'] as [string, string],
    ),
    ['Service_Account_prod.json', 'secret_file'],
    ['client_secret_123.apps.json', 'secret_file'],
    // What another disk takes for them.
    ...[
      '.git /config',
      '.git./config',
      'GIT~1/config',
      'git~2',
      '.g\u200cit/config',
      '.git\ufeff/x',
      'a/.git . ./x',
    ].map(name => [name, 'vcs_directory'] as [string, string]),
    ...['.git::$INDEX_ALLOCATION/config', '.git:$I30:$INDEX_ALLOCATION/hooks/x', '.\u017fvn/x'].map(
      name => [name, 'vcs_directory'] as [string, string],
    ),
    ['NODE_M~1/x.js', 'dependency_directory'],
    ['SSH~1/authorized_keys', 'secret_directory'],
    ['server.pem::$DATA', 'secret_file'],
    ['id_rsa.', 'secret_file'],
    ['ENV~1', 'secret_file'],
    ['a/.. /b', 'path_traversal'],
    // What only looks a little like them.
    ...[
      'Notes 10:30.md',
      'git: a primer.md',
      'report~1.md',
      'git~1.md',
      'gitte~1/a',
      '...and more.md',
      'Love ❤\ufe0f.md',
    ].map(name => [name, null] as [string, null]),
    ['.gitignore', null],
    ['To do .../a.md', null],
  ];
  for (const [path, reason] of rows) assert.equal(violation(path)?.reason ?? null, reason, String(path));
  assert.equal(violation('a/')?.code, 'local_import_path_invalid');
  assert.equal(violation('.env')?.code, 'local_import_path_forbidden');
});

test('what may travel as text, as bytes, or only by name', () => {
  const rows: [string, string, boolean][] = [
    ['image/svg+xml', 'utf8', true],
    ['image/png', 'base64', true],
    ['image/svg+xml', 'base64', false],
    ['image/png', 'utf8', false],
    ['Image/PNG', 'base64', false],
    ['anything', 'omitted', true],
  ];
  for (const [type, encoding, expected] of rows) assert.equal(allowed(type, encoding), expected, `${type} ${encoding}`);
});
