import { useEffect, useState } from 'react';
import { isOpenRun } from '../../../core-contracts/runner/runs/deviceAgentRun.ts';
import {
  type LocalRunProcessView,
  sanitizeProcessOutputEvent,
} from '../../../core-contracts/runner/runs/processOutput.ts';
import { own } from '../../../shared/reading/read.ts';
import { object } from '../../../shared/reading/values.ts';
import type { LocalAgentRunView } from '../../../window-contract/requests/runner/runnerRuns.ts';
import { Button } from '../../design/Button.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { isSo, useAction } from '../../page/answers.ts';
import { operationAnswer } from '../../page/operation.ts';
import type { ViewProps } from '../../page/slots.ts';
import { useAnswer, useLookAgain } from '../../page/useAnswer.ts';
import { api, type Refusal } from '../../state/bridge.ts';
import { useWords } from '../../words/useWords.ts';
import './OutputView.css';
import { type PrintedPart, terminalText, withPrintedPart, withStreamEnd } from './printed.ts';
import { programStates, programWords } from './programWords.ts';
import { RunNews } from './RunNews.tsx';
import { StartServer } from './StartServer.tsx';

const { localRunner } = api;

/** Until its first program has started, of which nothing tells. */
const AGAIN_MS = 3_000;

const NOT_FOUND = 'agent_run_not_found';
async function runOf(runId: string): Promise<LocalAgentRunView | Refusal> {
  return (await operationAnswer(localRunner.getAgentRun(runId))) ?? { success: false, code: NOT_FOUND };
}

type Program = LocalRunProcessView['processes'][number];
type Printed = ReadonlyMap<string, readonly PrintedPart[]>;

/** What the programs of a run print, as they print it. */
export function OutputView({ of }: ViewProps) {
  const t = useWords(programWords);
  const runId = String(own(object(of) ?? {}, 'runId') ?? '');
  const run = useAnswer(() => runOf(runId), runId);
  const stopping = useAction(
    () => operationAnswer(localRunner.cancelAgentRun(runId)),
    // One that still works may be about to end, and every Stop counts.
    async () => (await isSo(run.again, now => !isOpenRun(now))) || undefined,
  );
  const printed = usePrinted(runId, run.answer?.processView ?? null);
  const isAtWork = run.answer !== null && isOpenRun(run.answer);
  const { again } = run;
  useEffect(() => localRunner.onAgent(event => void (event.runId === runId && again())), [runId, again]);
  const programs = run.answer?.processView?.processes ?? [];
  const isWaiting = isAtWork && programs.length === 0;
  useLookAgain(run, isWaiting, AGAIN_MS);
  const fresh = [...printed.keys()].find(id => !programs.some(({ processId }) => processId === id));
  useEffect(() => {
    if (fresh !== undefined) again();
  }, [fresh, again]);

  if (run.refusal?.code === NOT_FOUND) return <Nothing>{t.unknown}</Nothing>;
  return (
    <div className="OutputView">
      <Answered of={run} lines={4}>
        {answer => (
          <>
            <header className="OutputView-head">
              <h2>{answer.goal}</h2>
              {answer.rootId !== null && <StartServer runId={runId} />}
              {isAtWork && (
                <Button size="small" busy={stopping.isBusy} onClick={() => void stopping.run().then(again)}>
                  {t.stop}
                </Button>
              )}
            </header>
            <Refused refusal={stopping.refusal}>{t.notStopped}</Refused>
            <RunNews run={answer} again={again} />
            {programs.length === 0 && <Nothing>{isAtWork ? t.none : t.hidden}</Nothing>}
            {programs.map(program => (
              <ProgramOutput key={program.processId} program={program} parts={printed.get(program.processId) ?? []} />
            ))}
          </>
        )}
      </Answered>
    </div>
  );
}

function usePrinted(runId: string, view: LocalRunProcessView | null): Printed {
  const [printed, setPrinted] = useState<Printed>(new Map());
  useEffect(() => {
    setPrinted(new Map());
    return localRunner.onProcessOutput(event => {
      const told = sanitizeProcessOutputEvent(event);
      if (told?.runId !== runId) return;
      setPrinted(held => {
        const next = new Map(held);
        for (const { processId, ...part } of told.chunks) {
          next.set(processId, withPrintedPart(next.get(processId) ?? [], part));
        }
        return next;
      });
    });
  }, [runId]);
  useEffect(() => {
    if (!view) return;
    setPrinted(held => {
      const next = new Map(held);
      for (const { processId, stdout, stderr } of view.processes) {
        const parts = withStreamEnd(next.get(processId) ?? [], { stream: 'stdout', text: stdout });
        next.set(processId, withStreamEnd(parts, { stream: 'stderr', text: stderr }));
      }
      return next;
    });
  }, [view]);
  return printed;
}

function ProgramOutput({ program: { state, exitCode }, parts }: { program: Program; parts: readonly PrintedPart[] }) {
  const t = useWords(programWords);
  const states = useWords(programStates);
  const hasFailed = state !== 'running' && state !== 'cancelled' && exitCode !== 0;
  return (
    <section className="OutputView-program">
      <p data-state={state === 'running' ? 'running' : hasFailed ? 'failed' : undefined}>
        {state === 'exited' && exitCode !== null && exitCode !== 0 ? t.exited(exitCode) : states[state]}
      </p>
      {/* Turned over, so that it stays at its end while more comes. */}
      <div className="OutputView-text">
        <pre>
          {parts.length === 0
            ? t[state === 'running' ? 'none' : 'nothing']
            : parts.map(({ stream, text }, at) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: what was printed stays where it is.
                <span key={at} data-stream={stream}>
                  {terminalText(text)}
                </span>
              ))}
        </pre>
      </div>
    </section>
  );
}
