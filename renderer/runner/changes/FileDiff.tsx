import { structuredPatch } from 'diff';
import { useMemo } from 'react';
import type { LocalFileDiff } from '../../../core-contracts/runner/files/runChanges.ts';
import { Answered, Nothing } from '../../page/Answered.tsx';
import { useAnswer } from '../../page/useAnswer.ts';
import type { ProjectSource } from '../../projects/source/source.ts';
import { useWords } from '../../words/useWords.ts';
import { changeWords } from './changeWords.ts';

const SHOWN_LINES = 2_000;
/** Two long texts without a common line would hold the window up. */
const LONGEST_MS = 300;
const KINDS: Readonly<Partial<Record<string, string>>> = { '+': 'added', '-': 'removed', '@': 'place' };

function linesOf({ path, before, after }: LocalFileDiff): string[] | null {
  const options = { context: 3, timeout: LONGEST_MS };
  const patch = structuredPatch(path, path, before ?? '', after ?? '', undefined, undefined, options);
  return patch
    ? patch.hunks.flatMap(({ oldStart, newStart, lines }) => [`@@ ${oldStart} → ${newStart}`, ...lines])
    : null;
}

export interface FileDiffProps {
  source: ProjectSource;
  runId: string;
  path: string;
}

/** What a run changed in a file, line by line. */
export function FileDiff({ source, runId, path }: FileDiffProps) {
  const diff = useAnswer(() => source.diff(runId, path), `${runId} ${path}`);
  return (
    <Answered of={diff} lines={3}>
      {told => <Lines diff={told} />}
    </Answered>
  );
}

function Lines({ diff }: { diff: LocalFileDiff }) {
  const t = useWords(changeWords);
  const lines = useMemo(() => (diff.binary ? [] : linesOf(diff)), [diff]);
  if (diff.binary) return <Nothing>{t.binary}</Nothing>;
  if (!lines) return <Nothing>{t.tooDifferent}</Nothing>;
  if (lines.length === 0) return <Nothing>{t.same}</Nothing>;
  return (
    <>
      <pre className="FileDiff">
        {lines.slice(0, SHOWN_LINES).map((line, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a text stand where they are.
          <span key={at} data-kind={KINDS[line[0] ?? '']}>
            {`${line}\n`}
          </span>
        ))}
      </pre>
      {(diff.truncated || lines.length > SHOWN_LINES) && <Nothing>{t.more}</Nothing>}
    </>
  );
}
