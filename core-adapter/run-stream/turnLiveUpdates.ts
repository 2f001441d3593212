/**
 * What the window is told of a run's live side after a step, by comparing the states before and after it. Only
 * identities are compared: this runs after every frame.
 */
import type { AssistantRunTurnLiveUpdate as ReadUpdate } from '../conversation-facts/progress/assistantRunTurnLive.ts';
import { type AssistantRunUiComponentLiveUpdate, uiComponentLiveDraftList } from '../ui-components/componentDrafts.ts';
import type { AssistantRunState } from './state/runState.ts';

type Held = AssistantRunState | null | undefined;

/** The members from which a turn's live line is made, in the order in which their runs are looked at. */
const LIVE_LINE = [
  'commentaryDraftsByRunId',
  'activityByRunId',
  'waitingUserByRunId',
  'documentCoverageByRunId',
  'modelPolicyByRunId',
] as const;

export type AssistantRunTurnLiveUpdate = Omit<ReadUpdate, 'modelPolicy'> & {
  sessionId: string;
  modelPolicy?: Readonly<Record<string, unknown>>;
};

/** One update for each run whose live line changed. */
export function assistantRunTurnLiveUpdates(
  previous: Held,
  next: AssistantRunState,
  sessionId: string = next.conversationId,
): AssistantRunTurnLiveUpdate[] {
  const changed = LIVE_LINE.filter(key => previous?.[key] !== next[key]);
  if (changed.length === 0) return [];
  const runIds = new Set<string>();
  for (const key of LIVE_LINE) {
    // A policy is never taken back.
    if (key !== 'modelPolicyByRunId') for (const runId of previous?.[key]?.keys() ?? []) runIds.add(runId);
    for (const runId of next[key]?.keys() ?? []) runIds.add(runId);
  }
  // No entry and an entry that says "not waiting" are two things.
  const isChanged = (runId: string) =>
    changed.some(
      key =>
        previous?.[key]?.get(runId) !== next[key]?.get(runId) ||
        (key === 'waitingUserByRunId' && (previous?.[key]?.has(runId) ?? false) !== (next[key]?.has(runId) ?? false)),
    );
  return [...runIds].filter(isChanged).map(runId => {
    const waitingUser = next.waitingUserByRunId?.get(runId);
    const documentCoverage = next.documentCoverageByRunId?.get(runId);
    const modelPolicy = next.modelPolicyByRunId?.get(runId);
    return {
      sessionId,
      runId,
      drafts: [...(next.commentaryDraftsByRunId?.get(runId)?.values() ?? [])],
      activity: next.activityByRunId?.get(runId) ?? null,
      ...(waitingUser !== undefined && { waitingUser }),
      ...(documentCoverage && { documentCoverage: [...documentCoverage] }),
      ...(modelPolicy && { modelPolicy }),
    };
  });
}

/** One update for each run whose unfinished components changed. */
export function assistantRunUiComponentLiveUpdates(
  previous: Held,
  next: AssistantRunState,
  sessionId: string = next.conversationId,
): (AssistantRunUiComponentLiveUpdate & { sessionId: string })[] {
  const before = previous?.uiComponentDraftsByRunId;
  const after = next.uiComponentDraftsByRunId;
  if (before === after) return [];
  const updates = [];
  for (const runId of new Set([...(before?.keys() ?? []), ...(after?.keys() ?? [])])) {
    const [held, drafts] = [before?.get(runId), after?.get(runId)];
    // To the window, an empty list is the same as none.
    if (held === drafts || (!held?.size && !drafts?.size)) continue;
    updates.push({ sessionId, runId, drafts: uiComponentLiveDraftList(drafts) });
  }
  return updates;
}
