import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type AssistantArtifactSeriesVersion,
  readAssistantArtifactSeriesFacts as read,
  resolveAssistantArtifactSeriesVersion,
  withholdAssistantArtifactSeries,
  withholdAssistantArtifactSeriesList,
} from './assistantArtifactSeries.ts';
import { snapshotOf } from './testing/snapshots.ts';

const EMPTY = {
  seriesId: null,
  seriesTitle: null,
  lineage: null,
  versionLabel: null,
  checkpointId: null,
  checkpointOrdinal: null,
  changedPaths: null,
  projectId: null,
  adoptedPath: null,
  supersededBy: null,
};
const editedBy = { kind: 'vesk', veskId: null, veskName: 'Ada', veskDeleted: false };

test('facts are looked for inside first, and each reads alone', () => {
  const table: [object, object | null][] = [
    [{}, null],
    [{ seriesTitle: 7, changedPaths: 'x', versions: {} }, null],
    [{ seriesTitle: 'Out', series: { title: 'In' } }, { seriesTitle: 'In' }],
    [
      { seriesTitle: 'Out', series: { id: 's' } },
      { seriesTitle: 'Out', seriesId: 's' },
    ],
    [{ seriesId: 's', versionLabel: 'v', series: { seriesId: null } }, { versionLabel: 'v' }],
    [{ lineage: 'adopted' }, { lineage: 'adopted' }],
    [{ lineage: 'adopted', series: { lineage: 'create' }, status: 'current' }, { status: 'current' }],
    [{ changedPaths: ['a/b', 'a/b', '/a', 'a/../b', 'a\\b'] }, { changedPaths: ['a/b'] }],
    [{ changedPaths: Array(501).fill('a') }, null],
    [{ supersededByArtifactVersionId: 'v' }, null],
    [{ supersededByArtifactId: 'a' }, { supersededBy: { artifactId: 'a', artifactVersionId: null } }],
    [{ versions: [] }, { versions: [] }],
  ];
  for (const [sent, facts] of table)
    assert.deepEqual(read(sent), facts && { ...EMPTY, ...facts }, JSON.stringify(sent));
  const sent = [{ versionNumber: 3, foldedFromArtifactId: '?', sourceArtifactId: 'a' }, {}, { versionNumber: 1 }, null];
  const { versions } = read({ versions: sent })!;
  assert.deepEqual(
    versions?.map(one => [one.versionNumber, one.sourceArtifactId, 'editedBy' in one]),
    [
      [1, null, false],
      [3, 'a', false],
    ],
  );
});

test('a version is left as the pinned record knows it', () => {
  const plain = snapshotOf();
  assert.deepEqual(withholdAssistantArtifactSeries(plain), { snapshot: plain, series: null });
  assert.equal(withholdAssistantArtifactSeries(plain).snapshot, plain);
  const list = [plain, null, { version: 7 }];
  assert.equal(withholdAssistantArtifactSeriesList(list).list, list);

  const { version } = plain;
  const table: [object, object | null, string?][] = [
    [{ previewBlocker: 'slow' }, null],
    [{ editedBy: { ...editedBy, mood: 1 } }, null],
    [{ editedBy }, { editedBy }],
    // An artifact without a series may say so.
    [{ series: null, version: { ...version, series: null } }, null],
    [{ version: { ...version, lineage: 'project' } }, { lineage: 'project' }, 'repair'],
    [{ version: { ...version, lineage: 'project', parentArtifactVersionId: null } }, { lineage: 'project' }, 'create'],
    [{ version: { ...version, lineage: 'project', seriesLineage: 'adopted' } }, { lineage: 'adopted' }, 'repair'],
    [
      { series: { id: 's' }, version: { ...version, projectId: 'p', series: { id: 'x', title: 'T' } } },
      { seriesId: 's', seriesTitle: 'T', projectId: 'p' },
    ],
  ];
  for (const [change, facts, lineage = 'repair'] of table) {
    const { snapshot, series } = withholdAssistantArtifactSeries({ ...plain, ...change });
    assert.deepEqual(series, facts && { ...EMPTY, ...facts }, JSON.stringify(change));
    const parentArtifactVersionId = lineage === 'create' ? null : 'v1';
    assert.deepEqual(snapshot, { ...plain, version: { ...version, parentArtifactVersionId, lineage } });
  }
});

test('the table of a series tells which of its versions a card shows', () => {
  const row = (versionNumber: number, change: Partial<AssistantArtifactSeriesVersion>) => ({
    versionNumber,
    artifactVersionId: null,
    sourceArtifactId: null,
    sourceArtifactVersionId: null,
    runId: null,
    versionLabel: null,
    checkpointId: null,
    checkpointOrdinal: null,
    status: null,
    ...change,
  });
  const versions = [
    row(1, { artifactVersionId: 'v', runId: 'r' }),
    row(2, { sourceArtifactVersionId: 'v', versionLabel: 'Second', status: 'current' }),
    row(3, { runId: 'r2', sourceArtifactId: 'other' }),
    row(4, { runId: 'r2' }),
  ];
  const table = { seriesArtifactId: 's', versions };
  const number = (artifactId: string, artifactVersionId: string, runId: string | null) =>
    resolveAssistantArtifactSeriesVersion(null, { artifactId, artifactVersionId, runId }, table)?.versionNumber;
  assert.deepEqual(
    [number('a', 'v', null), number('a', 'x', 'r2'), number('s', 'x', 'r2'), number('a', 'x', null)],
    [2, 4, undefined, undefined],
  );

  const own = { ...EMPTY, versionLabel: 'Mine', lineage: 'adopted' };
  const card = { artifactId: 'a', artifactVersionId: 'v', runId: null };
  assert.equal(resolveAssistantArtifactSeriesVersion(own, card, null), own);
  const found = { seriesId: 's', versionNumber: 2, status: 'current' };
  assert.deepEqual(resolveAssistantArtifactSeriesVersion(own, card, table), { ...own, ...found });
  const bare = { ...EMPTY, ...found, lineage: 'project', versionLabel: 'Second' };
  assert.deepEqual(resolveAssistantArtifactSeriesVersion(null, card, table), bare);
});
