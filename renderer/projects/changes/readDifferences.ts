/** Reads how the files of a run differ: one after the other, and those in sight first. */
import type { LocalFileDiff } from '../../../core-contracts/runner/files/runChanges.ts';
import { ask, isRefusal, type Refusal } from '../../state/bridge.ts';
import { createStore } from '../../state/createStore.ts';
import { type Difference, differenceOf } from './difference.ts';
import type { ChangedFile } from './useUndo.ts';

export interface ReadDifference {
  /** The last that came; null until there is one. */
  difference: Difference | null;
  refusal: Refusal | null;
  /** What the file was like when it was asked for; null while it is asked for again. */
  of: string | null;
}

const stateOf = ({ beforeRevision, afterRevision }: ChangedFile) => `${beforeRevision} ${afterRevision}`;

export function createDifferences(read: (path: string) => Promise<LocalFileDiff | Refusal>) {
  const store = createStore<ReadonlyMap<string, ReadDifference>>(new Map());
  const inSight = new Set<string>();
  let wanted: readonly ChangedFile[] = [];
  let isReading = false;

  /** What it was like stays in sight meanwhile. */
  const forget = (paths: readonly string[]) =>
    store.set(held => {
      const known = paths.filter(path => held.get(path)?.refusal);
      if (known.length === 0) return held;
      const next = new Map(held);
      for (const path of known) next.set(path, { ...held.get(path)!, of: null });
      return next;
    });
  const isMissing = (file: ChangedFile) => store.get().get(file.path)?.of !== stateOf(file);
  async function readAll() {
    if (isReading) return;
    isReading = true;
    for (;;) {
      const missing = wanted.filter(isMissing);
      const next = missing.find(({ path }) => inSight.has(path)) ?? missing[0];
      if (!next) break;
      const told = await ask(read(next.path));
      store.set(held => {
        const difference = isRefusal(told) ? (held.get(next.path)?.difference ?? null) : differenceOf(told);
        const refusal = isRefusal(told) ? told : null;
        return new Map(held).set(next.path, { difference, refusal, of: stateOf(next) });
      });
    }
    isReading = false;
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    /** What is known already stays; what was refused is asked for again. An empty list lets it rest. */
    want(files: readonly ChangedFile[]) {
      wanted = files;
      forget(files.map(({ path }) => path));
      void readAll();
    },
    again(path: string) {
      forget([path]);
      void readAll();
    },
    see(path: string, isInSight: boolean) {
      if (isInSight) inSight.add(path);
      else inSight.delete(path);
    },
  };
}
export type Differences = ReturnType<typeof createDifferences>;
