import assert from 'node:assert/strict';
import { EventEmitter } from 'node:events';
import { test } from 'node:test';
import type { HostBrowserActionResultV1 } from '../../../core-contracts/browser/actionRecords.ts';
import { recordingLog } from '../../../shared/log.ts';
import { TestClock } from '../../../shared/testClock.ts';
import { openTestBrowser } from '../testing/browserDesk.ts';
import { createBrowserRuns } from './browserRuns.ts';
import { createEchoes } from './echoes.ts';
import { createInAppBrowserExecutor } from './executor.ts';
import { createTabDebuggers } from './tabDebuggers.ts';

type Result = HostBrowserActionResultV1;

/** An executor over pages that never answer the protocol: what it does by the host alone. */
function open() {
  const browser = openTestBrowser();
  const clock = new TestClock(browser.clock.now());
  const resumed: string[] = [];
  const desk = { waiting: 1 };
  const executor = createInAppBrowserExecutor({
    clock,
    log: recordingLog(),
    cursor: null,
    debuggers: createTabDebuggers(),
    host: browser.host.executor,
    async sendResume({ resolution }) {
      resumed.push(resolution);
      return { resumed: desk.waiting };
    },
  });
  let seq = 0;
  async function act(tool: string, args: object = {}, more: object = {}): Promise<Result> {
    const request = {
      requestId: `r${++seq}`,
      kind: 'browser.action',
      args: {
        runId: 'run',
        toolCallId: `agent_tool_call_${'a'.repeat(32)}`,
        groupId: 'chat',
        seq,
        tool: `browser.${tool}`,
        arguments: args,
        label: 'Reading',
        urlPolicy: 'vesk_strict_public',
        maskSecureFields: true,
        ...more,
      },
    };
    const answer = await executor.handle(request);
    assert.ok(answer?.ok, JSON.stringify(answer));
    return answer.result as Result;
  }
  const wait = (time = 20) => act('wait', { time });
  const state = () => {
    const mark = browser.tabs().at(-1)?.controlled;
    return mark ? (mark.state ?? 'operating') : null;
  };
  /** The person presses in the page. */
  const press = () => browser.pages.at(-1)!.emit('input-event', {}, { type: 'mouseDown', x: 500, y: 5 });
  return { ...browser, executor, act, wait, state, press, clock, resumed, desk };
}
const told = ({ outcome, ...more }: Result) => [outcome, 'message' in more ? more.message : undefined];
const TOOK = ['user_takeover', 'The user took over the tab.'];
const HAS = ['refused', 'The user has the tab; wait until it is handed back.'];

async function started() {
  const desk = open();
  desk.host.executor.openTaskTab({ url: 'https://a.org/', conversationId: 'chat' });
  desk.pages.at(-1)!.commit('https://a.org/');
  const first = desk.wait(0.1);
  await desk.clock.advance(100);
  assert.equal((await first).outcome, 'done');
  return desk;
}

test('a press ends every call that runs, and the run waits until it is handed back', async () => {
  const { wait, act, state, press, executor, tabs, clock, resumed, desk } = await started();
  const { tabId } = tabs().at(-1)!;
  const calls = [wait(), wait()];
  await clock.advance(100);
  assert.equal(state(), 'operating');
  press();
  assert.deepEqual((await Promise.all(calls)).map(told), [TOOK, TOOK]);
  assert.deepEqual([told(await wait()), state()], [HAS, 'taken_over']);
  // The Runner waits only after a while, and its next call comes before the answer to the first word.
  desk.waiting = 0;
  const handed = executor.control({ action: 'handback', tabId });
  await clock.advance(0);
  const next = act('tabs', { action: 'list' });
  await clock.advance(300);
  desk.waiting = 1;
  await clock.advance(300);
  assert.deepEqual([await handed, (await next).outcome, state()], [{ ok: true, runs: 1 }, 'done', 'operating']);
  assert.ok(resumed.length > 1 && resumed.every(one => one === 'handback'));
});

test('a take-over between two calls is told to the next one, and a stop ends it all', async () => {
  const { wait, state, executor, tabs, clock, resumed } = await started();
  const { tabId } = tabs().at(-1)!;
  await executor.control({ action: 'takeover', conversationId: 'chat' });
  assert.deepEqual([told(await wait()), told(await wait())], [TOOK, HAS]);
  await executor.control({ action: 'stop', tabId });
  assert.deepEqual([state(), resumed.at(-1)], [null, 'end']);
  const ended = ['refused', "The user ended Vesk's control of the browser."];
  assert.deepEqual(told(await wait()), ended);
  assert.deepEqual(await executor.control({ action: 'stop', conversationId: 'chat' }), {
    ok: false,
    code: 'browser_control_not_found',
  });
  await clock.advance(200_000);
});

test('a hand-back that came before the Runner knew of the take-over reaches it all the same', async () => {
  const { wait, executor, tabs, clock, desk, resumed, state } = await started();
  const { tabId } = tabs().at(-1)!;
  await executor.control({ action: 'takeover', tabId });
  desk.waiting = 0;
  const handed = executor.control({ action: 'handback', tabId });
  await clock.advance(4_900);
  assert.deepEqual(told(await wait()), TOOK);
  const before = resumed.length;
  desk.waiting = 1;
  await clock.advance(300);
  await handed;
  assert.deepEqual([resumed.length > before, state()], [true, 'operating']);
});

test('a hand-back that is pressed again comes no later', async () => {
  const { executor, tabs, clock, desk, state } = await started();
  const { tabId } = tabs().at(-1)!;
  await executor.control({ action: 'takeover', tabId });
  desk.waiting = 0;
  const first = executor.control({ action: 'handback', tabId });
  await clock.advance(2_000);
  const second = executor.control({ action: 'handback', tabId });
  await clock.advance(3_200);
  assert.equal(state(), 'operating');
  await Promise.all([first, second]);
});

test('where the person goes on in a tab themselves, the next page is theirs', async () => {
  const { wait, ask, tabs, clock, state } = await started();
  const { tabId } = tabs().at(-1)!;
  const call = wait();
  await clock.advance(100);
  ask('inAppBrowser:navigate', tabId, 'b.org');
  assert.deepEqual([told(await call), state()], [TOOK, 'taken_over']);
});

test('a press in a frame of another site takes over too', async () => {
  const { wait, pages, clock, state } = await started();
  const call = wait();
  await clock.advance(100);
  pages.at(-1)!.emit('before-mouse-event', {}, { type: 'mouseDown', x: 5, y: 5 });
  assert.deepEqual([told(await call), state()], [TOOK, 'taken_over']);
});

test('a key that the person presses in the page takes over, and one that they only let go of does not', async () => {
  const { wait, pages, clock, state } = await started();
  const call = wait();
  await clock.advance(100);
  const key = (type: string) => pages.at(-1)!.emit('before-input-event', { preventDefault() {} }, { type, key: 'a' });
  key('keyUp');
  assert.equal(state(), 'operating');
  key('keyDown');
  const now = state();
  await clock.advance(20_000);
  assert.deepEqual([told(await call), now], [TOOK, 'taken_over']);
});

test('a stop in one chat leaves the browser of another at work', async () => {
  const { wait, act, executor, clock, host, pages } = await started();
  host.executor.openTaskTab({ url: 'https://b.org/', conversationId: 'other' });
  pages.at(-1)!.commit('https://b.org/');
  const other = (time: number) => act('wait', { time }, { runId: 'other', groupId: 'other' });
  const earlier = other(0.1);
  await clock.advance(1_000);
  await earlier;
  const calls = [wait(1), other(1)];
  await clock.advance(100);
  const stopped = executor.control({ action: 'stop', conversationId: 'chat' });
  await clock.advance(2_000);
  assert.deepEqual(
    (await Promise.all(calls)).map(({ outcome }) => outcome),
    ['user_takeover', 'done'],
  );
  assert.deepEqual(await stopped, { ok: true, runs: 1 });
});

/** Gives the page a protocol. Answers all that is sent to it. */
function answerIn(page: object, answer: (method: string) => Promise<object>): string[] {
  const sent: string[] = [];
  const sendCommand = (method: string) => {
    sent.push(method);
    return answer(method);
  };
  const more = { isAttached: () => true, attach() {}, detach() {}, sendCommand };
  Object.assign(page, { debugger: Object.assign(new EventEmitter(), more) });
  return sent;
}

test('a call whose time is up does nothing more once the page answers', async () => {
  const { act, pages, clock } = await started();
  const { promise: answers, resolve: answer } = Promise.withResolvers<object>();
  const sent = answerIn(pages.at(-1)!, () => answers);
  // What has the focus is looked at first.
  const call = act('press_key', { key: 'Enter' });
  await clock.advance(41_000);
  const { outcome, ...more } = await call;
  assert.deepEqual([outcome, 'reason' in more && more.reason], ['failed', 'executor_timeout']);
  answer({});
  await new Promise(setImmediate);
  await clock.advance(1_000);
  assert.ok(sent.includes('Page.getFrameTree') && !sent.some(method => method.startsWith('Input.')), sent.join());
});

test('what was asked together with a field that only the person may fill in leaves the page to them', async () => {
  const { act, pages, clock, state } = await started();
  const answers: Readonly<Record<string, object>> = {
    'Page.getFrameTree': { frameTree: { frame: { id: 'top' } } },
    'Page.createIsolatedWorld': { executionContextId: 1 },
    'Runtime.callFunctionOn': { result: { value: { tag: 'input', type: 'password', editable: true } } },
  };
  const sent = answerIn(pages.at(-1)!, async method => answers[method] ?? {});
  const both = Promise.all([act('press_key', { key: 'a' }), act('press_key', { key: 'Tab' })]);
  await new Promise(setImmediate);
  await clock.advance(1_000);
  const [secret, next] = await both;
  assert.deepEqual([secret.outcome, told(next), state()], ['sensitive_field', HAS, 'handoff']);
  assert.ok(!sent.some(method => method.startsWith('Input.')), sent.join());
});

test('a run that rests lets go of its tabs', async () => {
  const { wait, state, clock } = await started();
  await clock.advance(119_000);
  assert.equal(state(), 'operating');
  await clock.advance(2_000);
  assert.equal(state(), null);
  const again = wait(1);
  await clock.advance(1_500);
  assert.equal((await again).outcome, 'done');
});

test('a page about which the person is asked waits for them, however long, and no more once they said no', async () => {
  const { host, tabs, clock } = open();
  host.executor.openTaskTab({ url: 'https://a.org/', conversationId: 'chat' });
  const { tabId } = tabs().at(-1)!;
  const runs = createBrowserRuns({
    host: host.executor,
    clock,
    cursor: null,
    debuggers: createTabDebuggers(),
    echoes: createEchoes(clock, 0),
    timings: { idleReleaseMs: 120_000, hoverHintMs: 0 },
  });
  const run = runs.of({ runId: 'asks', groupId: 'chat' });
  runs.adopt(run, tabId);
  runs.mark(run, tabId, 'Paying', 'confirm');
  runs.scheduleIdle(run);
  await clock.advance(300_000);
  assert.equal(tabs().at(-1)!.controlled?.state, 'confirm');
  runs.declined(run);
  assert.equal(runs.markOf(tabId)?.state, 'operating');
  await clock.advance(121_000);
  assert.equal(tabs().at(-1)!.controlled, null);
});

test('only public pages are opened, no code runs, and nobody else’s tab is touched', async () => {
  const { act, openPage, executor, tabs } = open();
  const user = openPage('https://a.org/');
  const reason = (result: Result) => ('reason' in result ? result.reason : result.outcome);
  const cases: [string, object, string][] = [
    ['navigate', { url: 'http://10.0.0.1/' }, 'url_policy'],
    ['navigate', { url: 'https://a.org:8080/' }, 'url_policy'],
    ['navigate', { url: 'https://a.org/', script: 'x' }, 'evaluate_forbidden'],
    ['navigate', { url: 'ftp://a.org/' }, 'argument_forbidden'],
    ['snapshot', {}, 'no_tab'],
    ['snapshot', { tabId: user.tabId }, 'tab_not_controlled'],
    ['tabs', { action: 'list' }, 'done'],
    ['tabs', { action: 'select', index: 5 }, 'tab_not_found'],
  ];
  for (const [tool, args, expected] of cases)
    assert.equal(reason(await act(tool, args)), expected, JSON.stringify(args));
  assert.equal(tabs().length, 1);
  assert.equal(await executor.handle({ requestId: 'a b' }), null);
  assert.deepEqual(await executor.handle({ requestId: 'a' }), { requestId: 'a', ok: false, code: 'app_invalid_input' });
  const headless = { headless: { taskId: `stask_${'a'.repeat(32)}`, browser: 'isolated' } };
  assert.equal(reason(await act('navigate', { url: 'https://a.org/' }, headless)), 'headless_unavailable');
});
