/** How long 100 MB of output take to be drawn in a terminal, beside what the same takes where nobody looks. */
import { spawnSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setUpDesk } from '../../journeys/testing/desk.ts';
import { signIn } from '../../journeys/testing/person.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import type { BenchResult } from '../bench.ts';
import { median } from '../timing.ts';

declare const veskBrell: WindowApi;

const MB = 1_000_000;
const ROUNDS = 3;

export async function run(): Promise<BenchResult[]> {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const { page, electron, pageAt } = application;
  const folder = join(desk.folder, 'flood');
  mkdirSync(folder);
  const line = `${'A line such as builds and logs print. '.repeat(2)}\n`;
  writeFileSync(join(folder, 'big'), line.repeat(Math.ceil((100 * MB) / line.length)));

  const alone = Array.from({ length: ROUNDS }, () => {
    const started = performance.now();
    spawnSync('script', ['-q', '-c', 'cat big', '/dev/null'], { cwd: folder, stdio: ['ignore', 'ignore', 'ignore'] });
    return performance.now() - started;
  });

  await signIn(page, desk.core.people.user);
  await page.waitFor(async () => (await veskBrell.localRunner.getStatus()).lifecycle === 'running');
  await electron.answerOpenDialog([folder]);
  await electron.answerMessageBox('Open Terminal');
  await electron.answerMenu('Terminal');
  await page.press('Control+j');
  await page.click({ role: 'button', name: 'Open…' });
  await page.click({ role: 'button', name: 'Choose a folder' });
  const view = await pageAt('terminal-view');
  const shows = (wanted: string) =>
    view.evaluate(async text => {
      const rows = document.querySelector('.xterm-rows');
      while (!rows?.textContent?.includes(text)) await new Promise(requestAnimationFrame);
    }, wanted);
  await shows('#');
  const drawn: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await view.type(`clear; cat big; echo drawn$((${round}))`);
    const started = performance.now();
    await view.press('Enter');
    await shows(`drawn${round}`);
    drawn.push(performance.now() - started);
  }
  return [{ name: '100 MB of output in a terminal, beside cat alone', ratio: median(drawn) / median(alone), aim: 1.5 }];
}
