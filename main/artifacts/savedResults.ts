/** Everything of the assistant's that a person has saved on this computer, wherever that was, for them to find it again. */
import fs from 'node:fs/promises';
import { basename, isAbsolute } from 'node:path';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { digest, int, oneOf, text } from '../../shared/reading/values.ts';
import type { SavedResult } from '../../window-contract/requests/artifactNative.ts';
import { NativeArtifactError } from '../device-node/keys/nativeArtifactError.ts';
import type { KeyValueStore } from '../shared/stores/keyValueStore.ts';
import { copyGone, missingCopy, requireUnchanged } from './savedCopy.ts';

const SAVED_RESULTS_KEY = 'artifactSavedResults';
const MAX_KEPT = 500;

export interface KeptResult extends Omit<SavedResult, 'id' | 'fileName' | 'displayPath' | 'savedAt' | 'isThere'> {
  path: string;
  /** Null for a folder. */
  digest: string | null;
}

export interface SavedResultsOptions {
  store: Pick<KeyValueStore, 'get' | 'set'>;
  /** Of the account that is signed in; each sees only its own. */
  contextKey(): string | null;
  displayPathOf(path: string): string;
  showItemInFolder(path: string): void;
  /** Answers an error text, empty on success. */
  openPath(path: string): Promise<string>;
  clock?: Clock;
}

const id = text(600);
const kind = oneOf(['library', 'file', 'folder', 'zip']);

export function createSavedResults(options: SavedResultsOptions) {
  const { store, contextKey, displayPathOf, showItemInFolder, openPath, clock = systemClock } = options;
  const all = (): JsonRecord => {
    const stored = store.get(SAVED_RESULTS_KEY);
    return isRecord(stored) ? stored : {};
  };

  /** Null for what is not this account's, or unreadable. */
  function read(resultId: string, held: unknown): (KeptResult & { id: string; savedAt: number }) | null {
    const account = contextKey();
    if (!isRecord(held) || account === null || own(held, 'contextKey') !== account) return null;
    const path = own(held, 'path');
    const [artifactId, artifactVersionId] = [id(own(held, 'artifactId')), id(own(held, 'artifactVersionId'))];
    const what = kind(own(held, 'kind'));
    if (typeof path !== 'string' || !isAbsolute(path) || !artifactId || !artifactVersionId || !what) return null;
    const savedAt = int()(own(held, 'savedAt')) ?? 0;
    return {
      id: resultId,
      artifactId,
      artifactVersionId,
      kind: what,
      path,
      savedAt,
      digest: digest(own(held, 'digest')) ?? null,
      ...(own(held, 'isPart') === true && { isPart: true }),
    };
  }
  const shown = ({ digest: _, path, ...one }: NonNullable<ReturnType<typeof read>>, isThere: boolean): SavedResult => ({
    ...one,
    fileName: basename(path),
    displayPath: displayPathOf(path),
    isThere,
  });
  function find(resultId: string) {
    const found = read(resultId, own(all(), resultId));
    if (found) return found;
    throw missingCopy();
  }

  return {
    /** `resultId` names the action that saved it. */
    add(resultId: string, result: KeptResult): SavedResult {
      const kept = { ...result, contextKey: contextKey(), savedAt: clock.now() };
      // One place holds one file: what was saved over is there no more.
      const others = Object.entries(all()).filter(
        ([other, held]) => other !== resultId && !(isRecord(held) && own(held, 'path') === result.path),
      );
      store.set(SAVED_RESULTS_KEY, { ...Object.fromEntries(others.slice(1 - MAX_KEPT)), [resultId]: kept });
      const { path, digest: _, ...one } = result;
      const savedAt = kept.savedAt;
      return {
        ...one,
        id: resultId,
        fileName: basename(path),
        displayPath: displayPathOf(path),
        savedAt,
        isThere: true,
      };
    },

    async list(): Promise<SavedResult[]> {
      const mine = Object.entries(all()).flatMap(([resultId, held]) => read(resultId, held) ?? []);
      const found = await Promise.all(
        mine.map(one =>
          fs.lstat(one.path).then(
            () => true,
            () => false,
          ),
        ),
      );
      return mine.map((one, at) => shown(one, found[at]!)).sort((left, right) => right.savedAt - left.savedAt);
    },

    async reveal(resultId: string, evenIfChanged: boolean): Promise<void> {
      const { path, digest } = find(resultId);
      if (!(await fs.lstat(path).catch(() => null))) throw copyGone();
      if (digest !== null && !evenIfChanged) await requireUnchanged({ path, digest });
      showItemInFolder(path);
    },

    /** With the application of the system for it: also what the person has changed since. */
    async open(resultId: string): Promise<void> {
      const { path } = find(resultId);
      if (!(await fs.lstat(path).catch(() => null))) throw copyGone();
      const refusal = await openPath(path);
      if (refusal !== '') throw new NativeArtifactError('native_artifact_open_failed', refusal);
    },
  };
}
export type SavedResults = ReturnType<typeof createSavedResults>;
