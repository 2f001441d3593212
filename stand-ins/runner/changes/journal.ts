/** What was changed in the bound folders, by which run, with the contents before: so that it can be undone. */
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type BoundFolder, placeOf, sha256 } from '../folders/folders.ts';
import { hex } from '../proofs.ts';
import type { Runner } from '../runner.ts';
import { writeWhole } from '../wholeFile.ts';

export interface Change {
  changeId: string;
  rootId: string;
  runId: string;
  title: string | null;
  at: string;
  path: string;
  /** Digests of the contents; null where there was no file. */
  before: string | null;
  after: string | null;
}

export interface Work {
  runId: string;
  title?: string | null;
}

export type Journal = ReturnType<typeof openJournal>;
const opened = new WeakMap<Runner, Journal>();
export function journalOf(runner: Runner): Journal {
  const journal = opened.get(runner) ?? openJournal(runner);
  opened.set(runner, journal);
  return journal;
}

function openJournal(runner: Runner) {
  const kept = runner.kept<Change[]>('journal', []);
  const images = join(runner.dataFolder, 'images');
  mkdirSync(images, { recursive: true, mode: 0o700 });

  function keep(content: Buffer | null): string | null {
    if (content === null) return null;
    const digest = sha256(content);
    if (!existsSync(join(images, digest))) writeWhole(join(images, digest), content, { mode: 0o600 });
    return digest;
  }

  /** Notes what already happened. */
  function note(
    folder: BoundFolder,
    { runId, title = null }: Work,
    path: string,
    was: Buffer | null,
    is: Buffer | null,
  ) {
    const change: Change = {
      changeId: `change_${hex(16)}`,
      rootId: folder.rootId,
      runId,
      title,
      at: new Date().toISOString(),
      path,
      before: keep(was),
      after: keep(is),
    };
    kept.set([...kept.get(), change]);
    const kind = was === null ? 'created' : is === null ? 'deleted' : 'modified';
    runner.report({
      kind: 'file.changed',
      runId,
      payload: { rootId: folder.rootId, path, kind, revision: change.after, changeId: change.changeId },
    });
    return change;
  }

  return {
    keep,
    note,
    /** Writes the file, or removes it for null. */
    write(folder: BoundFolder, work: Work, path: string, content: Buffer | null): Change {
      const was = contentOf(folder, path);
      // Nothing changes that could not be undone.
      for (const image of [was, content]) keep(image);
      putFile(folder, path, content);
      return note(folder, work, path, was, content);
    },
    of: (rootId: unknown) => kept.get().filter(change => change.rootId === rootId),
    image: (digest: string | null): Buffer | null => (digest === null ? null : readFileSync(join(images, digest))),
    forget: (rootId: unknown) => kept.set(kept.get().filter(change => change.rootId !== rootId)),
  };
}

export function contentOf(folder: BoundFolder, path: string): Buffer | null {
  const place = placeOf(folder, path);
  return existsSync(place) ? readFileSync(place) : null;
}

export function putFile(folder: BoundFolder, path: string, content: Buffer | null): void {
  const place = placeOf(folder, path);
  if (content === null) rmSync(place, { force: true });
  else {
    mkdirSync(dirname(place), { recursive: true });
    writeWhole(place, content);
  }
}
