/** How long the whole application needs until its page's first request is answered, against an empty page alone. */
import { chmodSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { builtApplication } from '../../journeys/testing/builtApplication.ts';
import { launch } from '../../journeys/testing/launch.ts';
import { findChromium } from '../../stand-ins/electron/chromium/find.ts';
import { launchChromium } from '../../stand-ins/electron/chromium/launch.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import type { BenchResult } from '../bench.ts';
import { median } from '../timing.ts';

declare const veskBrell: WindowApi;

const ROUNDS = 9;

export async function run(): Promise<BenchResult[]> {
  await builtApplication();
  const ratios: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const alone = await emptyPage();
    ratios.push((await wholeApplication()) / alone);
  }
  return [{ name: 'start to first answer / empty page', ratio: median(ratios), aim: 1.8 }];
}

async function emptyPage(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'empty-page-'));
  chmodSync(folder, 0o755);
  const begun = performance.now();
  const profile = join(folder, 'Chromium');
  const chromium = launchChromium({ program: findChromium()!, profile, headless: true, env: process.env });
  const { browser } = chromium.connection;
  const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank' });
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
  await chromium.connection.session(sessionId).send('Runtime.evaluate', { expression: 'document.title' });
  const took = performance.now() - begun;
  await chromium.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  return took;
}

async function wholeApplication(): Promise<number> {
  const begun = performance.now();
  await using application = await launch();
  await application.page.evaluate(() => veskBrell.identity.get());
  return performance.now() - begun;
}
