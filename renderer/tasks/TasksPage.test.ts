import assert from 'node:assert/strict';
import test, { after, before } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { asks as pile } from '../page/asks.ts';
import { openPages, type ScenePage } from '../testing/pages.ts';

let pages: Awaited<ReturnType<typeof openPages>>;
before(async () => {
  pages = await openPages();
});
after(() => pages?.close());

const HEATING = 'Why does the heating knock at night?';
const LONG = 'Compare three health insurance offers, with what each one leaves out';
const more = (name: string) => ({ role: 'button', name: `More for “${name}”` });
const focused = (page: ScenePage) =>
  page.evaluate(() => {
    const { activeElement: one } = document;
    return one?.getAttribute('aria-label') ?? one?.querySelector('.Row-title')?.textContent;
  });

async function openTasks() {
  const page = await pages.open({ scene: 'tasks', width: 1280, height: 1400 });
  // What each task asks comes a moment after the tasks.
  await page.waitFor(() => {
    const shown = document.querySelector('.PlacePage')?.textContent ?? '';
    return ['Keep 12 files?', 'A step of this task', 'companion is done', 'yearly report'].every(one =>
      shown.includes(one),
    );
  });
  return page;
}

test('what says it all is decided in the list, and the rest in its chat', async () => {
  const page = await openTasks();
  await page.waitFor(() => document.querySelector('.AskRow .Button:not([aria-disabled])') !== null);
  await page.click({ role: 'button', name: 'Don’t allow' });
  await page.waitFor(() => fake.asked.some(([name]) => name === 'agentTasks:confirm'));
  assert.equal(await page.evaluate(() => document.querySelector('.PlacePage') !== null), true);
  assert.doesNotMatch(await page.text(), /Delete these files/);
  await page.click({ role: 'button', name: 'Delete 214 double photos? Moving to Lisbon in May · 3 minutes ago' });
  await page.waitForText('Delete these files');
  await page.close();
});

test('what a person is only told is nobody’s turn, and stands beside the questions of its chat', async () => {
  const page = await openTasks();
  const listsWith = (words: string) =>
    page.evaluate(
      wanted =>
        [...document.querySelectorAll('.PlacePage .Rows')]
          .filter(one => one.textContent?.includes(wanted))
          .map(one => one.getAttribute('aria-label')),
      words,
    );
  assert.deepEqual(await listsWith('Delete 214 double photos?'), ['Your turn']);
  assert.deepEqual(await listsWith('companion is done'), ['News']);
  await page.click({ role: 'button', name: 'Delete 214 double photos? Moving to Lisbon in May · 3 minutes ago' });
  // Neither hides the other.
  const shows = (isTold: boolean) =>
    page.waitFor(
      wanted =>
        document.querySelector('.Ask h2')?.textContent === 'Delete 214 double photos?' &&
        document.body.textContent.includes('Three crossings compared') === wanted,
      isTold,
    );
  await shows(true);
  await page.waitFor(() => document.querySelector('.Told .Button:not([aria-disabled])') !== null);
  await page.click({ role: 'button', name: 'OK' });
  await shows(false);
  await page.close();
});

test('a question names its chat, also where that is too old to be listed', async () => {
  const page = await openTasks();
  await page.evaluate(() => {
    const listed = fake.answers['agentTasks:list']!({}) as unknown as { tasks: { group: string }[] };
    const ids = { taskId: `agent_run_${'9'.repeat(32)}`, runId: 'old.1', conversationId: 'old' };
    const old = { ...ids, conversationTitle: 'The old boat' };
    const tasks = listed.tasks.map(one => (one.group === 'budget_paused' ? { ...one, ...old } : one));
    Object.assign(fake.answers, { 'agentTasks:list': () => ({ ...listed, tasks }) });
  });
  await page.emit('app:menuCommand', { command: 'newChat' });
  await page.waitFor(() => document.querySelector('.TasksPart') === null);
  await page.click('.SideRow');
  await page.waitFor(() =>
    [...document.querySelectorAll('.AskRow')].some(({ textContent }) => textContent?.includes('The old boat')),
  );
  await page.close();
});

test('a press meets the task that was under the pointer, and none that has just come there', async () => {
  const page = await openTasks();
  const isOpen = () => page.evaluate(() => document.querySelector('[role="menu"]') !== null);
  const place = await page.evaluate(label => {
    const { x, y, width, height } = document
      .querySelector(`.TasksPart [aria-label="${label}"]`)!
      .getBoundingClientRect();
    return { x: x + width / 2, y: y + height / 2 };
  }, more(HEATING).name);
  await page.protocol('Input.dispatchMouseEvent', { type: 'mouseMoved', ...place });
  // By then the hand has come to rest.
  await pause(400);
  const before = await page.drawn();
  await page.evaluate(() => {
    const { asks } = window as unknown as { asks: typeof pile };
    asks.put({ id: 'new', chat: 'c5', since: Date.now(), question: 'Another one?', choices: [] });
  });
  await page.drawn();
  const under = await page.evaluate(
    ({ x, y }) => document.elementFromPoint(x, y)?.closest('button')?.getAttribute('aria-label'),
    place,
  );
  assert.equal(under, more(LONG).name);
  await page.pressAt(before + 100, place);
  assert.equal(await isOpen(), false);
  await page.pressAt((await page.drawn()) + 400, place);
  await page.waitFor(() => document.querySelector('[role="menu"]') !== null);
  await page.close();
});

test('with the keys one goes from row to row, and back to the row whose details were open', async () => {
  const page = await openTasks();
  await page.evaluate(name => {
    const rows = [...document.querySelectorAll<HTMLElement>('.TasksPart .Row-press')];
    rows.find(one => one.textContent?.startsWith(name))!.focus();
  }, LONG);
  await page.press('ArrowDown');
  assert.equal(await focused(page), HEATING);
  await page.press('Tab');
  await page.press('Enter');
  await page.waitFor(() => document.activeElement?.closest('[role="menu"]') !== null);
  await page.press('Enter');
  await page.waitFor(() => document.querySelector('.TaskView') !== null);
  await page.click('.PaneTab-close');
  await page.waitFor(name => document.activeElement?.getAttribute('aria-label') === name, more(HEATING).name);

  // It ends while its menu is open.
  await page.press('Enter');
  await page.waitFor(() => document.activeElement?.closest('[role="menu"]') !== null);
  await page.evaluate(() => {
    const list = fake.answers['agentTasks:list']!;
    fake.answers['agentTasks:list'] = async (...query) => {
      const answer = await list(...query);
      return 'tasks' in answer ? { ...answer, tasks: answer.tasks.filter(one => one.conversationId !== 'c5') } : answer;
    };
    dispatchEvent(new Event('focus'));
  });
  await page.waitFor(name => document.activeElement?.textContent?.startsWith(name), 'Budget for the kitchen');
  await page.close();
});

test('what adds a routine comes with the list, and stays where it came', async () => {
  const page = await openTasks();
  await page.emit('app:menuCommand', { command: 'newChat' });
  await page.waitFor(() => document.querySelector('.TasksPart') === null);
  await page.evaluate(() => {
    const none = new Promise(tell => Object.assign(window, { tell: () => tell({ success: true, routines: [] }) }));
    fake.answers['routines:list'] = () => none as never;
  });
  await page.click('.SideRow');
  await page.waitForText('Routines');
  const isThere = () => /New routine/.test(document.querySelector('.PlacePage')!.textContent!);
  assert.equal(await page.evaluate(isThere), false);
  await page.evaluate(() => (window as unknown as { tell(): void }).tell());
  await page.waitFor(isThere);
  await page.close();
});

test('a task is over once its answer is there', async () => {
  const page = await openTasks();
  const isOver = (wanted: boolean) =>
    page.waitFor(is => /Done in 12 steps/.test(document.querySelector('.PlacePage')?.textContent ?? '') === is, wanted);
  await isOver(true);
  await page.evaluate(() => {
    const rows = [...document.querySelectorAll<HTMLElement>('.TasksPart .Row-press')];
    rows.find(one => one.textContent!.includes('Done in 12 steps'))!.click();
  });
  await page.waitFor(() => document.querySelector('.PlacePage') === null);
  const tell = (pending: boolean) =>
    page.emit('runtime:run', {
      sessionId: 'c7',
      runId: 'r7',
      messageId: '',
      requestId: '',
      run: { pending, status: pending ? 'executing' : 'succeeded', events: [] },
    } as never);
  await tell(true);
  await page.click('.SideRow');
  await page.waitForText('Finished');
  await isOver(false);
  await tell(false);
  await isOver(true);
  await page.close();
});

test('the list stays where it is when it could not be updated', async () => {
  const page = await openTasks();
  const places = () =>
    page.evaluate(() =>
      [...document.querySelectorAll('.TasksPart')].map(one => Math.round(one.getBoundingClientRect().top)),
    );
  const before = await places();
  await page.answer('agentTasks:list', { success: false, status: 503 } as never);
  await page.emit('app:menuCommand', { command: 'newChat' });
  await page.waitFor(() => document.querySelector('.TasksPart') === null);
  await page.click('.SideRow');
  await page.waitForText('This couldn’t be updated');
  assert.deepEqual(await places(), before);
  await page.close();
});

test('every Stop is sent, also while nobody knows whether the one before was heard', async () => {
  const page = await pages.open({ scene: 'view-output' });
  await page.answer('localRunner:cancelAgentRun', { ok: false, code: 'runner_disconnected', unclear: true });
  for (const times of [1, 2]) {
    await page.click({ role: 'button', name: 'Stop' });
    await page.waitFor(() => document.querySelector('.OutputView-head [aria-busy="true"]') === null);
    assert.equal((await page.asked('localRunner:cancelAgentRun')).length, times);
  }
  await page.close();
});
