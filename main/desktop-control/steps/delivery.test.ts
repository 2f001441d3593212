import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as later } from 'node:timers/promises';
import { until } from '../../../shared/testing/until.ts';
import { DesktopControlError } from '../companion/desktopControlError.ts';
import type { StepPresenter } from '../step-kinds/stepPresenter.ts';
import { openControlDesk, refusal } from '../testing/controlCore.ts';
import { createBegunSteps } from './begunSteps.ts';

const TYPE = { action: 'desktop.type', text: 'once', targetApp: 'TextEdit' };

test('a step whose receipt is refused isn’t told as failed; it is told again when it comes again, and never done twice', async t => {
  for (const refused of [refusal(409, 'device_node_lease_stale'), refusal(422, 'evidence_refused')]) {
    let isRefused = true;
    const desk = await openControlDesk(t, {
      answer(path) {
        if (path.endsWith('/complete') && isRefused) throw refused;
      },
    });
    const work = desk.work(TYPE);
    desk.waiting.push(work);
    await desk.claim();
    const text = () => desk.desktop.front?.windows.at(-1)?.elements[0]?.value;
    assert.deepEqual([text(), desk.receipts], ['once', []], refused.code);
    isRefused = false;
    desk.waiting.push(work);
    await desk.claim();
    assert.deepEqual([text(), desk.receipts.map(({ kind }) => kind)], ['once', ['complete']]);
    assert.equal(desk.receipts[0]?.evidence['outcomeCode'], 'desktop_text_typed');
  }
});

test('nor is it after a start of the application in between, however far it got', async t => {
  const held = new Map<string, unknown>();
  const store = {
    get: (key: string) => structuredClone(held.get(key)),
    set: (key: string, value: unknown) => void held.set(key, structuredClone(value)),
  };
  const secrets = {
    encryptSecretForStore: (text: unknown) => Buffer.from(String(text)).toString('base64'),
    decryptSecretFromStore: (_: string, sealed: unknown) => Buffer.from(String(sealed), 'base64').toString(),
  };
  const begunSteps = (of = store) => createBegunSteps({ store: of, secrets });
  let isDown = true;
  const answer = (path: string) => {
    if (isDown && /complete|fail$/.test(path)) throw refusal(409, 'device_node_lease_stale');
  };
  const before = await openControlDesk(t, { answer, executor: { begunSteps: begunSteps() } });
  const [done, torn] = [before.work(TYPE), before.work(TYPE)];
  // What the disk holds at the moment of an input is all that is left of a process that is killed then.
  const left = new Map<string, unknown>();
  before.served.onAsked = method => {
    if (method === 'type-text' && left.size === 0)
      for (const [key, value] of structuredClone(held)) left.set(key, value);
  };
  before.waiting.push(done);
  await before.claim();
  before.waiting.push(torn);
  before.served.switches = { exitAt: 'type-text' };
  await before.claim();
  assert.equal(
    JSON.stringify([...held]).includes('TextEdit'),
    false,
    'what the person sees is not stored in the clear',
  );

  isDown = false;
  const after = await openControlDesk(t, { answer, executor: { begunSteps: begunSteps() } });
  after.waiting.push(done, torn);
  await after.claim();
  assert.deepEqual(
    after.receipts.map(({ evidence, failureCode }) => failureCode ?? evidence['outcomeCode']),
    ['desktop_text_typed', 'desktop_input_unconfirmed'],
  );
  assert.equal(
    after.served.asked.some(({ method }) => method === 'type-text'),
    false,
  );
  assert.deepEqual([...held.values()], [{}], 'nothing is kept once Core knows');

  const killed = {
    get: (key: string) => left.get(key),
    set: (key: string, value: unknown) => void left.set(key, value),
  };
  const last = await openControlDesk(t, { executor: { begunSteps: begunSteps(killed) } });
  last.waiting.push(done);
  await last.claim();
  assert.deepEqual(
    [last.receipts[0]?.failureCode, last.served.asked.some(({ method }) => method === 'type-text')],
    ['desktop_input_unconfirmed', false],
  );
});

test('typing at a point is the assistant’s own click and keys, and a later click the person’s', async t => {
  const hands: string[] = [];
  const presenter: StepPresenter = {
    stepStarted() {},
    appKnown() {},
    stepEnded: () => void hands.push('end'),
    async beforeInput() {},
    aroundCapture: take => take(),
    injecting(hand) {
      hands.push(hand);
      return () => void hands.push(`${hand} arrived`);
    },
  };
  const desk = await openControlDesk(t, { executor: { presenter } });
  await desk.run({ ...TYPE, target: { kind: 'point', x: 200, y: 200 } });
  assert.deepEqual(hands, ['mouse', 'mouse arrived', 'keys', 'keys arrived', 'end']);
});

test('a grant that is taken back ends a command that runs, and so does a quit', async t => {
  const desk = await openControlDesk(t);
  let held = 0;
  desk.executor.registerDesktopControlExtension({
    capability: 'desktop.run_command',
    available: () => true,
    executionTimeoutMs: () => 60_000,
    async execute(_params, _evidence, { checkpoint }) {
      for (;;) {
        checkpoint();
        held++;
        await later(5);
      }
    },
  });
  for (const [end, failureCode] of [
    [() => (desk.state.isWithdrawn = true), 'desktop_control_not_granted'],
    [desk.executor.stop, 'desktop_step_closed'],
  ] as const) {
    Object.assign(desk.state, { isWithdrawn: false });
    held = 0;
    const running = desk.run({ action: 'desktop.run_command' });
    await until('The command runs', () => held > 0);
    void end();
    const [receipt] = await running;
    assert.equal(receipt?.failureCode, failureCode);
  }
});

test('what fails once another account is signed in is told to nobody in its name', async t => {
  const desk = await openControlDesk(t, { executor: { heartbeatMs: 100 } });
  desk.executor.registerDesktopControlExtension({
    capability: 'desktop.menu',
    available: () => true,
    executionTimeoutMs: () => 60_000,
    async execute() {
      desk.state.context++;
      await later(50);
      throw refusal(404, 'not_found');
    },
  });
  await desk.run({ action: 'desktop.menu' });
  const told = desk.asked.map(({ path }) => path.split('/').at(-1));
  assert.deepEqual([...new Set(told)], ['claim']);
});

test('another app in front by the person’s own click is a take-over, and no failure', async t => {
  const desk = await openControlDesk(t);
  desk.executor.registerDesktopControlExtension({
    capability: 'desktop.menu',
    available: () => true,
    executionTimeoutMs: () => 60_000,
    async execute() {
      setTimeout(desk.executor.pauseForUser, 2);
      throw new DesktopControlError('desktop_frontmost_app_changed', 'The frontmost app changed.');
    },
  });
  const [receipt] = await desk.run({ action: 'desktop.menu' });
  assert.equal(receipt?.failureCode, 'interrupted_by_user');
});

test('while the person is being asked, commands wait for another time, and notifications come', async t => {
  const desk = await openControlDesk(t);
  desk.state.isPersonAsked = true;
  for (const [capability, more] of [
    ['desktop.run_command', {}],
    ['desktop.notify', { pressesNothing: true }],
  ] as const) {
    const execute = async () => ({ outcomeCode: capability });
    const kind = { capability, available: () => true, executionTimeoutMs: () => 1000, execute, ...more };
    desk.executor.registerDesktopControlExtension(kind);
  }
  const receipts = await desk.run({ action: 'desktop.run_command' }, { action: 'desktop.notify' });
  assert.deepEqual(
    receipts.map(({ failureCode }) => failureCode),
    ['desktop_confirmation_open', undefined],
  );
});

test('a companion that ends while it only looked is told as gone, unless the step was stopped', async t => {
  for (const [end, failureCode] of [
    [() => {}, 'desktop_executor_unavailable'],
    [(desk: Awaited<ReturnType<typeof openControlDesk>>) => void desk.executor.stop(), 'desktop_step_closed'],
  ] as const) {
    const desk = await openControlDesk(t);
    desk.served.switches = { exitAt: 'frontmost-app' };
    desk.served.onAsked = method => void (method === 'frontmost-app' && end(desk));
    const [receipt] = await desk.run(TYPE);
    assert.equal(receipt?.failureCode, failureCode);
  }
});

test('a pause that Core asks for holds up the next step, too', async t => {
  let pauseMs = 5000;
  const desk = await openControlDesk(t, { executor: { cooldown: { remainingMs: () => pauseMs } } });
  const copy = { action: 'desktop.clipboard_write', text: 'x' };
  assert.equal((await desk.run(copy, copy)).length, 1);
  pauseMs = 0;
  assert.equal((await desk.run()).length, 1);
});
