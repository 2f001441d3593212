/** Takes live previews out of the state of the runs when what they were about has ended or was committed. */
import { PROGRESS_STEP_EVENT } from '../../core-contracts/assistant-run/envelope.ts';
import { AGENT_STEP_ID_PREFIX } from '../../core-contracts/run-stream/stepProgress.ts';
import type { GrowingList } from '../../shared/growingList.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import type { AssistantRunEvent } from '../fact-forms/observation.ts';
import { withKeptValues } from '../fact-forms/stateMaps.ts';
import { type AssistantRunStepProgress, agentStepKeyOf } from './frames/stepProgress.ts';
import { type AssistantRunState, runEnded } from './state/runState.ts';
import { type SettledFacts, settledFactsOf } from './state/settledFacts.ts';

const LIVE_STATUSES: ReadonlySet<unknown> = new Set(['pending', 'queued', 'started', 'running', 'in_progress']);
const AGENT_FACTS: ReadonlySet<unknown> = new Set(['agent.step.started', 'agent.step.completed', 'agent.step.failed']);

type Heartbeat = Pick<AssistantRunStepProgress, 'stepId' | 'stepKey' | 'attempt' | 'afterSeq'>;

/** Whether a durable fact says that the step of this heartbeat is over. */
export function stepProgressSettled(events: GrowingList<AssistantRunEvent>, entry: Heartbeat): boolean {
  const { stepId, attempt, afterSeq } = entry;
  const agentKey = agentStepKeyOf(entry);
  const isStage = !stepId.startsWith(AGENT_STEP_ID_PREFIX);
  // The newest fact of the step decides, and none from before the heartbeat.
  for (const { seq, type, payload } of events.backwards()) {
    if (seq < afterSeq) break;
    if (type !== PROGRESS_STEP_EVENT) continue;
    const id = own(payload, 'stepId');
    const step = own(payload, 'step');
    const isOfAgent =
      agentKey !== null &&
      AGENT_FACTS.has(id) &&
      isRecord(step) &&
      step.stepKey === agentKey &&
      (attempt === null || step.attempt === attempt);
    if (isOfAgent) return id !== 'agent.step.started';
    if (isStage && id === stepId) return !LIVE_STATUSES.has(own(payload, 'status'));
  }
  return false;
}

const settledOf = (state: AssistantRunState, runId: string): SettledFacts =>
  settledFactsOf(state.runs.get(runId)!.events);

/** The state with this map in place of its own; the state itself when that is the same map. */
const withMap = <Key extends keyof AssistantRunState>(
  state: AssistantRunState,
  key: Key,
  map: AssistantRunState[Key],
): AssistantRunState => (state[key] === map ? state : { ...state, [key]: map });

export function pruneStepProgress(state: AssistantRunState): AssistantRunState {
  const { stepProgressByRunId: held } = state;
  if (!held) return state;
  const kept = withKeptValues(held, (steps, runId) => {
    if (runEnded(state, runId)) return undefined;
    const { events } = state.runs.get(runId)!;
    const live = withKeptValues(steps, step => (stepProgressSettled(events, step) ? undefined : step));
    return live.size > 0 ? live : undefined;
  });
  return withMap(state, 'stepProgressByRunId', kept);
}

export function pruneCommentaryDrafts(state: AssistantRunState): AssistantRunState {
  const { commentaryDraftsByRunId: held } = state;
  if (!held) return state;
  const kept = withKeptValues(held, (drafts, runId) => {
    if (runEnded(state, runId)) return undefined;
    const { commentaries } = settledOf(state, runId);
    return withKeptValues(drafts, (draft, segmentId) => (commentaries.has(segmentId) ? undefined : draft));
  });
  return withMap(state, 'commentaryDraftsByRunId', kept);
}

export function pruneDraftLive(state: AssistantRunState): AssistantRunState {
  const { webpageDraftLiveByRunId: held } = state;
  if (!held) return state;
  const kept = withKeptValues(held, (live, runId) =>
    runEnded(state, runId) || settledOf(state, runId).published ? undefined : live,
  );
  return withMap(state, 'webpageDraftLiveByRunId', kept);
}

export function pruneUiComponentDrafts(state: AssistantRunState): AssistantRunState {
  const { uiComponentDraftsByRunId: held } = state;
  if (!held) return state;
  const kept = withKeptValues(held, (drafts, runId) => {
    if (runEnded(state, runId)) return undefined;
    const { components } = settledOf(state, runId);
    const live = withKeptValues(drafts, (draft, componentId) => (components.has(componentId) ? undefined : draft));
    return live.size > 0 ? live : undefined;
  });
  return withMap(state, 'uiComponentDraftsByRunId', kept);
}

export function pruneBrowserCursors(state: AssistantRunState): AssistantRunState {
  const { browserCursorByRunId: held, ...rest } = state;
  if (!held) return state;
  const kept = withKeptValues(held, (cursor, runId) => (runEnded(state, runId) ? undefined : cursor));
  return kept.size > 0 ? withMap(state, 'browserCursorByRunId', kept) : rest;
}

export function pruneLiveText(state: AssistantRunState): AssistantRunState {
  const ofLiveRuns = <Value>(map: ReadonlyMap<string, Value>) =>
    withKeptValues(map, (value, runId) => (runEnded(state, runId) ? undefined : value));
  const { liveTextStreamByRunId, textSegmentsByRunId, replySegmentsByRunId } = state;
  let next = state;
  if (liveTextStreamByRunId) next = withMap(next, 'liveTextStreamByRunId', ofLiveRuns(liveTextStreamByRunId));
  if (textSegmentsByRunId) next = withMap(next, 'textSegmentsByRunId', ofLiveRuns(textSegmentsByRunId));
  if (replySegmentsByRunId) next = withMap(next, 'replySegmentsByRunId', ofLiveRuns(replySegmentsByRunId));
  return next;
}

const PRUNES = [
  pruneStepProgress,
  pruneCommentaryDrafts,
  pruneDraftLive,
  pruneUiComponentDrafts,
  pruneBrowserCursors,
  pruneLiveText,
];

/**
 * The state after a step without the previews that the step put an end to. Only a change of the runs ends any; a live
 * frame alone can at most bring the heartbeat of a step that is over.
 */
export function pruneLivePreviews(previous: AssistantRunState, next: AssistantRunState): AssistantRunState {
  if (next.runs !== previous.runs) return PRUNES.reduce((state, prune) => prune(state), next);
  return next.stepProgressByRunId === previous.stepProgressByRunId ? next : pruneStepProgress(next);
}
