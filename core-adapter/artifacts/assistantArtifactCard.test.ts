import assert from 'node:assert/strict';
import { test } from 'node:test';
import { runEvent } from '../run-stream/testing/runState.ts';
import {
  assertAssistantArtifactCardCommitted,
  presentAssistantArtifactCard as present,
} from './assistantArtifactCard.ts';
import { applyAssistantArtifactEvent } from './assistantArtifactEvents.ts';
import { createAssistantArtifactState, mergeAssistantArtifactBffSnapshot } from './assistantArtifactState.ts';
import { HASH, snapshotOf } from './testing/snapshots.ts';

const empty = createAssistantArtifactState('c1');
const hold = (...sent: object[]) =>
  sent.reduce<typeof empty>((state, artifact) => mergeAssistantArtifactBffSnapshot(state, { artifact }), empty);
const card = { artifactId: 'a1', artifactVersionId: 'v2' };

test('a card needs a version that was committed, and its facts to be shown', () => {
  const message = 'Assistant artifact card precedes its committed version fact.';
  for (const show of [assertAssistantArtifactCardCommitted, present]) {
    assert.throws(() => show(empty, card), { name: 'AssistantArtifactStateConflictError', message }, String(show));
    assert.throws(() => show(hold(snapshotOf()), { ...card, artifactId: 'a2' }), /conflicting facts/, String(show));
    assert.throws(() => show(empty, { artifactId: 'a1' }), { name: 'ShapeError' }, String(show));
  }
  const payload = { ...card, primaryFilePath: 'index.html', contentHash: HASH, previewUrl: null };
  const announced = applyAssistantArtifactEvent(empty, runEvent(1, 'artifact_version_committed', payload));
  assert.deepEqual(assertAssistantArtifactCardCommitted(announced, { ...card, later: 1 }), card);
  assert.equal(present(announced, card), null);
});

test('a card tells what is held of its version, and never shows it by itself', () => {
  const sent = snapshotOf();
  const attempt = { artifactId: 'a1', baseArtifactVersionId: 'v2', status: 'pending', reasonCode: null };
  const repair = (repairAttemptId: string, updatedAt: string, change = {}) =>
    [repairAttemptId, { ...attempt, repairAttemptId, createdAt: '1', updatedAt, ...change }] as const;
  const state = {
    ...hold(sent),
    previewDescriptorsByRequestedVersionId: new Map([['v2', { selection: 'requested_version' }]]),
    conversionsBySourceVersionId: new Map([['v2', { lifecycle: 'queued' }]]),
    repairAttemptsById: new Map([
      repair('b', '2'),
      repair('aa', '2'),
      repair('ab', '1'),
      repair('a', '3', { baseArtifactVersionId: 'v1' }),
    ]),
  };
  const { artifactId, artifactVersionId, title, artifactKind, versionNumber, lineage, fileCount, createdAt } =
    sent.version;
  assert.deepEqual(present(state, card), {
    artifactId,
    artifactVersionId,
    title,
    artifactKind,
    versionNumber,
    lineage,
    fileCount,
    createdAt,
    files: [{ filePath: 'index.html', mimeType: 'text/html', byteLength: 12 }],
    primaryFileMimeType: 'text/html',
    preview: {
      ...sent.preview,
      available: false,
      unavailableReason: 'controlled_renderer_unavailable',
      descriptor: { selection: 'requested_version' },
    },
    repair: state.repairAttemptsById.get('aa'),
    conversion: { lifecycle: 'queued' },
    nativeDocument: null,
  });

  const { currentAttempt } = sent.preview;
  const late = snapshotOf('v2', { preview: { currentAttempt: { ...currentAttempt, startedAt: 'later' } } });
  assert.ok(!('factsPending' in present(hold(sent, late), card)!));
  const renamed = hold(sent, late, snapshotOf('v2', { version: { title: 'Other' } }));
  assert.deepEqual(present(renamed, card)?.factsPending, { fields: ['version.title'] });
});

test('a card takes its place in the series from the artifact that went on', () => {
  const row = (versionNumber: number) => ({ versionNumber, sourceArtifactVersionId: 'v2' });
  const next = (id: string, version: number, versions: object[]) => ({
    ...snapshotOf(id, { version: { artifactId: 'a2', versionNumber: version }, preview: { lastKnownGood: null } }),
    series: { versions },
  });
  const superseded = { ...snapshotOf(), series: { supersededByArtifactId: 'a2' } };
  const others = [next('w1', 1, [row(5)]), next('w2', 3, [row(7)]), next('w3', 4, [])];
  const series = (...sent: object[]) => present(hold(...sent), card)?.series;
  assert.deepEqual([series(superseded, ...others)?.versionNumber, series(superseded, ...others)?.seriesId], [7, 'a2']);
  assert.equal(series(superseded)?.supersededBy?.artifactId, 'a2');
  assert.equal(series({ ...snapshotOf(), series: { id: 'a1', versions: [row(2)] } }, ...others)?.versionNumber, 2);
  assert.equal(series(snapshotOf(), ...others), undefined);
});
