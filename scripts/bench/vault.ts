/** How long it takes to list a vault of 10,000 notes, beside the file system that lists and hashes it. */
import { createHash } from 'node:crypto';
import fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { enumerateVault } from '../../main/knowledge/vaultReads.ts';
import { fileHashCacheKey } from '../../main/shared/files/fileHashCache.ts';
import type { BenchResult } from '../bench.ts';

const FOLDERS = 100;
const NOTES = 100;
const ROUNDS = 9;

async function fill(root: string) {
  for (let folder = 0; folder < FOLDERS; folder++) {
    const path = join(root, `Folder ${folder}`);
    await fs.mkdir(path);
    const write = (at: number) =>
      fs.writeFile(join(path, `Note ${at}.md`), `# ${folder} ${at}\n${'words '.repeat(300)}`);
    await Promise.all(Array.from({ length: NOTES }, (_, at) => write(at)));
  }
}

/** The least that anybody needs for it. */
async function plain(root: string): Promise<number> {
  let count = 0;
  for (const entry of await fs.readdir(root, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    createHash('sha256')
      .update(await fs.readFile(join(entry.parentPath, entry.name)))
      .digest('hex');
    count++;
  }
  return count;
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const from = performance.now();
  await work();
  return performance.now() - from;
}
const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1]!;

export async function run(): Promise<BenchResult[]> {
  const root = await fs.mkdtemp(join(tmpdir(), 'vault-'));
  try {
    await fill(root);
    const { manifest } = await enumerateVault(root, {}, new Map());
    if (manifest.length !== (await plain(root))) throw new Error('Some notes are missing in the list.');
    const known = new Map(manifest.map(one => [fileHashCacheKey(one.path, one.size, one.mtimeMs), one.contentHash]));
    const [first, second]: number[][] = [[], []];
    for (let round = 0; round < ROUNDS; round++) {
      const least = await timed(() => plain(root));
      first!.push((await timed(() => enumerateVault(root, {}, new Map()))) / least);
      second!.push((await timed(() => enumerateVault(root, {}, known))) / least);
    }
    return [
      { name: 'vault of 10,000 notes, listed / read by the file system', ratio: median(first!), aim: 2 },
      { name: 'the same again, unchanged', ratio: median(second!), aim: 0.25 },
    ];
  } finally {
    await fs.rm(root, { recursive: true });
  }
}
