import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  readAssistantAgentNextAction,
  readAssistantAgentNextActions,
  readAssistantAgentVerificationGaps,
} from './agentNextActions.ts';

const terminal = { kind: 'run_in_terminal', command: 'npm test', cwd: 'app' };
const preview = { kind: 'start_preview', mode: 'static', command: 'index.html', cwd: '' };

test('a next action stays below the folder of its task', () => {
  const cases: [object, object | null][] = [
    [{ ...terminal, basis: 'newer' }, terminal],
    [
      { ...terminal, basis: 'folder_runnable' },
      { ...terminal, basis: 'folder_runnable' },
    ],
    [
      { ...terminal, cwd: '.' },
      { ...terminal, cwd: '' },
    ],
    [
      { ...terminal, cwd: 'app/src//' },
      { ...terminal, cwd: 'app/src' },
    ],
    [
      { ...terminal, command: 'x'.repeat(300) },
      { ...terminal, command: 'x'.repeat(300) },
    ],
    [preview, { ...preview, title: null }],
    ...['a//b', '../a', '/a', '~', 'a\\b', undefined].map((cwd): [object, null] => [{ ...terminal, cwd }, null]),
    ...[' ls', 'a\nb', 'x'.repeat(301)].map((command): [object, null] => [{ ...terminal, command }, null]),
    [{ ...preview, title: null }, null],
    [{ ...preview, command: '/etc/passwd' }, null],
    [{ ...terminal, kind: 'other' }, null],
  ];
  for (const [value, read] of cases) assert.deepEqual(readAssistantAgentNextAction(value), read, JSON.stringify(value));
});

test('few actions and gaps are kept, each once and short', () => {
  const actions = [terminal, { ...terminal, newer: 1 }, null, ...'abcd'.split('').map(cwd => ({ ...terminal, cwd }))];
  assert.deepEqual(
    readAssistantAgentNextActions(actions).map(({ cwd }) => cwd),
    ['app', 'a', 'b', 'c'],
  );
  assert.deepEqual(readAssistantAgentNextActions({}), []);
  assert.deepEqual(readAssistantAgentVerificationGaps([' a \n b', 1, '', 'x'.repeat(301)]), [
    'a b',
    `${'x'.repeat(299)}…`,
  ]);
  assert.equal(readAssistantAgentVerificationGaps(Array(9).fill('gap')).length, 8);
});
