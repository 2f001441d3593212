/** What runs changed, how a file differs, and undoing it. A file that changed since is never overwritten. */
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { type BoundFolder, foldersOf, sha256 } from '../folders/folders.ts';
import { hex } from '../proofs.ts';
import { Refusal, type Runner, type Subject } from '../runner.ts';
import { type Change, contentOf, journalOf } from './journal.ts';

const digestOf = (content: Buffer | null) => (content === null ? null : sha256(content));

/** From before the run to its end, by path. */
function filesOf(changes: readonly Change[]) {
  const files = new Map<string, Change>();
  for (const change of changes) {
    const first = files.get(change.path);
    files.set(change.path, first ? { ...change, before: first.before } : change);
  }
  return [...files.values()].filter(({ before, after }) => before !== after);
}
const changesOf = (runner: Runner, rootId: unknown, runId: unknown) =>
  filesOf(
    journalOf(runner)
      .of(rootId)
      .filter(one => one.runId === runId),
  );

export const changeMethods: Subject = runner => {
  const folders = foldersOf(runner);
  const journal = journalOf(runner);
  const textOf = (digest: string | null) => journal.image(digest)?.toString() ?? null;

  function fileRow(folder: BoundFolder, { changeId, path, before, after }: Change) {
    const current = digestOf(contentOf(folder, path));
    return {
      changeId,
      path,
      change: before === null ? 'added' : after === null ? 'deleted' : 'modified',
      beforeRevision: before,
      afterRevision: after,
      currentRevision: current,
      state: current === after ? 'unchanged_since_run' : current === before ? 'reverted' : 'edited_after_run',
    };
  }

  return {
    'changes.list'({ rootId, limit }) {
      const folder = folders.find(rootId);
      const runs = Map.groupBy(journal.of(rootId), change => change.runId);
      const listed = [...runs.values()].slice(-Number(limit ?? 20)).reverse();
      return {
        runs: listed.map(changes => ({
          runId: changes[0]?.runId,
          title: changes[0]?.title,
          startedAt: changes[0]?.at,
          finishedAt: changes.at(-1)?.at,
          files: filesOf(changes).map(change => fileRow(folder, change)),
        })),
      };
    },
    'changes.diff'({ rootId, runId, path }) {
      const folder = folders.find(rootId);
      const change = changesOf(runner, rootId, runId).find(one => one.path === path);
      if (!change) throw new Refusal('change_not_found');
      const current = contentOf(folder, change.path)?.toString() ?? null;
      const texts = { before: textOf(change.before), after: textOf(change.after), current };
      const binary = Object.values(texts).some(text => text?.includes('\0'));
      return binary ? { path, binary } : { path, ...texts };
    },
    'revert.execute': asked => undoRun(runner, asked),
  };
};

/** Brings back what was there before a run. */
export function undoRun(runner: Runner, { rootId, targetRunId, scope }: JsonRecord) {
  const journal = journalOf(runner);
  const textOf = (digest: string | null) => journal.image(digest)?.toString() ?? null;
  const folder = foldersOf(runner).find(rootId);
  const only = isRecord(scope) ? own(scope, 'paths') : undefined;
  const changes = changesOf(runner, rootId, targetRunId).filter(
    ({ path }) => !Array.isArray(only) || only.includes(path),
  );
  if (changes.length === 0) throw new Refusal('change_not_found');
  const work = { runId: `local_ui_revert_${hex(8)}`, title: null };
  const reverted: string[] = [];
  const conflicts: { path: string; currentRevision: string | null; runOutputRevision: string | null }[] = [];
  const files: unknown[] = [];
  for (const { path, before, after } of changes) {
    const now = contentOf(folder, path);
    const current = digestOf(now);
    if (current === before) continue;
    if (current === after) {
      journal.write(folder, work, path, journal.image(before));
      reverted.push(path);
      continue;
    }
    conflicts.push({ path, currentRevision: current, runOutputRevision: after });
    const side = (text: string | null) => ({ text });
    const threeWay = {
      beforeRun: side(textOf(before)),
      runOutput: side(textOf(after)),
      current: side(now?.toString() ?? null),
    };
    files.push({ path, reason: 'changed_after_run', threeWay });
  }
  return { reverted, conflicts, files };
}
