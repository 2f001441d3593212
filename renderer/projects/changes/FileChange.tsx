import { memo, useRef } from 'react';
import type { LocalRevertConflict, LocalRevertResult } from '../../../core-contracts/runner/files/runChanges.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import type { RunChangesWithFacts } from '../../../window-contract/requests/runner/runner.ts';
import { IconButton } from '../../design/IconButton.tsx';
import { ExternalIcon } from '../../design/icons.tsx';
import { Notice } from '../../design/Notice.tsx';
import { Answered, Nothing, Refused } from '../../page/Answered.tsx';
import { useAction } from '../../page/answers.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import type { ProjectSource } from '../source/source.ts';
import { changeWords } from './changeWords.ts';
import { DiffLines } from './DiffLines.tsx';
import type { Difference } from './difference.ts';
import './FileChange.css';
import type { Differences } from './readDifferences.ts';
import { UndoButton } from './UndoButton.tsx';
import { useSight } from './useSight.ts';
import { type ChangedFile, canUndo, isKept, useUndo } from './useUndo.ts';

export const nameOf = ({ path, previousPath }: ChangedFile) =>
  onOneLine(previousPath ? `${previousPath} → ${path}` : path);

export interface FileChangeProps {
  source: ProjectSource;
  run: RunChangesWithFacts;
  file: ChangedFile;
  differences: Differences;
  isUndone: boolean;
  /** All are being undone. */
  isBusy: boolean;
  /** Why it was left as it is. */
  conflict: LocalRevertConflict | undefined;
  onUndone(result: LocalRevertResult): Promise<unknown>;
}

/** What was changed in a file, and the way back. */
export const FileChange = memo((props: FileChangeProps) => {
  const { source, run, file, differences, isUndone, isBusy, conflict, onUndone } = props;
  const t = useWords(changeWords);
  const { path, state, recoverability, change } = file;
  const place = useRef<HTMLElement>(null);
  useSight(place, isInSight => differences.see(path, isInSight));
  const opening = useAction(() => source.open!(path));
  const undoing = useUndo(source, run, onUndone);
  const isThere = change !== (isUndone ? 'added' : 'deleted');
  const notes = [
    state === 'edited_after_run' && t.editedSince,
    !isKept(file) && t[recoverability as 'unprotected' | 'not_recoverable'],
  ].filter(Boolean);
  return (
    // biome-ignore lint/a11y/useSemanticElements: no form, and a hundred regions would be none.
    <section
      ref={place}
      className="FileChange"
      role="group"
      aria-label={nameOf(file)}
      tabIndex={-1}
      data-path={path}
      data-undone={isUndone || undefined}
    >
      <header>
        <h2 title={nameOf(file)}>{nameOf(file)}</h2>
        {notes.length > 0 && <small>{notes.join(' · ')}</small>}
        {(isUndone || canUndo(source, file)) && (
          <UndoButton
            kind="quiet"
            label={t.undoOf(onOneLine(path))}
            isBusy={undoing.isBusy || isBusy}
            isUndone={isUndone}
            onPress={() => void undoing.run([path])}
          >
            {t.undo}
          </UndoButton>
        )}
        {source.open && isThere && (
          <IconButton
            isByView
            icon={ExternalIcon}
            label={t.openOf(onOneLine(path))}
            onClick={() => void opening.run()}
          />
        )}
      </header>
      <Refused refusal={undoing.refusal}>{t.notUndone}</Refused>
      {undoing.isInVain && !isUndone && <Notice>{t.nothingToUndo}</Notice>}
      <Refused refusal={opening.refusal}>{t.notOpened}</Refused>
      {conflict && !isUndone && <Conflict conflict={conflict} />}
      <Lines differences={differences} path={path} />
    </section>
  );
});

function Lines({ differences, path }: { differences: Differences; path: string }) {
  const read = useStore(differences, held => held.get(path));
  const asked = {
    answer: read?.difference ?? null,
    refusal: read?.refusal ?? null,
    isAsking: !read || read.of === null,
    again: () => differences.again(path),
  };
  return (
    <Answered of={asked} lines={3}>
      {difference => <Shown difference={difference} />}
    </Answered>
  );
}

function Shown({ difference: { hunks, says, isCut } }: { difference: Difference }) {
  const t = useWords(changeWords);
  return (
    <>
      {says ? <Nothing>{t[says]}</Nothing> : <DiffLines hunks={hunks} />}
      {isCut && <Nothing>{t.more}</Nothing>}
    </>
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
      <Notice kind="warning">
        {reason === 'revert_image_missing' ? t.notKept(onOneLine(path)) : t.conflict(onOneLine(path))}
      </Notice>
      {texts.map(
        ([label, text]) =>
          text !== null && (
            <details key={label}>
              <summary>{label}</summary>
              <pre>{text}</pre>
            </details>
          ),
      )}
    </>
  );
}
