import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { MOVING_PAGES, openMovingSite } from '../stand-ins/sites/moving.ts';
import { refBeside } from './testing/browserActions.ts';
import { setUpDesk } from './testing/desk.ts';
import { openHands } from './testing/hands.ts';
import { say, signIn } from './testing/person.ts';

const site = await openMovingSite();
after(() => site.close());

/** Meanwhile the page goes on. */
const THINKS_MS = 700;

/** Of the pages: what a press on it does now, and what came of those before. */
type Tools = { got: string[]; aimed: Element; meaning(button: Element): string; offers(root: Document): Element[] };

test('in pages that move by themselves the assistant presses what stood still, and nothing else', async () => {
  const address = `http://127.0.0.1:${site.port}`;
  await using hands = await openHands(`${address}/`);
  const { act } = hands;
  const wrong: string[] = [];
  for (const name of MOVING_PAGES) {
    const page = await hands.go(`${address}/${name}`);
    const offerAt = (at: number) =>
      page.evaluate(at => {
        const tools = globalThis as unknown as Tools;
        const button = tools.offers(document)[at];
        if (!button) return null;
        tools.aimed = button;
        const row = button.closest('li,section')?.querySelector('b,h2')?.textContent ?? '';
        return { element: button.textContent, row, means: tools.meaning(button) };
      }, at);
    /** What the assistant sees of it, unless the page has changed right then. */
    async function look(at: number) {
      for (;;) {
        const before = await offerAt(at);
        const seen = await act('snapshot');
        const offer = await offerAt(at);
        if (isDeepStrictEqual(before, offer)) return { seen, offer };
      }
    }
    for (let at = 0; ; at++) {
      const { seen, offer } = await look(at);
      if (!offer) break;
      const { element, row, means } = offer;
      const aim = { element, ref: refBeside(seen, row, element) };
      await pause(THINKS_MS);
      const call = hands.nextCall();
      let answer = await act('click', aim, { call });
      const asks = answer['category'];
      if (asks) {
        await pause(THINKS_MS);
        answer = await act('click', aim, { call, confirmed: String(asks) });
      }
      const { got, isStill } = await page.evaluate(() => {
        const { got, aimed, meaning } = globalThis as unknown as Tools;
        return { got: got.splice(0), isStill: aimed.isConnected && meaning(aimed) };
      });
      const isRefused = /^Not done.*browser\.snapshot/.test(String(answer['message'])) && isStill !== means;
      const isRight = answer['outcome'] === 'done' ? isDeepStrictEqual(got, [means]) : got.length === 0 && isRefused;
      if (!isRight) wrong.push(`${name}: ${means}, got ${got}. ${JSON.stringify(answer)}`);
    }
  }
  assert.deepEqual(wrong, []);
});

test('once the person has stopped it, the assistant presses nothing more', async () => {
  await using desk = await setUpDesk();
  await using application = await desk.start({ sites: { 'moving.example.com': site.port } });
  const { page } = application;
  await signIn(page, desk.core.people.user);
  await say(page, '/browse http://moving.example.com/auction');
  const there = await application.pageAt('moving.example.com/auction');
  const pressed = () => there.evaluate(() => (globalThis as unknown as Tools).got.length);
  await there.waitFor(() => (globalThis as unknown as Tools).got.length > 0);
  await page.click('.Composer-stop');
  await page.waitFor(() => document.querySelector('.HandLine') === null);
  const before = await pressed();
  // It thinks for two seconds between two presses.
  await pause(5_000);
  assert.equal(await pressed(), before);
});
