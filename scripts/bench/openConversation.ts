/** Whether a long conversation opens as quickly as a short one. */
import { setUpDesk } from '../../journeys/testing/desk.ts';
import type { Page } from '../../journeys/testing/page.ts';
import { signIn } from '../../journeys/testing/person.ts';
import type { BenchResult } from '../bench.ts';
import { median } from '../timing.ts';

const ROUNDS = 15;
const WARM_UP = 3;
const EXCHANGES = { short: 25, long: 1_000 };

/** From the click to the picture with the newest messages. */
const open = (page: Page, conversationId: string): Promise<number> =>
  page.evaluate(async id => {
    const begun = performance.now();
    document.querySelector<HTMLElement>(`[data-conversation="${id}"]`)!.click();
    do await new Promise(requestAnimationFrame);
    while (!document.querySelector('[data-placed] article'));
    return performance.now() - begun;
  }, conversationId);

export async function run(): Promise<BenchResult[]> {
  await using desk = await setUpDesk();
  const { conversations, people } = desk.core;
  const [known] = conversations.of(people.user.userId);
  const make = (length: keyof typeof EXCHANGES, round: number) => {
    const madeUp = EXCHANGES[length];
    const conversationId = `conversation-${length}-${round + WARM_UP}`;
    const updatedAt = new Date().toISOString();
    conversations.put({ ...known!, conversationId, updatedAt, madeUp, messageCount: madeUp * 2 });
    return conversationId;
  };
  // Each is opened once: the window keeps what it has shown.
  const pairs = Array.from({ length: WARM_UP + ROUNDS }, (_, at) => ({
    short: make('short', at),
    long: make('long', at),
  }));

  await using application = await desk.start();
  const { page } = application;
  await signIn(page, people.user);
  await page.waitFor(id => document.querySelector(`[data-conversation="${id}"]`) !== null, pairs[0]!.short);
  const ratios: number[] = [];
  for (const { short, long } of pairs) {
    const ofShort = await open(page, short);
    const ofLong = await open(page, long);
    ratios.push(ofLong / ofShort);
  }
  return [
    {
      name: 'open a conversation of 2,000 messages / one of 50',
      ratio: median(ratios.slice(WARM_UP)),
      aim: 1.5,
    },
  ];
}
