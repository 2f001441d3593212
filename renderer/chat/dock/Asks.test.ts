import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import type { asks as pile, ongoingWork as work } from '../../page/asks.ts';
import { openPages, type ScenePage } from '../../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const button = (name: string) => ({ role: 'button', name });
/** The card asks this, and takes an answer. */
const asks = (page: ScenePage, question: string) =>
  page.waitFor(wanted => {
    const isReady = document.querySelector('.AskChoices > :first-child:not([aria-disabled])') !== null;
    return isReady && document.querySelector('.Ask h2')?.textContent === wanted;
  }, question);
const done = (page: ScenePage) => page.evaluate(() => Reflect.get(window, 'done') as string[]);

test('what waits is decided by a click that was meant for it, and by nothing else', async () => {
  const page = await pages.open({ scene: 'dock' });
  await asks(page, 'Change build.json?');
  await page.click('textarea');
  await page.press('Enter');
  await page.press('Escape');
  // The second click of a double click would meet what stands there next.
  await page.click(button('Apply'), { count: 2 });
  await page.waitFor(() => document.querySelector('.Ask h2')?.textContent?.startsWith('Delete') === true);
  const { x, y } = await page.evaluate(() => {
    const place = document.querySelector('.AskChoices .Button')!.getBoundingClientRect();
    return { x: place.x + 20, y: place.y + 10 };
  });
  for (const type of ['mousePressed', 'mouseReleased'] as const) {
    await page.protocol('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
  }
  await page.press('Enter');
  assert.deepEqual(await done(page), ['applied']);
  assert.equal(await page.evaluate(() => document.activeElement?.tagName), 'TEXTAREA');
  await asks(page, 'Delete 214 double photos?');
  await page.click(button('Delete these files'));
  await page.waitFor(() => document.querySelector('.Ask') === null);
  assert.deepEqual(await done(page), ['applied', 'deleted']);
  await page.close();
});

test('who cannot see a question hears what it is about', async () => {
  const page = await pages.open({ scene: 'dock' });
  const hears = (words: string) =>
    page.waitFor(
      wanted => [...document.querySelectorAll('[role="status"]')].some(one => one.textContent?.includes(wanted)),
      words,
    );
  await hears('Your turn: Delete 214 double photos?');
  await page.click(button('Next'));
  await asks(page, 'Delete 214 double photos?');
  await page.click(button('Delete these files'));
  await hears('Your turn: Change build.json? It decides which programs run');
  await page.close();
});

test('a decision that did not get through is told, and can be made again', async () => {
  const page = await pages.open({ scene: 'dock' });
  await page.waitForText('1 of 2');
  await page.click(button('Next'));
  await asks(page, 'Delete 214 double photos?');
  await page.click(button('Next'));
  await asks(page, 'Change build.json?');
  await page.click(button('Leave as it is'));
  await page.waitForText('The folder is gone.');
  await page.click(button('Apply'));
  await page.waitFor(() => !document.body.textContent?.includes('build.json'));
  await page.close();
});

test('who writes when a question comes answers it, unless they have begun a message', async () => {
  for (const draft of ['', 'Half a message']) {
    const page = await pages.open({ scene: 'task-goal' });
    await page.waitFor(() => document.querySelector('.TaskView-actions button') !== null);
    await page.type(draft, '.Composer-field');
    await page.evaluate(() => {
      const { payload } = fake.answers['core:continuousTaskGet']!('') as { payload: { task: object } };
      const waiting = { kind: 'user', detail: { question: 'Who is to be insured?' }, since: new Date().toISOString() };
      const answer = { success: true as const, payload: { ...payload, task: { ...payload.task, waiting } } };
      fake.answers['core:continuousTaskGet'] = () => answer;
      // It looks at the goal again, and takes no caret.
      document.querySelector<HTMLElement>('.TaskView-actions button')!.click();
    });
    await page.waitFor(() => document.querySelector('.Ask input') !== null);
    await page.drawn();
    await page.type('Both of us');
    const written = await page.evaluate(() =>
      ['.Ask input', '.Composer-field'].map(one => document.querySelector<HTMLInputElement>(one)!.value),
    );
    assert.deepEqual(written, draft ? ['', `${draft}Both of us`] : ['Both of us', '']);
    await page.close();
  }
});

/** A task asks for one thing after the other, in the same card. */
const step = (page: ScenePage, of: string, about = `Step ${of}`) =>
  page.evaluate(
    (of, about) => {
      const { asks, done } = window as unknown as { asks: typeof pile; done: string[] };
      const run = async () => {
        done.push(of);
        if (of === 'slow') await new Promise(() => {});
        return null;
      };
      for (const { id } of asks.get().list) asks.drop(id);
      asks.put({
        id: 'task',
        of,
        chat: 'c0',
        since: 1,
        question: 'Run this command?',
        about,
        choices: [{ verb: 'Allow', run }],
      });
    },
    of,
    about,
  );
const isReady = (page: ScenePage, of: string) =>
  page.waitFor(about => {
    const isEnabled = document.querySelector('.AskChoices > :first-child:not([aria-disabled])') !== null;
    return isEnabled && document.querySelector('.Ask')?.textContent?.includes(about);
  }, `Step ${of}`);

test('a press that was meant for one step of a task decides no other, and the next one can be answered', async () => {
  const page = await pages.open({ scene: 'dock' });
  await asks(page, 'Change build.json?');
  await step(page, '1');
  await isReady(page, '1');
  // In the same moment in which the next step is drawn.
  await page.evaluate(() => {
    new MutationObserver((_, drawing) => {
      if (!document.querySelector('.Ask')?.textContent?.includes('Step 2')) return;
      drawing.disconnect();
      document.querySelector<HTMLElement>('.AskChoices > :first-child')!.click();
      document.title = 'pressed';
    }).observe(document.body, { subtree: true, childList: true, characterData: true });
  });
  await step(page, '2');
  await page.waitFor(() => document.title === 'pressed');
  assert.deepEqual(await done(page), []);
  await page.click('.AskChoices > :first-child');
  // The first one stays as it is for a while after it was answered.
  await step(page, '3');
  await page.click('.AskChoices > :first-child');
  assert.deepEqual(await done(page), ['2', '3']);
  await page.close();
});

test('an answer on its way is seen at once and after a look elsewhere, and is not given twice', async () => {
  const page = await pages.open({ scene: 'dock' });
  await asks(page, 'Change build.json?');
  await step(page, 'slow');
  const isTaken = () => page.evaluate(() => document.querySelector('.AskChoices [aria-busy="true"]') !== null);
  await page.click('.AskChoices > :first-child');
  assert.equal(await isTaken(), true);
  await page.click('[data-conversation="c1"]');
  await page.waitFor(() => document.querySelector('.Ask') === null);
  await page.click('[data-conversation="c0"]');
  await page.waitFor(() => document.querySelector('.Ask') !== null);
  assert.equal(await isTaken(), true);
  await page.evaluate(() => document.querySelector<HTMLElement>('.AskChoices > :first-child')!.click());
  assert.deepEqual(await done(page), ['slow']);
  await page.close();
});

test('a key that is held down answers one question and writes or sends nothing', async () => {
  const page = await pages.open({ scene: 'dock' });
  await asks(page, 'Change build.json?');
  await page.type('Half a message', 'textarea');
  const enter = (isRepeated: boolean) =>
    page.protocol('Input.dispatchKeyEvent', {
      type: 'keyDown',
      key: 'Enter',
      code: 'Enter',
      text: '\r',
      windowsVirtualKeyCode: 13,
      autoRepeat: isRepeated,
    });
  await page.evaluate(() => document.querySelector<HTMLElement>('.AskChoices .Button')!.focus());
  await enter(false);
  await page.waitFor(() => document.querySelector('.Ask h2')?.textContent?.startsWith('Delete') === true);
  await asks(page, 'Delete 214 double photos?');
  await enter(true);
  await page.evaluate(() => document.querySelector<HTMLElement>('.AskChoices .Button')!.focus());
  await enter(true);
  const draft = await page.evaluate(() => document.querySelector('textarea')?.value);
  assert.deepEqual([await done(page), draft, await page.asked('chat:send')], [['applied'], 'Half a message', []]);
  await page.close();
});

test('no part of a command is out of sight without a word that says so', async () => {
  const page = await pages.open({ scene: 'dock' });
  await asks(page, 'Change build.json?');
  const says = () =>
    page.evaluate(() => {
      const hint = document.querySelector('.Ask-body .InSight-more');
      return hint !== null && getComputedStyle(hint).visibility === 'visible';
    });
  await step(page, 'blanks', `ls${' \u2800'.repeat(1_200)}; rm -r notes`);
  await page.waitForText('ls ␣×2400 ; rm -r notes');
  assert.equal(await says(), false);
  await step(page, 'long', `${'ls\n.\n'.repeat(100)}rm -r notes`);
  await page.waitFor(() => document.querySelector('.Ask-body .InSight-more') !== null);
  assert.equal(await says(), true);
  await page.evaluate(() => document.querySelector('.Ask-body .InSight-place')!.scrollTo(0, 100_000));
  await page.waitFor(() => document.querySelector('[data-rest="seen"]') !== null);
  assert.equal(await says(), false);
  const word = `https://a.example/${'x'.repeat(300)}/pay`;
  const reachesTo = await page.evaluate(word => {
    const { asks } = window as unknown as { asks: typeof pile };
    for (const { id } of asks.get().list) asks.drop(id);
    asks.put({ id: 'long', chat: 'c0', since: 1, question: word, choices: [{ verb: word, run: async () => null }] });
    return new Promise<number>(resolve => {
      const beyond = (one: Element) => one.scrollWidth - one.clientWidth;
      const widest = () => Math.max(...[...document.querySelectorAll('.Ask, .Ask .InSight-place')].map(beyond));
      requestAnimationFrame(() => resolve(widest()));
    });
  }, word);
  assert.ok(reachesTo <= 0, `nor to the side: ${reachesTo}`);
  await page.close();
});

test('the task of an answer is told of below the chat, unless that is the newest, which tells of it itself', async () => {
  const page = await pages.open({ scene: 'dock' });
  await asks(page, 'Change build.json?');
  const told = (runId: string) =>
    page.evaluate(runId => {
      const { ongoingWork } = window as unknown as { ongoingWork: typeof work };
      for (const one of ongoingWork.get().list) ongoingWork.drop(one.id);
      ongoingWork.put({ id: 'task', chat: 'c0', runId, words: 'Sorting the photos' });
      return new Promise<boolean>(resolve =>
        requestAnimationFrame(() => resolve(document.querySelector('.NowLine') !== null)),
      );
    }, runId);
  assert.deepEqual([await told('run-0'), await told('run-1')], [true, false]);
  await page.close();
});

test('work that goes on folds into one line, and what the person has added stays in sight', async () => {
  const page = await pages.open({ scene: 'dock' });
  await asks(page, 'Change build.json?');
  const lines = await page.evaluate(() => {
    const { ongoingWork } = window as unknown as { ongoingWork: typeof work };
    for (const { id } of ongoingWork.get().list) ongoingWork.drop(id);
    const put = (words: string, more = {}) => ongoingWork.put({ id: words, chat: 'c0', words, ...more });
    for (const words of ['Sorting photos', 'Writing a letter']) put(words, { stop: async () => null });
    for (const words of ['Added: by train', 'Added: in May']) put(words);
    return new Promise<(string | null)[]>(resolve =>
      requestAnimationFrame(() =>
        resolve([...document.querySelectorAll('.NowLine')].map(({ textContent }) => textContent)),
      ),
    );
  });
  assert.deepEqual(lines, ['Added: by train', 'Added: in May', '2 running']);
  await page.close();
});

test('what comes under a resting pointer is not pressed by mistake', async () => {
  const page = await pages.open({ scene: 'dock' });
  await asks(page, 'Change build.json?');
  const goesOn = (id: string) =>
    page.evaluate(id => {
      const { ongoingWork, done } = window as unknown as { ongoingWork: typeof work; done: string[] };
      for (const one of ongoingWork.get().list) ongoingWork.drop(one.id);
      ongoingWork.put({ id, chat: 'c0', words: 'Working', stop: async () => done.push(id) });
    }, id);
  const stop = '.NowLine .IconButton';
  await goesOn('first');
  const place = await page.evaluate(selector => {
    const { x, y } = document.querySelector(selector)!.getBoundingClientRect();
    return { x: x + 8, y: y + 8 };
  }, stop);
  const pressSoonAfter = async (change: () => Promise<unknown>) => {
    const before = await page.drawn();
    await change();
    await page.drawn();
    await page.pressAt(before + 100, place);
  };
  const pressLater = async (clickCount?: number) => page.pressAt((await page.drawn()) + 400, place, clickCount);
  await page.protocol('Input.dispatchMouseEvent', { type: 'mouseMoved', ...place });
  await pressSoonAfter(() => goesOn('soon'));
  assert.deepEqual(await done(page), []);
  await pressLater();
  assert.deepEqual(await done(page), ['soon']);
  await goesOn('next');
  await pressLater(2);
  assert.deepEqual(await done(page), ['soon'], 'the second press of two was meant for what stood there');

  // What loads above a question moves its answers.
  await page.evaluate(() => {
    const { ongoingWork } = window as unknown as { ongoingWork: typeof work };
    for (const { id } of ongoingWork.get().list) ongoingWork.drop(id);
  });
  await step(page, 'asked');
  await isReady(page, 'asked');
  const answersMove = () =>
    page.evaluate(({ x, y }) => {
      const place = document.querySelector('.AskChoices .Button')!.getBoundingClientRect();
      document.querySelector<HTMLElement>('.AskChoices')!.style.translate = `${x - place.x - 8}px ${y - place.y - 8}px`;
    }, place);
  await pressSoonAfter(answersMove);
  assert.deepEqual(await done(page), ['soon']);
  await pressLater();
  assert.deepEqual(await done(page), ['soon', 'asked'], 'what was there to be seen is answered');
  await page.close();
});
