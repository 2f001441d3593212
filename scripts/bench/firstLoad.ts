/** How much script the window loads until somebody who is signed in can write. */
import { globSync, readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { builtApplication } from '../../journeys/testing/builtApplication.ts';
import type { BenchResult } from '../bench.ts';

export async function run(): Promise<BenchResult[]> {
  const scripts = join(dirname(dirname(await builtApplication())), 'renderer', 'assets');
  const found = globSync('{index,Frame}-*.js', { cwd: scripts });
  if (found.length !== 2) throw new Error(`The first page is not in: ${found.join(', ')}`);
  const loaded = new Set(found);
  let bytes = 0;
  // What a script imports at once joins the set while it is gone through.
  for (const name of loaded) {
    const script = readFileSync(join(scripts, name), 'utf8');
    bytes += gzipSync(script).length;
    for (const [, imported] of script.matchAll(/(?:from|import)\s*["'](\.\/[^"']+\.js)["']/g)) {
      loaded.add(basename(imported!));
    }
  }
  return [{ name: 'KB of compressed script in the first load', ratio: bytes / 1_000, aim: 250 }];
}
