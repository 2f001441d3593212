import { assistantRunTerminalClosureOf } from '../../core-adapter/fact-forms/terminalExtras.ts';
import type { PresentedAssistantRun } from '../../core-adapter/run-stream/presentMessage.ts';
import { deviceRunBindingTerminal } from '../../core-contracts/runner/deviceRunTerminals.ts';
import { deviceRunEndText } from '../../core-contracts/runner/runs/deviceRunTexts.ts';
import { orNull, own, record } from '../../shared/reading/read.ts';
import { text } from '../../shared/reading/values.ts';
import { Button } from '../design/Button.tsx';
import { Notice } from '../design/Notice.tsx';
import { route } from '../state/stores.ts';
import './Ending.css';
import { sentences } from '../words/sentences.ts';
import { errorWords } from './state/errorWords.ts';
import { useSpeech } from './state/useSpeech.ts';

const readError = orNull(record({ code: orNull(text(160)), message: orNull(text(2_000)) }));

function errorOf({ events, terminalEventType }: PresentedAssistantRun) {
  const end = events.findLast(({ type }) => type === terminalEventType);
  return end ? readError(own(end.payload, 'error')) : null;
}

/** The code of the last step that failed, of a run that an agent worked on. */
const failedStepOf = ({ events }: PresentedAssistantRun) =>
  own(events.findLast(({ payload }) => own(payload, 'stepId') === 'agent.step.failed')?.payload ?? {}, 'failureCode');

/** The folder has to be put right first. */
const FOLDER_ACTIONS: readonly unknown[] = ['rebind_folder', 'restore_folder'];

export interface EndingProps {
  run: PresentedAssistantRun;
  /** Nothing where the question cannot simply be asked again. */
  onAskAgain: (() => void) | undefined;
}

/** How the run ended, where that is not simply well: with its reason, and what can be done. */
export function Ending({ run, onAskAgain }: EndingProps) {
  const speech = useSpeech();
  const { t } = speech;
  if (run.status === 'failed' || run.status === 'timed_out') {
    const error = errorOf(run);
    const onDevice = deviceRunEndText(error?.code, failedStepOf(run));
    const said = onDevice ? onDevice[speech.language] : error && errorWords(error, speech.language);
    const needsFolder = FOLDER_ACTIONS.includes(deviceRunBindingTerminal(error?.code)?.action);
    const action = needsFolder ? (
      <Button size="small" onClick={() => route.openPlace('projects')}>
        {t.toProjects}
      </Button>
    ) : (
      onAskAgain && (
        <Button size="small" onClick={onAskAgain}>
          {t.askAgain}
        </Button>
      )
    );
    return (
      <div className="Ending">
        <Notice kind="warning" code={said ? null : error?.code} action={action}>
          {onDevice ? said : sentences([run.status === 'failed' ? t.failed : t.timedOut, said], speech)}
        </Notice>
      </div>
    );
  }
  const closure = run.status === 'succeeded' ? assistantRunTerminalClosureOf(run.events) : null;
  const { kind, missing = [], unverified = [] } = closure ?? {};
  const isOpen = missing.length > 0 || (closure !== null && kind !== 'completed' && unverified.length === 0);
  if (!isOpen && unverified.length === 0) return null;
  return (
    <div className="Ending">
      <Notice>
        {isOpen && t.notDone}
        <Lines of={missing} />
        {unverified.length > 0 && t.notChecked}
        <Lines of={unverified} />
      </Notice>
    </div>
  );
}

const Lines = ({ of }: { of: readonly string[] }) =>
  of.length > 0 && (
    <ul className="Ending-open">
      {of.map(line => (
        <li key={line}>{line}</li>
      ))}
    </ul>
  );
