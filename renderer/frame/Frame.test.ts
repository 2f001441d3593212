import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { until } from '../../shared/testing/until.ts';
import { madeUpSignIn } from '../testing/madeUp.ts';
import { openPages, type ScenePage } from '../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const row = (id: string) => `[data-conversation="${id}"]`;
const toggleSidebar = (page: ScenePage) => page.emit('app:menuCommand', { command: 'toggleSidebar' });
const appears = (page: ScenePage, selector: string) =>
  page.waitFor(wanted => document.querySelector(wanted) !== null, selector);
const disappears = (page: ScenePage, selector: string) =>
  page.waitFor(wanted => document.querySelector(wanted) === null, selector);
const hasFocus = (page: ScenePage, selector: string) =>
  page.waitFor(wanted => document.activeElement?.matches(wanted) === true, selector);

/** By keyboard, from the search above it. */
async function enterList(page: ScenePage, id: string) {
  await appears(page, row(id));
  // It takes the focus when it comes.
  await appears(page, 'textarea');
  await page.click('[type="search"]');
  await page.press('ArrowDown');
  for (let rows = 0; rows < 5; rows++) {
    if (await page.evaluate(wanted => document.activeElement?.matches(wanted), row(id))) return;
    await page.press('ArrowDown');
  }
  assert.fail(`The arrows did not come to ${id}.`);
}

test('the list of conversations is used by keyboard alone', async () => {
  const page = await pages.open({ scene: 'frame' });
  await page.waitFor(() => document.title === 'Moving to Lisbon in May – VeskBrell');
  await enterList(page, 'c0');
  await page.press('F2');
  await page.type('Rent');
  await page.press('Escape');
  await hasFocus(page, row('c0'));
  await page.waitForText('Moving to Lisbon in May');

  const session = { id: 'c0', label: 'Lisbon', titleSource: 'user', updatedAt: Date.now() } as never;
  await page.answer('conversation:updateMetadata', { success: true, session });
  await page.press('F2');
  await page.type('Lisbon');
  await page.press('Enter');
  await hasFocus(page, row('c0'));
  await page.waitFor(() => document.title === 'Lisbon – VeskBrell');
  assert.deepEqual(await page.asked('conversation:updateMetadata'), [['c0', { title: 'Lisbon' }]]);

  await page.answer('conversation:delete', { success: true });
  await page.press('Delete');
  await disappears(page, row('c0'));
  await page.waitFor(() => document.title === 'VeskBrell');
  await page.close();
});

test('nothing that comes into sight moves the window', async () => {
  const page = await pages.open({ scene: 'frame', height: 400 });
  await appears(page, row('c0'));
  const tops = await page.evaluate(() =>
    [...document.querySelectorAll('.Unseen, .ConversationRow:last-child')].map(one => {
      one.scrollIntoView();
      return document.querySelector('.Frame')!.getBoundingClientRect().top;
    }),
  );
  assert.ok(tops.length > 3);
  assert.deepEqual([...new Set(tops)], [0]);
  await page.close();
});

test('who presses what then goes with all that was beside it goes on in the next place outwards', async () => {
  const page = await pages.open({ scene: 'frame' });
  await appears(page, 'textarea');
  await page.evaluate(() => {
    const page = document.querySelector('.Frame-page')!;
    page.insertAdjacentHTML('beforeend', '<p><button id="outside">Outside</button></p><ul><li><button id="only">');
    const only = document.querySelector<HTMLElement>('#only')!;
    only.onclick = () => only.remove();
    only.focus();
  });
  await page.press('Enter');
  await hasFocus(page, '#outside');
  await page.close();
});

test('whoever presses a button by keyboard goes on there once its work is done, or in what it has opened', async () => {
  const cases = [
    ['settings-models', 'Add models…', '.Dialog *', 'Escape', '.OwnModels-add button'],
    ['knowledge-wiki', 'Restore', 'body', '', '.Pane .Row button:last-child'],
    ['connectors-skill', 'Edit', '.ConnectorBody-form input', '', '.ConnectorBody-form input'],
  ] as const;
  for (const [scene, name, opened, end, back] of cases) {
    const page = await pages.open({ scene, width: 1280, height: 1_000 });
    if (scene === 'connectors-skill') await page.click('section:nth-of-type(2) .Row-press');
    await page.waitFor(async wanted => {
      const button = [...document.querySelectorAll('button')].find(one => one.textContent === wanted);
      button?.focus();
      // Pages that have just opened draw it anew, or give the focus to something else.
      await new Promise(resolve => setTimeout(resolve, 200));
      return document.activeElement === button;
    }, name);
    await page.evaluate(() => {
      const answer = fake.answers['knowledgeFoundation:call']!;
      fake.answers['knowledgeFoundation:call'] = async (...given) => {
        await new Promise(resolve => setTimeout(resolve, 300));
        return answer(...given);
      };
    });
    await page.press('Enter');
    await hasFocus(page, opened);
    if (end) await page.press(end);
    await hasFocus(page, back);
    await page.close();
  }
});

test('a dialog that fills an empty list, and so takes away the button it was opened with, hands the focus on', async () => {
  const page = await pages.open({ scene: 'knowledge-page' });
  await page.waitForText('The club meets');
  await page.evaluate(() => {
    const list = fake.answers['assistantMemory:list']!;
    const all = list({ status: 'active' } as never) as unknown as { memories: unknown[] };
    let isEmpty = true;
    Object.assign(fake.answers, {
      'assistantMemory:list': () => (isEmpty ? { ...all, memories: [] } : all),
      'assistantMemory:create': () => {
        isEmpty = false;
        return { success: true, memory: all.memories[0] };
      },
    });
  });
  await page.click({ role: 'button', name: 'Projects' });
  await disappears(page, '.Knowledge-head');
  await page.click({ role: 'button', name: 'Knowledge' });
  await appears(page, '.Answered-nothing [aria-label="Add a memory"]');
  // What was used before has no claim to it.
  await page.click({ role: 'button', name: 'Add a source' });
  await appears(page, '[role="menu"]');
  await page.press('Escape');
  await disappears(page, '[role="menu"]');
  await page.evaluate(() => document.querySelector<HTMLElement>('[aria-label="Add a memory"]')!.focus());
  await page.press('Enter');
  await appears(page, '[role="dialog"] textarea:focus');
  await page.type('The club meets');
  // A press beside it throws nothing away.
  for (const type of ['mousePressed', 'mouseReleased'] as const) {
    await page.protocol('Input.dispatchMouseEvent', { type, x: 9, y: 9, button: 'left', clickCount: 1 });
  }
  await page.evaluate(() => document.querySelector<HTMLElement>('[role="dialog"] [type="submit"]')!.focus());
  await page.press('Enter');
  await hasFocus(page, '.Knowledge-head [aria-label="Add a memory"]');
  await page.close();
});

test('what is being said to the question of an agent is still there after a look at another place', async () => {
  const page = await pages.open({ scene: 'knowledge-agent' });
  const words = { role: 'textbox', name: 'In your words' };
  await page.type('Only if they are early ones', words);
  await page.click({ role: 'button', name: 'Projects' });
  await page.waitFor(() => document.querySelector('h1')?.textContent === 'Projects');
  await page.evaluate(() => {
    const places = [...document.querySelectorAll<HTMLElement>('.SideRow')];
    places.find(one => one.textContent.startsWith('Gardener'))?.click();
  });
  await page.click(words);
  assert.equal(
    await page.evaluate(() => (document.activeElement as HTMLInputElement).value),
    'Only if they are early ones',
  );
  await page.close();
});

test('nothing is deleted without a yes, and a refusal is told', async () => {
  const page = await pages.open({ scene: 'frame' });
  await page.answer('conversation:delete', { success: false, error: 'fetch failed' });
  await page.answer('dialog:confirmChoice', false);
  await enterList(page, 'c1');
  await page.press('Delete');
  await page.waitFor(() => fake.asked.some(([channel]) => channel === 'dialog:confirmChoice'));
  await hasFocus(page, row('c1'));
  await page.answer('dialog:confirmChoice', true);
  await page.press('Delete');
  await page.waitForText('was not deleted');
  assert.deepEqual(await page.asked('conversation:delete'), [['c1']]);
  await appears(page, row('c1'));
  await page.close();
});

test('the next person sees nothing of the one before, who comes back to the same place', async () => {
  const page = await pages.open({ scene: 'frame' });
  const lena = madeUpSignIn('Lena Hofer', 'lena');
  await page.click(row('c1'));
  const title = (await page.evaluate(() => document.title)).split(' – ')[0]!;
  assert.notEqual(title, 'VeskBrell');
  await page.emit('auth:updated', { user: null, productContext: null });
  await appears(page, '[autocomplete="username"]');
  assert.equal(await page.evaluate(() => document.title), 'VeskBrell');

  // What was carried on for her.
  await page.evaluate(() => {
    localStorage.setItem('veskbrell.carried', '"lena"');
    const opening = indexedDB.open('carried');
    return new Promise<void>(done => {
      opening.onsuccess = () => {
        opening.result.close();
        done();
      };
    });
  });
  await page.answer('conversation:list', []);
  await page.emit('auth:updated', madeUpSignIn('Bo Lin'));
  await page.waitForText('Bo Lin');
  await until('It is gone', () => page.evaluate(async () => (await indexedDB.databases()).length === 0));
  await page.waitForText('Your chats will appear here');
  await page.emit('auth:updated', lena);
  await page.waitFor(wanted => document.title === `${wanted} – VeskBrell`, title);
  await page.close();
});

test('the menu hides and shows the sidebar, over the page where that is narrow', async () => {
  const page = await pages.open({ scene: 'frame', width: 900 });
  await appears(page, 'nav');
  // It takes the focus when it comes.
  await hasFocus(page, 'textarea');
  await toggleSidebar(page);
  await disappears(page, 'nav');
  await toggleSidebar(page);
  await appears(page, 'nav');
  const fold = 'button[data-toggles=sidebar]';
  await page.evaluate(() => document.querySelector<HTMLElement>('nav [type="search"]')?.focus());
  await toggleSidebar(page);
  await hasFocus(page, 'textarea');
  await toggleSidebar(page);
  await hasFocus(page, 'textarea');
  await page.evaluate(() => document.querySelector<HTMLElement>('nav [data-toggles=sidebar]')?.focus());
  await page.press('Enter');
  await hasFocus(page, `header ${fold}`);
  await page.press('Enter');
  await hasFocus(page, `nav ${fold}`);
  const narrow = { width: 600, height: 700, deviceScaleFactor: 1, mobile: false };
  await page.protocol('Emulation.setDeviceMetricsOverride', narrow);
  await disappears(page, 'nav');
  await toggleSidebar(page);
  await appears(page, '[role="dialog"] nav');
  await page.click(row('c1'));
  await disappears(page, 'nav');
  await page.close();
});

test('a lost network is told, and what is missing comes by itself when it is back', async () => {
  const page = await pages.open({ scene: 'frame' });
  await appears(page, row('c1'));
  const { length: asked } = await page.asked('conversation:list');
  await page.setOnline(false);
  await page.waitFor(
    before => fake.asked.filter(([channel]) => channel === 'conversation:list').length > before,
    asked,
  );
  assert.doesNotMatch(await page.text(), /offline/, 'Core still answers');
  await page.setOnline(true);
  await page.answer('conversation:list', { success: false, error: 'fetch failed' });
  await page.setOnline(false);
  await page.waitForText('You’re offline');
  await appears(page, row('c1'));
  await page.answer('conversation:list', []);
  await page.setOnline(true);
  await disappears(page, row('c1'));
  assert.doesNotMatch(await page.text(), /offline/);
  await page.close();
});

test('who asks for a new chat can write at once, also where one is open', async () => {
  const page = await pages.open({ scene: 'chat-new' });
  await hasFocus(page, 'textarea');
  await appears(page, '.ModelMenu-trigger');
  await page.evaluate(() => document.querySelector<HTMLElement>('.ModelMenu-trigger')?.focus());
  await page.emit('app:menuCommand', { command: 'newChat' });
  await hasFocus(page, 'textarea');
  await page.click(row('c1'));
  await page.click('[type="search"]');
  await page.perform({ press: 'Escape' });
  await hasFocus(page, 'textarea');
  await page.type('lett', '[type="search"]');
  await page.press('Enter');
  await hasFocus(page, 'textarea');
  assert.equal(await page.evaluate(() => document.querySelector('textarea')!.value), '');
  await page.waitFor(() =>
    /letter/.test(document.querySelector('[data-conversation][aria-current]')?.textContent ?? ''),
  );
  await page.click('[type="search"]');
  await page.emit('app:menuCommand', { command: 'newChat' });
  await hasFocus(page, 'textarea');
  await page.close();
});

test('keys with which somebody composes a Chinese word in the search are left to that', async () => {
  const page = await pages.open({ scene: 'frame' });
  await page.type('zhou', '[type="search"]');
  const left = await page.evaluate(async () => {
    const search = document.querySelector<HTMLInputElement>('[type="search"]')!;
    for (const key of ['ArrowDown', 'Escape']) {
      search.dispatchEvent(new KeyboardEvent('keydown', { key, isComposing: true, bubbles: true, cancelable: true }));
      await new Promise(requestAnimationFrame);
    }
    return [document.activeElement === search, search.value];
  });
  assert.deepEqual(left, [true, 'zhou']);
  await page.press('Escape');
  await page.waitFor(() => document.querySelector<HTMLInputElement>('[type="search"]')!.value === '');
  await page.close();
});

test('who cannot see the list hears what a search has found there', async () => {
  const page = await pages.open({ scene: 'frame' });
  await appears(page, row('c0'));
  await page.click('[type="search"]');
  const hears = (words: string) =>
    page.waitFor(
      wanted => [...document.querySelectorAll('nav [role="status"]')].some(one => one.textContent === wanted),
      words,
    );
  await page.type('Lisbon');
  await hears('1 chat found');
  await page.type('!');
  await hears('No title with “Lisbon!”');
  await page.close();
});

test('the older chats of one place come with one press, and each page is asked for once', async () => {
  const page = await pages.open({ scene: 'frame-places' });
  await appears(page, row('c0'));
  await page.click({ role: 'button', name: 'Where chats are kept' });
  await appears(page, '[role="menuitemcheckbox"]');
  for (const key of ['End', 'Enter']) await page.press(key);
  await disappears(page, row('c0'));
  const before = (await page.asked('sessionPlacement:request')).length;
  const conversations = ['old', 'older'].map(conversationId => ({ conversationId }));
  await page.answer('sessionPlacement:request', { ok: true, status: 200, data: { conversations, nextCursor: 'next' } });
  await page.click({ role: 'button', name: 'Show older chats' });
  await appears(page, row('older'));
  await appears(page, '.Sidebar-words button:not([aria-busy])');
  assert.equal((await page.asked('sessionPlacement:request')).length, before + 1);
  await page.close();
});

test('what could not be loaded of one search is not told of the next', async () => {
  const page = await pages.open({ scene: 'frame' });
  await appears(page, row('c0'));
  const result = { conversationId: 'c0', messageId: 'm1', snippet: 'Two **boats**' };
  const found = { success: true, status: 200, payload: { results: [result], nextCursor: 'next' } };
  await page.answer('core:localRunnerRelayRequest', found);
  await page.click('[type="search"]');
  await page.type('boat');
  await appears(page, '.FoundRows');
  await page.answer('core:localRunnerRelayRequest', { success: false, status: 503 });
  await page.click({ role: 'button', name: 'Show more messages' });
  await appears(page, '.Sidebar-words [role="alert"]');
  await page.answer('core:localRunnerRelayRequest', found);
  await page.click('[type="search"]');
  await page.type('s');
  await disappears(page, '.Sidebar-words [role="alert"]');
  await page.waitForText('Show more messages');
  await disappears(page, '.Sidebar-words [role="alert"]');

  await page.answer('core:localRunnerRelayRequest', { success: false, status: 503 });
  await page.type('x');
  await page.waitForText('Messages couldn’t be searched');
  await page.answer('core:localRunnerRelayRequest', found);
  await page.click({ role: 'button', name: 'Try again' });
  await page.waitForText('Two boats');
  await disappears(page, '.Sidebar-words [role="alert"]');
  await page.close();
});

test('whoever begins to type means the message, wherever they have pressed text', async () => {
  const page = await pages.open({ scene: 'dock', width: 1280 });
  await hasFocus(page, 'textarea');
  await page.emit('app:menuCommand', { command: 'togglePane' });
  for (const [region, written] of [
    ['.PaneBar-title', 'a'],
    ['.PageHeader-title', 'ab'],
  ] as const) {
    await page.click(region);
    await hasFocus(page, 'textarea');
    await page.press(written.at(-1)!);
    assert.equal(await page.evaluate(() => document.querySelector('textarea')?.value), written);
  }
  await page.close();
});

test('a chat that gets an answer rises in the list, but not while somebody is about to press a row', async () => {
  const page = await pages.open({ scene: 'frame', width: 1280 });
  await appears(page, row('c2'));
  const order = () =>
    page.evaluate(() =>
      [...document.querySelectorAll<HTMLElement>('[data-conversation]')]
        .slice(0, 4)
        .map(one => one.dataset['conversation']),
    );
  const before = await order();
  const last = before.at(-1)!;
  const place = await page.evaluate(wanted => {
    const { x, y } = document.querySelector(wanted)!.getBoundingClientRect();
    return { x: x + 20, y: y + 10 };
  }, row(last));
  const move = (to: { x: number; y: number }) =>
    page.protocol('Input.dispatchMouseEvent', { type: 'mouseMoved', ...to });
  await move(place);
  // A hand is never quite still.
  const trembling = await page.evaluate(({ x, y }) => {
    const tremble = () =>
      document.elementFromPoint(x, y)?.dispatchEvent(new PointerEvent('pointermove', { bubbles: true }));
    return Number(setInterval(tremble, 50));
  }, place);
  await page.emit('conversation:metadata', {
    session: { id: last, label: 'Answered', titleSource: 'user', updatedAt: Date.now() } as never,
  });
  await page.waitForText('Answered');
  assert.deepEqual(await order(), before);
  await page.evaluate(timer => clearInterval(timer), trembling);
  // Two clicks open it, and another two rename the one that was under the first.
  for (const count of [1, 2, 1]) await page.pressAt(await page.drawn(), place, count);
  await page.pressAt(await page.drawn(), place, 2);
  await page.waitFor(() => document.querySelector<HTMLInputElement>('.ConversationRow input')?.value === 'Answered');
  await page.press('Escape');
  await move({ x: 700, y: 300 });
  await page.waitFor(
    (id, old) =>
      [...document.querySelectorAll<HTMLElement>('[data-conversation]')].findIndex(
        one => one.dataset['conversation'] === id,
      ) < old,
    last,
    before.length - 1,
  );
  await page.close();
});

test('every region is reached by a key, and what waits by another, without deciding it', async () => {
  const page = await pages.open({ scene: 'dock', width: 1280 });
  await page.waitForText('Change build.json?');
  await appears(page, '.Transcript-list[data-placed]');
  await hasFocus(page, 'textarea');
  await page.emit('app:menuCommand', { command: 'togglePane' });
  await appears(page, '.PaneBar');
  const within = (region: string) => page.waitFor(wanted => document.activeElement?.closest(wanted) !== null, region);
  for (const region of ['.Pane', '.Sidebar', '.Transcript-scroller', '.Composer']) {
    await page.press('F6');
    await within(region);
  }
  await page.click('.ModelMenu-trigger');
  await appears(page, '[role="menu"]');
  await page.emit('app:menuCommand', { command: 'search' });
  await disappears(page, '[role="menu"]');
  await hasFocus(page, '[type="search"]');
  await page.click(row('c1'));
  await page.emit('app:menuCommand', { command: 'goToWhatWaits' });
  await hasFocus(page, '.Ask');
  await page.press('Enter');
  assert.deepEqual(await page.evaluate(() => Reflect.get(window, 'done')), []);
  // The settings hide the chats that bear a mark.
  await page.emit('app:menuCommand', { command: 'openSettings' });
  await appears(page, '.SettingsSide [aria-current]');
  for (const status of ['executing', 'succeeded']) {
    const run = { sessionId: 'c3', runId: 'r1', messageId: '', requestId: '', run: { status } };
    await page.emit('runtime:run', run as never);
  }
  await appears(page, '.Sidebar-dot');
  await page.click('.Sidebar-places > .SideRow');
  await page.waitForText('Delete 214 double photos?');
  await page.close();
});

test('what waits under Tasks is reached without deciding it, also right after a start', async () => {
  const page = await pages.open({ scene: 'frame', width: 1000 });
  await page.waitFor(() => document.querySelector('textarea') !== null);
  await page.emit('app:menuCommand', { command: 'goToWhatWaits' });
  const isDue = { feature: 'on', grant: null, promptDue: true } as const;
  await page.answer('desktopControlGrant:status', isDue);
  await page.emit('desktopControlGrant:changed' as never, isDue as never);
  await page.waitFor(() => document.activeElement?.hasAttribute('data-question') === true);
  const said = await page.evaluate(() => document.activeElement!.getAttribute('aria-label'));
  assert.match(said ?? '', /^Your turn: Let VeskBrell use this computer\?/);
  await page.press('Enter');
  await page.press(' ');
  // From region to region as well.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await page.press('F6');
  await page.press('F6');
  await hasFocus(page, '[data-question]');
  await page.press('Enter');
  await page.press(' ');
  assert.deepEqual(await page.asked('desktopControlGrant:update'), []);
  // Nobody asks for it in a chat.
  await page.emit('app:menuCommand', { command: 'toggleSidebar' });
  await appears(page, '[aria-label="Show sidebar: something there is waiting for you"]');
  await page.close();
});

test('what came and went under a resting pointer is not kept', async () => {
  const page = await pages.open({ scene: 'frame' });
  await page.click('textarea');
  await page.evaluate(() => void Object.assign(window, { gone: [] }));
  for (let times = 0; times < 3; times++) {
    await page.evaluate(() => {
      const button = document.createElement('button');
      button.style.cssText = 'position: fixed; inset: 0; z-index: 99';
      document.body.append(button);
    });
    await page.waitFor(() => document.querySelector('body > button')?.matches(':hover'));
    await page.evaluate(() => {
      const button = document.querySelector('body > button')!;
      (window as unknown as { gone: WeakRef<Element>[] }).gone.push(new WeakRef(button));
      button.remove();
    });
  }
  await page.held();
  // The last one may still be known.
  const left = await page.evaluate(() => {
    const { gone } = window as unknown as { gone: WeakRef<Element>[] };
    return gone.slice(0, 2).filter(one => one.deref()).length;
  });
  assert.equal(left, 0);
  await page.close();
});

test('the open chat comes into sight in the list when it changes, and nothing else moves the list', async () => {
  const page = await pages.open({ scene: 'frame', height: 400 });
  await appears(page, row('c13'));
  const point = (x: number) => page.protocol('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y: 300 });
  const open = (conversationId: string) => page.emit('deviceQueue:open', { conversationId });
  const isOpen = (id: string) => appears(page, `${row(id)}[aria-current]`);
  const top = () => page.evaluate(() => document.querySelector('.Sidebar-list')!.scrollTop);
  const scrollTo = (to: number) =>
    page.evaluate(
      to =>
        new Promise(done => {
          const list = document.querySelector('.Sidebar-list')!;
          list.addEventListener('scrollend', done, { once: true });
          list.scrollTop = to;
        }),
      to,
    );
  await point(900);
  await open('c13');
  await isOpen('c13');
  assert.ok((await top()) > 100);

  await scrollTo(50);
  await page.emit('app:menuCommand', { command: 'openSettings' });
  await disappears(page, '.ConversationList');
  await page.press('Escape');
  await isOpen('c13');
  assert.equal(await top(), 50, 'also after the settings');

  await page.click('[type="search"]');
  await page.type('e');
  await disappears(page, '.ConversationList-day');
  assert.equal(await top(), 0);
  await page.press('Escape');
  await appears(page, '.ConversationList-day');
  assert.equal(await top(), 50);

  await point(100);
  await open('c12');
  await isOpen('c12');
  assert.equal(await top(), 50, 'not under a pointer');

  await point(900);
  await scrollTo(1_000);
  await page.emit('conversation:metadata', {
    session: { id: 'c12', label: 'Gone on', titleSource: 'user', updatedAt: Date.now() } as never,
  });
  await page.waitFor(() => {
    const risen = document.querySelector('.Sidebar-list [aria-current]')!;
    const { top } = document.querySelector('.Sidebar-list')!.getBoundingClientRect();
    return risen.textContent.includes('Gone on') && risen.getBoundingClientRect().top >= top;
  });
  assert.equal(await top(), 0, 'with what is pinned above it');
  await page.close();
});
