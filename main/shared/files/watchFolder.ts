/** Tells of whatever changes in a folder, at any depth. It does not keep the process alive. */
import { type FSWatcher, lstatSync, readdirSync, watch } from 'node:fs';
import { join } from 'node:path';

export interface FolderWatcher {
  close(): void;
}

interface Watched {
  /** With the name of what changed, below the folder; null where the system tells none. */
  heard(name: string | null): void;
  /** By the same name: nothing is told of these, nor of what lies in them. */
  isIgnored(name: string): boolean;
}

export function watchFolder(root: string, of: Watched, platform: string = process.platform): FolderWatcher {
  if (platform === 'linux') return watchEachFolder(root, of);
  const options = { recursive: true, persistent: false, ignore: of.isIgnored };
  const watcher = watch(root, options, (_event, name) => of.heard(name));
  return watcher.on('error', () => watcher.close());
}

/**
 * There the recursive watcher of Node listens to each file, and hears nothing more of one once another was put in its place,
 * as most editors do when they save.
 */
function watchEachFolder(root: string, { heard, isIgnored }: Watched): FolderWatcher {
  const watchers = new Map<string, FSWatcher>();

  function drop(path: string) {
    for (const [folder, watcher] of watchers) {
      if (path !== '' && folder !== path && !folder.startsWith(`${path}/`)) continue;
      watchers.delete(folder);
      watcher.close();
    }
  }

  function add(folder: string, isNew: boolean) {
    const watcher = watch(join(root, folder), { persistent: false }, (event, name) => {
      if (name === null) return heard(null);
      const path = join(folder, name);
      if (isIgnored(path)) return;
      heard(path);
      if (event === 'rename') look(path);
    });
    watchers.set(
      folder,
      watcher.on('error', () => drop(folder)),
    );
    for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (isIgnored(path)) continue;
      // It may have come before anybody listened there.
      if (isNew) heard(path);
      if (entry.isDirectory()) addBelow(path, isNew);
    }
  }

  /** One that is closed to this process, or gone by now, is left out. */
  function addBelow(path: string, isNew: boolean) {
    try {
      if (lstatSync(join(root, path)).isDirectory()) add(path, isNew);
    } catch {
      drop(path);
    }
  }

  /** Something came to this path, or went from it. */
  function look(path: string) {
    if (watchers.has(path)) drop(path);
    addBelow(path, true);
  }

  try {
    add('', false);
  } catch (error) {
    drop('');
    throw error;
  }
  return { close: () => drop('') };
}
