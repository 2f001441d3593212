import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readAssistantRunBinaryFact, readAssistantRunDependencyFact } from './kernelToolFacts.ts';

const attachment = {
  attachmentId: `assistant_attachment_${'1'.repeat(32)}`,
  contentHash: 'a'.repeat(64),
  part: 'slice',
  arch: 'arm64',
  bytes: 1,
};
const signature = {
  identifier: 'com.example.tool',
  teamId: null,
  authority: Array(8).fill('Developer ID'),
  hardenedRuntime: true,
  notarized: false,
};
const file = { name: 'tool', sha256: 'b'.repeat(64), bytes: 0, kind: 'fat' };
const inspected = {
  v: 1,
  state: 'ok',
  file,
  architectures: ['arm64', 'arm64', 'x86_64'],
  signature,
  linkedLibraryCount: 1_000_000,
  entitlementCount: 0,
  urlHitCount: null,
  reportPath: 'reports/tool\u007f.json',
  reasonCode: null,
  message: 'One\nline each'.padEnd(300, '.'),
};
const failed = {
  ...inspected,
  state: 'error',
  architectures: [],
  signature: null,
  reportPath: null,
  linkedLibraryCount: null,
  entitlementCount: null,
  reasonCode: 'tool_crashed',
};

test('an inspected program file reads whole or not at all', () => {
  const readable: object[] = [
    inspected,
    { ...inspected, attachment },
    { ...inspected, attachment: { ...attachment, part: 'whole', arch: null } },
    failed,
    { ...failed, state: 'not_macho', reasonCode: 'binary_not_macho', file: null },
    { ...failed, state: 'needs_dependency', reasonCode: 'needs_dependency' },
  ];
  for (const fact of readable) assert.deepEqual(readAssistantRunBinaryFact(fact), fact, JSON.stringify(fact));

  const { message: _, ...silent } = inspected;
  const refused: object[] = [
    silent,
    { ...inspected, reasonCode: 'tool_crashed' },
    { ...inspected, newer: null },
    { ...inspected, v: 2 },
    { ...inspected, linkedLibraryCount: 1_000_001 },
    { ...inspected, reportPath: 'a\nb' },
    { ...inspected, message: 'x'.repeat(301) },
    { ...inspected, architectures: Array(9).fill('arm64') },
    { ...inspected, file: { ...file, sha256: 'B'.repeat(64) } },
    { ...inspected, signature: { ...signature, authority: [null] } },
    { ...inspected, signature: { ...signature, authority: Array(9).fill('x') } },
    { ...inspected, attachment: null },
    { ...inspected, attachment: { ...attachment, arch: null } },
    { ...inspected, attachment: { ...attachment, part: 'whole' } },
    { ...inspected, attachment: { ...attachment, bytes: 0 } },
    { ...failed, reasonCode: null },
    { ...failed, state: 'not_macho', reasonCode: 'needs_dependency' },
    { ...failed, architectures: ['arm64'] },
    { ...failed, linkedLibraryCount: 0 },
    { ...failed, signature },
    { ...failed, attachment },
  ];
  for (const fact of refused) assert.equal(readAssistantRunBinaryFact(fact), null, JSON.stringify(fact));
});

test('one bad entry costs the list of missing programs', () => {
  const program = { name: 'g++ 14/arm', installHint: null };
  const fact = { v: 1, tool: 'file.convert', missing: Array(16).fill(program) };
  for (const missing of [[], fact.missing]) {
    assert.deepEqual(
      readAssistantRunDependencyFact({ ...fact, missing }),
      { ...fact, missing },
      JSON.stringify(missing),
    );
  }
  const refused = [Array(17).fill(program), [program, { ...program, name: '-x' }], [{ name: 'x' }], null];
  for (const missing of refused)
    assert.equal(readAssistantRunDependencyFact({ ...fact, missing }), null, JSON.stringify(missing));
});
