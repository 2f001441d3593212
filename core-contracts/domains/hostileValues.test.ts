import assert from 'node:assert/strict';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { isRecord, type Reader, reasons } from '../../shared/reading/read.ts';

const contracts = join(import.meta.dirname, '..');
const modules = globSync('{domains,artifacts,approvals,mcp,projects}/**/*.ts', {
  cwd: contracts,
  exclude: name => name === 'testing',
}).filter(name => !name.endsWith('.test.ts'));

/** A record that holds the value under every name that this module's readers look for. */
const everywhereIn = (name: string) => {
  const quoted = readFileSync(join(contracts, name), 'utf8').matchAll(/'([\w. ]+)'/g);
  const keys = new Set([...quoted].flatMap(([, words]) => words!.split(' ')));
  for (const key of ['constructor', 'toString', '__proto__', 'id']) keys.add(key);
  return (value: unknown) => Object.fromEntries([...keys].map(key => [key, value]));
};

const odd: unknown[] = [
  undefined,
  null,
  '',
  ' ',
  'constructor',
  '__proto__',
  '\ud800',
  'x'.repeat(50_000),
  '{"a": [1',
  '[[]]',
  Number.NaN,
  -1,
  1e308,
  true,
  [],
  [null, [], {}, 'a', 1],
  {},
  Object.create(null),
  { toString: null, valueOf: 1, constructor: [], hasOwnProperty: 'x', length: -1 },
  JSON.parse('{"__proto__": {"id": 1}}'),
  // Deeper than it can be written again.
  JSON.parse('['.repeat(20_000) + ']'.repeat(20_000)),
];

/** The others are given what this application made itself. */
const reader =
  /^(?:normalize|read|sanitize|infer|extract|looksLike|best|cursor|resolveVeskBrellChat|buildScopedArtifact|buildArtifact|buildLive|buildVeskLive)[A-Z]|V\d$/;
const trusting = new Set([
  'assistantArtifactCursorForV1',
  'inferCoordinateUnit',
  'inferRuntimeArtifactKind',
  'normalizeChatSyncEvent',
  'sanitizeVisibilityRaw',
]);

test('no reader of these records throws, whatever it is given', async () => {
  let readers = 0;
  for (const name of modules) {
    const everywhere = everywhereIn(name);
    const hostile = [...odd, ...odd.map(everywhere), everywhere([everywhere('a'), everywhere({ id: 1 })])];
    for (const [key, read] of Object.entries(await import(join(contracts, name)))) {
      if (typeof read !== 'function' || !reader.test(key) || trusting.has(key)) continue;
      readers++;
      const isPinned = /V\d$/.test(key);
      for (const value of hostile) {
        assert.doesNotThrow(() => (isPinned ? reasons(read as Reader<unknown>, value) : read(value)), `${name} ${key}`);
      }
    }
  }
  assert.ok(readers > 300, String(readers));
});

/** What stays as it is whatever a record says, wherever a reader gives it. */
const FIXED: Readonly<Record<string, boolean>> = {
  explicitUserConfirmationRequired: true,
  policyApprovalRequired: true,
  productionBypassAllowed: false,
  allowLocalFallback: false,
  requireGateway: true,
  auditRequired: true,
  defaultDryRun: true,
  candidateOnly: true,
  graphWriteEnabled: false,
  writerStarted: false,
  commitAllowed: false,
  productionEnabled: false,
  commitGateOpen: false,
  workerStarted: false,
  daemonStarted: false,
  productionStartupEnabled: false,
  productionRefreshEnabled: false,
  killSwitchRequired: true,
  rollbackRequired: true,
  idempotencyRequired: true,
  tenantIsolationRequired: true,
  fullVideoRecording: false,
  fullVideoRecordingEnabled: false,
  rawContentIncluded: false,
  screenPixelsIncluded: false,
  domSnapshotIncluded: false,
  secretsIncluded: false,
  fullPageTextIncluded: false,
  fullPageContentIncluded: false,
  artifactBytesIncluded: false,
  artifactFilesIncluded: false,
  conversationSyncAllowed: false,
  messageSyncAllowed: false,
  artifactManifestSyncAllowed: false,
  artifactFileSyncAllowed: false,
  artifactPreviewSyncAllowed: false,
  rawErrorIncluded: false,
  stackTraceIncluded: false,
  tracebackIncluded: false,
  rawPromptIncluded: false,
};

/** These hand on all members that were sent, and have none of these fields. */
const passing = new Set(['normalizeRuntimeMessageArtifact', 'normalizeVeskUseAction']);

test('no record overwrites a fixed safety field', async () => {
  const opposite = Object.fromEntries(Object.entries(FIXED).map(([name, value]) => [name, !value]));
  const seen = new Set<string>();
  for (const name of modules) {
    const everywhere = everywhereIn(name);
    for (const [key, read] of Object.entries(await import(join(contracts, name)))) {
      if (typeof read !== 'function' || !/^normalize/.test(key) || trusting.has(key) || passing.has(key)) continue;
      for (const sent of ['a', true, { id: 'a', metadata: opposite }]) {
        const got: unknown = read({ ...everywhere(sent), ...opposite, metadata: opposite });
        if (!isRecord(got)) continue;
        for (const fixed of Object.keys(FIXED).filter(one => Object.hasOwn(got, one))) {
          seen.add(fixed);
          assert.equal(got[fixed], FIXED[fixed], `${name} ${key} ${fixed}`);
        }
      }
    }
  }
  assert.deepStrictEqual([...seen].sort(), Object.keys(FIXED).sort());
});
