/** Runs on this computer as one piece: their state, output, previews and pictures. */
import type { Clock } from '../../../shared/clock.ts';
import type { Log } from '../../../shared/log.ts';
import { withoutEvent } from '../../shared/window/requestRegistrar.ts';
import type { RunnerEventIntake } from '../connection/eventIntake.ts';
import type { RunnerLink } from '../connection/runnerLink.ts';
import type { FolderRecords } from '../folders/folderRecords.ts';
import type { RunFolders } from '../folders/runFolders.ts';
import { createAgentAccessLog } from './agentAccessLog.ts';
import { type AgentRunsOptions, createAgentRuns } from './agentRuns.ts';
import { createPreviewOpener, type OpenPreviewOptions } from './openPreview.ts';
import { createPreviews } from './previews.ts';
import { createProcessOutput } from './processOutput.ts';
import { type RunEventsOptions, runEventRows } from './runEvents.ts';
import { createRunEvidence } from './runEvidence.ts';
import { createRunFacts } from './runFacts.ts';

export interface RunsOptions
  extends Pick<AgentRunsOptions, 'identity' | 'userRequest'>,
    Pick<OpenPreviewOptions, 'previewView' | 'openExternal'>,
    Pick<RunEventsOptions, 'remoteStartAccepted'> {
  link: RunnerLink;
  intake: Pick<RunnerEventIntake, 'on'>;
  records: FolderRecords;
  runFolders: RunFolders;
  timings: { healthTimeoutMs: number; coreRequestTimeoutMs: number; previewStartTimeoutMs: number };
  ownerKey(): string | null;
  emit(channel: string, payload: unknown): void;
  clock?: Clock;
  log: Pick<Log, 'info'>;
}

export function openRuns(options: RunsOptions) {
  const { intake } = options;
  const facts = createRunFacts();
  const output = createProcessOutput(options);
  const closeIfShowing = (previewId: string) => void options.previewView()?.closeIfShowing(previewId);
  const previews = createPreviews({ ...options, closeIfShowing });
  const evidence = createRunEvidence(options);
  const opener = createPreviewOpener({ ...options, previews });
  const listAppAccess = createAgentAccessLog(options);
  const runs = createAgentRuns({ ...options, facts, output, previews });
  intake.on(runEventRows({ ...options, facts, output, previews }));

  return {
    evidence,
    previews,
    cancelAgentRun: runs.cancelAgentRun,
    handlers: withoutEvent({
      'localRunner:listAgentRuns': runs.listAgentRuns,
      'localRunner:getAgentRun': runs.getAgentRun,
      'localRunner:resumeAgentRun': runs.resumeAgentRun,
      'localRunner:cancelAgentRun': runs.cancelAgentRun,
      'localRunner:deviceRunStatus': runs.deviceRunStatus,

      'localRunner:listPreviews': previews.listPreviews,
      'localRunner:startStaticPreview': previews.startStaticPreview,
      'localRunner:startPreviewForBinding': previews.startPreviewForBinding,
      'localRunner:startDevServerPreview': previews.startDevServerPreview,
      'localRunner:stopPreview': previews.stopPreview,
      'localRunner:restartPreview': previews.restartPreview,

      'localRunner:openPreview': opener.openPreview,
      'localRunner:openPreviewInBrowser': opener.openPreviewInBrowser,
      'localRunner:openLinkPreview': opener.openLinkPreview,
      'localRunner:openLinkInBrowser': opener.openLinkInBrowser,
      'localRunner:listAppAccess': () => listAppAccess(),

      'localRunner:listEvidence': evidence.listEvidence,
      'localRunner:getEvidence': evidence.getEvidence,
      'localRunner:clearEvidence': evidence.clearEvidence,
      'localRunner:clearEvidenceRefs': evidence.clearEvidenceRefs,
    }),
  };
}
