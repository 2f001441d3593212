/** How long the main process is held up at once while an update of the pages of 20 MB is verified, unpacked and kept. */
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { verifyHotArchive } from '../../main/updates/hotArchive.ts';
import { createHotFiles } from '../../main/updates/hotFiles.ts';
import { verifiedHotManifest } from '../../main/updates/hotManifest.ts';
import type { BenchResult } from '../bench.ts';
import { makeReleaseKey, signedPages } from '../releases.ts';
import { median } from '../timing.ts';

const MB = 1024 * 1024;
const FILES = 200;
const ROUNDS = 9;
const WARM_UP = 2;
const MAY_HOLD_MS = 20;

export async function run(): Promise<BenchResult[]> {
  const key = makeReleaseKey();
  // Half of each file can be compressed, as in pictures, fonts and scripts taken together.
  const content = () => Buffer.concat([randomBytes((20 * MB) / FILES), Buffer.alloc((20 * MB) / FILES, 'script ')]);
  const pages = new Map([['index.html', Buffer.from('<!doctype html>')]]);
  for (let at = 0; at < FILES; at++) pages.set(`assets/file-${at}.js`, content());
  const { raw, signature, archive } = await signedPages(pages, { key, level: 1 });

  // What a round leaves behind is not part of the next one.
  setFlagsFromString('--expose-gc');
  const collect = runInNewContext('gc') as () => void;
  const longest: number[] = [];
  for (let round = -WARM_UP; round < ROUNDS; round++) {
    const folder = mkdtempSync(join(tmpdir(), 'page-update-'));
    const delay = monitorEventLoopDelay({ resolution: 1 });
    collect();
    await wait(20);
    delay.enable();
    const manifest = verifiedHotManifest(raw, signature, key.publicKey);
    const files = await verifyHotArchive(archive, manifest);
    await createHotFiles(folder).keep(manifest.bundle_id, archive, files);
    await wait(5);
    delay.disable();
    rmSync(folder, { recursive: true, force: true });
    if (round >= 0) longest.push(delay.max / 1e6);
  }
  const name = `longest hold of the main process by a page update of 20 MB / ${MAY_HOLD_MS} ms`;
  return [{ name, ratio: median(longest) / MAY_HOLD_MS, aim: 1 }];
}
