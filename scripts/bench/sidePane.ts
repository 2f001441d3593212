/** Whether the pane opens and closes beside a long conversation without a wait. */
import { setUpDesk } from '../../journeys/testing/desk.ts';
import type { Page } from '../../journeys/testing/page.ts';
import { signIn } from '../../journeys/testing/person.ts';
import type { BenchResult } from '../bench.ts';
import { median } from '../timing.ts';

const ROUNDS = 15;
const WARM_UP = 3;
const EXCHANGES = 1_000;

declare const veskbrell: { on(channel: string, listener: () => void): void };
declare const toggles: number[];

/** Measures from the command of the menu to the picture that shows what it did. */
const watchToggles = (page: Page) =>
  page.evaluate(() => {
    Object.assign(window, { toggles: [] });
    veskbrell.on('app:menuCommand', () => {
      const begun = performance.now();
      const { port1, port2 } = new MessageChannel();
      const before = document.querySelector('.PaneBar') !== null;
      port1.onmessage = () => {
        if ((document.querySelector('.PaneBar') !== null) === before) look();
        else toggles.push(performance.now() - begun);
      };
      // What is posted from the callbacks of a frame comes after its picture.
      const look = () => requestAnimationFrame(() => port2.postMessage(0));
      look();
    });
  });

const frameLength = (page: Page) =>
  page.evaluate(async () => {
    const times: number[] = [];
    while (times.length < 60) times.push(await new Promise(requestAnimationFrame));
    return (times.at(-1)! - times[0]!) / (times.length - 1);
  });

export async function run(): Promise<BenchResult[]> {
  await using desk = await setUpDesk();
  const { conversations, people } = desk.core;
  const [known] = conversations.of(people.user.userId);
  const conversationId = 'conversation-beside-1';
  const updatedAt = new Date().toISOString();
  conversations.put({ ...known!, conversationId, updatedAt, madeUp: EXCHANGES, messageCount: EXCHANGES * 2 });

  await using application = await desk.start();
  const { page, electron } = application;
  await signIn(page, people.user);
  await page.click(`[data-conversation="${conversationId}"]`);
  await page.waitFor(() => document.querySelector('[data-placed] article') !== null);
  const frame = await frameLength(page);
  await watchToggles(page);
  const waits: number[] = [];
  for (let round = 0; round < 2 * (WARM_UP + ROUNDS); round++) {
    await electron.clickApplicationMenu('Toggle Side Pane');
    waits.push(await page.waitFor(at => toggles[at], round));
  }
  const framesOf = (rest: number) => median(waits.filter((_, at) => at % 2 === rest).slice(WARM_UP)) / frame;
  return [
    { name: 'display frames until the pane is open beside 2,000 messages', ratio: framesOf(0), aim: 3 },
    { name: 'display frames until it is closed again', ratio: framesOf(1), aim: 3 },
  ];
}
