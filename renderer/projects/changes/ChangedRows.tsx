import { useLayoutEffect, useRef, useState } from 'react';
import type { LocalRevertConflict } from '../../../core-contracts/runner/files/runChanges.ts';
import { onOneLine } from '../../../shared/shownText.ts';
import { Button } from '../../design/Button.tsx';
import { FileIcon } from '../../design/icons.tsx';
import { stepThrough } from '../../design/stepThrough.ts';
import { useStore } from '../../state/createStore.ts';
import { useWords } from '../../words/useWords.ts';
import './ChangedRows.css';
import { changeWords } from './changeWords.ts';
import type { Difference } from './difference.ts';
import { nameOf } from './FileChange.tsx';
import type { Differences } from './readDifferences.ts';
import type { ChangedFile } from './useUndo.ts';

const SHOWN_ROWS = 100;

export interface ChangedRowsProps {
  files: readonly ChangedFile[];
  differences: Differences;
  /** The one that is looked at. */
  at: string | null;
  isUndone(file: ChangedFile): boolean;
  /** It is said elsewhere. */
  isAllUndone: boolean;
  conflicts: ReadonlyMap<string, LocalRevertConflict>;
  /** `goesIn`: whoever pressed it by keyboard goes on there. */
  onChoose(path: string, goesIn?: boolean): void;
}

/** The files that a run changed. Each leads to how it differs. */
export function ChangedRows({ files, differences, at, isUndone, isAllUndone, conflicts, onChoose }: ChangedRowsProps) {
  const t = useWords(changeWords);
  const [shown, setShown] = useState(SHOWN_ROWS);
  const list = useRef<HTMLUListElement>(null);
  const tabStop = (files.find(({ path }) => path === at) ?? files[0])?.path;
  // biome-ignore lint/correctness/useExhaustiveDependencies: another one is looked at.
  useLayoutEffect(() => {
    list.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest' });
  }, [at]);
  return (
    <ul ref={list} className="ChangedRows" aria-label={t.changedFiles} onKeyDown={event => stepThrough(event)}>
      {files.slice(0, shown).map(file => {
        const { path, change } = file;
        const isLeft = conflicts.has(path) && !isUndone(file);
        const word = isUndone(file)
          ? !isAllUndone && t.isUndone
          : isLeft
            ? t.isLeft
            : change !== 'modified' && t[change];
        const folder = path.slice(0, path.lastIndexOf('/') + 1);
        return (
          <li key={path}>
            <button
              type="button"
              aria-current={path === at || undefined}
              // A hundred would stand between the keyboard and what lies below: the arrows go on from this one.
              tabIndex={path === tabStop ? 0 : -1}
              title={nameOf(file)}
              onFocus={() => at !== null && path !== at && onChoose(path)}
              onClick={({ detail }) => onChoose(path, detail === 0)}
            >
              <FileIcon />
              <span>
                <em>{onOneLine(folder)}</em>
                {onOneLine(path.slice(folder.length))}
              </span>
              {word && <small data-is={isLeft ? 'left' : undefined}>{word}</small>}
              {isUndone(file) ? <Counts count={null} /> : <RowCounts differences={differences} path={path} />}
            </button>
          </li>
        );
      })}
      {files.length > shown && (
        <li>
          <Button size="small" kind="quiet" onClick={() => setShown(shown * 10)}>
            {t.moreFiles(files.length - shown)}
          </Button>
        </li>
      )}
    </ul>
  );
}

const RowCounts = ({ differences, path }: { differences: Differences; path: string }) => (
  <Counts count={useStore(differences, held => held.get(path)?.difference?.count) ?? null} />
);

/** Their places are there before they are. */
export const Counts = ({ count }: { count: Difference['count'] }) => (
  <>
    <b className="Counts-added">{count && count.added > 0 ? `+${count.added}` : ''}</b>
    <b className="Counts-removed">{count && count.removed > 0 ? `−${count.removed}` : ''}</b>
  </>
);
