/**
 * Hears of edits in the imported folders and counts them: a sync uploads them. What this application writes there itself is
 * no edit.
 */
import { watch } from 'node:fs';
import fs from 'node:fs/promises';
import { join, sep } from 'node:path';
import { type Clock, passedSince } from '../../../shared/clock.ts';
import { streamSha256 } from '../../shared/files/fileDigest.ts';
import { watchFolder } from '../../shared/files/watchFolder.ts';
import { IGNORED_FOLDERS, localFolderChangeRelevant } from './ignoredNames.ts';
import { foldersAbove } from './repositoryAbove.ts';

/** How long events of a folder are gathered. */
export const LOCAL_CHANGE_DEBOUNCE_MS = 2_000;
/** How long something written here is known as such: longer than a batch, the watcher's own delay and a long save. */
export const LOCAL_WRITE_BACK_ECHO_MS = 60_000;

/** Called with the name of what changed, below the folder, or with none. */
export type FolderWatcher = (root: string, listener: (name: string | null) => void) => { close(): void };

/** The system's own. It tells nothing of folders that no snapshot holds. */
export const defaultLocalFolderWatch: FolderWatcher = (root, listener) => {
  const isIgnored = (name: string) => name.split(sep).some(part => IGNORED_FOLDERS.has(part));
  const watchers = [watchFolder(root, { heard: listener, isIgnored })];
  let isClosed = false;
  // What an ignore file of the repository says anew may concern any file here.
  const heardAbove = (name: string | null) => void (name?.toLowerCase() === '.gitignore' && listener(null));
  void foldersAbove(root).then(folders => {
    for (const folder of isClosed ? [] : folders) {
      try {
        const watcher = watch(folder, { persistent: false }, (_event, name) => heardAbove(name));
        watchers.push(watcher.on('error', () => watcher.close()));
      } catch {
        // It may be closed to this process: a sync reads what it can.
      }
    }
  });
  return {
    close() {
      isClosed = true;
      for (const watcher of watchers) watcher.close();
    },
  };
};

export interface SelfWrite {
  absolutePath: string;
  /** Of the file's content; null for a deleted one, `folder` for a folder that was made. */
  digest: string | null | 'folder';
}

export interface LocalChanges {
  count: number;
  /** When the first was counted. */
  since: number;
}

export interface WantedFolder {
  projectId: string;
  /** Null where it was not looked at yet. */
  place: string | null;
}

export interface FolderWatchOptions {
  clock: Clock;
  /** Null where no folder is ever watched. */
  watcher?: FolderWatcher | null;
  /** The folders to watch now, with their projects. */
  wanted(): ReadonlyMap<string, WantedFolder>;
  onChanged?(projectId: string, pending: boolean): void;
}

interface Watched {
  projectId: string;
  /** A watcher says nothing of a folder whose drive was gone in between. */
  place: string | null;
  watcher: { close(): void } | null;
  /** The empty name stands for something that nobody named. */
  names: Set<string>;
  cancel: (() => void) | null;
  /** The batch that is being looked at, and those before it. */
  counting: Promise<void>;
}

export function createFolderWatch(options: FolderWatchOptions) {
  const { clock, watcher: start = defaultLocalFolderWatch, wanted, onChanged } = options;
  const watched = new Map<string, Watched>();
  /** For who else has the folder, a save is an edit. In one Unicode form: some disks tell of a file in another one. */
  const writeOf = (projectId: string, path: string) => `${projectId}:${path.normalize('NFC')}`;
  const selfWrites = new Map<string, { digest: SelfWrite['digest']; at: number }>();
  const changes = new Map<string, LocalChanges>();

  async function isEcho(projectId: string, path: string): Promise<boolean> {
    const written = selfWrites.get(writeOf(projectId, path));
    if (!written || passedSince(clock, written.at) > LOCAL_WRITE_BACK_ECHO_MS) return false;
    try {
      const stats = await fs.lstat(path);
      if (stats.isDirectory()) return written.digest === 'folder';
      if (!stats.isFile() || written.digest === null || written.digest === 'folder') return false;
      return (await streamSha256(path)).sha256 === written.digest;
    } catch (error) {
      return written.digest === null && (error as NodeJS.ErrnoException).code === 'ENOENT';
    }
  }

  function flush(root: string, one: Watched): Promise<void> {
    one.cancel?.();
    one.cancel = null;
    const names = [...one.names];
    one.names.clear();
    one.counting = one.counting.then(() => countOf(root, one, names));
    return one.counting;
  }

  async function countOf(root: string, one: Watched, names: readonly string[]) {
    let count = 0;
    for (const name of names) {
      const path = join(root, name);
      if (name !== '' && (await isEcho(one.projectId, path))) continue;
      count++;
      // From here on it is the person's, also where they make it again what it was.
      selfWrites.delete(writeOf(one.projectId, path));
    }
    if (count === 0) return;
    const held = changes.get(one.projectId);
    changes.set(one.projectId, { count: (held?.count ?? 0) + count, since: held?.since ?? clock.now() });
    if (!held) onChanged?.(one.projectId, true);
  }

  function close(root: string, one: Watched) {
    watched.delete(root);
    one.cancel?.();
    one.names.clear();
    try {
      one.watcher?.close();
    } catch {
      // It is gone either way.
    }
  }

  function open(root: string, { projectId, place }: WantedFolder) {
    const one: Watched = {
      projectId,
      place,
      watcher: null,
      names: new Set(),
      cancel: null,
      counting: Promise.resolve(),
    };
    watched.set(root, one);
    const heard = (name: string | null) => {
      if (watched.get(root) !== one || !localFolderChangeRelevant(name, sep)) return;
      one.names.add(name ?? '');
      one.cancel ??= clock.after(LOCAL_CHANGE_DEBOUNCE_MS, () => void flush(root, one));
    };
    try {
      one.watcher = start?.(root, heard) ?? null;
    } catch {
      // Its edits are not counted then. A sync finds them all the same.
    }
  }

  return {
    /** Exactly one for each folder that is wanted now. */
    refresh(): void {
      const folders = start === null ? new Map<string, WantedFolder>() : wanted();
      for (const [root, one] of [...watched]) {
        const now = folders.get(root);
        const isElsewhere = now?.place && one.place && now.place !== one.place;
        if (now?.projectId !== one.projectId || isElsewhere) close(root, one);
        else one.place ??= now.place;
      }
      for (const [root, folder] of folders) if (!watched.has(root)) open(root, folder);
    },
    stop(): void {
      for (const [root, one] of [...watched]) close(root, one);
    },
    /** Told before the first of them is written: a batch may end in the middle of a long save. */
    noteSelfWrites(projectId: string, written: readonly SelfWrite[]): void {
      const at = clock.now();
      for (const [key, one] of selfWrites) if (at - one.at > LOCAL_WRITE_BACK_ECHO_MS) selfWrites.delete(key);
      for (const { absolutePath, digest } of written) selfWrites.set(writeOf(projectId, absolutePath), { digest, at });
    },
    /** What was heard under the first name belongs to the second, and nothing that was heard under that one before. */
    rename(from: string, to: string): void {
      if (from === to) return;
      for (const one of watched.values()) if (one.projectId === from) one.projectId = to;
      const held = changes.get(from);
      changes.delete(from);
      if (held) changes.set(to, held);
      else changes.delete(to);
    },
    changesFor: (projectId: string): LocalChanges | null => changes.get(projectId) ?? null,
    /** Counts what was heard so far, and gives how many changes there are. */
    async settle(projectId: string): Promise<number> {
      for (const [root, one] of watched) if (one.projectId === projectId) await flush(root, one);
      return changes.get(projectId)?.count ?? 0;
    },
    /** Takes off changes that Core has by now; all of them where no number is given. */
    forget(projectId: string, count = Number.POSITIVE_INFINITY): void {
      const held = changes.get(projectId);
      if (!held) return;
      if (held.count > count) changes.set(projectId, { ...held, count: held.count - count });
      else {
        changes.delete(projectId);
        onChanged?.(projectId, false);
      }
    },
  };
}
