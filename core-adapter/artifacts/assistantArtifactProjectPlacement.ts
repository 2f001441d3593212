/**
 * Where a version that a reply brought stands with respect to a project. The pinned records of events and messages do
 * not know the key: it is taken off before they read, and put back after it. One that does not read is dropped alone.
 */
import {
  ASSISTANT_ARTIFACT_PROJECT_FILES_AUTHORITIES,
  ASSISTANT_ARTIFACT_PROJECT_NEXT_ACTIONS,
  ASSISTANT_ARTIFACT_PROJECT_NEXT_ACTIONS_MAX,
  ASSISTANT_ARTIFACT_PROJECT_PLACEMENT_STATES,
} from '../../core-contracts/artifacts/projectPlacement.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import { STEP_FACT_IDS } from '../../core-contracts/run-step-facts/ids.ts';
import { isRecord, list, nullable, optional, orNull, type Read, record, to, where } from '../../shared/reading/read.ts';
import { bool, code, like, oneOf } from '../../shared/reading/values.ts';
import { reportAssistantRunDiagnostic } from '../fact-forms/assistantRunDiagnostics.ts';
import { withMessageFacts, withoutMessageKeys } from '../fact-forms/messageExtras.ts';

export { ASSISTANT_ARTIFACT_PROJECT_NEXT_ACTIONS };

const knownAction = oneOf(ASSISTANT_ARTIFACT_PROJECT_NEXT_ACTIONS);

const sent = record({
  projectId: nullable(like(ID_FORMS.projectId)),
  state: oneOf(ASSISTANT_ARTIFACT_PROJECT_PLACEMENT_STATES),
  inProject: bool,
  checkpointId: nullable(like(STEP_FACT_IDS.checkpoint)),
  filesAuthority: nullable(oneOf(ASSISTANT_ARTIFACT_PROJECT_FILES_AUTHORITIES)),
  /** The receipt of the folder on the device. */
  localFolderWritten: nullable(bool),
  keptReason: nullable(code(120)),
  nextActions: optional(list(code(120), ASSISTANT_ARTIFACT_PROJECT_NEXT_ACTIONS_MAX, 1)),
});

/** Judged as Core sent it, also where this device knows none of the actions. */
function isConsistent(placement: Read<typeof sent>): boolean {
  const { state, projectId, checkpointId, filesAuthority, localFolderWritten, inProject, nextActions } = placement;
  const isBound = state !== 'not_bound';
  const isWritten = state === 'written';
  return (
    isBound === (projectId !== null) &&
    isBound === (filesAuthority !== null) &&
    isWritten === (checkpointId !== null || localFolderWritten === true) &&
    (filesAuthority === 'device') === (localFolderWritten !== null) &&
    inProject === (isWritten && (filesAuthority === 'core' || localFolderWritten === true)) &&
    (nextActions === undefined || state === 'not_written')
  );
}

const placement = to(where(sent, isConsistent), ({ nextActions = [], ...rest }) => {
  const known = [...new Set(nextActions)].map(action => knownAction(action)).filter(action => action !== undefined);
  return { ...rest, ...(known.length > 0 && { nextActions: known }) };
});
export type AssistantArtifactProjectPlacementV1 = Read<typeof placement>;

export const parseAssistantArtifactProjectPlacement = orNull(placement);

export type AssistantArtifactProjectPlacementLabel =
  'none' | 'not_written' | 'in_folder' | 'in_project' | 'cloud_copy_only';

export function assistantArtifactProjectPlacementLabel(
  placement: AssistantArtifactProjectPlacementV1 | null,
): AssistantArtifactProjectPlacementLabel {
  if (!placement || placement.state === 'not_bound') return 'none';
  if (placement.state === 'not_written') return 'not_written';
  if (!placement.inProject) return 'cloud_copy_only';
  return placement.filesAuthority === 'device' && placement.localFolderWritten ? 'in_folder' : 'in_project';
}

const reportDropped = (type: string, runId: unknown) =>
  reportAssistantRunDiagnostic({
    code: 'assistant_run_fact_ignored',
    reason: 'invalid_project_placement',
    type,
    stepId: null,
    runId: typeof runId === 'string' ? runId : null,
  });

const CONTENT_DONE = 'assistant_content_done';

export const hasContentDoneProjectPlacement = (event: unknown): boolean =>
  isRecord(event) &&
  event.type === CONTENT_DONE &&
  isRecord(event.payload) &&
  Object.hasOwn(event.payload, 'projectPlacement');

export function withholdContentDoneProjectPlacement<Event>(event: Event): {
  event: Event;
  projectPlacement?: AssistantArtifactProjectPlacementV1;
} {
  if (!hasContentDoneProjectPlacement(event) || !isRecord(event) || !isRecord(event.payload)) return { event };
  const { projectPlacement: sent, ...payload } = event.payload;
  const projectPlacement = parseAssistantArtifactProjectPlacement(sent);
  if (!projectPlacement) reportDropped(CONTENT_DONE, event.runId);
  return { event: { ...event, payload }, ...(projectPlacement && { projectPlacement }) };
}

type PlacementsByMessageId = ReadonlyMap<string, AssistantArtifactProjectPlacementV1>;

/** `dropped` counts the placements that were taken off and not kept. */
export function withholdConversationMessageProjectPlacements<Body>(sent: Body): {
  body: Body;
  placementsByMessageId: PlacementsByMessageId;
  dropped: number;
} {
  const placementsByMessageId = new Map<string, AssistantArtifactProjectPlacementV1>();
  let dropped = 0;
  const body = withoutMessageKeys(sent, ['projectPlacement'], (message, messageId) => {
    const read = message.role === 'assistant' ? parseAssistantArtifactProjectPlacement(message.projectPlacement) : null;
    if (read && messageId !== null) {
      placementsByMessageId.set(messageId, read);
      return;
    }
    dropped++;
    reportDropped('conversation_message', message.runId);
  });
  return { body, placementsByMessageId, dropped };
}

export const restoreConversationMessageProjectPlacements = <Message extends { messageId: string }>(
  messages: readonly Message[],
  placementsByMessageId: PlacementsByMessageId,
): Message[] =>
  withMessageFacts(messages, messageId => {
    const projectPlacement = placementsByMessageId.get(messageId);
    return projectPlacement && { projectPlacement };
  });
