import { type ReactNode, type UIEvent, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { LocalRevertResult } from '../../../core-contracts/runner/files/runChanges.ts';
import type { RunNote } from '../../../core-contracts/runner/files/runNotes.ts';
import type { RunChangesWithFacts } from '../../../window-contract/requests/runner/runner.ts';
import { Notice } from '../../design/Notice.tsx';
import { Refused } from '../../page/Answered.tsx';
import { InTools } from '../../page/InTools.tsx';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import type { ProjectSource } from '../source/source.ts';
import { ChangedRows, Counts } from './ChangedRows.tsx';
import { changeWords, noteWords } from './changeWords.ts';
import { FileChange } from './FileChange.tsx';
import { createDifferences, type Differences } from './readDifferences.ts';
import { UndoButton } from './UndoButton.tsx';
import { type ChangedFile, canUndo, useUndo } from './useUndo.ts';

/** Some commands change thousands: then only what is asked for is read. */
const COMPARED_FILES = 100;
const SHOWN_CONFLICTS = 20;

export interface RunChangesProps {
  source: ProjectSource;
  run: RunChangesWithFacts;
  readAgain(): Promise<unknown>;
  /** More buttons for the row above. */
  children: ReactNode;
}

/** What a run changed: its files, and below them how they differ, one under the other. */
export function RunChanges({ source, run, readAgain, children }: RunChangesProps) {
  const t = useWords(changeWords);
  const { runId, files, notes, unsandboxedCommands } = run;
  const isMany = files.length > COMPARED_FILES;
  const [differences] = useState(() => createDifferences(path => source.diff(runId, path)));
  const [at, setAt] = useState<string | null>(isMany ? null : (files[0]?.path ?? null));
  const { isUndone, conflicts, onUndone } = useUndone(files, readAgain);
  const undoing = useUndo(source, run, onUndone);

  const compared = useMemo(() => {
    if (!isMany) return files;
    const left = [...conflicts.keys()].slice(0, SHOWN_CONFLICTS);
    return files.filter(({ path }) => path === at || left.includes(path));
  }, [isMany, files, at, conflicts]);
  useEffect(() => {
    differences.want(compared);
    return () => differences.want([]);
  }, [differences, compared]);

  const scroller = useRef<HTMLDivElement>(null);
  /** The last ones may not get to the top, and what is read meanwhile moves the others: only a person goes on from there. */
  const isLed = useRef(false);
  const letGo = () => void (isLed.current = false);
  const byHand = { onWheel: letGo, onPointerDown: letGo, onKeyDown: letGo };
  function leadTo(path: string, goesIn = false) {
    isLed.current = true;
    // Of many only this one is there.
    flushSync(() => setAt(path));
    const section = sectionsIn(scroller.current).find(one => one.dataset['path'] === path);
    section?.scrollIntoView({ block: 'start' });
    if (goesIn) section?.focus({ preventScroll: true });
  }
  function follow({ currentTarget: place }: UIEvent<HTMLElement>) {
    if (isMany || isLed.current) return;
    const { top } = place.getBoundingClientRect();
    const shown = sectionsIn(place).findLast(one => one.getBoundingClientRect().top <= top + 8);
    if (shown) setAt(shown.dataset['path']!);
  }

  const undone = files.filter(isUndone).length;
  const left = files.filter(file => conflicts.has(file.path) && !isUndone(file)).length;
  // Then one button says so for all.
  const isAllUndone = files.length > 0 && undone === files.length;
  return (
    <>
      <InTools>
        {files.length > 0 && !isAllUndone && <small className="ChangesView-fact">{t.count(files.length)}</small>}
        {!isMany && <Total differences={differences} files={files.filter(file => !isUndone(file))} />}
        <span className="ChangesView-undone" role="status">
          <span className={isAllUndone ? 'Unseen' : undefined}>
            {[undone > 0 && t.countUndone(undone), left > 0 && t.countLeft(left)].filter(Boolean).join(' · ')}
          </span>
        </span>
        {children}
        {files.length > 1 && files.some(file => canUndo(source, file) || isUndone(file)) && (
          <UndoButton
            isBusy={undoing.isBusy}
            isUndone={!files.some(file => canUndo(source, file) && !isUndone(file))}
            onPress={() => void undoing.run(null)}
          >
            {t.undoAll}
          </UndoButton>
        )}
      </InTools>
      <Refused refusal={undoing.refusal}>{t.notUndone}</Refused>
      {undoing.isInVain && undone < files.length && <Notice>{t.nothingToUndo}</Notice>}
      {files.length > 0 && (
        <ChangedRows
          files={files}
          differences={differences}
          at={at}
          isUndone={isUndone}
          isAllUndone={isAllUndone}
          conflicts={conflicts}
          onChoose={leadTo}
        />
      )}
      <div
        className="ChangesView-differences"
        ref={scroller}
        data-scrolls
        data-undone={(isAllUndone && files.length > 1) || undefined}
        onScroll={follow}
        {...byHand}
      >
        {(unsandboxedCommands.length > 0 || notes.length > 0) && (
          <div className="ChangesView-notes">
            {unsandboxedCommands.map(({ commandId, command }) => (
              <details key={commandId}>
                <summary>{t.outsideSandbox}</summary>
                <pre>{command}</pre>
              </details>
            ))}
            {notes.map(note => (
              <Note key={note.kind} note={note} />
            ))}
          </div>
        )}
        {compared.map(file => (
          <FileChange
            key={file.path}
            source={source}
            run={run}
            file={file}
            differences={differences}
            isUndone={isUndone(file)}
            isBusy={undoing.isBusy}
            conflict={conflicts.get(file.path)}
            onUndone={onUndone}
          />
        ))}
      </div>
    </>
  );
}

const sectionsIn = (place: HTMLElement | null) => [...(place?.querySelectorAll<HTMLElement>('[data-path]') ?? [])];

/** What became of the person's undoing, until the list tells it, or where it never does. */
function useUndone(files: readonly ChangedFile[], readAgain: () => Promise<unknown>) {
  const [told, setTold] = useState({ of: files, reverted: new Set<string>(), conflicts: NO_CONFLICTS });
  const latest = useRef(files);
  latest.current = files;
  const onUndone = useCallback(
    ({ reverted, conflicts }: LocalRevertResult) => {
      setTold(held => {
        const left = new Map(held.conflicts);
        for (const path of reverted) left.delete(path);
        for (const conflict of conflicts) left.set(conflict.path, conflict);
        return { of: latest.current, reverted: new Set([...held.reverted, ...reverted]), conflicts: left };
      });
      return readAgain();
    },
    [readAgain],
  );
  const isUndone = (file: ChangedFile) =>
    file.state === 'reverted' || (told.reverted.has(file.path) && (file.state === 'unknown' || files === told.of));
  return { isUndone, conflicts: told.conflicts, onUndone };
}
const NO_CONFLICTS: ReadonlyMap<string, LocalRevertResult['conflicts'][number]> = new Map();

/** Once all are counted; its place is there before. */
function Total({ differences, files }: { differences: Differences; files: readonly ChangedFile[] }) {
  const read = useStore(differences, held => held);
  const counts = files.map(({ path }) => read.get(path)?.difference?.count);
  const isWhole = counts.every(count => count != null);
  const sum = (kind: 'added' | 'removed') => counts.reduce((all, count) => all + (count?.[kind] ?? 0), 0);
  return <Counts count={isWhole ? { added: sum('added'), removed: sum('removed') } : null} />;
}

/** What the commands of the run were kept from, or did elsewhere. */
function Note({ note: { kind, paths, count } }: { note: RunNote }) {
  const words = useWords(noteWords);
  if (paths.length === 0 || paths[0] === '.') return <p>{words[kind](count)}</p>;
  return (
    <details>
      <summary>{words[kind](count)}</summary>
      <pre>{`${paths.join('\n')}${count > paths.length ? '\n…' : ''}`}</pre>
    </details>
  );
}
