import { useEffect, useState } from 'react';
import type { ProjectWorkspaceRuntime } from '../../../core-adapter/projects/projectWorkspace.ts';
import { projectRoutes } from '../../../core-contracts/projects/routes.ts';
import { systemClock } from '../../../shared/clock.ts';
import { sameJson } from '../../../shared/json.ts';
import { isRecord, own, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { useAnswer, useLookAgain } from '../../page/useAnswer.ts';
import { closePreview } from '../../previews/shownPreview.ts';
import { WorkspacePreview } from '../../previews/WorkspacePreview.tsx';
import { api } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import { hydrateOf, postToProject, projectClient, valueOrRefusal } from '../core/coreClients.ts';
import { onProjectChanges, projectChanged } from '../core/projectList.ts';
import './CloudPreview.css';
import { cloudWords } from './cloudWords.ts';

const sessionOf = record({ previewSessionId: text(512) });
const isRunning = ({ actions: { canOpen, canEmbed } }: ProjectWorkspaceRuntime) => canOpen || canEmbed;
/** Core tells when each step of a start was done. */
const isStarting = (one: ProjectWorkspaceRuntime) =>
  !isRunning(one) &&
  !one.failureDetail &&
  one.timings?.launchReadyAt === null &&
  !/^(?:stop|fail|cancel|expire|revoke|end)/.test(one.lifecycle ?? ''); // assumed
const LOOK_EVERY_MS = 2_000;

/** Plain letters alone: other systems read the name as well. */
const packageName = (title: string) =>
  `${title.replace(/[^A-Za-z0-9]+/g, '-').replace(/^-|-$/g, '') || 'project'}.veskproject.json.gz`;

async function start(projectId: string): Promise<ProjectWorkspaceRuntime> {
  const answer = await postToProject(projectRoutes.previewSession.path({ projectId }), {});
  const session = sessionOf(isRecord(answer) ? own(answer, 'previewSession') : null);
  if (!session) throw new Error('Core returned no preview session.');
  return projectClient.bindRuntime(projectId, session.previewSessionId);
}

type Step = 'open' | 'start' | 'stop';
/** `runtime`: the one that is there already. */
async function take(
  step: Step,
  projectId: string,
  runtime: ProjectWorkspaceRuntime | undefined,
): Promise<object | true> {
  if (!runtime) return start(projectId);
  const { runtimeBindingId, generation, fence, revision } = runtime;
  const incarnation = { generation, fence, revision };
  if (step === 'start') return projectClient.restartRuntime(projectId, runtimeBindingId, incarnation);
  if (step === 'stop') return projectClient.stopRuntime(projectId, runtimeBindingId, incarnation);
  const { openUrl } = await projectClient.createProxyGrant(runtime);
  window.open(openUrl, '_blank', 'noreferrer');
  return true;
}

/** What a project in the cloud shows: the program that serves it, and what that writes. */
export function CloudPreview({ projectId }: { projectId: string }) {
  const t = useWords(cloudWords);
  const project = useAnswer(() => valueOrRefusal(() => hydrateOf(projectId)), projectId);
  const { again } = project;
  useEffect(() => onProjectChanges(again), [again]);
  const newest = project.answer?.runtimeBindings.at(-1);
  const isOver = project.answer !== null && !(newest && isRunning(newest));
  useEffect(() => void (isOver && closePreview({ mode: 'workspace', projectId })), [isOver, projectId]);
  useLookAgain(project, newest !== undefined && isStarting(newest), LOOK_EVERY_MS);
  const acting = useAction(
    async (step: Step, runtime: ProjectWorkspaceRuntime | undefined) => {
      const answer = await valueOrRefusal(() => take(step, projectId, runtime));
      projectChanged();
      return answer;
    },
    async (step, runtime) => {
      const now = await project.again();
      if (!now || step === 'open') return now && false;
      const last = now.runtimeBindings.at(-1);
      const isUp = last !== undefined && (isRunning(last) || isStarting(last));
      return step === 'stop' ? !isUp : isUp && !sameJson(last, runtime);
    },
  );
  // A download takes its time, and the person in its box as well: the program can be stopped meanwhile.
  const downloading = useAction((work: () => Promise<unknown>) => valueOrRefusal(async () => (await work()) ?? true));
  return (
    <div className="CloudPreview">
      <Answered of={project}>
        {({ runtimeBindings, project: { title, headCheckpointId } }) => {
          const runtime = runtimeBindings.at(-1);
          const { revision = 0, runtimeBindingId = '' } = runtime ?? {};
          const download = async () => {
            const wanted = await projectClient.requestPackageDownload(runtime!, headCheckpointId!);
            const saved = await api.project.downloadPackage(
              projectClient.packageDownloadUrl(wanted),
              packageName(title),
            );
            return 'cancelled' in saved ? true : saved;
          };
          const runs = runtime !== undefined && isRunning(runtime);
          const starts = runtime !== undefined && isStarting(runtime);
          const button = (words: string, step: Step) => (
            <Button size="small" busy={acting.isBusy} onClick={() => void acting.run(step, runtime)}>
              {words}
            </Button>
          );
          return (
            <>
              {runs && (
                <div className="CloudPreview-page">
                  <WorkspacePreview
                    projectId={projectId}
                    runtimeBindingId={runtimeBindingId}
                    revision={revision}
                    grant={() => projectClient.createProxyGrant(runtime!)}
                  />
                </div>
              )}
              <Notice
                kind={runs ? 'good' : 'info'}
                action={
                  <span className="ProjectsPage-actions">
                    {runs && button(t.openPreview, 'open')}
                    {runs || starts ? button(t.stop, 'stop') : button(runtime ? t.restart : t.start, 'start')}
                  </span>
                }
              >
                {runs ? t.isRunning : starts ? t.isStarting : runtime ? t.isStopped : t.noPreview}
              </Notice>
              {runtime?.actions.canDownload && headCheckpointId !== null && (
                <p className="CloudPreview-download">
                  <Button size="small" busy={downloading.isBusy} onClick={() => void downloading.run(download)}>
                    {t.download}
                  </Button>
                </p>
              )}
              {runtime?.failureDetail && <Notice kind="warning">{runtime.failureDetail}</Notice>}
              <Refused refusal={acting.refusal ?? downloading.refusal}>{t.previewFailed}</Refused>
              {runtime && <Log key={runtimeBindingId} runtime={runtime} isLive={runs || starts} />}
            </>
          );
        }}
      </Answered>
    </div>
  );
}

const LOG_EVERY_MS = 3_000;
const SHOWN_LINES = 1_000;

/** Only what is new since the last look is asked for. */
function Log({ runtime, isLive }: { runtime: ProjectWorkspaceRuntime; isLive: boolean }) {
  const t = useWords(cloudWords);
  const { projectId, runtimeBindingId, revision } = runtime;
  const [log, setLog] = useState<{ cursor: number; lines: { seq: number; message: string }[] }>({
    cursor: 0,
    lines: [],
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another revision has written something more.
  useEffect(() => {
    let isOver = false;
    let cancel = () => {};
    let { cursor } = log;
    async function look() {
      const page = await valueOrRefusal(() => projectClient.runtimeLogs(projectId, runtimeBindingId, cursor));
      if (isOver) return;
      if ('entries' in page && page.entries.length > 0) {
        cursor = page.nextCursor;
        setLog(held => ({ cursor, lines: [...held.lines, ...page.entries].slice(-SHOWN_LINES) }));
      }
      if (isLive) cancel = systemClock.after(LOG_EVERY_MS, () => void look());
    }
    void look();
    return () => {
      isOver = true;
      cancel();
    };
  }, [projectId, runtimeBindingId, revision, isLive]);
  return (
    <section>
      <h3>{t.log}</h3>
      {log.lines.length === 0 ? (
        <Nothing>{t.noLog}</Nothing>
      ) : (
        <pre className="CloudPreview-log">{log.lines.map(({ message }) => message).join('\n')}</pre>
      )}
    </section>
  );
}
