/**
 * Core answers a wish to repair a version only by saying that it began. How it ended shows in the version, whose preview
 * is tried anew, or in the next one, which takes its place.
 */
import type { AssistantArtifactRepairAttempt, AssistantArtifactState } from './assistantArtifactState.ts';
import type { AssistantArtifactSnapshot } from './assistantArtifactTransport.ts';

const ENDS: readonly string[] = ['succeeded', 'failed'];

export function withEndedRepairs(held: AssistantArtifactState, next: AssistantArtifactState): AssistantArtifactState {
  const { snapshotsByVersionId: now, repairAttemptsById: attempts } = next;
  if (attempts.size === 0 || now === held.snapshotsByVersionId) return next;
  const endOf = ({ baseArtifactVersionId: base, createdAt }: AssistantArtifactRepairAttempt): string | null => {
    const isReplaced = ({ version }: AssistantArtifactSnapshot) =>
      version.parentArtifactVersionId === base && Date.parse(version.createdAt) >= Date.parse(createdAt);
    if ([...now.values()].some(isReplaced)) return 'succeeded';
    const [before, tried] = [held.snapshotsByVersionId, now].map(all => all.get(base)?.preview.currentAttempt);
    const isNew = tried && (tried.attemptId !== before?.attemptId || tried.status !== before.status);
    return isNew && ENDS.includes(tried.status) ? tried.status : null;
  };
  const ended = [...attempts.values()].flatMap(one => {
    const status = one.status === 'pending' ? endOf(one) : null;
    return status === null ? [] : [[one.repairAttemptId, { ...one, status }] as const];
  });
  return ended.length === 0 ? next : { ...next, repairAttemptsById: new Map([...attempts, ...ended]) };
}
