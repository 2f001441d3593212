/**
 * How long 100 MB of output take to reach a terminal, beside what the same takes where nobody looks; and how soon a pressed
 * key is seen there while a program draws or prints without end.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setUpDesk } from '../../journeys/testing/desk.ts';
import type { Page } from '../../journeys/testing/page.ts';
import { openShell, signIn } from '../../journeys/testing/person.ts';
import type { BenchResult } from '../bench.ts';
import { median, workTime } from '../timing.ts';

const MB = 1_000_000;
const ROUNDS = 9;
const FRAME_MS = 1000 / 60;
const KEYS = 'abcdefghijklmnopqrstu';
const LINE = 'A line such as builds and logs print. '.repeat(2);

/** Shows without end what was typed, with `$1` before it and `$2` after it, and looks for keys after a hundred times. */
const FLOOD = `show() { printf -v block "$1:$typed$2%.0s" {1..100}; }
stty -echo -icanon
typed='>'
show "$@"
while :; do
  while read -t 0; do
    IFS= read -rsn1 key
    [ "$key" = . ] && exit
    typed+=$key
    show "$@"
  done
  printf %s "$block"
done
`;

/** How many display frames after it was pressed a key is painted, in the median. */
async function framesUntilSeen(view: Page): Promise<number> {
  const frames: number[] = [];
  for (const [at, key] of [...KEYS].entries()) {
    await view.evaluate(
      wanted => {
        const rows = document.querySelector('.xterm-rows')!;
        const painted = new Promise(resolve => {
          let pressed = 0;
          addEventListener('keydown', ({ timeStamp }) => (pressed = timeStamp), { capture: true, once: true });
          const { port1, port2 } = new MessageChannel();
          port1.onmessage = () => resolve(performance.now() - pressed);
          const watcher = new MutationObserver(() => {
            if (!rows.textContent?.includes(wanted)) return;
            watcher.disconnect();
            // What is posted from the callbacks of a frame comes after its picture.
            port2.postMessage(0);
          });
          watcher.observe(rows, { subtree: true, childList: true, characterData: true });
        });
        Object.assign(window, { painted });
      },
      `:>${KEYS.slice(0, at + 1)}`,
    );
    await view.press(key);
    const ms = await view.evaluate(() => (window as unknown as { painted: Promise<number> }).painted);
    frames.push(ms / FRAME_MS);
  }
  return median(frames);
}

export async function run(): Promise<BenchResult[]> {
  await using desk = await setUpDesk();
  await using application = await desk.start();
  const folder = join(desk.folder, 'flood');
  mkdirSync(folder);
  writeFileSync(join(folder, 'big'), `${LINE}\n`.repeat(Math.ceil((100 * MB) / (LINE.length + 1))));
  writeFileSync(join(folder, 'flood.sh'), FLOOD);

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

  const inFlood = async (before: string, after: string) => {
    await view.type(`clear; bash flood.sh '${before}' '${after}'; clear; echo over$((1))`);
    await view.press('Enter');
    await shows(':>');
    const frames = await framesUntilSeen(view);
    await view.press('.');
    await shows('over1');
    return frames;
  };
  const drawing = await inFlood(`\\e[1;1H${LINE}\\e[20;1H`, '');
  const printing = await inFlood(LINE, String.raw`\r\n`);
  return [
    { name: '100 MB of output in a terminal, beside cat alone', ratio: median(ratios), aim: 1.5 },
    { name: 'frames until a key is seen while a program redraws without end', ratio: drawing, aim: 2 },
    { name: 'frames until a key is seen while a program prints lines without end', ratio: printing, aim: 2 },
  ];
}
