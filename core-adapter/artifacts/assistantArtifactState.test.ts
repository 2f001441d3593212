import assert from 'node:assert/strict';
import { test } from 'node:test';
import { runEvent } from '../run-stream/testing/runState.ts';
import { applyAssistantArtifactEvent } from './assistantArtifactEvents.ts';
import {
  type AssistantArtifactState,
  checkArtifactVersionIdentity,
  clearAssistantArtifactState,
  createAssistantArtifactState,
  matchesCommittedSource,
  mergeAssistantArtifactBffSnapshot,
  mergeAssistantArtifactBffPage as mergePage,
} from './assistantArtifactState.ts';
import { fileFact, HASH, OTHER_HASH, pageOf, snapshotOf } from './testing/snapshots.ts';

const empty = createAssistantArtifactState('c1');
const merge = (state: AssistantArtifactState, artifact: unknown) =>
  mergeAssistantArtifactBffSnapshot(state, { ok: true, artifact });
const refused = (message: string) => ({ name: 'AssistantArtifactStateConflictError', message });
const transport = { name: 'AssistantArtifactTransportError', code: 'assistant_artifact_transport_invalid' };

test('pages follow one another, and a first page begins again', () => {
  const [one, two] = [snapshotOf('v2'), snapshotOf('v3')];
  const first = mergePage(empty, pageOf([one], { hasMore: true, limit: 1 }));
  const { nextCursor } = first.cursor;
  const next = pageOf([two], { requestedAfterCursor: nextCursor, limit: 1 });
  const second = mergePage(first, next);
  assert.deepEqual(
    [...second.snapshotsByVersionId],
    [
      ['v2', one],
      ['v3', two],
    ],
  );
  assert.throws(() => mergePage(second, next), refused('Assistant artifact page is not the next exclusive page.'));
  const again = mergePage(second, pageOf([one], { hasMore: true, limit: 1 }));
  assert.deepEqual([again.snapshotsByVersionId.size, again.cursor], [2, first.cursor]);
  assert.equal(mergePage(again, pageOf([one], { hasMore: true, limit: 1 })), again);

  // Core may not know yet of what is held.
  const none = pageOf([], { limit: 20 });
  assert.equal(mergePage(second, none, { preserveTransientEmpty: true }), second);
  assert.equal(mergePage(second, none).cursor.limit, 20);
  assert.deepEqual(clearAssistantArtifactState(second), empty);
});

test('nothing is taken of an answer that belongs elsewhere or does not read', () => {
  const held = merge(empty, snapshotOf());
  const elsewhere = snapshotOf('v3', { version: { conversationId: 'c2' } });
  const foreign = snapshotOf('v2', { version: { artifactId: 'a2' } });
  const identity = refused('Assistant artifact version identity contains conflicting facts.');
  assert.throws(() => merge(held, elsewhere), refused('Assistant artifact fact belongs to another conversation.'));
  assert.throws(() => merge(held, foreign), identity);
  assert.throws(() => mergePage(held, pageOf([snapshotOf('v1'), foreign])), identity);
  assert.throws(() => mergePage(empty, { ...pageOf([]), conversationId: 'c2' }), /another conversation/);

  const good = (previewUrl: unknown, artifactVersionId: unknown = 'v1') =>
    snapshotOf('v2', { preview: { lastKnownGood: { artifactVersionId, previewUrl } } });
  const path = '/api/artifacts/a1/versions/v1/preview';
  for (const sent of [
    null,
    { ...snapshotOf(), preview: null },
    { ...snapshotOf(), version: { ...snapshotOf().version, artifactId: 7 } },
    good(path.replace('/api', '/v1')),
    good(`${path}?x`),
    good(path, 'v2'),
    snapshotOf('v2', { preview: { lastKnownGood: undefined } }),
  ]) {
    assert.throws(() => merge(empty, sent), transport, JSON.stringify(sent));
    assert.throws(() => mergePage(empty, { ...pageOf([]), artifacts: [sent] }), transport, JSON.stringify(sent));
  }
  assert.throws(() => mergeAssistantArtifactBffSnapshot(empty, 'text'), transport);
  const capability = { runtime: 'raster-image', canPreview: true, imagePreviewMode: 'sideways' };
  assert.throws(() => merge(empty, snapshotOf('v2', { preview: { capability } })), { name: 'ShapeError' });
  assert.ok(merge(empty, snapshotOf('v2', { preview: { lastKnownGood: null } })));
});

test('what a newer Core adds is held, and no reading loses it', () => {
  const capability = { runtime: 'raster-image', canPreview: true, imagePreviewMode: 'direct' };
  const plain = snapshotOf('v2', { preview: { capability } });
  const sent = { ...plain, previewBlocker: 'x', version: { ...plain.version, lineage: 'project', seriesId: 's' } };
  for (const state of [merge(empty, sent), mergePage(empty, pageOf([sent]))]) {
    const { series, ...rest } = state.snapshotsByVersionId.get('v2')!;
    assert.deepEqual(rest, plain);
    assert.deepEqual([series?.seriesId, series?.lineage], ['s', 'project']);
    assert.equal(merge(state, structuredClone(sent)), state);
    assert.equal(merge(state, plain), state);
    const later = merge(state, { ...sent, version: { ...sent.version, seriesId: 't' } });
    assert.deepEqual([later.snapshotsByVersionId.get('v2')?.series?.seriesId, later.factConflicts], ['t', undefined]);
  }
});

test('what was committed stays, and a preview is as it was told last', () => {
  const held = merge(empty, snapshotOf());
  const later = (change: Parameters<typeof snapshotOf>[1], files = [fileFact()]) => {
    const sent = { ...snapshotOf('v2', change), files };
    const state = merge(held, sent);
    const { version: kept, preview: shown } = state.snapshotsByVersionId.get('v2')!;
    assert.equal(merge(state, sent), state);
    return { title: kept.title, attempt: shown.currentAttempt, conflicts: state.factConflicts };
  };
  const attempt = snapshotOf().preview.currentAttempt;
  const files = [fileFact('index.html', { byteLength: 13 })];
  const of = { artifactId: 'a1', artifactVersionId: 'v2', runId: 'r1' };
  assert.deepEqual(later({ version: { title: 'Other' } }, files), {
    title: 'Report',
    attempt,
    conflicts: [{ ...of, kind: 'committed', fields: ['version.title', 'files'] }],
  });
  assert.deepEqual(later({ preview: { currentAttempt: { ...attempt, startedAt: 'later' } } }), {
    title: 'Report',
    attempt,
    conflicts: [{ ...of, kind: 'preview', fields: ['preview.currentAttempt.startedAt'] }],
  });
  const next = { ...attempt, attemptId: 't2' };
  assert.deepEqual(later({ preview: { currentAttempt: next } }), {
    title: 'Report',
    attempt: next,
    conflicts: undefined,
  });
});

const ids = { artifactId: 'a1', artifactVersionId: 'v2' };
const committed = (payload: object = {}) =>
  runEvent(3, 'artifact_version_committed', {
    ...ids,
    primaryFilePath: 'index.html',
    contentHash: HASH,
    previewUrl: null,
    ...payload,
  });
const file = (change: object = {}) => runEvent(1, 'artifact_file_committed', { ...ids, ...fileFact(), ...change });
const manifest = runEvent(2, 'artifact_manifest_committed', ids);
const fold = (...events: Parameters<typeof applyAssistantArtifactEvent>[1][]) =>
  events.reduce(applyAssistantArtifactEvent, empty);

test('the events of a run lead to one state, whatever their order', () => {
  const events = [file({ filePath: 'b.css' }), file(), manifest, committed()];
  const whole = fold(...events);
  assert.deepEqual(fold(...events.toReversed()), whole);
  for (const event of [...events, runEvent(9, 'artifact_self_repair_started')]) {
    assert.equal(applyAssistantArtifactEvent(whole, event), whole, JSON.stringify(event));
  }
  const source = { contentDigest: HASH, byteLength: 12, detectedMimeType: 'text/html' };
  assert.ok(matchesCommittedSource(whole, 'v2', source));
  assert.ok(!matchesCommittedSource(whole, 'v2', { ...source, byteLength: 13 }));
  assert.ok(!matchesCommittedSource(fold(committed()), 'v2', source));

  for (const known of [file(), manifest, committed()]) {
    assert.throws(
      () => checkArtifactVersionIdentity(fold(known), { ...ids, artifactId: 'a2' }),
      /conflicting facts/,
      JSON.stringify(known),
    );
  }
  const fields = [
    [committed({ contentHash: OTHER_HASH }), 'version.contentHash'],
    [file({ byteLength: 13 }), 'files'],
  ] as const;
  for (const [event, field] of fields) {
    const { factConflicts, ...kept } = applyAssistantArtifactEvent(whole, event);
    assert.deepEqual([kept, factConflicts?.[0]?.fields], [whole, [field]]);
  }
});

test('an event is checked before anything of it is kept', () => {
  const path = '/v1/artifacts/a1/versions/v2/preview';
  assert.ok(fold(committed({ previewUrl: path })));
  for (const previewUrl of [path.replace('v2', 'v1'), path.replace('/v1', '/api'), `${path}#`]) {
    assert.throws(
      () => fold(committed({ previewUrl })),
      refused('Assistant artifact preview fact has a foreign transport path.'),
      previewUrl,
    );
  }
  for (const event of [committed({ contentHash: 'x' }), file({ byteLength: -1 }), file({ artifactId: null })]) {
    assert.throws(() => fold(event), { name: 'ShapeError' }, JSON.stringify(event));
  }
  assert.throws(() => fold({ ...manifest, conversationId: 'c2' }), /another conversation/);
});
