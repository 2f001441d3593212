/** What the rows about runs on this computer mean for the window, and for who switches remote control. */
import {
  PROJECT_UPDATE_REVERTED_EVENT_TYPE,
  readProjectUpdateReverted,
} from '../../../core-adapter/conversation-facts/progress/projectUpdateRevert.ts';
import { LOCAL_RUNNER_EVENT_CHANNELS } from '../../../core-contracts/runner/runs/eventChannels.ts';
import { readRunnerPreviewFact } from '../../../core-contracts/runner/runs/previewFact.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { like, object } from '../../../shared/reading/values.ts';
import type { LocalAgentEvent } from '../../../window-contract/requests/runner/runnerRuns.ts';
import type { RowHandler, RowHandlers, RunnerRow } from '../connection/eventIntake.ts';
import type { RunFolders } from '../folders/runFolders.ts';
import type { Previews } from './previews.ts';
import type { ProcessOutput } from './processOutput.ts';
import type { RunFacts } from './runFacts.ts';

/** This computer's Runner took a task that was started from elsewhere. */
export const REMOTE_START_ACCEPTED_EVENT = 'remote_start.accepted';
const conversationId = like(/^[A-Za-z0-9_.:-]{1,128}$/);

/** The same stands in a row and in a notification. */
export function noteRemoteStart(told: unknown, accepted: RunEventsOptions['remoteStartAccepted']): void {
  const payload = object(told) ?? {};
  const ids = [payload, object(own(payload, 'core')) ?? {}].map(half => conversationId(own(half, 'conversationId')));
  const id = ids.find(one => one !== undefined);
  // The task can queue without it.
  if (id !== undefined) void (async () => accepted(id))().catch(() => {});
}

export interface RunEventsOptions {
  runFolders: RunFolders;
  facts: RunFacts;
  output: ProcessOutput;
  previews: Previews;
  /** Switches remote control on for the conversation. */
  remoteStartAccepted(conversationId: string): unknown;
  emit(channel: string, payload: unknown): void;
}

/** What Core was sent of it; null when all of it stays on this computer. */
function coreHalf({ payload, core }: RunnerRow) {
  return isRecord(own(payload, 'core')) || !isRecord(own(payload, 'local')) ? core : null;
}

export function runEventRows(options: RunEventsOptions): RowHandlers {
  const { runFolders, facts, output, previews, remoteStartAccepted, emit } = options;
  const tell = (event: LocalAgentEvent) => emit(LOCAL_RUNNER_EVENT_CHANNELS.agent, event);

  const isOfOthers = (runId: string) => runFolders.isOfOthers(runFolders.rootOf(runId));

  const preview: RowHandler = ({ kind, runId, core, local, row }, { isHistory }) => {
    // The preview's record and its address may stand in different halves.
    if (kind !== 'preview.session.stopped') previews.rememberPreview({ ...core, ...local });
    const { projectOfRun } = runFolders;
    const fact = readRunnerPreviewFact(kind, row, { projectOf: projectOfRun, portOf: previews.portOf });
    const isOwn = fact && !runFolders.isOfOthers(fact.rootId ?? runFolders.rootOf(fact.runId ?? runId));
    if (isOwn && !isHistory) tell({ runId: fact.runId ?? runId, kind, preview: fact });
    if (fact?.phase === 'stopped') previews.forgetStopped(fact.previewId);
  };

  return {
    'agent.*'(row, { isHistory }) {
      const { runId, kind, local } = row;
      if (!runId) return;
      if (kind === 'agent.run.finished') facts.noteFinish(runId, { ...local, ...coreHalf(row) });
      const news = facts.noteReflectionFacts(runId, kind, coreHalf(row), local);
      if (isHistory) return;
      const rootId = runFolders.rootOf(runId);
      const hasWords = Object.keys(news).length > 0;
      tell({ runId, kind, ...(rootId && { rootId }), ...(hasWords && !isOfOthers(runId) && news) });
    },
    'preview.session.started': preview,
    'preview.ready': preview,
    'preview.session.stopped': preview,

    'process.output'({ row }, { isHistory }) {
      if (!isHistory) output.forwardProcessOutput(row);
    },

    'project.update.reverted'({ runId: ofRow, core, payload, row }, { isHistory }) {
      const undo = [core, payload, row].map(readProjectUpdateReverted).find(told => told !== null);
      if (!undo || isHistory) return;
      const runId = ofRow ?? undo.undoRunId;
      if (!isOfOthers(runId)) tell({ runId, kind: PROJECT_UPDATE_REVERTED_EVENT_TYPE, projectUpdateReverted: undo });
    },

    [REMOTE_START_ACCEPTED_EVENT]({ payload }, { isHistory }) {
      if (!isHistory) noteRemoteStart(payload, remoteStartAccepted);
    },
  };
}
