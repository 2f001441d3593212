import assert from 'node:assert/strict';
import test, { after, before, describe } from 'node:test';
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
    [{ menu: '.PageHeader-title' }],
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

/** Nothing else that is typed or asked has such signs. */
const PASSWORD = '~~~~';
/** Exactly these servers ask for a password from now on. */
async function serversAsk(page: ScenePage, ...names: string[]) {
  const requests = names.map(name => ({
    approvalId: `runner_approval_${name.repeat(32)}`,
    kind: 'ssh_credential',
    rootId: null,
    runId: 'run_1',
    subject: 'Upload the site',
    ssh: { host: `${name}.example`, port: 22, username: 'lena', secretKind: 'password', prompt: null, echo: false },
  }));
  const run = { runId: 'run_1', conversationId: 'c0' } as never;
  await page.answer('localRunner:listAgentRuns', { ok: true, value: [run] });
  await page.answer('localRunner:listApprovals', requests as never);
  await page.perform({ emit: ['localRunner:approvalRequest', null] });
  await page.waitFor(isAsked => (document.querySelector('.Ask [data-secret]') !== null) === isAsked, names.length > 0);
}
/** Longer than the caret waits for whoever writes. */
const rest = (ms = 700) => new Promise(resolve => setTimeout(resolve, ms));
const goesTo = async (page: ScenePage, selector: string) => {
  await hasFocus(page, selector);
  await page.type(PASSWORD);
};
const SECRET = '.Ask [data-secret]';
/** The first press leads to the password. */
async function insistOnMessage(page: ScenePage, secret = SECRET) {
  await page.click(FIELD);
  await hasFocus(page, secret);
  await rest();
  await page.click(FIELD);
  await hasFocus(page, FIELD);
}

const times = async (page: ScenePage, channel: string) => (await page.asked(channel)).length;
const top = (page: ScenePage, selector: string) =>
  page.evaluate(wanted => document.querySelector(wanted)!.scrollTop, selector);
const moves = async (page: ScenePage, selector: string, key: string) => {
  const before = await top(page, selector);
  await page.press(key);
  await until(`${key} moves ${selector}`, async () => (await top(page, selector)) !== before);
};
const selected = (page: ScenePage) => page.evaluate(() => getSelection()!.toString().trim());

/** What somebody does, and what stands in the message then, and in the card that asks for a password. */
interface Case {
  scene?: string;
  message?: string | RegExp;
  secret?: string | RegExp;
  run(page: ScenePage): Promise<unknown>;
}
/** “a b c” are three words: a blank presses nothing again. */
const CASES: Readonly<Record<string, Case>> = {
  'the card comes while one writes': {
    // A busy computer may part the words where it likes.
    message: /^Dear all[^~]*$/,
    secret: /~~~~$/,
    async run(page) {
      const words = 'Dear all, the site is ready, and I will send it to you in a moment';
      await Promise.all([page.type(words), serversAsk(page, 'a')]);
      await rest();
      await page.type(PASSWORD);
      await page.press('Enter');
    },
  },
  'the keyboard has led elsewhere': {
    message: 'Dear all',
    secret: PASSWORD + `${PASSWORD} ${PASSWORD}`.repeat(2),
    async run(page) {
      await page.type('Dear all');
      await page.press('F6');
      await hasFocus(page, 'button');
      await serversAsk(page, 'a');
      await page.press('Shift+F6');
      await goesTo(page, SECRET);
      for (const key of ['F6', 'Tab']) {
        await hasFocus(page, SECRET);
        await page.press(key);
        await hasFocus(page, 'button');
        await page.type(`${PASSWORD} ${PASSWORD}`);
      }
    },
  },
  'the card comes with Enter': {
    message: '',
    secret: PASSWORD,
    async run(page) {
      await Promise.all([page.type('Dear all\n'), serversAsk(page, 'a')]);
      await rest();
      await page.type(`${PASSWORD}\n`);
      assert.equal((await page.asked('chat:send')).length, 1);
    },
  },
  'the page is too busy for its timers': {
    message: 'Dear all',
    secret: PASSWORD,
    async run(page) {
      await page.type('Dear all');
      await page.evaluate(() => {
        window.setTimeout = (() => 0) as never;
      });
      await serversAsk(page, 'a');
      await rest();
      await page.type(PASSWORD);
    },
  },
  'one after the other': {
    message: 'Dear all',
    secret: PASSWORD,
    async run(page) {
      await page.type('Dear all');
      await serversAsk(page, 'a', 'b');
      await goesTo(page, SECRET);
      await page.click(button('Next'));
      await goesTo(page, SECRET);
    },
  },
  'somebody asks back in the chat': {
    message: '',
    secret: PASSWORD,
    async run(page) {
      await serversAsk(page, 'a');
      await hasFocus(page, SECRET);
      await insistOnMessage(page);
      await page.type('Which server');
      await rest();
      await page.type(' is it?\n');
      await page.waitForText('A password goes where it is asked for');
      assert.deepEqual(await page.asked('chat:send'), []);
      await page.click('.Composer-send');
      await rest();
      await page.type(PASSWORD);
      assert.equal((await page.asked('chat:send'))[0]![0], 'Which server is it?');
    },
  },
  'somebody asks back at the first press, and reads then how': {
    message: 'Which server',
    secret: PASSWORD,
    async run(page) {
      await serversAsk(page, 'a');
      await hasFocus(page, SECRET);
      await page.click(FIELD);
      await page.type('Which server');
      await rest(6_000);
      await page.click(FIELD);
      await page.type('Which server');
      await page.click('.PageHeader-title');
      await goesTo(page, SECRET);
    },
  },
  'a passphrase is begun, and the message pressed': {
    message: '',
    secret: 'correct horse battery',
    async run(page) {
      await serversAsk(page, 'a');
      await hasFocus(page, SECRET);
      await page.type('correct horse');
      await page.click(FIELD);
      await page.type(' battery');
    },
  },
  'somebody looks it up in another window': {
    message: 'Which',
    secret: PASSWORD,
    async run(page) {
      await serversAsk(page, 'a');
      await hasFocus(page, SECRET);
      await insistOnMessage(page);
      await page.type('Which');
      // What the browser tells then: a window without a screen is never left.
      await page.evaluate(() => {
        for (const type of ['blur', 'focus']) document.activeElement!.dispatchEvent(new FocusEvent(type));
      });
      await rest();
      await page.type(PASSWORD);
    },
  },
  'somebody takes the message for where it goes': {
    message: 'Dear all',
    secret: PASSWORD.repeat(5),
    async run(page) {
      await page.type('Dear all');
      await serversAsk(page, 'a');
      await hasFocus(page, SECRET);
      for (const count of [1, 2, 3]) {
        await page.click(FIELD, { count });
        await page.type(PASSWORD);
      }
      await page.click(FIELD);
      await rest();
      await page.click('.PageHeader-title');
      await page.type(PASSWORD, FIELD);
      await insistOnMessage(page);
      // Whoever still believes it finds the words in the card.
      await page.evaluate(() => fake.asked.splice(0));
      await page.type(`${PASSWORD}\n`);
      await page.waitForText('A password goes where it is asked for');
      await rest(1_500);
      for (const _ of PASSWORD) await page.press('Backspace');
      await page.click('.PageHeader-title');
      await page.type(PASSWORD, FIELD);
    },
  },
  'the keyboard leads to the message': {
    message: 'Which',
    secret: PASSWORD + PASSWORD,
    async run(page) {
      await serversAsk(page, 'a');
      await goesTo(page, SECRET);
      const goOn = async () => {
        do await page.press('Tab');
        while (!(await page.evaluate(() => document.activeElement!.matches('.Ask-actions button:last-child'))));
        await page.press('Tab');
      };
      await goOn();
      await page.type(PASSWORD);
      await goOn();
      // Whoever comes once more means it.
      await goOn();
      await hasFocus(page, FIELD);
      await rest();
      await page.type('Which');
    },
  },
  'a press elsewhere halfway': {
    message: 'Which',
    secret: PASSWORD + PASSWORD + PASSWORD,
    async run(page) {
      await serversAsk(page, 'a');
      await goesTo(page, SECRET);
      await page.click('.PageHeader-title');
      await goesTo(page, SECRET);
      await insistOnMessage(page);
      await page.type('Which');
      await page.click('[data-shown] .Reply-actions button');
      await page.type(PASSWORD);
    },
  },
  'the card goes while somebody types in it': {
    message: 'Dear all: go on',
    async run(page) {
      await page.type('Dear all:');
      await serversAsk(page, 'a');
      await goesTo(page, SECRET);
      await Promise.all([page.type(PASSWORD.repeat(30)), serversAsk(page)]);
      await page.type(`${PASSWORD}\n`);
      assert.deepEqual(await page.asked('chat:send'), []);
      await hasFocus(page, FIELD);
      await page.type(' go on');
    },
  },
  'the card goes right after a press elsewhere, or while one looks the password up': {
    message: 'Dear all: go on',
    async run(page) {
      await page.type('Dear all:');
      await serversAsk(page, 'a');
      await goesTo(page, SECRET);
      await page.click('.PageHeader-title');
      await rest(1_200);
      await serversAsk(page);
      await page.type(PASSWORD);
      await hasFocus(page, FIELD);
      await page.type(' go');
      await serversAsk(page, 'b');
      await hasFocus(page, SECRET);
      await rest(2_500);
      await serversAsk(page);
      await page.type(PASSWORD);
      await hasFocus(page, FIELD);
      await page.type(' on');
    },
  },
  'another card comes in its place': {
    message: '',
    secret: PASSWORD,
    async run(page) {
      await serversAsk(page, 'a');
      await goesTo(page, SECRET);
      await Promise.all([page.type(PASSWORD.repeat(30)), serversAsk(page, 'b')]);
      await page.type(PASSWORD);
      await goesTo(page, SECRET);
    },
  },
  'another chat is opened in between': {
    message: 'Dear all',
    secret: PASSWORD + PASSWORD,
    async run(page) {
      await page.type('Dear all');
      await serversAsk(page, 'a');
      await goesTo(page, SECRET);
      await page.click('[data-conversation="c1"]');
      await hasFocus(page, FIELD);
      await page.type('Hello');
      await page.click('[data-conversation="c0"]');
      await goesTo(page, SECRET);
    },
  },
  'an input method composes when the card comes': {
    message: '你',
    secret: PASSWORD,
    async run(page) {
      await page.protocol('Input.imeSetComposition', { text: '你', selectionStart: 1, selectionEnd: 1 });
      await serversAsk(page, 'a');
      await rest();
      await hasFocus(page, FIELD);
      await page.protocol('Input.insertText', { text: '你' });
      await goesTo(page, SECRET);
    },
  },
  'an input method was left without a word': {
    message: '',
    secret: PASSWORD,
    async run(page) {
      await hasFocus(page, FIELD);
      await page.evaluate(() => {
        document.activeElement!.dispatchEvent(new CompositionEvent('compositionstart', { bubbles: true }));
      });
      await serversAsk(page, 'a');
      await rest();
      await page.type(PASSWORD);
    },
  },
  'it is pasted': {
    message: 'Dear all',
    secret: PASSWORD,
    async run(page) {
      await page.type(PASSWORD, FIELD);
      await page.press('Control+a');
      await page.press('Control+x');
      await page.type('Dear all');
      await page.evaluate(() => fake.asked.splice(0));
      await serversAsk(page, 'a');
      await hasFocus(page, SECRET);
      await page.press('Control+v');
    },
  },
  'the search has the caret when the card comes, and later somebody searches': {
    message: '',
    secret: PASSWORD.repeat(3),
    async run(page) {
      await page.type('boats', '[type="search"]');
      await serversAsk(page, 'a');
      await goesTo(page, SECRET);
      await page.click('[type="search"]');
      await rest();
      await page.type('boats');
      await rest();
      await hasFocus(page, '[type="search"]');
      // As soon as it was left.
      for (let times = 0; times < 2; times++) await page.press('Escape');
      await page.type(PASSWORD);
      await page.click('[type="search"]');
      await page.type(PASSWORD, FIELD);
    },
  },
  'a chat is being renamed when the card comes, and then pressed twice': {
    message: '',
    secret: PASSWORD + PASSWORD,
    async run(page) {
      await page.answer('contextMenu:popup', 'rename');
      await page.click('[data-conversation="c1"]', { button: 'right' });
      await hasFocus(page, '.TitleField');
      await serversAsk(page, 'a');
      await goesTo(page, SECRET);
      await page.click('[data-conversation="c0"]', { count: 2 });
      await rest();
      await page.type(PASSWORD);
    },
  },
  'the address of a page has the caret when the card comes': {
    scene: 'browser-page',
    message: '',
    secret: PASSWORD,
    async run(page) {
      await page.click('[aria-label="Address or search"]');
      await serversAsk(page, 'a');
      await goesTo(page, SECRET);
    },
  },
  'it was written in the message first, then given, and the card takes its time to go': {
    message: 'thanks a lot',
    async run(page) {
      await serversAsk(page, 'a');
      await hasFocus(page, SECRET);
      await insistOnMessage(page);
      await page.type(`${PASSWORD}\n`);
      await page.waitForText('A password goes where it is asked for');
      await rest();
      await page.click('[data-conversation="c1"]');
      await rest(1_500);
      await page.click('[data-conversation="c0"]');
      await goesTo(page, SECRET);
      assert.doesNotMatch(await page.evaluate(() => JSON.stringify(fake.asked)), /~/);
      await page.evaluate(() => {
        fake.answers['localRunner:provideSshSecret'] = () => new Promise(() => {});
      });
      await page.press('Enter');
      await page.waitForText('Not sent yet');
      await page.click(button('Continue'));
      await hasFocus(page, FIELD);
      await page.evaluate(() => fake.asked.splice(0));
      await page.type('thanks');
      await rest();
      await page.type(' a');
      await serversAsk(page);
      await page.type(' lot');
    },
  },
  'it was written in the message, and then the card is declined': {
    message: `${PASSWORD} thanks`,
    async run(page) {
      await serversAsk(page, 'a');
      await hasFocus(page, SECRET);
      await insistOnMessage(page);
      await page.type(PASSWORD);
      await serversAsk(page);
      await rest(2_500);
      await page.type(' thanks\n', FIELD);
      await page.waitForText('A password goes where it is asked for');
      await rest(1_500);
      assert.equal(await times(page, 'chat:send'), 0);
    },
  },
  'it was written in the message, and the card goes while another chat is open': {
    message: `${PASSWORD} thanks`,
    async run(page) {
      await serversAsk(page, 'a');
      await hasFocus(page, SECRET);
      await insistOnMessage(page);
      await page.type(PASSWORD);
      await page.click('[data-conversation="c1"]');
      await rest();
      await page.type('Hi');
      await serversAsk(page);
      await page.click('[data-conversation="c0"]');
      await rest(2_500);
      await page.type(' thanks\n', FIELD);
      await rest(1_500);
      assert.equal(await times(page, 'chat:send'), 0);
    },
  },
  'it is dropped on the message': {
    message: 'Dear all',
    secret: PASSWORD,
    async run(page) {
      await page.type('Dear all');
      await serversAsk(page, 'a');
      await hasFocus(page, SECRET);
      const { x, y } = await page.evaluate(field => {
        const { x, y } = document.querySelector(field)!.getBoundingClientRect();
        return { x: x + 9, y: y + 9 };
      }, FIELD);
      const data = { items: [{ mimeType: 'text/plain', data: PASSWORD }], dragOperationsMask: 1 };
      for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
        await page.protocol('Input.dispatchDragEvent', { type, x, y, data });
      }
    },
  },
  'text in the chat: its keys move the chat while the message is empty': {
    scene: 'chat-long-question',
    message: ' a b',
    async run(page) {
      await page.click('.Reply p');
      await hasFocus(page, FIELD);
      for (const key of ['Home', 'End', 'ArrowUp', 'Shift+ ', ' ']) await moves(page, '.Transcript-scroller', key);
      await page.type('b');
      await page.press('Home');
      await page.type(' a ');
    },
  },
  'text in the pane: a blank scrolls it, Enter does nothing, and a letter is for the message': {
    scene: 'pane-notes',
    message: 'ab c',
    async run(page) {
      await page.type('a');
      await page.click('.Pane-view p');
      // An input method has nowhere to compose its first word but in a field.
      await hasFocus(page, FIELD);
      await moves(page, '.Pane-view', ' ');
      await page.press('Enter');
      assert.equal(await times(page, 'chat:send'), 0);
      await page.type('b c');
    },
  },
  '“Reload” and “+” in the pane': {
    scene: 'browser-page',
    message: 'a b ca b c',
    async run(page) {
      await page.answer('contextMenu:popup', null);
      for (const name of ['Reload', 'Open…']) {
        await page.click(button(name));
        await page.type('a b c');
      }
      assert.equal(await times(page, 'contextMenu:popup'), 1);
      await page.press('Control+l');
      await hasFocus(page, '.Address input');
    },
  },
  'a button in the pane, while its editor has the caret': {
    scene: 'view-file',
    async run(page) {
      await page.click('.FilesView-list li:nth-child(3) > button');
      await page.click(button('Edit'));
      await page.answer('contextMenu:popup', null);
      await page.type('a');
      await page.click(button('Open…'));
      await page.type(' b c');
      assert.match(
        await page.evaluate(() => document.querySelector<HTMLTextAreaElement>('.FilesView-edit textarea')!.value),
        /^a b c/,
      );
    },
  },
  'a terminal asks for a password': {
    scene: 'terminal-password',
    message: 'a b c',
    async run(page) {
      await page.answer('view:enter', { success: true });
      await page.perform({ emit: ['localTerminal:hand', { sessionId: 'term_1', hand: 'person' }] });
      for (const pressed of ['.TerminalBody-folder span', '.TerminalBody-folder button', '.PageHeader-title', FIELD]) {
        // Its view has the keys by then.
        await hasFocus(page, '.Pane');
        await page.type(PASSWORD);
        await page.press('Enter');
        const before = await times(page, 'view:enter');
        await page.click(pressed);
        await until('The view has the keys', async () => (await times(page, 'view:enter')) > before);
      }
      await rest();
      await page.click('[role="tab"]');
      await page.type(PASSWORD);
      await insistOnMessage(page, '.Pane');
      await page.type('a b c');
      assert.equal(await times(page, 'chat:send'), 0);
      assert.notEqual(await times(page, 'view:enter'), 0);
    },
  },
  'a terminal asks for a password, which begins right after a press in the message': {
    scene: 'terminal-password',
    message: '',
    async run(page) {
      await page.answer('view:enter', { success: true });
      await page.perform({ emit: ['localTerminal:hand', { sessionId: 'term_1', hand: 'person' }] });
      await hasFocus(page, '.Pane');
      await page.evaluate(() => {
        window.setTimeout = (() => 0) as never;
      });
      await page.click(FIELD);
      await page.press('~');
      assert.deepEqual((await page.asked('view:enter')).at(-1), [true, '~']);
    },
  },
  'a terminal that asks for a password is hidden': {
    scene: 'terminal-password',
    message: PASSWORD,
    async run(page) {
      await page.answer('view:enter', { success: true });
      await page.perform({ emit: ['localTerminal:hand', { sessionId: 'term_1', hand: 'person' }] });
      await hasFocus(page, '.Pane');
      await page.click(button('Hide the side pane'));
      await rest(1_300);
      await page.type(PASSWORD);
      // Only who has been told means it.
      await page.click('.Composer-send');
      await page.waitForText('A password goes where it is asked for');
      await page.press('Enter');
      await rest(1_500);
      assert.equal(await times(page, 'chat:send'), 0);
    },
  },
  'a button above one’s terminal, with any button of the mouse': {
    scene: 'terminal-assistant',
    async run(page) {
      await page.answer('view:enter', { success: true });
      await page.type('a');
      for (const button of ['left', 'middle', 'right'] as const) {
        const before = await times(page, 'view:enter');
        await page.click('.TerminalBody-folder button', { button });
        await until('The view has the keys', async () => (await times(page, 'view:enter')) > before);
      }
    },
  },
  'the assistant waits for somebody to sign in on a page, which shows a caret': {
    scene: 'browser-your-turn',
    async run(page) {
      await page.waitForText('VeskBrell is waiting for you');
      await page.type('~hunter\n', FIELD);
      await page.waitForText('A password goes where it is asked for');
      assert.equal(await times(page, 'chat:send'), 0);
      for (const key of ['Control+a', 'Backspace']) await page.press(key);
      await page.type('Please go on, I have signed in\n');
      await until('It is sent', async () => (await times(page, 'chat:send')) === 1);
    },
  },
  'a page beside the chat has a field for a password, and the message the caret': {
    scene: 'browser-page',
    async run(page) {
      await page.answer('view:showsSecret', { success: true });
      await page.type('we go ~hunter2', FIELD);
      await rest(100);
      await page.press('Enter');
      await page.waitForText('A password goes where it is asked for');
      assert.equal(await times(page, 'chat:send'), 0);
      const tab = '.PaneBar [role="tab"]';
      await page.answer('view:enter', { success: true });
      await page.click(tab);
      await rest(600);
      assert.equal(await times(page, 'view:enter'), 0, 'they write a message');
      // Where a code stands that the page asks for.
      await page.type('mail', '.Address input');
      await page.click(tab);
      await until('They go on in the page', async () => (await times(page, 'view:enter')) > 0);
      await page.click(FIELD);
      for (const key of ['Control+a', 'Backspace']) await page.press(key);
      await page.click(tab);
      await until('With nothing begun, too', async () => (await times(page, 'view:enter')) > 1);
    },
  },
  'the tab of a terminal that was closed with the application, and then of one that cannot be asked': {
    scene: 'terminal-and-gone',
    message: 'a b c ',
    async run(page) {
      await page.answer('view:enter', { success: true });
      await page.type('a ', FIELD);
      await page.click({ role: 'tab', name: 'letters' });
      await page.type('b c ');
      const before = await times(page, 'localTerminal:replay');
      await page.answer('localTerminal:replay', { success: false, code: 'request_timeout' });
      await page.click({ role: 'tab', name: 'sailing-club' });
      await until('It is asked', async () => (await times(page, 'localTerminal:replay')) > before);
      await until('The view has the keys', async () => (await times(page, 'view:enter')) > 0);
      await page.drawn();
      assert.doesNotMatch(await page.text(), /This terminal is closed/);
    },
  },
  'a terminal, which then ends': {
    scene: 'terminal-assistant',
    message: 'a b c',
    async run(page) {
      await page.answer('view:enter', { success: true });
      await page.click('.TerminalBody-folder span');
      await hasFocus(page, '.Pane');
      await page.perform({ emit: ['localTerminal:exit', { sessionId: 'term_1', code: 0, signal: null }] });
      await page.waitForText('Ended');
      await page.type('a b c');
    },
  },
  'the text of a terminal that did not open': {
    scene: 'terminal-refused',
    message: 'a b c',
    async run(page) {
      await page.answer('view:enter', { success: false });
      await page.click('.TerminalBody-notice .Notice-text');
      await hasFocus(page, FIELD);
      await page.type('a b c');
    },
  },
  'words of an answer are selected, then Backspace, a blank, letters and Enter': {
    scene: 'chat',
    message: '',
    async run(page) {
      await page.type('a b d');
      for (const [key, place] of [
        ['Backspace', '.Reply p'],
        ['Backspace', '.PageHeader-title'],
        [' ', '.Reply p'],
      ] as const) {
        await page.click(place, { count: 2 });
        assert.equal(await page.evaluate(() => getSelection()!.isCollapsed), false);
        await page.press(key);
      }
      await page.type('c');
      await page.click('.Reply p', { count: 2 });
      await page.click('[data-shown] .Reply-actions button', { button: 'right' });
      await hasFocus(page, FIELD);
      await page.click('.Reply p', { count: 2 });
      await page.press('Enter');
      await page.waitFor(() => fake.asked.some(([channel]) => channel === 'chat:send'));
      assert.equal((await page.asked('chat:send'))[0]![0], 'a b c');
    },
  },
  'words of an answer are selected or copied, then an input method writes': {
    scene: 'chat',
    async run(page) {
      await page.press('Control+a');
      await page.press('Control+c');
      await hasFocus(page, FIELD);
      const marked = () => page.evaluate(() => [...CSS.highlights.values()].flatMap(one => [...one]).join());
      const compose = async (text: string) => {
        await page.protocol('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
        await page.protocol('Input.insertText', { text });
        assert.equal(await marked(), '');
      };
      const choose = async (count: number) => {
        await page.click('.Reply p', { count });
        await page.waitFor(() => CSS.highlights.size > 0);
        await hasFocus(page, FIELD);
      };
      await compose('你');
      await choose(2);
      const word = await marked();
      assert.match(word, /^\w+$/);
      await compose('好');
      // It can be copied all the same, by its menu, too, and grows with the next press.
      await choose(2);
      await page.press('Control+c');
      await hasFocus(page, FIELD);
      await page.press('Control+v');
      assert.equal((await written(page)).trim(), `你好${word}`);
      await page.click('.Reply p', { count: 2 });
      await page.press('Control+c');
      await hasFocus(page, FIELD);
      // What stands in another field is copied from there.
      await page.press('Control+f');
      await hasFocus(page, '[type="search"]');
      await page.type('boats');
      for (const key of ['Control+a', 'Control+c', 'Control+v', 'Control+v']) await page.press(key);
      const sought = () => page.evaluate(() => document.querySelector<HTMLInputElement>('[type="search"]')!.value);
      assert.equal(await sought(), 'boatsboats');
      // So does what the keys add to it.
      await page.press('Escape');
      await page.type('', FIELD);
      for (const key of ['Control+a', 'Backspace']) await page.press(key);
      await choose(2);
      await page.press('Shift+ArrowRight');
      assert.ok((await selected(page)).length >= word.length);
      await choose(2);
      await page.click('.Reply p', { button: 'right' });
      assert.equal(await selected(page), word);
      await choose(3);
      assert.ok(
        (await marked()).startsWith(await page.evaluate(() => document.querySelector('.Reply p')!.textContent)),
      );
    },
  },
  'words in the pane are selected, then its keys and an input method': {
    scene: 'pane-notes',
    message: '你好',
    async run(page) {
      const compose = async (text: string) => {
        await page.protocol('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
        await page.protocol('Input.insertText', { text });
      };
      await page.type('', FIELD);
      await compose('你');
      await page.click('.Pane-view p', { count: 2 });
      await hasFocus(page, FIELD);
      await moves(page, '.Pane-view', 'PageDown');
      await page.click('.Pane-view p');
      await hasFocus(page, FIELD);
      await page.press('Control+a');
      const text = await page.evaluate(() => document.querySelector<HTMLElement>('.Pane-view')!.textContent);
      assert.equal((await selected(page)).replace(/\s+/g, ''), text.replace(/\s+/g, ''));
      await page.click('.Pane-view p');
      await hasFocus(page, FIELD);
      await compose('好');
    },
  },
  'the text below a form that one has begun to fill in': {
    scene: 'chat',
    message: 'a b c',
    async run(page) {
      await page.type('/components form', FIELD);
      await page.press('Enter');
      await page.waitFor(
        () => [...document.querySelectorAll('.Reply')].at(-1)!.querySelector('.Reply-actions') !== null,
      );
      await page.type('Por', 'form.Controls input');
      await page.click('form.Controls p, form.Controls label');
      await page.type('to');
      await page.click('.Reply:last-child .Reply-actions button, .Reply p');
      await page.type('a b c');
      assert.equal(
        await page.evaluate(() => document.querySelector<HTMLInputElement>('form.Controls input')!.value),
        'Porto',
      );
    },
  },
  '“Details” under an answer, then words and Enter': {
    scene: 'chat',
    message: '',
    async run(page) {
      await page.click(button('Details'));
      await page.type('a b c\n');
      await page.waitFor(() => fake.asked.some(([channel]) => channel === 'chat:send'));
      assert.equal((await page.asked('chat:send'))[0]![0], 'a b c');
      assert.equal(await page.evaluate(() => document.querySelector('.Dialog')), null);
    },
  },
  'a right press on a link': {
    scene: 'chat',
    async run(page) {
      await page.click('.Reply p:has(a)', { count: 3 });
      const before = await selected(page);
      assert.match(before, /Travelling with pets/);
      await page.click({ role: 'link', name: 'Travelling with pets' }, { button: 'right' });
      assert.equal(await selected(page), before);
    },
  },
  'the open chat is chosen in the list by keyboard': {
    scene: 'chat',
    message: 'a b c',
    async run(page) {
      await page.evaluate(() => document.querySelector<HTMLElement>('.ConversationRow [aria-current]')!.focus());
      await page.press('Enter');
      await page.type('a b c');
    },
  },
  'a title is left by a press on some text': {
    message: 'a b c',
    async run(page) {
      await page.answer('contextMenu:popup', 'rename');
      await page.click('[data-conversation="c1"]', { button: 'right' });
      await hasFocus(page, '.TitleField');
      await page.type('Cake');
      await page.click('.PageHeader-title');
      await page.waitFor(() => document.querySelector('.TitleField') === null);
      await hasFocus(page, FIELD);
      await page.type('a b c');
    },
  },
  'a file with unsaved text is opened again and saved': {
    scene: 'view-file',
    async run(page) {
      const file = '.FilesView-list li:nth-child(3) > button';
      await page.click(file);
      await page.answer('localRunner:filesWrite', { ok: true, value: { revision: '2' } as never });
      await page.click(button('Edit'));
      await page.type('a');
      await page.click('.FilesView nav button');
      await page.click(file);
      await page.click('.FilesView-edit textarea');
      await page.press('Control+s');
      await page.waitFor(() => document.querySelector('.FilesView-edit [data-kind="primary"]:disabled') !== null);
      await page.drawn();
      await hasFocus(page, '.FilesView-edit textarea');
    },
  },
  '“Speak” by keyboard': {
    scene: 'chat',
    async run(page) {
      await page.answer('speech:beginRecording', { ok: true, grantId: 'mic_1', maxMs: 60_000 });
      await page.evaluate(() => {
        const { stream } = new MediaStreamAudioDestinationNode(new AudioContext());
        Object.defineProperty(navigator, 'mediaDevices', { value: { getUserMedia: async () => stream } });
        document.querySelector<HTMLElement>('.Composer-bar [aria-label="Speak"]')!.focus();
      });
      await page.press('Enter');
      await hasFocus(page, '.Voice [aria-label="Stop recording"]');
    },
  },
  'a new chat gets its name while the next message is corrected': {
    scene: 'chat-new',
    message: 'a b c',
    async run(page) {
      await page.evaluate(() => {
        const create = fake.answers['conversation:create']!;
        fake.answers['conversation:create'] = (...given) =>
          new Promise(made => addEventListener('made', () => made(create(...given))));
      });
      await page.type('Hello\na  c');
      for (let times = 0; times < 2; times++) await page.press('ArrowLeft');
      await page.evaluate(() => void dispatchEvent(new Event('made')));
      await page.waitFor(() => document.querySelector('.Transcript-row') !== null);
      await page.waitFor(() => fake.asked.some(([channel]) => channel === 'chat:send'));
      await page.type('b');
    },
  },
  'other words in the search, and Enter at once': {
    scene: 'frame',
    async run(page) {
      const result = { conversationId: 'c3', messageId: 'm1', snippet: 'Two boats' };
      const payload = { results: [result], nextCursor: null };
      await page.answer('core:localRunnerRelayRequest', { success: true, status: 200, payload });
      const before = await page.evaluate(() => document.title);
      await page.click('[type="search"]');
      // Nothing was searched.
      await page.press('Enter');
      await page.type('xyz');
      await page.waitFor(() => document.querySelector('.FoundRows [type="button"]') !== null);
      await page.type('a\n');
      await page.drawn();
      assert.equal(await page.evaluate(() => document.title), before);
      await page.waitFor(() => document.querySelector('.FoundRows:not([aria-busy="true"])') !== null);
      await page.press('Enter');
      await page.waitFor(title => document.title !== title, before);
    },
  },
  'Ctrl+F on a Russian keyboard': {
    scene: 'frame',
    async run(page) {
      await hasFocus(page, FIELD);
      const pressed = { key: 'а', code: 'KeyF', windowsVirtualKeyCode: 70, modifiers: 2 };
      await page.protocol('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...pressed });
      await hasFocus(page, '[type="search"]');
    },
  },
  'a connector’s message is used by Enter': {
    scene: 'connectors',
    message: 'a b c!',
    async run(page) {
      await page.evaluate(() => {
        const ask = fake.answers['kernelMcp:request']! as (path: string) => unknown;
        const prompts = [{ name: 'Ask', arguments: [{ name: 'Whom', required: true }] }];
        const source = { serverId: 'calendar', name: 'Ask' };
        const content = { role: 'user', provenance: 'mcp_prompt', source, text: 'a b c' };
        fake.answers['kernelMcp:request'] = ((path: string) => {
          if (!path.includes('/prompts')) return ask(path);
          const payload = path.includes('/render') ? { ok: true, content } : { ok: true, prompts };
          return { success: true, status: 200, payload };
        }) as never;
      });
      await page.click('.Row-press');
      await page.type('Lena\n', { role: 'textbox', name: 'Whom' });
      await hasFocus(page, FIELD);
      await page.type('!');
    },
  },
  'words for a button in a dialog press it with none of their blanks': {
    scene: 'chat',
    message: '',
    async run(page) {
      await page.click(button('Details'));
      await page.click(button('Report…'));
      await page.waitFor(() => document.querySelector('.Dialog textarea') !== null);
      await page.evaluate(() => {
        [...document.querySelectorAll<HTMLElement>('.Dialog button')]
          .find(one => one.textContent === 'Cancel')!
          .focus();
      });
      await page.type('a b  c\n');
      await hasFocus(page, '.Dialog button');
      await rest(1_100);
      await page.press(' ');
      await page.waitFor(() => document.querySelector('.Dialog:not([data-closed])') === null);
    },
  },
  'a link and a button pressed with the middle button': {
    scene: 'chat',
    message: 'a b c d e',
    async run(page) {
      await page.type('a');
      for (const [place, words] of [
        [{ role: 'link', name: 'Travelling with pets' }, ' b c'],
        [button('Details'), ' d'],
        ['.Reply p', ' e'],
      ] as const) {
        await page.click(place, { button: 'middle' });
        await rest(100);
        await page.type(words);
      }
    },
  },
  'the tooltip of one row lies over the button of the next': {
    scene: 'frame',
    async run(page) {
      await page.waitFor(() => document.querySelector('.ConversationRow + .ConversationRow') !== null);
      const [first, next] = await page.evaluate(() => {
        const below = document.querySelector('.ConversationRow + .ConversationRow')!;
        return [below.previousElementSibling!, below].map(row => {
          const { x, y, width, height } = row.querySelector('.ConversationRow-more')!.getBoundingClientRect();
          return { x: x + width / 2, y: y + height / 2 };
        });
      });
      await page.protocol('Input.dispatchMouseEvent', { type: 'mouseMoved', ...first! });
      await page.waitFor(() => document.querySelector('.Tooltip') !== null);
      await page.drawn();
      const met = await page.evaluate(({ x, y }) => document.elementFromPoint(x, y)!.closest('li')?.className, next!);
      assert.equal(met, 'ConversationRow');
    },
  },
};

async function check({ scene = 'chat', message, secret, run }: Case) {
  const page = await pages.open({ scene, width: 1280, height: 500 });
  await page.waitFor(() => document.querySelector('.Transcript-list[data-placed], .EmptyChat, .Row-press') !== null);
  await run(page);
  const fields = await page.evaluate(() =>
    ['.Composer-field', '.Ask [data-secret]'].map(one => document.querySelector<HTMLInputElement>(one)?.value ?? null),
  );
  for (const [at, wanted] of [message, secret].entries()) {
    const told = JSON.stringify(fields);
    if (wanted instanceof RegExp) assert.match(fields[at]!, wanted, told);
    else if (wanted !== undefined) assert.equal(fields[at], wanted, told);
  }
  // No password is kept in a draft, or comes to Core. A letter that is for the terminal is handed on there.
  const asked = await page.evaluate(() => fake.asked.filter(([channel]) => channel !== 'view:enter'));
  assert.doesNotMatch(JSON.stringify(asked), /~/);
  await page.close();
}

// The limit is that of all together.
const TOGETHER = { concurrency: 3, timeout: 20 * 60_000 };
describe('the keys go where one writes, whatever was pressed, and a password into its card', TOGETHER, () => {
  for (const [name, one] of Object.entries(CASES)) test(name, () => check(one));
});
