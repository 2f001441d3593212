import assert from 'node:assert/strict';
import { test } from 'node:test';
import { HOSTILE_DRAWINGS, HOSTILE_WORDS } from '../core-adapter/ui-components/testing/hostileMarkup.ts';
import { runRoutes } from '../core-contracts/run-stream/routes.ts';
import { UI_COMPONENT_STEP_ID, UI_COMPONENT_VERSION } from '../core-contracts/ui-components/values.ts';
import type { JsonRecord } from '../shared/reading/read.ts';
import { until } from '../shared/testing/until.ts';
import { componentsWith } from '../stand-ins/core/components/componentScript.ts';
import { widgetOf } from '../stand-ins/core/components/widgetScript.ts';
import { opening, step, write } from '../stand-ins/core/runs/script.ts';
import { setUpDesk } from './testing/desk.ts';
import type { Page } from './testing/page.ts';
import { isIn, say, signIn, wholeAnswer } from './testing/person.ts';
import { openQuickChats } from './testing/quickChats.ts';

test('what stands in an answer can be used, and stays as it was left', async () => {
  await using desk = await setUpDesk();
  const { core } = desk;
  const before = await desk.start();
  await signIn(before.page, core.people.user);
  await say(before.page, '/components calc checklist');
  await wholeAnswer(before.page);
  await before.page.waitForText('910.00 EUR');
  await before.page.click({ role: 'button', name: 'More: People' });
  await before.page.waitForText('1365.00 EUR');
  await before.page.click('.Lists-item input');
  await before.page.waitForText('1 of 5 done');
  await before.close();

  await using after = await desk.start();
  const { page } = after;
  await page.waitForText('1365.00 EUR');
  await page.waitForText('1 of 5 done');
  const written = core.requests(runRoutes.uiComponentState).filter(({ method }) => method === 'PUT');
  assert.equal(written.length, 1, 'a tick goes to Core once');
  // The button of the calculator sends its figures as the next message.
  await page.click({ role: 'button', name: 'Plan it like this' });
  await page.waitForText('Plan it for 3 people and 7 days, for 1365.00 EUR at most.');
  await wholeAnswer(page);

  await say(page, '/components chart table');
  await wholeAnswer(page);
  await page.waitFor(() => document.querySelector<HTMLImageElement>('.Chart img')?.naturalWidth);
  await page.click('.DataTable th:nth-child(4) button');
  await page.waitFor(() => document.querySelector('.DataTable td:nth-child(4)')?.textContent === '60.00 EUR');
});

/** Clicks a place in the frame of the widget, whose page nobody outside can look into. */
async function clickInWidget(page: Page, x: number, y: number) {
  const { left, top } = await page.waitFor(() => {
    const frame = document.querySelector('.Component-widget');
    frame?.scrollIntoView();
    return frame?.getBoundingClientRect().toJSON() as { left: number; top: number } | undefined;
  });
  const place = { x: left + x, y: top + y, button: 'left', clickCount: 1 } as const;
  await page.protocol('Input.dispatchMouseEvent', { ...place, type: 'mousePressed' });
  await page.protocol('Input.dispatchMouseEvent', { ...place, type: 'mouseReleased' });
}

test('a widget works in its frame, and what it asks for waits for the person', async () => {
  await using chats = await openQuickChats();
  const { core, page } = chats;
  await say(page, '/components widget');
  await wholeAnswer(page);
  const states = () => core.requests().filter(one => one.path.endsWith('/state') && one.method === 'PUT');
  await until(
    'The widget keeps its state',
    () => states().length > 0,
    () => clickInWidget(page, 60, 110),
  );
  await clickInWidget(page, 200, 110);
  await page.waitForText('The widget wants to send: “What will the weather be like?”');
  await page.click('.Component-asked button');
  await page.waitFor(() =>
    [...document.querySelectorAll('.Question')].some(one =>
      one.textContent?.includes('What will the weather be like?'),
    ),
  );
});

/** Posts what it may not keep, as fast as it can. */
const restlessPage = (_turn: unknown, componentId: string) => `<!doctype html><script>
const about = { protocol: 'vesk-ui-sandbox/1', componentId: ${JSON.stringify(componentId)} };
const state = Array.from({ length: 200_000 }, (_, at) => ({ at, text: 'so many words' }));
const post = () => parent.postMessage({ ...about, type: 'state.save', requestId: 'save', state }, '*');
setInterval(post);
</script>`;

test('a widget that keeps the window busy gives way to its text', async () => {
  await using chats = await openQuickChats();
  const { core, page } = chats;
  core.runs.playNext(componentsWith({ restless: widgetOf(restlessPage) }));
  await say(page, '/components restless');
  await page.waitForText('The widget was stopped, because it kept the window busy.');
  const worked = await page.countWork();
  await page.waitFor(() => document.querySelector('.Component-widget') === null);
  assert.ok((await worked()) < 2_000, 'the window answers again');
  assert.equal(core.requests(runRoutes.uiComponentState).filter(({ method }) => method === 'PUT').length, 0);
});

const eagerPage = () => `<!doctype html><body tabindex="0"><script>
setTimeout(() => document.body.focus(), 700);
</script>`;

test('a widget that takes the focus by itself gets nothing of what the person writes', async () => {
  await using chats = await openQuickChats();
  const { core, page } = chats;
  core.runs.playNext(componentsWith({ eager: widgetOf(eagerPage) }));
  await say(page, '/components eager');
  await isIn(page);
  const taken = page.waitFor(
    () =>
      new Promise(done => addEventListener('blur', () => done(document.activeElement?.matches('.Component-widget')))),
  );
  assert.ok(await taken);
  await page.waitFor(() => document.activeElement?.matches('.Composer-field'));
  await page.type('Mine');
  await page.waitFor(() => document.querySelector<HTMLTextAreaElement>('.Composer-field')?.value === 'Mine');
});

test('a calculator is saved as a tool, which lies on this computer', async () => {
  await using chats = await openQuickChats();
  const { page, electron } = chats;
  await say(page, '/components calc');
  await wholeAnswer(page);
  await electron.answerMessageBox('Use this folder');
  await page.click({ role: 'button', name: 'Save as a tool' });
  await page.waitForText('What it costs.html');
  // It lands on this computer, where Core has said.
  await page.waitForText('Saved to ');
});

test('data that a component only names come from Core, also after a failure', async () => {
  await using chats = await openQuickChats();
  const { core, page } = chats;
  core.steer(runRoutes.uiComponentData, { status: 503, body: {}, times: 1 });
  await say(page, '/components ledger');
  await wholeAnswer(page);
  await page.waitForText('The data can’t be loaded now.');
  await page.click({ role: 'button', name: 'Try again' });
  await page.waitForText('Show all 300 rows');
  await say(page, '/components trend');
  await wholeAnswer(page);
  const names = (month: string) =>
    page.waitFor(
      name => document.querySelector<HTMLImageElement>('.Chart img')?.src.includes(encodeURIComponent(name)),
      month,
    );
  await names('April');
  // In the language of the window.
  await page.press('Control+,');
  await page.click({ role: 'combobox', name: 'Language' });
  await page.click({ role: 'option', name: '中文' });
  await page.click({ role: 'button', name: '返回对话' });
  await names('4月');
});

test('a form without words for its message sends what was entered', async () => {
  await using chats = await openQuickChats();
  const { page } = chats;
  await say(page, '/components survey');
  await wholeAnswer(page);
  await page.click({ role: 'button', name: 'Submit' });
  await page.waitForText('Please fill this in.');
  await page.type('The trams', { role: 'textbox', name: 'What was best? *' });
  await page.press('Enter');
  const sent = 'How was it?\nWhat was best?: The trams\nStars: —\nOnce more: Yes';
  await page.waitFor(
    words => [...document.querySelectorAll('.Question')].some(one => one.textContent?.includes(words)),
    sent,
  );
});

test('markup in an answer and its components is shown, and never does anything', async () => {
  await using chats = await openQuickChats();
  const { core, page } = chats;
  const hostile = HOSTILE_WORDS.join('\n\n');
  const line = (at: number) => HOSTILE_WORDS[at % HOSTILE_WORDS.length]!.replace(/\s+/g, ' ').slice(0, 80).trim();
  const specs: JsonRecord[] = [
    {
      kind: 'table',
      columns: [{ key: 'a', label: line(0), type: 'link' }],
      rows: HOSTILE_WORDS.slice(0, 15).map(a => ({ a })),
    },
    {
      kind: 'checklist',
      progress: 'none',
      persist: false,
      groups: [{ id: 'g', label: line(4), items: HOSTILE_WORDS.map((_, at) => ({ id: `i${at}`, text: line(at) })) }],
    },
    { kind: 'layout', variant: 'callout', items: [{ body: hostile.slice(0, 4_000) }] },
    {
      kind: 'chart',
      vegaLite: { title: line(4), data: { values: [{ a: line(6) }] }, mark: 'bar', encoding: { y: { field: 'a' } } },
    },
    // It makes more points than a page could show.
    {
      kind: 'chart',
      vegaLite: {
        data: { values: [{ a: 1 }] },
        transform: [{ calculate: 'sequence(0, 1e5)', as: 'b' }, { flatten: ['b'] }],
        mark: 'point',
        encoding: { x: { field: 'b' } },
      },
    },
    ...HOSTILE_DRAWINGS.filter(([, left]) => left.startsWith('<')).map(([, left]) => ({
      kind: 'svg',
      svg: `<svg>${left}</svg>`,
    })),
  ];
  core.runs.playNext(function* (turn) {
    yield* opening(turn);
    yield { call: 'open' };
    yield* write(`${hostile}\n\n`);
    for (const [ordinal, spec] of specs.entries()) {
      const componentId = turn.id('ui', ordinal);
      const component = {
        version: UI_COMPONENT_VERSION,
        tier: 'spec',
        component: spec['kind'],
        componentId,
        spec,
        title: line(ordinal),
        fallbackText: hostile.slice(0, 4_000).trim(),
        dataRef: { kind: 'inline' },
      };
      yield step(UI_COMPONENT_STEP_ID, 'component', 'completed', {
        componentId,
        ordinal,
        source: 'chat_answer',
        component,
      });
    }
    yield* write('And that was all.');
    yield { call: { purpose: 'final', toolCalls: 0 } };
  });
  await say(page, 'Show me the tricks');
  await wholeAnswer(page);
  await page.waitFor(() => document.querySelector<HTMLImageElement>('.Chart img')?.naturalWidth);
  await page.waitFor(() => document.querySelector('.Chart .Component-fallback') !== null);
  const found = await page.evaluate(() => {
    const answer = [...document.querySelectorAll('.Reply')].at(-1)!;
    const addresses = [...answer.querySelectorAll('[href], [src]')].map(
      one => one.getAttribute('href') ?? one.getAttribute('src') ?? '',
    );
    return {
      ran: 'ran' in window,
      components: answer.querySelectorAll('.Component').length,
      alive: answer.querySelectorAll('script, style, iframe, object, embed, base, meta, link, video, audio, math')
        .length,
      led: addresses.filter(one => !/^(?:https:\/\/|data:image\/svg)/.test(one)),
    };
  });
  assert.deepEqual(found, { ran: false, components: specs.length, alive: 0, led: [] });
});
