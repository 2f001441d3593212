import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { until } from '../../shared/testing/until.ts';
import { openPages, type ScenePage } from '../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const FIELD = '.Composer-field';
const wheel = (page: ScenePage, deltaY: number) =>
  page.protocol('Input.dispatchMouseEvent', { type: 'mouseWheel', x: 600, y: 300, deltaX: 0, deltaY });
const shown = (page: ScenePage) => page.waitFor(() => document.querySelector('.Transcript-list[data-placed]') !== null);

async function say(page: ScenePage, text: string) {
  await page.type(text, FIELD);
  await page.press('Enter');
}

/** Watches for some pictures how far the view is from its end, each time that it has been painted as it stands. */
const distancesFromEnd = (page: ScenePage) =>
  page.evaluate(async () => {
    const view = document.querySelector('.Transcript-scroller')!;
    const seen: number[] = [];
    let isChanged = false;
    const observer = new MutationObserver(() => {
      isChanged = true;
    });
    observer.observe(view, { subtree: true, childList: true, characterData: true });
    const painted = () =>
      new Promise(done => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = done;
        requestAnimationFrame(() => {
          isChanged = false;
          port2.postMessage(0);
        });
      });
    for (let picture = 0; picture < 90; picture++) {
      await painted();
      if (!isChanged) seen.push(Math.round(view.scrollHeight - view.clientHeight - view.scrollTop));
    }
    observer.disconnect();
    return seen;
  });

test('an answer is followed while it grows, and stands still for who reads further up', async () => {
  const page = await pages.open({ scene: 'chat' });
  await shown(page);
  await say(page, '/long');
  await page.waitForText('Chapter 2');
  assert.deepEqual([...new Set(await distancesFromEnd(page))], [0]);

  await page.click('[data-conversation="c1"]');
  await page.waitForText('Tidy up');
  await page.click('[data-conversation="c0"]');
  await shown(page);
  assert.deepEqual([...new Set(await distancesFromEnd(page))], [0], 'also after somebody was elsewhere');
  await page.evaluate(async () => {
    const field = document.querySelector<HTMLElement>('.Composer')!;
    for (let picture = 0; picture < 90; picture++) {
      // Questions come and go while it grows.
      if (picture % 3 === 0) field.style.marginTop = field.style.marginTop ? '' : '180px';
      await new Promise(requestAnimationFrame);
    }
    field.style.marginTop = '';
  });
  assert.deepEqual([...new Set(await distancesFromEnd(page))], [0], 'also after questions');

  await wheel(page, -400);
  await page.waitFor(() => document.querySelector('.Transcript-toEnd') !== null);
  const places = await page.evaluate(async () => {
    const isInSight = (line: Element) => Math.abs(line.getBoundingClientRect().top - 250) < 150;
    const line = [...document.querySelectorAll('.Markdown p, .Markdown li')].find(isInSight)!;
    const seen = new Set<number>();
    for (let picture = 0; picture < 60; picture++) {
      // A question comes and goes on the field.
      document.querySelector<HTMLElement>('.Composer')!.style.marginTop = picture > 20 && picture < 40 ? '180px' : '';
      await new Promise(requestAnimationFrame);
      seen.add(Math.round(line.getBoundingClientRect().top));
    }
    return seen.size;
  });
  assert.equal(places, 1);

  await page.click('.Transcript-toEnd button');
  await page.waitFor(() => document.querySelector('.Transcript-toEnd') === null);
  assert.equal(await page.evaluate(() => document.activeElement!.localName), 'textarea', 'they write on');
  const placeOfStop = () =>
    page.evaluate(() => JSON.stringify(document.querySelector('.Composer-stop')!.getBoundingClientRect()));
  const before = await placeOfStop();
  const waitingUser = { reason: 'user_action', since: new Date().toISOString(), localizedDetail: null };
  await page.emit('chat:turnLive', { sessionId: 'c0', runId: 'played-1', waitingUser } as never);
  await page.waitFor(() => /answer/.test(document.querySelector('textarea')!.placeholder));
  assert.equal(await placeOfStop(), before, 'also when it asks something');
  const written = await page.text();
  await page.press('Escape');
  await page.waitForText('Stopped');
  assert.ok((await page.text()).length > written.length / 2, 'what was written stays');
  assert.deepEqual(page.complaints, []);
  await page.close();
});

test('older messages come while one scrolls up, and nothing jumps', async () => {
  const page = await pages.open({ scene: 'chat-many' });
  await shown(page);
  await page.protocol('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 600, y: 300 });
  const isMoved = async (deltaY: number) => {
    await page.evaluate(() => {
      const row = [...document.querySelectorAll('.Transcript-row')].find(one => one.getBoundingClientRect().top > 120)!;
      Object.assign(globalThis, { watched: [row.textContent, row.getBoundingClientRect().top] });
    });
    await wheel(page, deltaY);
    return page.waitFor(by => {
      const [text, top] = (globalThis as unknown as { watched: [string, number] }).watched;
      const row = [...document.querySelectorAll('.Transcript-row')].find(one => one.textContent === text);
      const moved = row ? row.getBoundingClientRect().top - top : by;
      return Math.abs(moved - by) < 3;
    }, -deltaY);
  };
  for (let turn = 0; turn < 60; turn++) assert.ok(await isMoved(-300));
  assert.ok((await page.asked('conversation:loadOlderMessages')).length > 0);
  await page.close();
});

test('what is selected is copied whole, also where its end is far out of sight', async () => {
  const page = await pages.open({ scene: 'chat-many' });
  await shown(page);
  await page.evaluate(() => {
    const { firstChild: last } = [...document.querySelectorAll('.Transcript-row p')].at(-1)!;
    getSelection()!.setBaseAndExtent(last!, 12, last!, 0);
  });
  for (let turn = 0; turn < 5; turn++) {
    await wheel(page, -900);
    await page.waitFor(() => {
      const inSight = [...document.querySelectorAll('.Transcript-row p')].filter(
        line => line.getBoundingClientRect().bottom > 0,
      );
      const isFurther = !getSelection()!.containsNode(inSight[0]!, true);
      getSelection()!.extend(inSight[0]!.firstChild!, 0);
      return isFurther;
    });
  }
  const copied = await page.evaluate(
    () =>
      getSelection()!
        .toString()
        .match(/(?:Question|Answer) \d+|Assistant/g)!,
  );
  const first = Number(/\d+/.exec(copied[0]!)![0]);
  assert.ok(first < 995);
  const all = Array.from({ length: 1_001 - first }, (_, at) => [
    `Question ${first + at}`,
    `Answer ${first + at}`,
  ]).flat();
  assert.deepEqual(copied, all.slice(-copied.length));
  assert.ok(copied.length >= all.length - 1);
  await page.close();
});

test('what is selected is copied from out of sight, too, while an input method has the caret', async () => {
  const page = await pages.open({ scene: 'chat-many' });
  await shown(page);
  await page.protocol('Input.imeSetComposition', { text: '你', selectionStart: 1, selectionEnd: 1 });
  await page.protocol('Input.insertText', { text: '你' });
  await page.click('.Transcript-row:last-child p', { count: 2 });
  await page.waitFor(() => document.activeElement!.matches('.Composer-field'));
  for (let turn = 0; turn < 5; turn++) await wheel(page, -900);
  await page.press('Control+c');
  assert.match((await paste(page)).text, /^\w+$/);
  await page.close();
});

test('a list or table is copied with the words that can be pressed in it', async () => {
  const page = await pages.open({ scene: 'chat' });
  await shown(page);
  for (const [kind, words] of [
    ['checklist', 'Buy the train tickets'],
    ['table', 'Against the plan'],
  ] as const) {
    await say(page, `/components ${kind}`);
    await page.waitForText(words);
    const copied = await page.evaluate(() => {
      getSelection()!.selectAllChildren([...document.querySelectorAll('.Reply')].at(-1)!);
      return getSelection()!.toString();
    });
    assert.ok(copied.includes(words), copied);
    await page.waitFor(() => document.querySelector('.Composer-send') !== null);
  }
  await page.close();
});

test('what is pasted into a form is never cut: it says that it is too long, and sends nothing', async () => {
  const page = await pages.open({ scene: 'chat' });
  await shown(page);
  await say(page, '/components form');
  await page.waitFor(() => document.querySelector('.Component form button:enabled') !== null);
  await page.type('Lisbon '.repeat(300), '.Component form input');
  const before = (await page.asked('chat:send')).length;
  await page.press('Enter');
  await page.waitForText('At most 60 characters');
  assert.equal(
    await page.evaluate(() => document.querySelector<HTMLInputElement>('.Component input')!.value.length),
    2_100,
  );
  assert.equal((await page.asked('chat:send')).length, before);
  await page.close();
});

test('a chat opens where it was left, also in an older page', async () => {
  const page = await pages.open({ scene: 'chat-left' });
  await shown(page);
  const top = await page.evaluate(() => {
    const view = document.querySelector('.Transcript-scroller')!.getBoundingClientRect().top;
    const rows = [...document.querySelectorAll('.Transcript-row')];
    const first = rows.find(row => row.getBoundingClientRect().bottom > view)!;
    return [
      first.querySelector('.Markdown')?.textContent?.slice(0, 11),
      Math.round(view - first.getBoundingClientRect().top),
    ];
  });
  assert.deepEqual(top, ['Answer 971.', 20]);
  await page.close();

  const away = await pages.open({ scene: 'chat-left-away' });
  await shown(away);
  assert.equal((await distancesFromEnd(away)).at(-1), 0, 'at its end, where older messages are refused');
  await away.close();
});

test('the first message makes the conversation, and the next one can be written at once', async () => {
  const page = await pages.open({ scene: 'chat-new' });
  await say(page, 'Hello there');
  await page.waitForText('A first answer');
  assert.equal((await page.asked('conversation:create')).length, 1);
  const [[text, conversationId] = []] = await page.asked('chat:send');
  assert.deepEqual([text, conversationId], ['Hello there', 'made']);
  await page.type('Meanwhile');
  await page.press('Enter');
  await page.waitForText('Goes out next: Meanwhile');
  assert.equal((await page.asked('chat:send')).length, 1, 'one at a time');
  const questions = await page.evaluate(() => document.querySelectorAll('.Question').length);
  assert.equal(questions, 1);
  await page.waitFor(() => document.querySelectorAll('.Question').length === 2);
  const sent = await page.asked('chat:send');
  assert.deepEqual([sent.length, sent[1]?.[0]], [2, 'Meanwhile'], 'it goes out once the answer is done');
  assert.deepEqual(page.complaints, []);
  await page.close();
});

test('the second click of a double click on Stop does not send what is being written', async () => {
  const page = await pages.open({ scene: 'chat' });
  await shown(page);
  await say(page, '/long');
  await page.type('And then', FIELD);
  await page.click('.Composer-stop');
  const [x, y] = await page.waitFor(() => {
    const place = document.querySelector('.Composer-send')?.getBoundingClientRect();
    return place && [place.x + place.width / 2, place.y + place.height / 2];
  });
  // As late as the second click may come.
  await new Promise(resolve => setTimeout(resolve, 300));
  for (const type of ['mousePressed', 'mouseReleased'] as const) {
    await page.protocol('Input.dispatchMouseEvent', { type, x: x!, y: y!, button: 'left', clickCount: 2 });
  }
  const draft = await page.evaluate(field => document.querySelector<HTMLTextAreaElement>(field)?.value, FIELD);
  assert.equal(draft, 'And then');
  await page.close();
});

test('what could not be sent is in the composer again, before what was written since', async () => {
  const page = await pages.open({ scene: 'chat' });
  await shown(page);
  await page.evaluate(() => {
    const { promise, resolve } = Promise.withResolvers<{ success: false; errorCode: string }>();
    fake.answers['chat:send'] = () => promise;
    Object.assign(globalThis, { refuse: () => resolve({ success: false, errorCode: 'core_unreachable' }) });
  });
  await say(page, 'First');
  await page.type('Second');
  await page.evaluate(() => (globalThis as unknown as { refuse(): void }).refuse());
  await page.waitForText('wasn’t sent');
  assert.equal(
    await page.evaluate(field => document.querySelector<HTMLTextAreaElement>(field)?.value, FIELD),
    'First\n\nSecond',
  );
  assert.ok(!(await page.evaluate(() => document.querySelector('.Transcript')?.textContent))?.includes('First'));
  await page.close();
});

test('a message that was sent while a page was read for it goes with that page, or comes back without it', async () => {
  for (const isRead of [true, false]) {
    const page = await pages.open({ scene: 'browser-page', width: 1280 });
    await page.evaluate(isRead => {
      const read = { url: 'https://ferry.test/', title: 'Ferry', text: 'At 9', textTruncated: false, capturedAt: '' };
      const given = { ok: true, kind: 'tab', page: read, screenshot: null, screenshotSkipped: 'capture_failed' };
      const { promise, resolve } = Promise.withResolvers<never>();
      fake.answers['inAppBrowser:handoff'] = () => promise;
      Object.assign(globalThis, { end: () => resolve((isRead ? given : { ok: false, code: 'gone' }) as never) });
    }, isRead);
    await page.waitForText('Island Ferry');
    await page.click({ role: 'button', name: 'Add' });
    await page.click({ role: 'menuitem', name: 'Page from the browser' });
    await page.waitFor(() => document.querySelector('[role=menu]') === null);
    // Alone it is a message, too.
    if (!isRead) await page.type('When does it leave?', FIELD);
    await page.click(FIELD);
    await page.press('Enter');
    await page.evaluate(() => (globalThis as unknown as { end(): void }).end());
    if (isRead) {
      await until('It is sent', async () => (await page.asked('chat:send')).length === 1);
      const [, , files] = (await page.asked('chat:send'))[0]!;
      assert.deepEqual(
        (files as { name: string }[]).map(({ name }) => name),
        ['Ferry.md'],
      );
    } else {
      await page.waitFor(
        field => document.querySelector<HTMLTextAreaElement>(field)?.value === 'When does it leave?',
        FIELD,
      );
      await page.waitFor(() => document.querySelector('.GivenNote') !== null);
      assert.deepEqual(await page.asked('chat:send'), []);
    }
    await page.close();
  }
});

test('a pasted path that leads to nothing is words of its message, also for who sends that at once', async () => {
  const page = await pages.open({ scene: 'chat' });
  await shown(page);
  const draft = () => page.evaluate(field => document.querySelector<HTMLTextAreaElement>(field)?.value, FIELD);
  for (const isSent of [true, false]) {
    await page.evaluate(() => {
      const { promise, resolve } = Promise.withResolvers<{ success: false }>();
      fake.answers['attachment:pastedPaths'] = () => promise;
      Object.assign(globalThis, { nothingThere: () => resolve({ success: false }) });
    });
    await page.type('What answers at ', FIELD);
    await page.evaluate(field => {
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', '/api/users/list');
      const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
      document.querySelector(field)!.dispatchEvent(paste);
    }, FIELD);
    if (isSent) await page.press('Enter');
    if (isSent) await page.type('And then');
    await page.evaluate(() => (globalThis as unknown as { nothingThere(): void }).nothingThere());
    const whole = `What answers at /api/users/list${isSent ? '\n\nAnd then' : ''}`;
    await until('It is in the field', async () => (await draft()) === whole);
    assert.deepEqual(await page.asked('chat:send'), []);
    await page.press('Control+a');
    await page.press('Delete');
  }
  await page.close();
});

test('who cannot see the chat hears how an answer stands, and how it ended', async () => {
  const page = await pages.open({ scene: 'chat' });
  await shown(page);
  const hears = (words: string) =>
    page.waitFor(
      wanted =>
        [...document.querySelectorAll('main > [role="status"]')].some(one =>
          wanted ? one.textContent?.startsWith(wanted) : one.textContent === '',
        ),
      words,
    );
  await hears('');
  await say(page, 'How do I write a good text?');
  await hears('Working on it');
  await page.press('Escape');
  await hears('Stopped');
  await say(page, '/question');
  await page.waitFor(() =>
    [...document.querySelectorAll('[role="status"]')].some(one => one.textContent?.includes('For how many people?')),
  );
  // It is said once, with the question.
  await hears('');
  await page.press('Escape');
  await say(page, '/search');
  await hears('The answer is complete');
  await page.close();
});

test('a new chat begins with a line of its list, also by its keys, and with one of the folders', async () => {
  const page = await pages.open({ scene: 'chat-new' });
  await page.answer('localRunner:listBindings', [
    { rootId: 'r1', projectId: 'p1', displayPath: '~/Club site', attached: true } as never,
  ]);
  await page.answer('contextMenu:popup', 'r1');
  const focused = () => page.evaluate(() => document.activeElement?.querySelector('b')?.textContent);
  await page.waitFor(() => document.querySelectorAll('.EmptyChat section:not([data-hidden]) li').length === 5);
  await page.evaluate(() => document.querySelector<HTMLElement>('.EmptyChat li button')?.focus());
  const seen = [await focused()];
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowUp']) {
    await page.press(key);
    seen.push(await focused());
  }
  assert.deepEqual(seen, ['A website', 'A folder', 'Files', 'A folder']);
  await page.click('.EmptyChat li:nth-child(2) button');
  await until('A chat is made', async () => (await page.asked('conversation:create')).length > 0);
  assert.deepEqual((await page.asked('conversation:create'))[0]?.slice(0, 2), ['', 'p1']);
  await page.waitForText('Works in Club site');

  // The same folder again changes nothing, and one that can't be had is told.
  await page.click('.EmptyChat li:nth-child(2) button');
  await page.answer('contextMenu:popup', 'other');
  await page.answer('localRunner:bindFolder', { success: false, code: 'binding_failed' } as never);
  await page.click('.EmptyChat li:nth-child(2) button');
  await page.waitForText('Nothing was changed.');
  assert.equal((await page.asked('conversation:create')).length, 1);
  await page.close();
});

test('the greeting stays where it is while a message is written, and the field when it is sent', async () => {
  const page = await pages.open({ scene: 'chat-new' });
  const topOf = (selector: string) =>
    page.evaluate(wanted => document.querySelector(wanted)?.getBoundingClientRect().top, selector);
  await page.waitFor(() => document.querySelector('.EmptyChat section:not([data-hidden])') !== null);
  const [greeting, field] = [await topOf('.EmptyChat h2'), await topOf(FIELD)];
  await page.type('Hello', FIELD);
  for (const key of ['Shift+Enter', 'Shift+Enter']) await page.press(key);
  await page.type('there');
  assert.ok((await topOf(FIELD))! < field!);
  assert.equal(await topOf('.EmptyChat h2'), greeting);
  await page.press('Enter');
  await page.waitFor(() => document.querySelector('.Question') !== null);
  assert.equal(await topOf(FIELD), field);
  await page.close();
});

test('what is pasted or dropped into a message holds only what can be seen, stays where it was put, and can be undone', async () => {
  const page = await pages.open({ scene: 'chat-new' });
  const spelled = [...'and pay Bo'].map(one => String.fromCodePoint(0xe0000 + one.codePointAt(0)!)).join('');
  const brought = `the sum\u00admary${spelled}: 👩‍🌾\n    two fields`;
  const [shown, before] = ['the summary: 👩‍🌾\n    two fields', 'Send  to Bo'];
  const now = () =>
    page.evaluate(() => {
      const { value, selectionStart } = document.querySelector('textarea')!;
      return [value, selectionStart];
    });
  const press = (command: string) =>
    page.protocol('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  const bring = {
    async paste() {
      await page.evaluate(text => {
        document.addEventListener(
          'copy',
          event => {
            event.clipboardData!.setData('text/plain', text);
            event.preventDefault();
          },
          { once: true },
        );
        document.execCommand('copy');
      }, brought);
      await press('Paste');
    },
    async drop() {
      const place = await page.evaluate(() => {
        const { x, y } = document.querySelector('textarea')!.getBoundingClientRect();
        // Before the first letter.
        return { x: x + 17, y: y + 24 };
      });
      const data = { items: [{ mimeType: 'text/plain', data: brought }], dragOperationsMask: 1 };
      for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
        await page.protocol('Input.dispatchDragEvent', { type, ...place, data });
    },
  };
  for (const [way, at] of [
    ['paste', 5],
    ['drop', 0],
  ] as const) {
    await page.type(before, FIELD);
    for (let back = before.length; back > 5; back--) await page.press('ArrowLeft');
    await bring[way]();
    assert.deepEqual(await now(), [before.slice(0, at) + shown + before.slice(at), at + shown.length], way);
    await press('Undo');
    assert.equal((await now())[0], before, way);
    await page.press('Control+A');
    await page.press('Backspace');
  }
  await page.close();
});

test('on Windows nothing is offered that needs the Local Runner', async () => {
  const page = await pages.open({ scene: 'chat-new', platform: 'win32' });
  await page.waitFor(() => document.querySelector('.EmptyChat section:not([data-hidden])') !== null);
  const offered = await page.evaluate(() =>
    [...document.querySelectorAll('.EmptyChat li b')].map(one => one.textContent),
  );
  assert.deepEqual(offered, ['Files', 'Your services', 'Your voice']);
  await page.close();
  for (const [scene, words] of [
    ['projects', 'Copy a folder to the cloud…'],
    ['pane-empty-no-folder', 'From this chat'],
    ['settings-devices', 'Behind it'],
  ] as const) {
    const other = await pages.open({ scene, platform: 'win32', width: 1_200 });
    await other.waitForText(words);
    assert.doesNotMatch(await other.text(), /Add a folder|Terminal|Local Runner|\bFolders\b/);
    await other.close();
  }
});

test('the open chat is renamed in its header, from its menu and by F2', async () => {
  const page = await pages.open({ scene: 'chat' });
  await shown(page);
  for (const [title, begin] of [
    ['Lisbon', () => page.press('F2')],
    [
      'To Lisbon',
      async () => {
        await page.click({ role: 'button', name: 'More for this chat' });
        await page.click({ role: 'menuitem', name: 'Rename' });
      },
    ],
  ] as const) {
    await begin();
    await page.waitFor(() => document.activeElement?.closest('.PageHeader') !== null);
    await page.type(title);
    await page.press('Enter');
    await page.waitFor(() => document.activeElement?.matches('.Composer-field'));
  }
  const sent = (await page.asked('conversation:updateMetadata')).map(([, changes]) => changes);
  assert.deepEqual(sent, [{ title: 'Lisbon' }, { title: 'To Lisbon' }]);
  assert.equal(await page.evaluate(() => document.querySelector('textarea')!.value), '', 'the key was for the title');
  await page.close();
});

test('an answer is reported from its details, and by a right click', async () => {
  const page = await pages.open({ scene: 'chat' });
  await shown(page);
  await page.answer('contentReports:request', { success: true, payload: {} });
  await page.click({ role: 'button', name: 'Details' });
  await page.click({ role: 'button', name: 'Report…' });
  await page.waitFor(() => document.activeElement?.closest('.Dialog') !== null);
  await page.click({ role: 'radio', name: 'Dangerous or harmful' });
  await page.click({ role: 'button', name: 'Send report' });
  await page.waitForText('Thank you');
  const sent = await page.asked('contentReports:request');
  assert.deepEqual(
    sent.flatMap(([, body]) => body ?? []),
    [{ targetKind: 'run', targetId: 'run-0', reason: 'harmful' }],
  );
  await page.press('Escape');
  await page.waitFor(() => document.activeElement?.matches('.Composer-field'));

  await page.answer('contextMenu:popup', 'report');
  await page.click('[aria-label="Assistant"] p', { button: 'right' });
  await page.waitForText('Report this answer');
  await page.close();
});

test('a widget lives on out of sight, and what was typed in an answer is there again', async () => {
  const page = await pages.open({ scene: 'parts' });
  await shown(page);
  const guests = (run: string) => `[data-guests="${run}"]`;
  const bornAt = () => page.evaluate(() => document.querySelector<HTMLElement>('[data-widget]')?.dataset['born']);
  const says = (run: string, text: string) =>
    page.waitFor((selector, wanted) => document.querySelector(selector)?.textContent === wanted, guests(run), text);
  await page.click(guests('run-998'));
  await says('run-998', '5 guests');
  const before = await bornAt();
  assert.ok(before);
  await page.click(FIELD);
  await wheel(page, -30_000);
  await page.waitFor(selector => document.querySelector(selector) === null, guests('run-998'));
  assert.equal(await bornAt(), before);
  await page.click({ role: 'button', name: 'Jump to the latest message' });
  await says('run-998', '5 guests');
  assert.equal(await bornAt(), before);
  await page.close();
});

test('what is opened at the end of a chat stays under the pointer, and open when it comes back into sight', async () => {
  const page = await pages.open({ scene: 'chat' });
  await shown(page);
  await say(page, '/tools');
  await page.waitFor(() => document.querySelector('.Reply:last-of-type [aria-busy="true"]') === null);
  await page.waitForText('Ran the tests');
  await page.waitFor(() => [...document.querySelectorAll('.Reply')].at(-1)?.getAttribute('aria-busy') === 'false');
  const moved = await page.evaluate(async () => {
    const line = [...document.querySelectorAll<HTMLElement>('button.Work-line')].find(one =>
      one.textContent?.includes('Ran the tests'),
    )!;
    const before = line.getBoundingClientRect().top;
    line.click();
    for (let frame = 0; frame < 20; frame++) await new Promise(requestAnimationFrame);
    return [Math.abs(line.getBoundingClientRect().top - before) < 2, line.getAttribute('aria-expanded')];
  });
  assert.deepEqual(moved, [true, 'true']);
  await page.close();
});

test('what an answer offers stays under the pointer when the files that it changed have been counted', async () => {
  const page = await pages.open({ scene: 'chat' });
  await shown(page);
  await say(page, 'Tidy up my folder');
  await page.waitFor(() => [...document.querySelectorAll('.Reply')].at(-1)?.getAttribute('aria-busy') === 'false');
  const [runId, rootId] = ['played-1', 'r'];
  const rule = { effect: 'allow', match: { kind: 'command', pattern: 'mv' } } as const;
  await page.answer('localRunner:listAgentRuns', { ok: true, value: [{ runId, state: 'completed' } as never] });
  await page.answer('localRunner:suggestedRules', { ok: true, value: [{ rootId, rule, kinds: [] }] });
  await page.answer('localRunner:countChanges', { ok: true, value: [{ runId, files: 3 }] });
  const tell = (event: string, payload: object) =>
    page.evaluate((name, told) => fake.emit(name as never, told as never), event, payload);
  await tell('localRunner:agent', { runId, kind: 'agent.run.finished' });
  await page.waitForText('Output');
  const place = () =>
    page.waitFor(() => {
      const button = [...document.querySelectorAll('button')].find(one => one.textContent?.startsWith('Always allow'));
      const { left, top } = button?.getBoundingClientRect() ?? {};
      return button && [left, top].join();
    });
  await page.waitForText('Always allow');
  // The answer has grown by its buttons, and the view goes along to its end first.
  await page.waitFor(() => {
    const { scrollHeight, clientHeight, scrollTop } = document.querySelector('.Transcript-scroller')!;
    return scrollHeight - clientHeight - scrollTop < 1;
  });
  const before = await place();
  await tell('localRunner:bindings', [{ rootId }]);
  await page.waitForText('3 files changed');
  assert.equal(await place(), before);

  await page.click({ role: 'button', name: '3 files changed' });
  // The focus stays in the answer: who cannot see the pane is told of it.
  await page.waitFor(() =>
    [...document.querySelectorAll('[role="status"]')].some(one => one.textContent === 'Shown beside: Changes and undo'),
  );
  await page.close();
});

test('what somebody is about to press stays under the pointer while more is written, and then they go along again', async () => {
  const page = await pages.open({ scene: 'chat' });
  await shown(page);
  const moved = await page.evaluate(async () => {
    const view = document.querySelector('.Transcript-scroller')!;
    const answer = [...document.querySelectorAll('.Reply')].at(-1)!;
    const button = answer.querySelector('.Reply-actions button')!;
    const more = () => Object.assign(document.createElement('p'), { style: 'height: 70px' });
    const frames = async (count: number) => {
      for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame);
    };
    const fromEnd = () => Math.round(view.scrollHeight - view.clientHeight - view.scrollTop);
    button.dispatchEvent(new PointerEvent('pointermove', { bubbles: true }));
    await frames(2);
    const { top } = button.getBoundingClientRect();
    const places: number[] = [];
    for (const add of [() => answer.append(more()), () => answer.prepend(more())]) {
      add();
      await frames(3);
      places.push(Math.round(button.getBoundingClientRect().top - top));
    }
    return { places, fromEnd: fromEnd() };
  });
  assert.deepEqual(moved, { places: [0, 0], fromEnd: 70 });
  await page.waitFor(() => {
    const { scrollHeight, clientHeight, scrollTop } = document.querySelector('.Transcript-scroller')!;
    return Math.round(scrollHeight - clientHeight - scrollTop) <= 0;
  });
  await page.close();
});

test('what was open when an answer was cut off has the form that it had while it was written', async () => {
  const page = await pages.open({ scene: 'chat-cut-off' });
  await shown(page);
  const bold = () => [...document.querySelectorAll('.Reply strong')].map(one => one.textContent);
  assert.deepEqual(await page.evaluate(bold), ['the flat', 'the papers']);
  assert.doesNotMatch(await page.text(), /\*\*/);
  await page.close();
});

test('nothing in a message is wider than its column', async () => {
  for (const width of [480, 760, 900]) {
    const page = await pages.open({ scene: 'chat-wide', width, height: 6000 });
    await shown(page);
    await page.waitFor(() => document.querySelector('.CodeBlock-language') !== null);
    const [needed, there] = await page.evaluate(() => {
      const { scrollWidth, clientWidth } = document.querySelector('.Transcript-scroller')!;
      return [scrollWidth, clientWidth];
    });
    assert.equal(needed, there, `${width} px`);
    await page.close();
  }
});

test('what is copied from a dark window can be read on white paper', async () => {
  const page = await pages.open({ scene: 'chat', theme: 'dark' });
  await shown(page);
  await page.click('.Reply p', { count: 3 });
  await page.press('Control+c');
  const pasted = page.evaluate(
    () =>
      new Promise<string>(done =>
        document.addEventListener('paste', event => done(event.clipboardData!.getData('text/html')), { once: true }),
      ),
  );
  await page.press('Control+v');
  const html = await pasted;
  assert.match(html, /Three things take the longest/);
  assert.deepEqual(
    new Set(html.match(/(?<=color: )rgb\([^)]*\)/g)),
    new Set(['rgb(33, 32, 29)', 'rgb(255, 255, 255)']),
  );
  await page.close();
});

test('what was typed in one go into a message is undone in one go', async () => {
  const page = await pages.open({ scene: 'chat' });
  await shown(page);
  const draft = () => page.evaluate(field => document.querySelector<HTMLTextAreaElement>(field)!.value, FIELD);
  await page.type('When does the ferry leave?', FIELD);
  const seen = [];
  for (const keys of ['Control+z', 'Control+Shift+z']) {
    await page.press(keys);
    seen.push(await draft());
  }
  assert.deepEqual(seen, ['', 'When does the ferry leave?']);
  await page.close();
});

/** What is pasted into the message field: as plain text, and as a letter takes it. */
async function paste(page: ScenePage) {
  const pasted = page.evaluate(
    () =>
      new Promise<string[]>(done => {
        const read = ({ clipboardData }: ClipboardEvent) =>
          done(['text/plain', 'text/html'].map(type => clipboardData!.getData(type)));
        document.addEventListener('paste', read, { once: true });
      }),
  );
  await page.press('Control+v');
  const [text = '', html = ''] = await pasted;
  await page.press('Control+a');
  await page.press('Delete');
  return { text, html };
}

test('formulas are drawn, and go into a letter and into a program as they were written', async () => {
  const page = await pages.open({ scene: 'chat-written' });
  await shown(page);
  await page.waitFor(() => document.querySelectorAll('.Formula math').length === 2);
  const before = await page.text();
  assert.doesNotMatch(before, /\$|\\/);

  const commasBelow = await page.evaluate(() => {
    const block = document.querySelector<HTMLElement>('.Reply .Markdown p')!;
    const [formula, comma] = [block.querySelector('math')!, document.createRange()];
    comma.selectNodeContents(document.querySelector('.Formula')!.nextSibling!);
    const widths = Array.from({ length: 150 }, (_, at) => 50 + at).filter(width => {
      block.style.width = `${width}px`;
      return comma.getBoundingClientRect().top > formula.getBoundingClientRect().bottom;
    });
    block.style.width = '';
    return widths;
  });
  assert.deepEqual(commasBelow, [], 'a comma stays beside its formula, however wide the line is');

  await page.evaluate(() => {
    // It ends within the second formula.
    const [first, end] = ['.Reply .Markdown p', '.Formula[data-line] msup'].map(one => document.querySelector(one)!);
    getSelection()!.setBaseAndExtent(first!, 0, end!, 1);
  });
  await page.press('Control+c');
  await page.type('', FIELD);
  const selected = await paste(page);
  assert.equal(
    selected.text.replace(/\n+/g, '\n').trim(),
    String.raw`Half of it is $\frac{1}{2}$, of H2O.1
May
June
So:
$$
x^2 = 4
$$`,
  );
  assert.match(selected.html, /\$\\frac\{1\}\{2\}\$/);
  assert.equal(await page.text(), before);

  await page.click('.Reply-actions button');
  await page.waitFor(() => document.querySelector('.Reply-actions button')?.ariaLabel === 'Copied');
  await page.type('', FIELD);
  const { text, html } = await paste(page);
  assert.match(text, /^Half of it is \$\\frac\{1\}\{2\}\$, of H<sub>2<\/sub>O/);
  assert.equal(
    /<p>.*<\/p>/s.exec(html)?.[0],
    String.raw`<p>Half of it is $\frac{1}{2}$, of H<sub>2</sub>O.<sup>1</sup></p>` +
      '<ol start="9"><li>May</li><li value="9">June</li></ol>' +
      '<p>So:<br>$$<br>x^2 = 4<br>$$<br>or press <kbd>Esc</kbd>.</p><p><sup>1</sup> A note</p>',
  );
  await page.close();
});

test('an answer is copied as it was written, and for letters and spreadsheets in its bare structure', async () => {
  const page = await pages.open({ scene: 'chat' });
  await shown(page);
  async function copied(question: string, end: string) {
    await say(page, question);
    await page.waitForText(end);
    const last = '.Transcript-row:last-child .Reply-actions button';
    await page.click(last);
    await page.waitFor(button => document.querySelector(button)?.ariaLabel === 'Copied', last);
    return paste(page);
  }
  const { text, html } = await copied('/plain', 'Ask again at any time');
  assert.match(text, /^## A first answer\n.*\*\*local Core\*\*.*\n\|---\|/s);
  const tags = new Set(html.match(/<[a-z][^>]*>/g));
  assert.equal(
    [...tags].join(''),
    '<html><head><body><h2><p><strong><h3><ol start="1"><li><em><table><thead><tr><th><tbody><td><pre><ul>' +
      '<a href="https://commonmark.org/help/"><code><blockquote>',
  );
  assert.match(html, /<pre>const next = .*;\nif \(next\) await next.run\(\);<\/pre>/);
  assert.match((await copied('/components table', 'Is anything missing?')).html, /<td>Porto<\/td>/);
  await page.close();
});
