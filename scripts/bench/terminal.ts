/**
 * How long 100 MB of output take to reach a terminal, beside what the same takes where nobody looks; and how soon a pressed
 * key is seen there while a program prints without end.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setUpDesk } from '../../journeys/testing/desk.ts';
import { openShell, signIn } from '../../journeys/testing/person.ts';
import type { BenchResult } from '../bench.ts';
import { median, workTime } from '../timing.ts';

const MB = 1_000_000;
const ROUNDS = 9;
const FRAME_MS = 1000 / 60;
const KEYS = 'abcdefghijk';

export async function run(): Promise<BenchResult[]> {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const folder = join(desk.folder, 'flood');
  mkdirSync(folder);
  const line = `${'A line such as builds and logs print. '.repeat(2)}\n`;
  writeFileSync(join(folder, 'big'), line.repeat(Math.ceil((100 * MB) / line.length)));
  // It prints without end in its first row, and what is typed in another one.
  writeFileSync(
    join(folder, 'flood.sh'),
    `block=$(for at in {1..700}; do printf '\\e[1;1H${line.trim()}'; done)
stty -echo -icanon
while :; do
  while read -t 0; do IFS= read -rsn1 key; typed+=$key; done
  printf '%s\\e[20;1H:%s' "$block" "$typed"
done
`,
  );

  await signIn(application.page, desk.core.people.user);
  const view = await openShell(application, folder);
  const shows = (wanted: string) =>
    view.evaluate(async text => {
      const rows = document.querySelector('.xterm-rows');
      while (!rows?.textContent?.includes(text)) await new Promise(requestAnimationFrame);
    }, wanted);
  await shows('#');

  const ratios: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    const alone = workTime(() =>
      spawnSync('script', ['-q', '-c', 'cat big', '/dev/null'], { cwd: folder, stdio: ['ignore', 'ignore', 'ignore'] }),
    );
    await view.type(`clear; cat big; echo drawn$((${round}))`);
    const started = performance.now();
    await view.press('Enter');
    await shows(`drawn${round}`);
    ratios.push((performance.now() - started) / alone);
  }

  await view.type('clear; bash flood.sh');
  await view.press('Enter');
  await shows('A line such as');
  const frames: number[] = [];
  for (const [at, key] of [...KEYS].entries()) {
    await view.evaluate(() => {
      const seenAt = new Promise(resolve =>
        addEventListener('keydown', () => resolve(performance.now()), { capture: true, once: true }),
      );
      Object.assign(window, { seenAt });
    });
    await view.press(key);
    const ms = await view.evaluate(
      async wanted => {
        const pressed = await (window as unknown as { seenAt: Promise<number> }).seenAt;
        const rows = document.querySelector('.xterm-rows');
        while (!rows?.textContent?.includes(wanted)) await new Promise(requestAnimationFrame);
        return performance.now() - pressed;
      },
      `:${KEYS.slice(0, at + 1)}`,
    );
    frames.push(ms / FRAME_MS);
  }
  return [
    { name: '100 MB of output in a terminal, beside cat alone', ratio: median(ratios), aim: 1.5 },
    { name: 'frames until a key is seen in a terminal full of output', ratio: median(frames), aim: 2 },
  ];
}
