/**
 * Which folder a person chose, whatever stands at its path by now. Where a drive was unplugged, an empty folder may stand
 * there: what is written into it is lost, and what is missing from it looks deleted. So whoever writes into a folder that was
 * chosen earlier, or lists, moves or deletes it, asks here first.
 */
import { readdirSync, statfsSync, statSync } from 'node:fs';
import fs from 'node:fs/promises';
import { or, record } from '../../../shared/reading/read.ts';
import { text } from '../../../shared/reading/values.ts';

/** Kept with the person's grant. It says nothing of the drive, whose own number is another one each time it comes back. */
export interface FolderIdentity {
  /** Of the folder on its drive. The first folders of two drives often share it. */
  number: string;
  /** Its time of birth tells those two apart. Empty where the drive keeps none; with a "~" it may be another time. */
  born: string;
}
export const folderIdentity = record({ number: text(), born: or(text(), '') });

interface FolderFacts {
  ino: bigint;
  birthtimeNs: bigint;
  ctimeNs: bigint;
}

const FUSE = 0x65735546n;
/** On Linux these number their folders anew when they come back, and even while they are there: also FAT and exFAT. */
const RENUMBERING: ReadonlySet<bigint> = new Set([FUSE, 0x4d44n, 0x2011bab0n]);

/** `drive`: the kind of its file system, and its size. */
export function identityFrom(folder: FolderFacts, drive: { type: bigint; blocks: bigint } | null): FolderIdentity {
  const { ino, birthtimeNs, ctimeNs } = folder;
  // Some systems give the time of the last change for that of birth. A new folder looks the same.
  const born = birthtimeNs <= 0n ? '' : `${birthtimeNs === ctimeNs ? '~' : ''}${birthtimeNs}`;
  if (!drive || !RENUMBERING.has(drive.type)) return { number: String(ino), born };
  const number = drive.type === FUSE ? `drive:${drive.type}` : `drive:${drive.type}:${drive.blocks}`;
  // Their first folder is "born" whenever they come.
  return { number, born: ino === 1n ? '' : born };
}

/** Null when there is no folder. Links on the way are followed. */
export function identityOf(path: string): FolderIdentity | null {
  try {
    const stats = statSync(path, { bigint: true });
    if (!stats.isDirectory()) return null;
    return identityFrom(stats, process.platform === 'linux' ? statfsSync(path, { bigint: true }) : null);
  } catch {
    return null;
  }
}

const isGuess = (born: string) => born.startsWith('~');
const timeOf = (born: string) => born.replace('~', '');

export const isSameFolder = (now: FolderIdentity, known: FolderIdentity): boolean =>
  now.number === known.number &&
  (known.born === '' || timeOf(now.born) === timeOf(known.born) || (isGuess(now.born) && isGuess(known.born)));

/** Systems leave hidden files of their own in any folder. */
const isVisible = (name: string) => !name.startsWith('.');
export const holdsSomething = (path: string): boolean => {
  try {
    return readdirSync(path).some(isVisible);
  } catch {
    return false;
  }
};

/**
 * Whether the folder at this path is the one that the person chose. Where not all of its identity is known, as with a grant
 * of an older version, `keep` is given what is known now; an empty folder is not believed without any.
 */
export function isChosenFolder(
  path: string,
  known: FolderIdentity | null,
  keep: (identity: FolderIdentity) => void,
): boolean {
  const now = identityOf(path);
  if (!now || (known ? !isSameFolder(now, known) : !holdsSomething(path))) return false;
  const isBetter = now.born !== '' && !isGuess(now.born);
  if (!known || (isBetter && now.born !== known.born)) {
    try {
      keep(now);
    } catch {
      // The disk may be full: it is taken another time.
    }
  }
  return true;
}

/**
 * Whether it is rather the place of a drive that is gone than the folder once more: an empty one at the same path. Taken for
 * it, it would say that every file was deleted, even when the person has just picked it.
 */
export function isEmptyPlace(path: string, known: FolderIdentity | null): boolean {
  const now = identityOf(path);
  return now !== null && !holdsSomething(path) && !(known && isSameFolder(now, known));
}

export interface SeenFolder {
  isThere: boolean;
  /** Changes also when the same drive comes back: who listens to a folder hears nothing of it any more by then. Null before the first look, and while nothing stands at the path. */
  place: string | null;
}

/**
 * The same for what is shown or followed all the time: there a network drive that doesn't answer would hold up the whole
 * application. Gives what was seen last, looks once more, and tells when that is different, or when a grant can take its
 * identity. Never ask it before a write.
 */
export function createFolderSight(changed: (path: string) => void) {
  const seen = new Map<string, SeenFolder>();
  const looking = new Set<string>();

  async function look(key: string, path: string, known: FolderIdentity | null) {
    let now: SeenFolder = { isThere: false, place: null };
    try {
      const stats = await fs.stat(path, { bigint: true });
      const drive = process.platform === 'linux' ? await fs.statfs(path, { bigint: true }) : null;
      const isIt = known ? isSameFolder(identityFrom(stats, drive), known) : (await fs.readdir(path)).some(isVisible);
      now = { isThere: isIt && stats.isDirectory(), place: `${stats.dev}:${stats.ino}` };
    } catch {
      // It isn't there.
    }
    looking.delete(key);
    const before = seen.get(key);
    seen.set(key, now);
    const isNews = before ? before.isThere !== now.isThere || before.place !== now.place : !now.isThere || !known?.born;
    if (isNews) changed(path);
  }

  return (path: string, known: FolderIdentity | null): SeenFolder => {
    const key = [path, known?.number, known && timeOf(known.born)].join('\0');
    if (!looking.has(key)) {
      looking.add(key);
      void look(key, path, known);
    }
    return seen.get(key) ?? { isThere: true, place: null };
  };
}
