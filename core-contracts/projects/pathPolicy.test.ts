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
