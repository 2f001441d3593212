import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { openLayoutsSite } from '../stand-ins/sites/layouts.ts';
import { assistant, refBeside, refIn } from './testing/browserActions.ts';
import { setUpDesk } from './testing/desk.ts';
import { signIn } from './testing/person.ts';

const site = await openLayoutsSite();
after(() => site.close());

const HOSTS = ['layouts.example.com', 'around.example.org', 'inner.example.net'];

/** What is done to an element by its name in the outline, and what the page then got. */
type Step = [tool: string, name: string, args: object, got: string | null, says?: RegExp];
const PAGES: Readonly<Record<string, readonly Step[]>> = {
  mail: [
    ['click', 'Sender 37 Subject 37 ☆', {}, 'opened 37'],
    ['click', 'Choose 38', {}, 'chose 38'],
    ['click', '☆ Star 39', {}, 'starred 39'],
    ['click', 'Older messages', {}, 'went #older'],
  ],
  shop: [
    ['click', 'Yearly', {}, 'chose Yearly'],
    ['click', 'Pay now', {}, null, /payment/],
    ['click', 'the card', { x: 126, y: 106 }, null, /payment/],
    ['click', 'Invoice 7', {}, 'invoice opened'],
    ['click', 'From this computer', {}, null, /upload/],
    ['click', 'Drop photos here', {}, null, /upload/],
    ['type', 'Colour', { text: 'Red' }, 'colour Red'],
    ['click', 'Monthly 4 a month', {}, 'chose Monthly'],
    ['click', '+', {}, 'amount 2'],
    ['click', 'Gift wrap', {}, 'gift wrap true'],
    ['click', 'Rename', {}, 'menu Rename'],
    ['click', 'Fruit', {}, 'tree Fruit'],
    ['type', 'Search goods', { text: 'Chair' }, 'goods Chair'],
    ['click', 'Heath Players', {}, 'seller'],
    ['click', 'our terms', {}, 'went #terms'],
  ],
  write: [
    ['type', 'Town', { text: 'Br', slowly: true }, null],
    ['click', 'Bremen', {}, 'town Bremen'],
    ['type', 'Reply', { text: 'Hi,\nAnn', slowly: true }, null],
    ['type', 'Letter', { text: ' More.' }, 'letter Dear Ann, thank you. More.', /added/],
    ['click', 'First editor', {}, null],
    ['type', 'First code', { text: 'A\nB' }, 'first one twoA B'],
    ['click', 'Second code', {}, null],
    ['type', 'Second code', { text: 'C' }, 'second threeC'],
    ['type', 'Notes', { text: 'Anew' }, 'notes Anew', /replaced/],
    ['type', 'Question 30', { text: 'Yes' }, 'question 30 Yes'],
  ],
  layers: [
    ['hover', 'Products', {}, null],
    ['click', 'Below', {}, 'below'],
    ['click', 'Toppings', {}, 'toppings'],
    ['click', 'Bremen', {}, 'Bremen'],
    ['click', 'Later', {}, null, /disabled/],
    ['click', 'Renewed', {}, null, /Nothing tells/],
    ['click', 'a link in it goes on in the second one', {}, 'went #broken'],
    ['click', 'Far', {}, null, /First column.* lies over it/],
    ['click', 'Country 150', {}, 'country 150'],
    ['click', 'Within', {}, 'within'],
  ],
  checkout: [
    ['click', 'Go on', { doubleClick: true }, 'went on', /Clicked once/],
    ['click', 'the sign', { x: 10, y: 135 }, null, /payment/],
    ['click', 'the picture', { x: 10, y: 175 }, null, /payment/],
    ['click', 'the frame', { x: 20, y: 380 }, null, /payment/],
    ['click', 'the flowers', { x: 345, y: 12 }, 'flowers'],
    ['click', 'Voucher', {}, null],
    ['press_key', 'what was copied', { key: 'Control+v' }, null, /is theirs alone/],
    ['click', 'Voucher', { button: 'middle' }, null, /is theirs alone/],
    ['press_key', 'to the button', { key: 'Tab' }, null],
    ['press_key', 'the button', { key: 'Shift+Enter' }, null, /payment/],
    ['press_key', 'past the picture', { key: 'Tab' }, null],
    ['press_key', 'to what listens by itself', { key: 'Tab' }, null],
    ['press_key', 'what listens by itself', { key: 'Enter' }, null, /payment/],
    ['type', 'Comment', { text: 'Hi' }, null],
    ['press_key', 'a new line', { key: 'Shift+Enter' }, null],
    ['press_key', 'the comment', { key: 'Control+Enter' }, null, /publish/],
    ['type', 'Message Ann', { text: 'Hi' }, null],
    ['press_key', 'the message', { key: 'Enter' }, null, /publish/],
    ['type', 'Amount', { text: '50' }, null],
    ['press_key', 'the amount', { key: 'Enter' }, null, /payment/],
    ['click', 'Details', {}, null, /Buy now.* lies over it/],
    ['click', 'Help', {}, 'asked for help'],
    ['click', 'More about it', {}, 'read more'],
  ],
};

test('the assistant works in pages as people do, and presses nothing but what it means', async () => {
  await using desk = await setUpDesk();
  await using running = await desk.start({ sites: Object.fromEntries(HOSTS.map(host => [host, site.port])) });
  await signIn(running.page, desk.core.people.user);
  const runId = 'run_of_hands';
  const act = assistant(desk.core, runId);
  for (const [name, steps] of Object.entries(PAGES)) {
    await act(['navigate', { url: `http://layouts.example.com/${name}` }]);
    const page = await running.pageAt(`layouts.example.com/${name}`);
    const taken = () => page.evaluate(() => [...new Set((globalThis as unknown as { got: string[] }).got.splice(0))]);
    for (const [tool, element, args, got, says = /done/] of steps) {
      const [seen] = await act(['snapshot']);
      if (element === 'Notes') assert.match(String(seen!['text']), /\\nLine 60 of what was written long ago"/);
      const [answer] = await act([
        tool,
        'x' in args || 'key' in args ? args : { element, ref: refIn(seen!, element), ...args },
      ]);
      assert.match(JSON.stringify(answer), says, element);
      assert.deepEqual(await taken(), got === null ? [] : [got], element);
    }
    // Two buttons there change places all the time: the press may fail, but never lands on the other.
    for (let turn = 0; name === 'layers' && turn < 6; turn++) {
      const [seen] = await act(['snapshot']);
      const [answer] = await act(['click', { element: 'Keep', ref: refIn(seen!, 'Keep') }]);
      // One that was let go of when the other had come there says that nothing tells of it.
      const isSure = answer!['outcome'] === 'done' && answer!['message'] === undefined;
      assert.deepEqual(await taken(), isSure ? ['keep'] : [], JSON.stringify(answer));
    }
    if (name === 'shop') {
      const [seen] = await act(['snapshot']);
      const press = ['click', { element: 'a picture', ref: refIn(seen!, 'From this computer') }, 'upload'] as const;
      const [answer] = await assistant(desk.core, runId)([...press]);
      assert.match(String(answer!['message']), /Only the user chooses files/);
    }
    if (name !== 'write') continue;
    const [seen] = await act(['snapshot']);
    const type = (element: string, text: string) =>
      assistant(desk.core, runId)(['type', { element, text, slowly: true, ref: refIn(seen!, element) }]);
    await Promise.all([type('Notes', 'Both'), type('Question 30', 'At once')]);
    const got = await taken();
    for (const whole of ['notes Both', 'question 30 At once']) assert.ok(got.includes(whole), got.join());
  }
});

test('it presses what it has read, and what the person agreed to, though the page fills its rows anew', async () => {
  await using desk = await setUpDesk();
  await using running = await desk.start({ sites: { 'layouts.example.com': site.port } });
  await signIn(running.page, desk.core.people.user);
  const act = assistant(desk.core);
  const open = async (name: string) => {
    await act(['navigate', { url: `http://layouts.example.com/${name}` }]);
    return running.pageAt(`layouts.example.com/${name}`);
  };
  type Row = [row: string, name: string];
  type Then = [what: string, ...given: unknown[]];
  /** What happens in the page after it was read, what is pressed then, and what came of it. */
  async function presses(
    name: string,
    cases: readonly [then: Then, Row, category: string | null, got: string | null][],
  ) {
    for (const [then, [row, element], category, got] of cases) {
      const page = await open(name);
      const [seen] = await act(['snapshot']);
      const press = ['click', { element, ref: refBeside(seen!, row, element) }] as const;
      // The page goes on while the person is asked.
      if (category) assert.equal((await act([...press]))[0]!['category'], category, then.join());
      await page.evaluate(
        ([name, ...given]) =>
          (globalThis as unknown as Record<string, (...given: unknown[]) => void>)[name]?.(...given),
        then,
      );
      const [answer] = await act(category ? [...press, category] : [...press]);
      const taken = await page.evaluate(() => (globalThis as unknown as { got: string[] }).got);
      assert.deepEqual(taken, got === null ? [] : [got], `${then} ${JSON.stringify(answer)}`);
      if (got === null) assert.match(String(answer!['message']), /^Not done/, then.join());
    }
  }
  await presses('bills', [
    [['ticks'], ['Baker', 'Pay'], 'payment', 'paid Baker'],
    [['comes', 'Solicitor', 950], ['Baker', 'Pay'], 'payment', 'paid Baker'],
    [['comes', 'Baker', 950], ['Baker', 'Pay'], 'payment', null],
    [['offers', 'Ferry for two, 82 €'], ['Ferry', 'Buy'], 'payment', 'bought Ferry for two, 82 €'],
    [['offers', 'Flight for two, 800 €'], ['Ferry', 'Buy'], 'payment', null],
    [['transfers', 'To Ann', '41 €'], ['To Ann', 'Transfer'], 'payment', 'transferred 41 €'],
    [['transfers', 'To Ann', '950 €'], ['To Ann', 'Transfer'], 'payment', null],
    [['transfers', 'To Bob', '40 €'], ['To Ann', 'Transfer'], 'payment', null],
    [['refers', 'August'], ['To Ann', 'Transfer'], 'payment', null],
    [['scrolls', 2000], ['Invoice 3', 'Open'], null, null],
    [['scrolls', 0], ['Invoice 3', 'Open'], null, 'opened 3'],
  ]);
  await presses('inbox', [
    [['nothing'], ['Tax office', 'Archive'], null, 'archive Your notice'],
    [['nothing'], ['Tax office', 'Mute'], null, 'mute Your notice'],
    [['comes', 'Shop', 'Your order'], ['Tax office', 'Delete'], null, 'delete Your notice'],
    [['comes', 'Shop', 'Your order'], ['Tax office', 'Tax office Your notice'], null, 'open Your notice'],
    [['comes', 'Ann', 'Another one'], ['Ann', 'Snooze'], null, 'snooze Lunch tomorrow?'],
  ]);

  // Who was asked before the press came here agreed to what was read.
  for (const [sum, got] of [
    ['41 €', ['transferred 41 €']],
    ['950 €', []],
  ] as const) {
    const page = await open('bills');
    const [seen] = await act(['snapshot']);
    await page.evaluate(
      sum => (globalThis as unknown as { transfers(...to: string[]): void }).transfers('To Ann', sum),
      sum,
    );
    const next = assistant(desk.core);
    await next(['click', { element: 'Transfer', ref: refIn(seen!, 'Transfer') }, 'payment']);
    assert.deepEqual(await page.evaluate(() => (globalThis as unknown as { got: string[] }).got), got, sum);
  }
  await open('bills');
  const [seen] = await act(['snapshot']);
  assert.match(String(seen!['text']), /"Note" \[ref=e\d+\]: " kept as it is {2}"/);
  const [cleared] = await act(['click', { element: 'Clear', ref: refIn(seen!, 'Clear') }]);
  assert.match(String(cleared!['message']), /asked "Clear all bills\?"\. It was answered with No/);
});
