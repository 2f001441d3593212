/** What the commands of a run were kept from, or did elsewhere: the list of its changes says nothing of that. */
import type { SourceWriteFacts } from './recoverability.ts';

export type RunNoteKind = 'write_denied' | 'deletion_refused' | 'left_in_copy' | 'no_copy' | 'outside_area';
export interface RunNote {
  kind: RunNoteKind;
  /** The first of them. The whole folder is ".". */
  paths: string[];
  /** All of them; how many commands it was where there are no paths. */
  count: number;
}

const SHOWN_PATHS = 50;

export function runNotesOf(commands: readonly SourceWriteFacts[]): RunNote[] {
  const found = new Map<RunNoteKind, { paths: Set<string>; unnamed: number }>();
  const note = (kind: RunNoteKind, paths: readonly string[], unnamed = 0) => {
    if (paths.length + unnamed === 0) return;
    const known = found.get(kind) ?? { paths: new Set<string>(), unnamed: 0 };
    found.set(kind, known);
    for (const path of paths) known.paths.add(path);
    known.unnamed += unnamed;
  };
  for (const { writeDenied, outsideArea, copy, copyUnavailable, ...facts } of commands) {
    note(
      'write_denied',
      writeDenied.map(({ path }) => path),
    );
    const { deletionRefused = [], deletionRefusedCount = deletionRefused.length } = facts;
    note('deletion_refused', deletionRefused, deletionRefusedCount - deletionRefused.length);
    if (copy) {
      const left = [...copy.conflicts, ...copy.notApplied].map(({ path }) => path);
      note('left_in_copy', copy.refused !== null && left.length === 0 ? ['.'] : left);
    }
    note('no_copy', [], copyUnavailable === undefined ? 0 : 1);
    note('outside_area', [], outsideArea === null ? 0 : 1);
  }
  return [...found].map(([kind, { paths, unnamed }]) => ({
    kind,
    paths: [...paths].slice(0, SHOWN_PATHS),
    count: paths.size + unnamed,
  }));
}
