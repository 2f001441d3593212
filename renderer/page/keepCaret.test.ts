import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import type { Target } from '../../journeys/testing/page.ts';
import { until } from '../../shared/testing/until.ts';
import { openPages, type ScenePage } from '../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const FIELD = '.Composer-field';
const WORDS = 'Please decide which photos can go';
const hasFocus = (page: ScenePage, selector: string) =>
  page.waitFor(wanted => document.activeElement?.matches(wanted) === true, selector);
const written = (page: ScenePage) => page.evaluate(() => document.querySelector('textarea')!.value);
const button = (name: string): Target => ({ role: 'button', name });
const item = (name: string, role = 'menuitem'): Target => ({ role, name });

/** What is pressed, one after the other, `menu` with the right button; a key ends what that opened, or chooses there. */
type Way = readonly (Target | { key: string } | { menu: Target })[];
const ESCAPE = { key: 'Escape' };

const WAYS: Readonly<Record<string, readonly Way[]>> = {
  'chat-new-model': [
    ['.ModelMenu-trigger', item('Only plan', 'menuitemradio')],
    ['.ModelMenu-trigger', ESCAPE],
    ['.ModelMenu-trigger', '.EmptyChat h2'],
    ['.ModelMenu-trigger', { key: 'ArrowDown' }, { key: 'Enter' }],
    ['.Composer-add', ESCAPE],
    ['.Composer-add', item('Files…')],
    ['.EmptyChat li:nth-child(1) button'],
    [button('Speak')],
    ['.Composer-bar'],
    [button('Show the side pane')],
    [button('New chat')],
  ],
  'chat-files': [
    ['[data-shown] .Reply-actions button'],
    [button('Remove “Letter.doc”')],
    [button('Details'), ESCAPE],
    [button('Details'), button('Report…'), button('Cancel')],
    [button('More for this chat'), item('Pin to the top')],
    ['.ModelMenu-trigger', item('GPT-6 Luna', 'menuitemradio')],
    ['[data-conversation="c1"]', '[data-conversation="c0"]'],
    ['.ConversationRow-more', item('Title', 'textbox'), { key: 'Enter' }],
    [{ menu: '[data-conversation="c1"]' }, item('Title', 'textbox'), { key: 'Enter' }],
    [{ menu: '[data-shown] .Reply-actions button' }],
  ],
};

test('whoever presses something with the mouse writes on in the message', async () => {
  for (const [scene, ways] of Object.entries(WAYS)) {
    const page = await pages.open({ scene, width: 1280 });
    const chosen = () => page.evaluate(() => document.querySelector('.ModelMenu-trigger')!.textContent);
    await page.answer('contextMenu:popup', 'rename');
    await hasFocus(page, FIELD);
    for (const way of ways) {
      const told = `${scene}: ${JSON.stringify(way)}`;
      for (const step of way) {
        if (typeof step === 'object' && 'key' in step) await page.press(step.key);
        else if (typeof step === 'object' && 'menu' in step) await page.click(step.menu, { button: 'right' });
        else await page.click(step);
      }
      await hasFocus(page, FIELD).catch(error => assert.fail(`${told}\n${error}`));
      const { role, name = '' } = Object(way.at(-1)) as { role?: string; name?: string };
      if (role === 'menuitemradio') await until(`${name} is chosen`, async () => (await chosen()).includes(name));
      const before = await chosen();
      await page.type(WORDS);
      assert.equal(await written(page), WORDS, told);
      assert.equal(await chosen(), before, told);
      await page.press('Control+A');
      await page.press('Backspace');
    }
    await page.close();
  }
});

test('what is used in an answer does its work, and then the next key writes in the message', async () => {
  // So wide that the link stands in one line.
  const page = await pages.open({ scene: 'chat', width: 900 });
  await page.click({ role: 'link', name: 'Travelling with pets' }, { button: 'right' });
  await hasFocus(page, FIELD);
  await page.type('/components calc', FIELD);
  // By the mouse, and so by a button that can do nothing any more.
  await page.click('.Composer-send');
  const setTo = (selector: string) =>
    page.evaluate(wanted => document.querySelector<HTMLInputElement>(wanted)?.value, selector);
  await page.waitFor(() => document.querySelector('[type=range]') !== null);
  const before = await setTo('[type=range]');
  for (const way of [['[type=range]'], ['.Controls-line .Switch'], ['.Controls-line .Select', '[role=option]']]) {
    for (const step of way) await page.click(step);
    await hasFocus(page, FIELD);
  }
  assert.notEqual(await setTo('[type=range]'), before);
  assert.equal(await page.evaluate(() => document.querySelector('.Switch')!.ariaChecked), 'true');
  await page.close();
});

test('whoever sends what they wrote in an answer goes on in the message', async () => {
  const page = await pages.open({ scene: 'chat', width: 1280 });
  await page.type('/components form', FIELD);
  await page.press('Enter');
  await page.waitFor(() => [...document.querySelectorAll('.Reply')].at(-1)!.querySelector('.Reply-actions') !== null);
  const fields = await page.evaluate(
    () => document.querySelectorAll('form.Controls input:not([type=checkbox])').length,
  );
  assert.ok(fields > 0);
  await page.type('Porto', 'form.Controls input');
  await page.click('form.Controls [type=submit]');
  await hasFocus(page, FIELD);
  await page.close();
});

test('words that can be pressed are selected like others, and pasted into the message', async () => {
  const page = await pages.open({ scene: 'chat', width: 1280 });
  await page.type('/components checklist', FIELD);
  await page.click('.Composer-send');
  // Brings it into sight, and the pointer there.
  await page.click('.Lists-text');
  await page.waitFor(() => document.querySelector<HTMLInputElement>('.Lists-item input')?.checked);
  await hasFocus(page, FIELD);
  // Its end still moves what stands there.
  await page.waitFor(() => [...document.querySelectorAll('.Reply')].at(-1)!.querySelector('.Reply-actions') !== null);
  await page.drawn();
  const { x, y } = await page.evaluate(() => {
    const { x, y } = document.querySelector('.Lists-text')!.getBoundingClientRect();
    return { x, y };
  });
  const mouse = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', by: number) =>
    page.protocol('Input.dispatchMouseEvent', { type, x: x + by, y: y + 8, button: 'left', buttons: 1, clickCount: 1 });
  await mouse('mousePressed', 2);
  await mouse('mouseMoved', 60);
  await mouse('mouseReleased', 60);
  const selected = await page.evaluate(() => getSelection()!.toString());
  assert.notEqual(selected, '');
  assert.equal(await page.evaluate(() => document.querySelector<HTMLInputElement>('.Lists-item input')!.checked), true);
  await page.press('Control+c');
  await page.press('Control+v');
  await until('What was copied is in the message', async () => (await written(page)) === selected);
  await page.close();
});

test('on text a blank turns the page, what is selected stays so, and a letter leads to the message', async () => {
  const page = await pages.open({ scene: 'chat-long-question', width: 1280, height: 400 });
  await page.waitFor(() => document.querySelector('.Transcript-list[data-placed]') !== null);
  await page.click('.Reply p', { count: 3 });
  const selected = () => page.evaluate(() => getSelection()!.toString().trim());
  assert.match(await selected(), /^That is a long one/);
  const top = () => page.evaluate(() => document.querySelector('.Transcript-scroller')!.scrollTop);
  const before = await top();
  await page.press('Shift+ ');
  await until('The page is turned', async () => (await top()) !== before);
  assert.match(await selected(), /^That is a long one/);
  await page.press('a');
  assert.equal(await written(page), 'a');
  await page.press('Backspace');
  const turned = await top();
  await page.press(turned > 0 ? 'PageUp' : 'PageDown');
  await until('The page is turned from the message, too', async () => (await top()) !== turned);

  // An input method has nowhere to compose its first word but in a field.
  await page.click('.Transcript-row p');
  await hasFocus(page, FIELD);
  const pressed = await top();
  await page.press(pressed > 0 ? 'Shift+ ' : ' ');
  await until('A blank turns the page where text was pressed', async () => (await top()) !== pressed);
  await hasFocus(page, FIELD);
  await page.type(WORDS);
  assert.equal(await written(page), WORDS);

  // With Shift the text is selected from the press before.
  const line = await page.evaluate(() => {
    const { x, y } = document.querySelector('.Transcript-row p')!.getBoundingClientRect();
    return { x, y: y + 8 };
  });
  const press = async (by: number, modifiers: number) => {
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      const of = { type, x: line.x + by, y: line.y, button: 'left', buttons: 1, clickCount: 1, modifiers } as const;
      await page.protocol('Input.dispatchMouseEvent', of);
    }
  };
  await press(40, 0);
  await hasFocus(page, FIELD);
  await press(120, 8);
  assert.notEqual(await selected(), '');
  await page.close();
});

test('a press beside a dialog leaves the caret in it, and one on a scroll bar leaves it in the message', async () => {
  const page = await pages.open({ scene: 'chat', width: 1280, height: 500 });
  await page.waitFor(() => document.querySelector('.Transcript-list[data-placed]') !== null);
  await hasFocus(page, FIELD);
  const end = await page.evaluate(() => {
    const { right, bottom } = document.querySelector('.Transcript-scroller')!.getBoundingClientRect();
    return { x: right - 4, y: bottom - 30 };
  });
  await page.pressAt(await page.drawn(), end);
  await page.type(WORDS);
  assert.equal(await written(page), WORDS);
  await page.click(button('Details'));
  await page.click(button('Report…'));
  await page.type('It', '.Dialog textarea');
  await page.pressAt(await page.drawn(), { x: 20, y: 450 });
  await page.type(' is wrong');
  assert.equal(
    await page.evaluate(() => document.querySelector<HTMLTextAreaElement>('.Dialog textarea')!.value),
    'It is wrong',
  );
  await page.close();
});

test('the caret stays in the field of a question, and a button reached by keyboard keeps its keys', async () => {
  const page = await pages.open({ scene: 'approval-ssh', width: 1280 });
  await page.type('secret', '[type=password]');
  await page.click('.Ask .TextField button');
  await page.type(' words');
  assert.equal(
    await page.evaluate(() => document.querySelector<HTMLInputElement>('.Ask input')!.value),
    'secret words',
  );
  await page.evaluate(() => document.querySelector<HTMLElement>('.Composer-add')!.focus());
  for (const key of [' ', 'Enter']) {
    await page.press(key);
    await hasFocus(page, '[role=menu], [role=menu] *');
    await page.press('Escape');
    await hasFocus(page, '.Composer-add');
  }
  assert.equal(await written(page), '');
  await page.close();
});
