/** Copies a folder into one of the person's, and writes over nothing there. */
import fs from 'node:fs/promises';
import { join } from 'node:path';
import { hostError } from '../runner/connection/hostError.ts';
import { numberedNames } from '../shared/files/fileNames.ts';
import { type HeldFolder, holdFolder } from '../shared/files/heldFolder.ts';
import { openRegular, sameContent } from '../shared/files/readRegular.ts';
import { claim, discardStaged, type StagedFile, stage } from '../shared/files/stagedFiles.ts';

export interface MergeCounts {
  movedFiles: number;
  /** Of these, kept under another name, since theirs was taken. */
  conflictCopies: number;
  identicalSkipped: number;
}

export interface Merge {
  counts: MergeCounts;
  /** Folders that went under another name, by their path in the first one: a repeated merge goes on in them. */
  renamed: Record<string, string>;
  /** Each file as it was last looked at: a later merge leaves out those that have not changed since. */
  seen: Map<string, string>;
  /** The copies, which are not flushed yet: that is done before the first folder goes. */
  copies: string[];
}

/** Null when nothing is there. */
const isFolder = (path: string): Promise<boolean | null> =>
  fs.lstat(path).then(
    facts => facts.isDirectory(),
    () => null,
  );

/** `names` lead from both folders to where the merge is now; no link on the way is followed, whenever it appears. */
export async function mergeFolder(
  from: string,
  to: string,
  merge: Merge,
  names: { source: string[]; target: string[] } = { source: [], target: [] },
): Promise<void> {
  const source = await holdFolder(from, names.source);
  try {
    const target = await holdFolder(to, names.target, { create: 0o777 });
    try {
      for (const entry of await source.entries()) {
        const path = [...names.source, entry.name].join('/');
        if (entry.isDirectory()) {
          const name = merge.renamed[path] ?? (await freeFolderName(target, entry.name));
          if (name !== entry.name) merge.renamed[path] = name;
          const below = { source: [...names.source, entry.name], target: [...names.target, name] };
          await mergeFolder(from, to, merge, below);
        } else if (entry.isFile()) {
          const file = await source.at(entry.name);
          if (await isNew(file, path, merge.seen)) await copyFile(file, target, entry.name, merge);
        }
        // Links and the like stay behind: they may lead anywhere.
      }
    } finally {
      await target.close();
    }
  } finally {
    await source.close();
  }
}

/** By what the disk tells alone: the clock of a network drive is not this computer's. */
async function isNew(file: string, path: string, seen: Merge['seen']): Promise<boolean> {
  const { size, mtimeNs, ctimeNs } = await fs.lstat(file, { bigint: true });
  const facts = [size, mtimeNs, ctimeNs].join(' ');
  if (seen.get(path) === facts) return false;
  seen.set(path, facts);
  return true;
}

const exhausted = () => hostError('migrate_name_exhausted');

async function freeFolderName(folder: HeldFolder, name: string): Promise<string> {
  for (const candidate of numberedNames(name)) {
    const found = await isFolder(await folder.at(candidate));
    // A numbered one that is there is the person's own.
    if (found === null || (found && candidate === name)) return candidate;
  }
  throw exhausted();
}

/** Only a whole copy gets a name: half of one would be taken for the person's own file by the next merge. */
async function copyFile(source: string, folder: HeldFolder, name: string, { counts, copies }: Merge): Promise<void> {
  let staged: StagedFile | null = null;
  try {
    for (const candidate of numberedNames(name)) {
      const target = await folder.at(candidate);
      if ((await isFolder(target)) === null) {
        staged ??= await stageCopy(source, folder);
        if (await claim(folder, staged, [candidate], { flushed: false })) {
          staged = null;
          copies.push(join(folder.path, candidate));
          counts.movedFiles++;
          if (candidate !== name) counts.conflictCopies++;
          return;
        }
      }
      // Also a copy that an earlier merge made under this name.
      if (await sameContent(source, target)) {
        counts.identicalSkipped++;
        return;
      }
    }
    throw exhausted();
  } finally {
    if (staged) await discardStaged(folder, staged);
  }
}

async function stageCopy(source: string, folder: HeldFolder): Promise<StagedFile> {
  const opened = await openRegular(source);
  if (opened.state !== 'found') throw hostError(opened.state === 'missing' ? 'ENOENT' : opened.code);
  const { file, stats } = opened;
  try {
    return await stage(folder, file.createReadStream(), { mode: stats.mode & 0o777, flushed: false });
  } finally {
    await file.close();
  }
}
