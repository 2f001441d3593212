import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import type { JsonRecord } from '../shared/reading/read.ts';
import { openLayoutsSite } from '../stand-ins/sites/layouts.ts';
import { refIn } from './testing/browserActions.ts';
import { openHands } from './testing/hands.ts';

const site = await openLayoutsSite();
after(() => site.close());

/** Of the page: its own functions, which its cases use, too. */
type Tools = { got: number; show(html: string): void };

/** The ref of `Name`, or of `words of its row/Name`. */
function aim({ text }: JsonRecord, target: string) {
  const [name = '', row = ''] = target.split('/').reverse();
  const outline = String(text);
  const from = outline.slice(Math.max(0, outline.lastIndexOf('- listitem', outline.indexOf(row))));
  return { element: name, ref: refIn({ text: from }, name) };
}

test('the assistant presses what it has read, and a yes is for what the person was asked about', async () => {
  await using hands = await openHands(`http://127.0.0.1:${site.port}/same`);
  const { page, act } = hands;
  const cases = await page.evaluate(() =>
    [...document.querySelectorAll('template')].map(one => ({
      ...Object.fromEntries([...one.attributes].map(({ name, value }) => [name, value])),
      html: one.hasAttribute('chat') ? document.querySelector('#chat')!.innerHTML : one.innerHTML,
    })),
  );
  const show = (html: string) => page.evaluate(html => (globalThis as unknown as Tools).show(html), html);
  const got = () => page.evaluate(() => (globalThis as unknown as Tools).got);
  const happens = (what: string) => page.protocol('Runtime.evaluate', { expression: `{ ${what} }` });
  const wrong: string[] = [];
  const expect = (what: string, found: unknown, wanted: unknown, answer: JsonRecord) => {
    if (found !== wanted) wrong.push(`${what}: ${found}, not ${wanted}. ${JSON.stringify(answer)}`);
  };
  const isRefused = ({ outcome, message }: JsonRecord) => outcome === 'failed' && /^Not done/.test(String(message));

  for (const { title: what = '', press, then = '', other, asks, got: times, free, bound, html } of cases as Record<
    string,
    string
  >[]) {
    if (press === undefined) continue;
    const isSame = other === undefined;
    // Asked here, or by the Runner before the call came.
    for (const isHere of asks ? [true, false] : [true]) {
      await show(html!);
      const seen = await act('snapshot');
      if (free !== undefined || bound !== undefined) {
        for (const [line, ref] of String(seen['text']).matchAll(/.*ref=(e\d+).*/g)) {
          const answer = await act('click', { element: 'it', ref });
          expect(line, answer['outcome'], bound === undefined ? 'done' : 'confirmation_required', answer);
        }
        continue;
      }
      const steps = press.split(', ');
      const last = aim(seen, steps.pop()!);
      for (const step of steps) {
        const [target = '', text] = step.split('=');
        await (text ? act('type', { ...aim(seen, target), text }) : act('click', aim(seen, target)));
      }
      const call = hands.nextCall();
      if (asks && isHere) expect(what, (await act('click', last, { call }))['category'], asks, {});
      await happens(then);
      const answer = await act('click', last, asks ? { call, confirmed: asks } : {});
      const name = `${what}${asks ? `, asked ${isHere ? 'here' : 'before'}` : ''}`;
      expect(name, await got(), times ? Number(times) : isSame ? 1 : 0, answer);
      expect(name, isSame ? answer['outcome'] === 'done' : isRefused(answer), true, answer);
    }
  }
  assert.deepEqual(wrong, []);
});
