import { ShapeError } from '../../shared/reading/pinned.ts';
import { isRecord } from '../../shared/reading/read.ts';

/** A fact that the run state cannot take in. */
export class AssistantRunStateConflictError extends Error {
  override readonly name = 'AssistantRunStateConflictError';
}

const CONTRACT_FAILURES = new Set<unknown>([
  'AssistantRunStateConflictError',
  'AssistantRunFollowUpContractError',
  'AssistantArtifactStateConflictError',
  'AssistantArtifactTransportError',
  'ShapeError',
]);

/** The same bytes would fail again: such an error ends a stream at once instead of being retried as a dropped line. */
export const isAssistantRunContractFailure = (error: unknown): boolean =>
  error instanceof AssistantRunStateConflictError ||
  error instanceof ShapeError ||
  error instanceof SyntaxError ||
  (isRecord(error) && CONTRACT_FAILURES.has(error.name));
