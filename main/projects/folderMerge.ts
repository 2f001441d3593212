/** Copies a folder into one of the person's, and writes over nothing there. */
import { constants } from 'node:fs';
import fs from 'node:fs/promises';
import { join } from 'node:path';
import { codeOfFailure, hostError } from '../runner/connection/hostError.ts';
import { numbered } from '../shared/files/fileNames.ts';
import { sameContent } from '../shared/files/readRegular.ts';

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
  /** Leaves out what has not changed since then. */
  changedSince?: number;
}

/** Null when nothing is there. */
const isFolder = (path: string): Promise<boolean | null> =>
  fs.lstat(path).then(
    facts => facts.isDirectory(),
    () => null,
  );

export async function mergeFolder(from: string, to: string, merge: Merge, below = ''): Promise<void> {
  await fs.mkdir(to, { recursive: true });
  for (const entry of await fs.readdir(from, { withFileTypes: true })) {
    const [source, path] = [join(from, entry.name), below + entry.name];
    if (entry.isDirectory()) {
      const name = merge.renamed[path] ?? (await freeFolderName(to, entry.name));
      if (name !== entry.name) merge.renamed[path] = name;
      await mergeFolder(source, join(to, name), merge, `${path}/`);
    } else if (entry.isFile() && !(await isOlder(source, merge.changedSince))) {
      await copyFile(source, to, entry.name, merge.counts);
    }
    // Links and the like stay behind: they may lead anywhere.
  }
}

async function isOlder(path: string, changedSince: number | undefined): Promise<boolean> {
  return changedSince !== undefined && (await fs.stat(path)).ctimeMs < changedSince;
}

const exhausted = () => hostError('migrate_name_exhausted');

async function freeFolderName(folder: string, name: string): Promise<string> {
  for (const candidate of numbered(name)) {
    const found = await isFolder(join(folder, candidate));
    // A numbered one that is there is the person's own.
    if (found === null || (found && candidate === name)) return candidate;
  }
  throw exhausted();
}

async function copyFile(source: string, folder: string, name: string, counts: MergeCounts): Promise<void> {
  for (const candidate of numbered(name)) {
    const target = join(folder, candidate);
    try {
      await fs.copyFile(source, target, constants.COPYFILE_EXCL);
      counts.movedFiles++;
      if (candidate !== name) counts.conflictCopies++;
      return;
    } catch (error) {
      if (codeOfFailure(error, '') !== 'EEXIST') throw error;
    }
    // Also a copy that an earlier merge made under this name.
    if (await sameContent(source, target)) {
      counts.identicalSkipped++;
      return;
    }
  }
  throw exhausted();
}
