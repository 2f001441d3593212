import { APP_PREVIEW_FAILURE_TEXT, appPreviewFailureText } from '../../../core-adapter/run-step-facts/appToolTexts.ts';
import type { AgentCheckSemantics } from '../../../core-contracts/runner/runs/agentChecks.ts';
import { isOpenRun } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import {
  AGENT_REFLECTION_BUDGET_NOTICE_TEXT,
  AGENT_STEP_CHECKS_REPLACED_TEXT,
  agentReflectionCountsText,
  agentTaskVerificationFailedText,
  devicePauseText,
  deviceRunEndText,
  deviceStepText,
  reflectionTexts,
} from '../../../core-contracts/runner/runs/deviceRunTexts.ts';
import type { AgentReflection } from '../../../core-contracts/runner/runs/reflections.ts';
import type { LocalAgentRunView } from '../../../window-contract/requests/runner/runnerRuns.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { chatOf, openHome } from '../../page/openView.ts';
import { operationAnswer } from '../../page/operation.ts';
import { api, isRefusal } from '../../state/bridge.ts';
import type { Language } from '../../state/settings.ts';
import { placeCommand } from '../../terminal/terminals.ts';
import { whenOf } from '../../words/dates.ts';
import { type Text, useLanguage, useText, useWords } from '../../words/useWords.ts';
import { OfActions } from '../preview/NextPreviews.tsx';
import { programWords } from './programWords.ts';
import { tellCore } from './runDecision.ts';
import { runWords } from './runWords.ts';
import './RunNews.css';

/** These stand as questions on the message field of the chat. */
const ASKED: readonly (string | null)[] = ['clarification_required', 'budget_confirmation', 'user_input'];

export interface RunNewsProps {
  run: LocalAgentRunView;
  /** Reads the run again. */
  again(): void;
}

/** Why a run waits or did not finish, and what it made of its steps: of work that stays here, nothing else tells. */
export function RunNews({ run, again }: RunNewsProps) {
  const say = useText();
  const t = useWords(runWords);
  const ended = isOpenRun(run) ? null : endOf(run);
  return (
    <>
      {run.state === 'paused' && <Paused run={run} again={again} />}
      {ended && (
        <Notice kind="warning" code={ended.code}>
          {say(ended.text)}
        </Notice>
      )}
      <Notes run={run} />
      <Steps run={run} />
      {run.nextActions?.map(action => (
        <NextAction key={JSON.stringify(action)} {...action} />
      ))}
      <OfActions chat={chatOf(openHome())} runId={run.runId} actions={run.nextActions ?? []} />
      <Commands lines={run.checks?.commandLines ?? []} title={t.commands} />
    </>
  );
}

function Paused({ run: { runId, pauseReason, coreRejection }, again }: RunNewsProps) {
  const t = useWords(programWords);
  const say = useText();
  const goingOn = useAction(
    () =>
      // What waited for a permission here goes on here, and all else through Core.
      pauseReason === 'approval_required'
        ? operationAnswer(api.localRunner.resumeAgentRun(runId))
        : tellCore(api.core, 'decision', runId, { decision: 'resume' }).then(refusal => refusal ?? { resumed: true }),
    async () => {
      const now = await operationAnswer(api.localRunner.getAgentRun(runId));
      if (!now || isRefusal(now)) return null;
      // Core passes it on, so that it may be a moment until the run goes on.
      return now.state === 'paused' ? undefined : { resumed: true };
    },
  );
  const isHeld = goingOn.answer?.resumed === false;
  return (
    <>
      <Notice
        action={
          !ASKED.includes(pauseReason) && (
            <Button size="small" busy={goingOn.isBusy} onClick={() => void goingOn.run().then(again)}>
              {t.goOn}
            </Button>
          )
        }
      >
        {say(devicePauseText(pauseReason ?? 'paused'))}
        {coreRejection && <p>{say(coreRejection.detail)}</p>}
      </Notice>
      {isHeld && <Notice kind="warning">{t.notResumed}</Notice>}
      <Refused refusal={goingOn.refusal}>{t.notResumed}</Refused>
    </>
  );
}

const BY_PERSON = 'agent_task_cancelled_by_user';
const NOT_ALLOWED = 'approval_denied';

/** Null for a run that did what it should, and for one that the person stopped. */
export function endOf(run: LocalAgentRunView): { text: Text; code: string | null } | null {
  const { state, terminalCode, steps, verification } = run;
  if (verification)
    return { text: verification.detail ?? agentTaskVerificationFailedText(verification.gaps), code: null };
  const isGood = terminalCode === null && state !== 'failed';
  if (isGood || terminalCode === BY_PERSON || state === 'cancelled') return null;
  if (terminalCode === NOT_ALLOWED) return { text: runWords.notAllowed, code: null };
  const text = deviceRunEndText(terminalCode, steps.findLast(({ failureCode }) => failureCode !== null)?.failureCode);
  return text ? { text, code: null } : { text: runWords.notFinished, code: terminalCode };
}

/** What else stood in its way. */
function Notes({ run }: { run: LocalAgentRunView }) {
  const { leaseHold, screenshots } = run;
  const t = useWords(runWords);
  const language = useLanguage();
  const missed = new Set(screenshots.filter(({ captured }) => !captured).map(({ reason }) => reason));
  const lines = [
    ...(leaseHold && isOpenRun(run) ? [t.held(whenOf(leaseHold.heldSince, language))] : []),
    ...[...missed].map(reason => (appPreviewFailureText(reason) ?? APP_PREVIEW_FAILURE_TEXT.capture_failed)[language]),
  ];
  return lines.map(line => (
    <p key={line} className="RunNews">
      {line}
    </p>
  ));
}

function reflectionLines(reflection: AgentReflection, language: Language): string[] {
  const { reason, newSteps, checksReplaced, exhausted, unlimited, ordinal, budgetNotice } = reflection;
  const concluded = reflectionTexts(reflection).map(text => text[language]);
  const commands = checksReplaced?.to.flatMap(({ command }) => command ?? []) ?? [];
  return [
    [concluded.join(language === 'zh' ? '：' : ': '), reason].filter(Boolean).join(' · '),
    ...newSteps.map(({ title }) => `→ ${title}`),
    ...(checksReplaced ? [[AGENT_STEP_CHECKS_REPLACED_TEXT[language], ...commands].join(' · ')] : []),
    ...(exhausted || unlimited ? [agentReflectionCountsText({ ...exhausted, unlimited, ordinal })[language]] : []),
    ...(budgetNotice ? [AGENT_REFLECTION_BUDGET_NOTICE_TEXT[language]] : []),
  ].filter(line => line !== '');
}

const equivalenceLine = ({ command, reason }: AgentCheckSemantics['equivalences'][number]) =>
  ['✓', command, reason].filter(Boolean).join(' ');

/** Each step once, with what was said of all its attempts. */
function Steps({ run: { steps, reflections, checks } }: { run: LocalAgentRunView }) {
  const t = useWords(runWords);
  const language = useLanguage();
  const keys = [...new Set([...steps, ...reflections].map(({ stepKey }) => stepKey))];
  if (keys.length === 0) return null;
  return (
    <details className="RunNews" open={reflections.length > 0}>
      <summary>{t.steps(keys.length)}</summary>
      <ol>
        {keys.map((key, at) => {
          const attempts = steps.filter(({ stepKey }) => stepKey === key);
          const last = attempts.at(-1);
          const lines = [
            deviceStepText(last?.failureCode)?.[language] ?? last?.failureCode ?? '',
            ...reflections.filter(({ stepKey }) => stepKey === key).flatMap(one => reflectionLines(one, language)),
            ...(checks?.equivalences.filter(({ stepKey }) => stepKey === key).map(equivalenceLine) ?? []),
          ].filter(line => line !== '');
          return (
            <li key={key}>
              {last?.title ?? t.step(at + 1)}
              {lines.map((line, place) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: what was said of a step stays where it is.
                <small key={place}>{line}</small>
              ))}
            </li>
          );
        })}
      </ol>
      {checks?.patchConflicts.map(({ toolCallId, lines, repeated }) => (
        <div key={toolCallId}>
          <small>{repeated ? t.sameConflict : t.conflict}</small>
          {lines.length > 0 && <pre>{lines.map(({ number, text }) => `${number}| ${text}`).join('\n')}</pre>}
        </div>
      ))}
    </details>
  );
}

/** Core is not told of it where nothing may leave this computer, and then no answer has it. */
function NextAction({ kind, command, cwd }: NonNullable<LocalAgentRunView['nextActions']>[number]) {
  const t = useWords(runWords);
  if (kind !== 'run_in_terminal') return null;
  return (
    <p className="RunNews">
      {t.next} <code>{command}</code>{' '}
      <Button size="small" onClick={() => void placeCommand({ command, cwd }, chatOf(openHome()))}>
        {t.toTerminal}
      </Button>
    </p>
  );
}

function Commands({ lines, title }: { lines: readonly { toolCallId: string; line: string }[]; title: string }) {
  if (lines.length === 0) return null;
  return (
    <details className="RunNews">
      <summary>{title}</summary>
      <pre>{lines.map(({ line }) => line).join('\n')}</pre>
    </details>
  );
}
