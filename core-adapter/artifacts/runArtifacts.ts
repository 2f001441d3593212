/** What the state of a conversation's runs asks of its artifacts, and what its pages show of them, in one place. */
import { isRecord } from '../../shared/reading/read.ts';
import {
  type AssistantArtifactState,
  mergeAssistantArtifactBffPage,
  mergeAssistantArtifactReferencedSnapshot,
} from './assistantArtifactState.ts';

export * from './assistantArtifactCard.ts';
export { applyAssistantArtifactEvent } from './assistantArtifactEvents.ts';
export {
  type AssistantArtifactFactConflict,
  describeAssistantArtifactFactConflict,
  newAssistantArtifactFactConflicts,
} from './assistantArtifactFactConflicts.ts';
export * from './assistantArtifactProjectPlacement.ts';
export * from './assistantArtifactSideFacts.ts';
export {
  type AssistantArtifactState,
  AssistantArtifactStateConflictError,
  clearAssistantArtifactState,
  createAssistantArtifactState,
  mergeAssistantArtifactBffPage,
  mergeAssistantArtifactBffSnapshot,
  mergeAssistantArtifactReferencedSnapshot,
} from './assistantArtifactState.ts';
export { withEndedRepairs } from './endedRepairs.ts';
export * from './previewVersionState.ts';

/** The artifacts after what an answer about the whole conversation tells of them: a page, and versions that cards name. */
export function withConversationArtifacts(
  state: AssistantArtifactState,
  { artifactPage, referencedArtifacts }: { artifactPage?: unknown; referencedArtifacts?: unknown },
): AssistantArtifactState {
  const next = isRecord(artifactPage)
    ? mergeAssistantArtifactBffPage(state, artifactPage, { preserveTransientEmpty: true })
    : state;
  const referenced = Array.isArray(referencedArtifacts) ? referencedArtifacts : [];
  return referenced.reduce(mergeAssistantArtifactReferencedSnapshot, next);
}
