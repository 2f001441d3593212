import { useState } from 'react';
import { record } from '../../../shared/reading/read.ts';
import { cut, text } from '../../../shared/reading/values.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import type { RunChangesWithFacts } from '../../../window-contract/requests/runner/runner.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { chooseInMenu, InTools, PaneMenu } from '../../page/InTools.tsx';
import type { ViewProps } from '../../page/slots.ts';
import { whenOf } from '../../words/dates.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import type { ProjectSource } from '../source/source.ts';
import { useFollowedAnswer } from '../source/useFollowed.ts';
import { WithSource } from '../source/WithSource.tsx';
import { changeWords } from './changeWords.ts';
import { RunChanges } from './RunChanges.tsx';
import './ChangesView.css';
import { isByPerson } from './useUndo.ts';

const readRef = record({ runId: text(512) });

/** What was done in a project, and the way back. From an answer, what was done for that. */
export const ChangesView = ({ of }: ViewProps) => (
  <div className="ChangesView">
    <WithSource of={of}>{source => <Changes source={source} answer={readRef(of)?.runId ?? null} />}</WithSource>
  </div>
);

const hasChanged = ({ files, notes, unsandboxedCommands }: RunChangesWithFacts) =>
  files.length + notes.length + unsandboxedCommands.length > 0;

interface Chosen {
  runId: string | null;
  /** What was the newest then; undefined until that is known. */
  newest: string | null | undefined;
}

function Changes({ source, answer }: { source: ProjectSource; answer: string | null }) {
  const t = useWords(changeWords);
  const language = useLanguage();
  const asked = useFollowedAnswer(source, source.changes, source.id);
  const runs = asked.answer?.filter(hasChanged) ?? [];
  const [newest] = runs;
  /** It stays what it is while others come: nobody undoes what they have not looked at. */
  const [chosen, setChosen] = useState<Chosen>({ runId: answer, newest: undefined });
  const choose = (runId: string | null) => setChosen({ runId, newest: newest?.runId ?? null });
  if (asked.answer && (chosen.newest === undefined || (chosen.runId === null && newest))) {
    choose(chosen.runId ?? newest?.runId ?? null);
  }
  const restoring = useAction((runId: string) => source.restore!(runId));
  /** Where it says what became of that. */
  const [told, setTold] = useState<{ at: string; isDone: boolean } | null>(null);

  const run = runs.find(({ runId }) => runId === chosen.runId);
  const nameOf = (one: RunChangesWithFacts) =>
    one.runId === answer ? t.thisAnswer : onOneLine(one.title ?? (isByPerson(one) ? t.byPerson : t.run));
  async function pick() {
    const label = (one: RunChangesWithFacts) =>
      [cut(nameOf(one), TITLE_CHARS), one.finishedAt !== null && whenOf(one.finishedAt, language)]
        .filter(Boolean)
        .join(' · ');
    const one = await pickRun(runs, label, t.earlier);
    if (one) choose(one.runId);
  }
  async function restore(runId: string) {
    setTold({ at: runId, isDone: false });
    if (!(await restoring.run(runId))) return;
    // That is a change, too, and the newest one.
    const now = (await asked.again())?.find(hasChanged)?.runId;
    setTold({ at: now ?? runId, isDone: true });
    // Who looks at others by now stays there.
    if (now) setChosen(held => (held.runId === runId ? { runId: now, newest: now } : held));
  }
  const isNews = newest && newest.runId !== chosen.runId && newest.runId !== chosen.newest && !isByPerson(newest);
  return (
    <Answered of={asked}>
      {() =>
        runs.length === 0 ? (
          <Nothing>{t.none}</Nothing>
        ) : (
          <>
            <InTools>
              <PaneMenu onOpen={() => void pick()}>{run ? nameOf(run) : t.thisAnswer}</PaneMenu>
              {source.restore && run?.finishedAt && (
                <small className="ChangesView-fact">{whenOf(run.finishedAt, language)}</small>
              )}
            </InTools>
            {told?.at === run?.runId && <Refused refusal={restoring.refusal}>{t.notRestored}</Refused>}
            {told?.isDone && told.at === run?.runId && !isNews && <Notice kind="good">{t.restored}</Notice>}
            {run ? (
              <RunChanges key={run.runId} source={source} run={run} readAgain={asked.again}>
                {isNews && (
                  <Button size="small" kind="quiet" onClick={() => choose(newest.runId)}>
                    {t.newer}
                  </Button>
                )}
                {source.restore && run !== newest && (
                  <Button size="small" busy={restoring.isBusy} onClick={() => void restore(run.runId)}>
                    {t.restore}
                  </Button>
                )}
              </RunChanges>
            ) : (
              <Nothing>{t.gone}</Nothing>
            )}
          </>
        )
      }
    </Answered>
  );
}

/** A menu of the system takes a dozen rows with 80 letters. */
const LISTED = 10;
const TITLE_CHARS = 50;
const EARLIER = 'earlier';

async function pickRun(
  runs: readonly RunChangesWithFacts[],
  labelOf: (run: RunChangesWithFacts) => string,
  earlier: string,
): Promise<RunChangesWithFacts | null> {
  for (let from = 0; ; from += LISTED) {
    const items = runs.slice(from, from + LISTED).map((run, at) => ({ id: String(from + at), label: labelOf(run) }));
    const more = runs.length > from + LISTED ? [{ id: EARLIER, label: earlier, separatorBefore: true }] : [];
    const id = await chooseInMenu([...items, ...more]);
    if (id !== EARLIER) return id === null ? null : (runs[Number(id)] ?? null);
  }
}
