import assert from 'node:assert/strict';
import { test } from 'node:test';
import { mergeAssistantArtifactRepairReceipt } from './assistantArtifactSideFacts.ts';
import { createAssistantArtifactState, mergeAssistantArtifactBffSnapshot } from './assistantArtifactState.ts';
import { withEndedRepairs } from './endedRepairs.ts';
import { snapshotOf } from './testing/snapshots.ts';

const [early, createdAt, late] = ['2026-03-01T07:00:00Z', '2026-03-01T09:00:00Z', '2026-03-01T10:00:00Z'];
const tried = (attemptId: string, status: string) =>
  snapshotOf('v2', { preview: { currentAttempt: { attemptId, artifactVersionId: 'v2', status, errorCode: null } } });
const next = (at: string) =>
  snapshotOf('v3', { version: { parentArtifactVersionId: 'v2', versionNumber: 3, createdAt: at } });

test('a repair is over when the version was tried anew, or when another has taken its place since', () => {
  const broken = mergeAssistantArtifactBffSnapshot(createAssistantArtifactState('c1'), {
    ok: true,
    artifact: tried('t1', 'failed'),
  });
  const attempt = { repairAttemptId: 'p', artifactId: 'a1', baseArtifactVersionId: 'v2', status: 'pending' };
  const wished = mergeAssistantArtifactRepairReceipt(
    broken,
    { repairAttempt: { ...attempt, createdAt, updatedAt: createdAt } },
    { artifactId: 'a1', artifactVersionId: 'v2' },
  );
  const cases: [object, string][] = [
    [tried('t1', 'failed'), 'pending'],
    [tried('t2', 'running'), 'pending'],
    [tried('t2', 'succeeded'), 'succeeded'],
    [tried('t2', 'failed'), 'failed'],
    [next(early), 'pending'],
    [next(late), 'succeeded'],
  ];
  for (const [artifact, status] of cases) {
    const told = withEndedRepairs(wished, mergeAssistantArtifactBffSnapshot(wished, { ok: true, artifact }));
    assert.equal(told.repairAttemptsById.get('p')?.status, status);
  }
});
