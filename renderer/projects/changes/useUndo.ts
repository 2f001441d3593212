import { useState } from 'react';
import type { LocalRevertResult } from '../../../core-contracts/runner/files/runChanges.ts';
import type { RunChangesWithFacts } from '../../../window-contract/requests/runner/runner.ts';
import { useAction } from '../../page/answers.ts';
import { isRefusal } from '../../state/bridge.ts';
import type { ProjectSource } from '../source/source.ts';

export type ChangedFile = RunChangesWithFacts['files'][number];

/** What a person did in the window, an undo too, counts as a run of its own. */
export const isByPerson = ({ runId }: RunChangesWithFacts) => runId.startsWith('local_ui_');

export const isKept = ({ recoverability }: ChangedFile) => (recoverability ?? 'recoverable') === 'recoverable';
export const canUndo = (source: ProjectSource, file: ChangedFile) =>
  source.undo !== undefined && file.state !== 'reverted' && isKept(file);

/** Undoes what a run did to these files, or all of it. `onDone` reads again what is so now. */
export function useUndo(
  source: ProjectSource,
  { runId, files }: RunChangesWithFacts,
  onDone: (result: LocalRevertResult) => Promise<unknown>,
) {
  const [isInVain, setInVain] = useState(false);
  const undoing = useAction(
    (paths: string[] | null) => source.undo!(runId, paths),
    async paths => {
      const list = await source.changes();
      if (isRefusal(list)) return null;
      const now = list.find(one => one.runId === runId)?.files ?? [];
      const asked = files.filter(({ path, state }) => state !== 'reverted' && (paths?.includes(path) ?? true));
      const stateOf = ({ path }: ChangedFile) => now.find(one => one.path === path)?.state ?? 'unknown';
      const reverted = asked.filter(file => stateOf(file) === 'reverted').map(({ path }) => path);
      if (reverted.length > 0) return { reverted, conflicts: [] };
      // An older Runner doesn't tell.
      return asked.some(file => stateOf(file) === 'unknown') ? null : false;
    },
  );
  return {
    isBusy: undoing.isBusy,
    refusal: undoing.refusal,
    /** It was not refused, and yet nothing came of it. */
    isInVain,
    async run(paths: string[] | null) {
      setInVain(false);
      const result = await undoing.run(paths);
      if (!result) return;
      await onDone(result);
      setInVain(result.reverted.length + result.conflicts.length === 0);
    },
  };
}
