import assert from 'node:assert/strict';
import { test } from 'node:test';
import { scalarType, splitMarkdown } from './frontmatter.ts';
import {
  parseKernelSkillPathLabel,
  readKernelSkillEntry,
  readKernelSkillInvalidIssues,
  readKernelSkillList,
  sortKernelSkillEntries,
} from './skillRecords.ts';
import { buildKernelSkillCopyRequest, buildKernelSkillWriteRequest, checkKernelSkillMarkdown } from './skillWrites.ts';

const skill = (head: string, body = 'Do it.') => `---\n${head}\n---\n\n${body}`;
const check = (markdown: string, dirName = 'minutes') => checkKernelSkillMarkdown({ markdown, dirName });
const good = 'name: minutes\ndescription: Writes minutes';

test('what is wrong with a SKILL.md', () => {
  const cases: [string, string[]][] = [
    [skill(good), []],
    [`\ufeff${skill(good).replaceAll('\n', '\r\n')}`, []],
    [skill(good).replace('---\n\nDo', '...\nDo'), []],
    [`---\n${good}\nDo it.`, ['frontmatter_unreadable']],
    ['Do it.', ['frontmatter_unreadable']],
    [skill('name: Minutes\ndescription: a'), ['name_format']],
    [skill('name: other\ndescription: a'), ['name_mismatch']],
    [skill('name: minutes'), ['description_missing']],
    [skill(`name: minutes\ndescription: ${'a'.repeat(1_025)}`), ['description_too_long']],
    [skill(`${good}\ncompatibility: ${'a'.repeat(501)}`), ['compatibility_too_long']],
    [skill(`${good}\nmetadata:\n  version: 1.0`), ['metadata_not_string_map']],
    [skill(`${good}\nmetadata:\n  version: "1.0"`), []],
    [skill(`${good}\nmetadata: none`), ['metadata_not_string_map']],
    [skill('name: minutes\ndescription: "a\\x41"'), ['frontmatter_unreadable']],
    [skill("name: minutes\ndescription: 'it's'"), ['frontmatter_unreadable']],
    [skill('name: minutes\ndescription: &anchor a'), ['frontmatter_unreadable']],
    [skill('name: minutes\ndescription: a\nallowed-tools: [a, [b]]'), ['frontmatter_unreadable']],
    [skill(`${good}\nname: minutes`), ['frontmatter_unreadable']],
  ];
  for (const [markdown, issues] of cases) assert.deepEqual(check(markdown).issues, issues, markdown.slice(0, 200));
  assert.equal(check(skill('name: other\ndescription: a')).name, 'minutes');
  assert.equal(check(skill(good), 'My Folder').name, null);
});

test('what a SKILL.md tells of its skill', () => {
  const head = [
    ...['name: minutes', 'description: >-', '  Writes', '  minutes', 'model: fast # quick'],
    ...['allowed-tools: Read, Write Read', 'metadata:', "  requires-bins: 'pandoc, git'", '  author: "\\u004dia"'],
  ].join('\n');
  const told = check(skill(head, 'Run !`date` for $ARGUMENTS.'));
  assert.deepEqual(told, {
    issues: [],
    unsupportedFields: ['model', '!command', 'arguments'],
    name: 'minutes',
    description: 'Writes minutes',
    requires: { bins: ['pandoc', 'git'], python: [], node: [] },
    allowedToolsHint: ['Read', 'Write'],
  });
  assert.deepEqual(check(skill(good, '$ARGUMENTSLIST')).unsupportedFields, []);

  const items = (list: string) => {
    const node = splitMarkdown(skill(`a: ${list}`)).fields?.get('a');
    return node?.kind === 'list' ? node.items.map(item => (item.kind === 'scalar' ? item.text : null)) : null;
  };
  assert.deepEqual(items('[a, "b, c",]'), ['a', 'b, c']);
  assert.deepEqual(items('[a, , b]'), ['a', '', 'b']);
  assert.deepEqual(items('\n- a\n- b # second'), ['a', 'b']);
  assert.deepEqual(['~', 'True', '1e3', '0o17', '-.inf', 'yes'].map(scalarType), [
    ...['null', 'bool', 'number', 'number', 'number', 'string'],
  ]);
});

test('requests to write a skill', () => {
  const of = { scope: 'user', name: 'minutes', skillMarkdown: skill(good) };
  const file = (path: string, content = '') => ({ path, content });
  const large = Array.from({ length: 5 }, (_, at) => file(`${at}.md`, 'a'.repeat(250_000)));
  const cases: [object, string | null][] = [
    [of, null],
    [{ ...of, imported: true, files: [file('a..b/c.md')] }, null],
    [{ ...of, imported: false }, 'skill_request_invalid'],
    [{ ...of, bindingId: 'b' }, 'skill_request_invalid'],
    [{ ...of, scope: 'project' }, 'skill_request_invalid'],
    [{ ...of, scope: 'project', bindingId: 'b', projectDir: 'agents' }, null],
    [{ ...of, scope: 'project', bindingId: 'b', imported: true }, 'skill_request_invalid'],
    [{ ...of, files: [file('a.md'), file('A.md')] }, 'skill_request_invalid'],
    [{ ...of, files: [file('Skill.md')] }, 'skill_request_invalid'],
    [{ ...of, files: [file('../a')] }, 'skill_request_invalid'],
    [{ ...of, files: large, expectedDigest: 'x' }, 'skill_too_large'],
    [{ ...of, note: 1 }, 'skill_request_invalid'],
  ];
  for (const [input, code] of cases) {
    const built = buildKernelSkillWriteRequest(input);
    assert.equal(built.ok ? null : built.code, code, JSON.stringify(input).slice(0, 200));
  }
  assert.deepEqual(buildKernelSkillCopyRequest({ bindingId: 'b' }), { bindingId: 'b' });
  assert.equal(buildKernelSkillCopyRequest({ bindingId: 'b', projectDir: '' }), null);
});

test('one broken skill hides only itself', () => {
  const record = {
    v: 1,
    name: 'minutes',
    description: 'a',
    digest: '0'.repeat(64),
    origin: 'user',
    root: 'user',
    path: '',
    deviceId: null,
    license: null,
    compatibility: null,
    requires: { bins: [], python: [], node: [] },
    unsupportedFields: [],
    allowedToolsHint: [],
    validation: { result: 'valid', issues: [] },
    shadowedBy: null,
  };
  const entry = { record, states: [], readiness: null, enabled: true, location: { kind: 'core' }, editable: true };
  const { deviceId, ...incomplete } = record;
  const missing = [{ kind: 'bin', name: 'pandoc' }];
  const readiness = {
    v: 1,
    skill: {},
    deviceId: null,
    state: 'missing_deps',
    missing,
    checkedAt: '2026-01-01T00:00:00Z',
  };
  const bad = [
    { ...entry, record: incomplete },
    { ...entry, record: { ...record, validation: { result: 'valid', issues: ['name_format'] } } },
    { ...entry, record: { ...record, shadowedBy: { root: 'project_agents', digest: record.digest } } },
    { ...entry, record: { ...record, shadowedBy: { root: 'builtin', digest: '1'.repeat(64) } } },
    { ...entry, record: { ...record, root: 'builtin' } },
    { ...entry, states: ['enabled'] },
    { ...entry, readiness: { ...readiness, missing: [] } },
    { ...entry, readiness: { ...readiness, missing: [...missing, ...missing] } },
  ];
  for (const row of bad) assert.equal(readKernelSkillEntry(row), null, JSON.stringify(row));
  const read = readKernelSkillList({ ok: true, skills: [...bad, { ...entry, readiness }, entry] });
  assert.deepEqual([read?.skills.length, read?.devices, read?.dropped], [2, [], 8]);

  const named = (name: string, root: string) =>
    readKernelSkillEntry({ ...entry, record: { ...record, name, root, origin: root === 'builtin' ? root : 'user' } })!;
  const sorted = sortKernelSkillEntries([named('a', 'builtin'), named('b', 'user'), named('a', 'new_root')]);
  assert.deepEqual(
    sorted.map(one => one.record.root),
    ['user', 'new_root', 'builtin'],
  );
  assert.deepEqual(readKernelSkillInvalidIssues({ error: { details: { issues: ['name_format', 1] } } }), [
    'name_format',
  ]);
});

test('where a skill lies', () => {
  const bound = (directory: string, topLevel: boolean) => ({
    kind: 'bound',
    rootId: 'local_root_a',
    directory,
    topLevel,
  });
  const cases: [string, object | null][] = [
    ['~/.agents/skills/minutes', { kind: 'home', directory: '.agents/skills/minutes' }],
    ['~/.agents/skills/other', null],
    ['~/.agents/skills/../minutes', null],
    ['local_root_a:.claude/skills/minutes', bound('.claude/skills/minutes', true)],
    ['local_root_a:club/.claude/skills/minutes', bound('club/.claude/skills/minutes', false)],
    ['local_root_a:/.claude/skills/minutes', null],
    ['elsewhere:.claude/skills/minutes', null],
  ];
  for (const [label, expected] of cases) assert.deepEqual(parseKernelSkillPathLabel(label, 'minutes'), expected, label);
});
