/** How long after it left Core a piece of an answer can be seen, and whether that grows with the answer. */
import { setTimeout as pause } from 'node:timers/promises';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { setUpDesk } from '../../journeys/testing/desk.ts';
import type { Page } from '../../journeys/testing/page.ts';
import { say, signIn } from '../../journeys/testing/person.ts';
import type { LocalCore } from '../../stand-ins/core/localCore.ts';
import { LONG_ANSWER_CHARACTERS } from '../../stand-ins/core/runs/answerScripts.ts';
import { opening } from '../../stand-ins/core/runs/script.ts';
import type { BenchResult } from '../bench.ts';
import { median } from '../timing.ts';

const PIECES = 120;
const WARM_UP = 30;

const sentence = 'A piece of the answer comes in, and is read while the next one is on its way. ';
const chapter = `

### Another part

- a first point
- a second one with \`code\`

| a | b |
|---|--:|
| c | 1 |

\`\`\`ts
const one = 1;
\`\`\`

${sentence.repeat(8)}

`;
declare const marks: { at: number; time: number }[];

/** Notes when the text that ends with a mark is in the picture, on the clock of this computer. */
const watchMarks = (page: Page) =>
  page.evaluate(() => {
    Object.assign(window, { marks: [] });
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = ({ data: at }) => marks.push({ at, time: performance.timeOrigin + performance.now() });
    let newest = -1;
    new MutationObserver(() => {
      let end: Node | undefined | null = [...document.querySelectorAll('.Markdown')].at(-1);
      while (end?.lastChild) end = end.lastChild;
      const at = Number(/#(\d+)\s*$/.exec(end?.textContent ?? '')?.[1] ?? -1);
      if (at <= newest) return;
      newest = at;
      // What is posted from the callbacks of a frame comes after its picture.
      requestAnimationFrame(() => port2.postMessage(at));
    }).observe(document.body, { subtree: true, childList: true, characterData: true });
  });

const frameLength = (page: Page) =>
  page.evaluate(async () => {
    const times: number[] = [];
    while (times.length < 60) times.push(await new Promise(requestAnimationFrame));
    return (times.at(-1)! - times[0]!) / (times.length - 1);
  });

/** An answer that already has so many characters, and goes on piece by piece. */
async function begin(core: LocalCore, page: Page, characters: number) {
  await signIn(page, core.people.user);
  await watchMarks(page);
  const chapters = Math.ceil(characters / chapter.length);
  core.runs.pace(0);
  core.runs.playNext(function* (turn) {
    yield* opening(turn);
    for (let at = 0; at < chapters; at++) yield { text: chapter, kind: 'answer', ends: false };
    for (let at = 0; at < PIECES; at++) yield { text: `${sentence}#${at} `, kind: 'answer', ends: false };
  });
  await say(page, 'Write an answer');
  const { path } = await core.requestTo(runRoutes.stream);
  const runId = /runs\/([^/]+)/.exec(path)![1]!;
  const left: number[] = [];
  const next = () => core.runs.play(runId, 1);
  for (let step = 0; step < 3 + chapters; step++) {
    next();
    await pause(20);
  }
  return {
    next() {
      left.push(performance.timeOrigin + performance.now());
      next();
    },
    /** How long a piece takes in the median. One may come into the same picture as the next. */
    async wait(): Promise<number> {
      const painted = await page.waitFor(last => (marks.at(-1)?.at === last ? marks : null), PIECES - 1);
      const waits = left.map((time, piece) => painted.find(({ at }) => at >= piece)!.time - time);
      return median(waits.slice(WARM_UP));
    },
  };
}

export async function run(): Promise<BenchResult[]> {
  await using desk = await setUpDesk();
  await using otherDesk = await setUpDesk();
  await using application = await desk.start();
  await using other = await otherDesk.start();
  const frame = await frameLength(application.page);
  const short = await begin(desk.core, application.page, 0);
  const long = await begin(otherDesk.core, other.page, LONG_ANSWER_CHARACTERS);
  // In turn, and at no fixed place between two pictures.
  for (let piece = 0; piece < PIECES; piece++) {
    for (const { next } of [short, long]) {
      next();
      await pause(30 + Math.random() * 20);
    }
  }
  const [ofShort, ofLong] = [await short.wait(), await long.wait()];
  return [
    { name: 'display frames until what leaves Core is painted', ratio: ofShort / frame, aim: 2 },
    { name: 'the same after 100,000 characters / at the beginning', ratio: ofLong / ofShort, aim: 1.5 },
  ];
}
