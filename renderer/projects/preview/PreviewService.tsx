import { wordsOfCommand } from '../../../core-adapter/mcp/configCreate.ts';
import {
  type AssistantRunPreviewServiceNotNeeded,
  type AssistantRunPreviewServiceProposed,
  buildAssistantRunPreviewServiceDecision,
  isAssistantRunPreviewServiceStepId,
  type PreviewServiceStart,
  readAssistantRunPreviewServiceNotNeeded,
  readAssistantRunPreviewServiceProposed,
  readAssistantRunPreviewServiceResponse,
} from '../../../core-adapter/run-step-facts/previewServiceFacts.ts';
import type { PresentedAssistantRun } from '../../../core-adapter/run-stream/presentMessage.ts';
import { own } from '../../../shared/reading/read.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Refused } from '../../page/Answered.tsx';
import { part } from '../../page/answers.ts';
import { useKeptAction } from '../../page/keptAction.ts';
import { openHome, openView } from '../../page/openView.ts';
import { operationAnswer } from '../../page/operation.ts';
import type { AnswerPartProps } from '../../page/slots.ts';
import { useAnswer } from '../../page/useAnswer.ts';
import { api, ask, isRefusal } from '../../state/bridge.ts';
import { sentences } from '../../words/sentences.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { previewWords } from './previewWords.ts';

const ofPreview = ({ events }: PresentedAssistantRun) =>
  events.findLast(({ payload }) => isAssistantRunPreviewServiceStepId(own(payload, 'stepId')))?.payload;

/** How what the run made can be looked at: it needs a program of its own, or opens by itself. */
export function PreviewService({ run }: AnswerPartProps) {
  const payload = ofPreview(run);
  const proposed = readAssistantRunPreviewServiceProposed(payload);
  if (proposed) return <Proposed runId={run.runId} of={proposed} />;
  const notNeeded = readAssistantRunPreviewServiceNotNeeded(payload);
  return notNeeded && <NotNeeded of={notNeeded} />;
}

const tell = (path: string, ...decided: Parameters<typeof buildAssistantRunPreviewServiceDecision>) =>
  part(
    api.core.localRunnerRelayRequest(path, {
      method: 'POST',
      body: buildAssistantRunPreviewServiceDecision(...decided),
    }),
    ({ payload }) => readAssistantRunPreviewServiceResponse(payload),
  );

const NOT_HERE = 'preview_folder_elsewhere';

/** Nothing runs but the command that stands here, and only once the person says so. */
function Proposed({ runId, of }: { runId: string; of: AssistantRunPreviewServiceProposed }) {
  const t = useWords(previewWords);
  const language = useLanguage();
  const { kind, command, decisionPath: path, outcome, history, localizedDetail, failureCode, nextAction } = of;
  // It may have been decided since: the run tells only what it proposed.
  const held = useAnswer(
    async () =>
      path === null
        ? null
        : part(api.core.localRunnerRelayRequest(path), ({ payload }) =>
            readAssistantRunPreviewServiceResponse(payload),
          ),
    path,
  );
  const starting = useKeptAction(`start ${runId}`, async () => {
    const home = openHome();
    // What can't run on this computer has not failed: the person may start it where its folder is.
    const here = await ask(operationAnswer(api.localRunner.getAgentRun(runId)));
    if (here === null) return { success: false as const, code: NOT_HERE };
    const served = await operationAnswer(
      kind === 'dev_server'
        ? api.localRunner.startDevServerPreview(runId, wordsOfCommand(command ?? ''), '')
        : api.localRunner.startStaticPreview(runId),
    );
    const ended: PreviewServiceStart = isRefusal(served)
      ? { state: 'failed', failureCode: served.code ?? null }
      : { state: 'started' };
    const told = path === null ? null : await tell(path, 'start', ended);
    if (isRefusal(served)) return served;
    const { previewId, projectId, rootId } = served;
    openView('preview', { previewId, projectId, rootId }, home);
    return { isRemembered: told !== null && !isRefusal(told) && told.consentRemembered };
  });
  const isDecidedIn = (told: typeof held.answer) => told?.record != null && told.record.outcome !== 'pending';
  const skipping = useKeptAction(
    `skip ${runId}`,
    () => tell(path!, 'skip'),
    async () => {
      const now = await held.again();
      return now && isDecidedIn(now);
    },
  );

  const isDecided = isDecidedIn(held.answer);
  if (starting.answer) return starting.answer.isRemembered && <Notice>{t.startsByItself}</Notice>;
  if (skipping.answer || (path !== null && (isDecided || (!held.answer && !held.refusal)))) return null;
  const canStart = kind === 'dev_server' ? command !== null : true;
  if (path === null && outcome !== 'failed' && !nextAction) return null;
  const said = localizedDetail?.[language] ?? (outcome === 'failed' ? t.notStarted : t.canStart);
  return (
    <>
      <Notice
        kind={outcome === 'failed' ? 'warning' : 'info'}
        code={failureCode}
        action={
          <>
            {canStart && (
              <Button size="small" kind="primary" busy={starting.isBusy} onClick={() => void starting.run()}>
                {t.start}
              </Button>
            )}
            {path !== null && (
              <Button
                size="small"
                busy={skipping.isBusy}
                disabled={starting.isBusy}
                onClick={() => void skipping.run()}
              >
                {t.notNow}
              </Button>
            )}
          </>
        }
      >
        {said}
        {command !== null && <code>{` ${command}`}</code>}
        {history.failures > 0 && ` ${t.failedBefore(history.failures, history.starts)}`}
      </Notice>
      <Refused
        refusal={starting.refusal ?? skipping.refusal}
        known={starting.refusal?.code === NOT_HERE ? t.startElsewhere : undefined}
      >
        {starting.refusal ? t.notStarted : t.notTold}
      </Refused>
    </>
  );
}

/** Silent where all is well: the page simply opens. */
function NotNeeded({ of: { openCheck, fileOpen, localizedDetail } }: { of: AssistantRunPreviewServiceNotNeeded }) {
  const t = useWords(previewWords);
  const language = useLanguage();
  const { consoleErrors = 0, failedRequests = 0 } = fileOpen?.state === 'failed' ? fileOpen : {};
  if (openCheck.state === 'passed' && fileOpen?.state !== 'failed') return null;
  const missing = openCheck.missingLocalRefs;
  const why = missing > 0 ? t.filesMissing(missing) : t.errorsAtOpening(consoleErrors + failedRequests);
  return <Notice kind="warning">{localizedDetail?.[language] ?? sentences([t.mayNotWork, why], { language })}</Notice>;
}
