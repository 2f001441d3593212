/** A folder of 2,000 files on its way into a project, against reading and hashing each of them once. */
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildLocalFolderSnapshot, scanLocalFolder } from '../../main/projects/folder-import/folderSnapshot.ts';
import type { BenchResult } from '../bench.ts';

const FILES = 2_000;
/** Every tenth is a film of which only the facts travel. */
const isFilm = (at: number) => at % 10 === 0;
const TIMES = 5;

const best = async (work: () => Promise<unknown>): Promise<number> => {
  let least = Number.POSITIVE_INFINITY;
  for (let time = 0; time < TIMES; time++) {
    const begun = performance.now();
    await work();
    least = Math.min(least, performance.now() - begun);
  }
  return least;
};

export async function run(): Promise<BenchResult[]> {
  const root = fs.mkdtempSync(join(tmpdir(), 'snapshot-'));
  try {
    const paths = Array.from({ length: FILES }, (_, at) =>
      join(`part-${at % 40}`, `${at}.${isFilm(at) ? 'mp4' : 'ts'}`),
    );
    for (const [at, path] of paths.entries()) {
      fs.mkdirSync(join(root, path, '..'), { recursive: true });
      const line = `export const value${at} = "${'words '.repeat(8)}";\n`;
      fs.writeFileSync(join(root, path), line.repeat(isFilm(at) ? 4_000 : 120));
    }
    const readAll = (isMeant: (at: number) => boolean) => async () => {
      for (const [at, path] of paths.entries()) {
        if (isMeant(at))
          createHash('sha256')
            .update(await fs.promises.readFile(join(root, path)))
            .digest('hex');
      }
    };
    let hashes: ReadonlyMap<string, string> = new Map();
    const snapshot = async () => buildLocalFolderSnapshot(root, await scanLocalFolder(root), { hashCache: hashes });
    const first = await best(snapshot);
    const everything = await best(readAll(() => true));
    hashes = (await snapshot()).usedHashes;
    const second = await best(snapshot);
    const travelling = await best(readAll(at => !isFilm(at)));
    return [
      { name: 'a first snapshot of 2,000 files, against reading and hashing them', ratio: first / everything, aim: 2 },
      { name: 'the next one, against reading and hashing what travels', ratio: second / travelling, aim: 2 },
    ];
  } finally {
    fs.rmSync(root, { recursive: true, force: true });
  }
}
