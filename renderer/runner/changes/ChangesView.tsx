import { useState } from 'react';
import type { LocalRevertConflict } from '../../../core-contracts/runner/files/runChanges.ts';
import type { RunNote } from '../../../core-contracts/runner/files/runNotes.ts';
import { record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import type { RunChangesWithFacts } from '../../../window-contract/requests/runner/runner.ts';
import { whenOf } from '../../account/dates.ts';
import { Button } from '../../design/Button.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import type { ViewProps } from '../../page/slots.ts';
import type { ProjectSource } from '../../projects/source/source.ts';
import { useFollowedAnswer } from '../../projects/source/useFollowed.ts';
import { WithSource } from '../../projects/source/WithSource.tsx';
import { isRefusal } from '../../state/bridge.ts';
import { useLanguage, useWords } from '../../words/useWords.ts';
import { changeWords, noteWords } from './changeWords.ts';
import { FileDiff } from './FileDiff.tsx';
import './ChangesView.css';

const readRef = record({ runId: text(512) });

/** What was done in a project, newest first, and the way back. From an answer, only what was done for that. */
export const ChangesView = ({ of }: ViewProps) => (
  <div className="ChangesView">
    <WithSource of={of}>{source => <Runs source={source} answer={readRef(of)?.runId ?? null} />}</WithSource>
  </div>
);

function Runs({ source, answer }: { source: ProjectSource; answer: string | null }) {
  const t = useWords(changeWords);
  const [isWhole, setWhole] = useState(answer === null);
  const runs = useFollowedAnswer(source, source.changes, source.id);
  return (
    <Answered of={runs}>
      {list => {
        const changed = list.filter(run => run.files.length + run.notes.length + run.unsandboxedCommands.length > 0);
        if (changed.length === 0) return <Nothing>{t.none}</Nothing>;
        const shown = isWhole ? changed : changed.filter(({ runId }) => runId === answer);
        return (
          <>
            {shown.map(run => (
              <Run key={run.runId} source={source} run={run} isNewest={run === changed[0]} />
            ))}
            {shown.length < changed.length && <Button onClick={() => setWhole(true)}>{t.all}</Button>}
          </>
        );
      }}
    </Answered>
  );
}

/** Some commands change thousands. */
const SHOWN_FILES = 100;
const SHOWN_CONFLICTS = 20;
/** What a person did in the window, an undo too, counts as a run of its own. */
const isByPerson = (runId: string) => runId.startsWith('local_ui_');

interface RunProps {
  source: ProjectSource;
  run: RunChangesWithFacts;
  isNewest: boolean;
}

function Run({ source, run, isNewest }: RunProps) {
  const t = useWords(changeWords);
  const { runId, title, files, finishedAt, notes, unsandboxedCommands } = run;
  const language = useLanguage();
  const [open, setOpen] = useState<string | null>(null);
  const [shown, setShown] = useState(SHOWN_FILES);
  const undoing = useAction(
    (paths: string[] | null) => source.undo!(runId, paths),
    async paths => {
      const list = await source.changes();
      if (isRefusal(list)) return null;
      const now = list.find(one => one.runId === runId)?.files ?? [];
      const asked = files.filter(({ path, state }) => state !== 'reverted' && (paths?.includes(path) ?? true));
      const reverted = asked.flatMap(({ path }) =>
        now.some(one => one.path === path && one.state === 'reverted') ? [path] : [],
      );
      return reverted.length > 0 && { reverted, conflicts: [] };
    },
  );
  const restoring = useAction(() => source.restore!(runId));
  const { reverted = [], conflicts = [] } = undoing.answer ?? {};
  const isKept = ({ recoverability: told }: (typeof files)[number]) => (told ?? 'recoverable') === 'recoverable';
  const canUndo = source.undo !== undefined && files.some(file => file.state !== 'reverted' && isKept(file));
  return (
    <section className="ChangesView-run">
      <header>
        <h3>
          {title ?? (isByPerson(runId) ? t.byPerson : t.run)}
          {source.restore && finishedAt !== null && (
            <small className="ChangesView-when">{whenOf(String(finishedAt), language)}</small>
          )}
        </h3>
        {source.restore && !isNewest && (
          <Button size="small" busy={restoring.isBusy} onClick={() => void restoring.run()}>
            {t.restore}
          </Button>
        )}
        {canUndo && (
          <Button size="small" busy={undoing.isBusy} onClick={() => void undoing.run(null)}>
            {files.length === 1 ? t.undo : t.undoAll}
          </Button>
        )}
      </header>
      <Refused refusal={undoing.refusal}>{t.notUndone}</Refused>
      <Refused refusal={restoring.refusal}>{t.notRestored}</Refused>
      {restoring.answer !== null && <Notice kind="good">{t.restored}</Notice>}
      {reverted.length > 0 && <Notice kind="good">{t.undone(reverted.length)}</Notice>}
      {undoing.answer && reverted.length + conflicts.length === 0 && <Notice>{t.nothingToUndo}</Notice>}
      {conflicts.slice(0, SHOWN_CONFLICTS).map(conflict => (
        <Conflict key={conflict.path} conflict={conflict} />
      ))}
      {conflicts.length > SHOWN_CONFLICTS && (
        <Notice kind="warning">{t.moreConflicts(conflicts.length - SHOWN_CONFLICTS)}</Notice>
      )}
      <ul hidden={files.length === 0}>
        {files.slice(0, shown).map(({ path, previousPath, change, state, recoverability }) => (
          <li key={path}>
            <div className="ChangesView-file">
              <button type="button" aria-expanded={open === path} onClick={() => setOpen(open === path ? null : path)}>
                <span>{onOneLine(previousPath ? `${previousPath} → ${path}` : path)}</span>
                <small data-kind={change}>
                  {state === 'reverted' ? t.reverted : t[change]}
                  {state === 'edited_after_run' && ` · ${t.editedSince}`}
                  {recoverability && recoverability !== 'recoverable' && ` · ${t[recoverability]}`}
                </small>
              </button>
              {canUndo &&
                files.length > 1 &&
                state !== 'reverted' &&
                (recoverability ?? 'recoverable') === 'recoverable' && (
                  <Button
                    size="small"
                    kind="quiet"
                    aria-label={t.undoOf(path)}
                    disabled={undoing.isBusy}
                    onClick={() => void undoing.run([path])}
                  >
                    {t.undo}
                  </Button>
                )}
            </div>
            {open === path && <FileDiff source={source} runId={runId} path={path} />}
          </li>
        ))}
      </ul>
      {files.length > shown && (
        <Button size="small" kind="quiet" onClick={() => setShown(shown * 10)}>
          {t.moreFiles(files.length - shown)}
        </Button>
      )}
      {unsandboxedCommands.map(({ commandId, command }) => (
        <details key={commandId}>
          <summary>{t.outsideSandbox}</summary>
          <pre className="FileDiff">{command}</pre>
        </details>
      ))}
      {notes.map(note => (
        <Note key={note.kind} note={note} />
      ))}
    </section>
  );
}

/** What the commands of the run were kept from, or did elsewhere. */
function Note({ note: { kind, paths, count } }: { note: RunNote }) {
  const words = useWords(noteWords);
  if (paths.length === 0 || paths[0] === '.') return <p className="ChangesView-note">{words[kind](count)}</p>;
  return (
    <details>
      <summary>{words[kind](count)}</summary>
      <pre className="FileDiff">{`${paths.join('\n')}${count > paths.length ? '\n…' : ''}`}</pre>
    </details>
  );
}

/** The person may have written there since: all three texts are shown, and none is lost. */
function Conflict({ conflict: { path, base, runOutput, current, reason } }: { conflict: LocalRevertConflict }) {
  const t = useWords(changeWords);
  const texts = [
    [t.before, base],
    [t.byRun, runOutput],
    [t.current, current],
  ] as const;
  return (
    <>
      <Notice kind="warning">{reason === 'revert_image_missing' ? t.notKept(path) : t.conflict(path)}</Notice>
      {texts.map(
        ([label, text]) =>
          text !== null && (
            <details key={label}>
              <summary>{label}</summary>
              <pre className="FileDiff">{text}</pre>
            </details>
          ),
      )}
    </>
  );
}
