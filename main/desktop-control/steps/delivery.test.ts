import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as later } from 'node:timers/promises';
import { DesktopControlError } from '../companion/desktopControlError.ts';
import { openControlDesk, refusal } from '../testing/controlCore.ts';

const TYPE = { action: 'desktop.type', text: 'once', targetApp: 'TextEdit' };

test('a step that comes again is told again, and never done twice', async t => {
  let isLost = true;
  const desk = await openControlDesk(t, {
    answer(path) {
      if (!path.endsWith('/complete') || !isLost) return undefined;
      throw refusal(409, 'device_node_lease_stale');
    },
  });
  const work = desk.work(TYPE);
  desk.waiting.push(work);
  await desk.claim();
  const text = () => desk.desktop.front?.windows.at(-1)?.elements[0]?.value;
  assert.deepEqual([text(), desk.receipts.length], ['once', 0]);
  isLost = false;
  desk.waiting.push(work);
  await desk.claim();
  assert.deepEqual([text(), desk.receipts.map(({ kind }) => kind)], ['once', ['complete']]);
  assert.equal(desk.receipts[0]?.evidence['outcomeCode'], 'desktop_text_typed');
});

test('a grant that is taken back ends a command that runs, too', async t => {
  const desk = await openControlDesk(t);
  let held = 0;
  desk.executor.registerDesktopControlExtension({
    capability: 'desktop.run_command',
    ...{ available: () => true, executionTimeoutMs: () => 60_000 },
    async execute(_params, _evidence, { checkpoint }) {
      for (;;) {
        checkpoint();
        held++;
        await later(5);
      }
    },
  });
  const running = desk.run({ action: 'desktop.run_command' });
  while (held === 0) await later(5);
  desk.state.isWithdrawn = true;
  const [receipt] = await running;
  assert.equal(receipt?.failureCode, 'desktop_control_not_granted');
});

test('another app in front by the person’s own click is a take-over, and no failure', async t => {
  const desk = await openControlDesk(t);
  desk.executor.registerDesktopControlExtension({
    capability: 'desktop.menu',
    ...{ available: () => true, executionTimeoutMs: () => 60_000 },
    async execute() {
      setTimeout(desk.executor.pauseForUser, 2);
      throw new DesktopControlError('desktop_frontmost_app_changed', 'The frontmost app changed.');
    },
  });
  const [receipt] = await desk.run({ action: 'desktop.menu' });
  assert.equal(receipt?.failureCode, 'interrupted_by_user');
});
