import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { openPages, type ScenePage } from '../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const shown = (page: ScenePage) => page.waitFor(() => document.querySelector('.Transcript-list[data-placed]') !== null);
const resize = (page: ScenePage, width: number, height: number, deviceScaleFactor = 1) =>
  page.protocol('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor, mobile: false });

/** Waits until nothing has moved for some pictures. */
const standsStill = (page: ScenePage) =>
  page.waitFor(async () => {
    const view = document.querySelector('.Transcript-scroller')!;
    const place = () => `${view.scrollTop} ${view.scrollHeight} ${view.clientWidth} ${view.clientHeight}`;
    const before = place();
    for (let picture = 0; picture < 15; picture++) {
      await new Promise(requestAnimationFrame);
      if (place() !== before) return false;
    }
    return true;
  });

test('the lines that one reads stay in sight when the text wraps anew', async () => {
  const page = await pages.open({ scene: 'chat-long-answer', width: 1280 });
  await shown(page);
  const sources = () =>
    page.evaluate(() => {
      const view = document.querySelector('.Transcript-scroller')!.getBoundingClientRect();
      return [...document.querySelectorAll('.Markdown a')]
        .map(link => ({ name: link.textContent!, top: Math.round(link.getBoundingClientRect().top - view.top) }))
        .filter(({ top }) => top > 0 && top < view.height - 20);
    });
  await page.protocol('Input.dispatchMouseEvent', { type: 'mouseWheel', x: 600, y: 300, deltaX: 0, deltaY: -6_000 });
  await standsStill(page);
  const before = await sources();
  await resize(page, 760, 760);
  await standsStill(page);
  const names = (await sources()).map(({ name }) => name);
  assert.ok(names.length > 0 && names.every(name => before.some(one => one.name === name)), `${names}`);
  await resize(page, 1280, 760);
  await standsStill(page);
  assert.deepEqual(await sources(), before);

  // What was pressed there may open beside the chat.
  const pressed = before.at(-1)!;
  const place = await page.evaluate(name => {
    const link = [...document.querySelectorAll('.Markdown a')].find(one => one.textContent === name)!;
    const { right, top } = link.getBoundingClientRect();
    return { x: right + 20, y: top + 8 };
  }, pressed.name);
  await page.pressAt(await page.drawn(), place);
  await resize(page, 760, 760);
  await standsStill(page);
  assert.deepEqual((await sources()).at(-1), pressed);
  await page.close();
});

test('the end stays in sight when the page is shown larger', async () => {
  const page = await pages.open({ scene: 'chat', width: 1100, height: 700 });
  await shown(page);
  for (const zoom of [1.25, 1.5]) {
    await resize(page, Math.round(1100 / zoom), Math.round(700 / zoom), zoom);
    await standsStill(page);
    const distance = await page.evaluate(() => {
      const view = document.querySelector('.Transcript-scroller')!;
      return view.scrollHeight - view.clientHeight - view.scrollTop;
    });
    assert.ok(distance < 2, `${distance} at ${zoom}`);
  }
  await page.close();
});

test('all that is selected and copied from a chat is its text, also what is out of sight', async () => {
  const page = await pages.open({ scene: 'chat-many' });
  await shown(page);
  await page.evaluate(() => {
    addEventListener('copy', () => Object.assign(globalThis, { copied: getSelection()!.toString() }));
  });
  await page.click('.Transcript-row p');
  await page.waitFor(() => document.activeElement?.matches('.Composer-field'));
  await page.press('Control+a');
  await page.press('Control+c');
  const copied = await page.waitFor(() => (globalThis as { copied?: string }).copied);
  const loaded = Array.from({ length: 25 }, (_, at) => [`Question ${976 + at}`, `Answer ${976 + at}`]).flat();
  assert.deepEqual(copied.match(/\w+ \d+/g), loaded);
  assert.match(copied, /^Question 976\s.*words\.\s*$/s);
  await page.close();
});

test('a growing answer stands still while some of it is selected', async () => {
  const page = await pages.open({ scene: 'chat' });
  await shown(page);
  await page.type('/long', '.Composer-field');
  await page.press('Enter');
  await page.waitForText('Chapter 3');
  /** Where a line stands, and how much there is of the answer. */
  const line = () =>
    page.evaluate(() => {
      const view = document.querySelector('.Transcript-scroller')!.getBoundingClientRect();
      const lines = [...document.querySelectorAll<HTMLElement>('.Markdown p')];
      const held =
        lines.find(one => one.dataset['watched']) ??
        lines.findLast(one => one.getBoundingClientRect().bottom < view.bottom - 150)!;
      held.dataset['watched'] = 'true';
      const { left, top } = held.getBoundingClientRect();
      return { x: left + 4, y: top + 12, length: document.querySelector('.Transcript')!.textContent.length };
    });
  const mouse = (type: 'mouseMoved' | 'mousePressed' | 'mouseReleased', x: number, y: number) =>
    page.protocol('Input.dispatchMouseEvent', {
      type,
      x,
      y,
      button: 'left',
      buttons: type === 'mouseReleased' ? 0 : 1,
      clickCount: 1,
    });
  const follows = (from: number) =>
    page.waitFor(from => {
      const { scrollHeight, clientHeight, scrollTop, textContent } = document.querySelector('.Transcript-scroller')!;
      return textContent.length > from + 600 && scrollHeight - clientHeight - scrollTop < 100;
    }, from);
  const clicked = await line();
  await mouse('mousePressed', clicked.x, clicked.y);
  await new Promise(resolve => setTimeout(resolve, 300));
  await mouse('mouseReleased', clicked.x, clicked.y);
  assert.ok(await follows(clicked.length), 'after a mere click');
  await page.evaluate(() => document.querySelector('[data-watched]')?.removeAttribute('data-watched'));
  const { x, y } = await line();
  await mouse('mousePressed', x, y);
  await mouse('mouseMoved', x + 90, y + 26);
  const selected = () => page.evaluate(() => getSelection()!.toString());
  const [held, words] = [await line(), await selected()];
  const grown = (by: number) =>
    page.waitFor(length => document.querySelector('.Transcript')!.textContent.length > length, held.length + by);
  await grown(300);
  await mouse('mouseMoved', x + 90, y + 26);
  await mouse('mouseReleased', x + 90, y + 26);
  await grown(900);
  assert.deepEqual([(await line()).y, await selected()], [held.y, words]);
  assert.notEqual(words, '');

  await page.click('.Transcript-toEnd button');
  assert.ok(await follows((await line()).length));
  await page.close();
});
