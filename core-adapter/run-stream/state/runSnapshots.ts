import type { AssistantRunV1 } from '../../../core-contracts/assistant-run/answers.ts';
import { withFields } from '../../../shared/json.ts';
import { AssistantRunStateConflictError } from '../../fact-forms/assistantRunErrors.ts';
import { isAssistantRunTerminalStatusV1 } from '../../fact-forms/assistantRunStatus.ts';
import { withEntry } from '../../fact-forms/stateMaps.ts';
import type { AssistantRunRelation } from './assistantRunRelation.ts';
import { runWithCursor } from './runCursor.ts';
import { type AssistantRunRecord, type AssistantRunState, emptyRun } from './runState.ts';

/** The id that both name, or the one that is known. */
function sameId(held: string, next: string, what: string): string {
  if (held && next && held !== next) throw new AssistantRunStateConflictError(`Assistant run has another ${what}.`);
  return held || next;
}

/** Takes in what Core reports of a run. A report that is older than what is held only fills what was not known. */
export function applySnapshot(
  state: AssistantRunState,
  snapshot: AssistantRunV1,
  relation: AssistantRunRelation | null = null,
): AssistantRunState {
  const { runId, conversationId, lastSeq, status } = snapshot;
  if (conversationId !== state.conversationId) {
    throw new AssistantRunStateConflictError('Assistant run belongs to another conversation.');
  }
  const held = state.runs.get(runId) ?? emptyRun(runId, conversationId);
  const ids = {
    clientMessageId: sameId(held.clientMessageId, snapshot.clientMessageId, 'question'),
    assistantMessageId: sameId(held.assistantMessageId, snapshot.assistantMessageId, 'reply'),
  };
  const hasEnded = isAssistantRunTerminalStatusV1(held.status);
  if (hasEnded && isAssistantRunTerminalStatusV1(status) && held.status !== status) {
    throw new AssistantRunStateConflictError('Assistant run has already ended otherwise.');
  }

  const isOlder = lastSeq < Math.max(held.lastSnapshotSeq, held.events.at(-1)?.seq ?? 0);
  const nextStatus = hasEnded || (isOlder && held.status !== null) ? held.status : status;
  const reported: Partial<AssistantRunRecord> =
    lastSeq < held.lastSnapshotSeq
      ? {}
      : {
          updatedAt: snapshot.updatedAt,
          lastSnapshotSeq: lastSeq,
          lastSnapshotStatus: status,
          lastSnapshotTerminalEventType: snapshot.terminalEventType ?? null,
          lastSnapshotTerminalEventAt: snapshot.terminalEventAt ?? null,
        };
  const next = withFields(held, {
    ...ids,
    createdAt: held.createdAt ?? snapshot.createdAt,
    status: nextStatus,
    pending: !isAssistantRunTerminalStatusV1(nextStatus),
    ...reported,
    ...relation,
  });
  return withRun(state, runWithCursor(next));
}

export const withRun = (state: AssistantRunState, run: AssistantRunRecord): AssistantRunState =>
  state.runs.get(run.runId) === run ? state : { ...state, runs: withEntry(state.runs, run.runId, run) };
