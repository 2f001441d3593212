import assert from 'node:assert/strict';
import test from 'node:test';
import { readUiSandboxStateMessage } from '../../../../core-adapter/ui-components/widgets/widgetState.ts';
import { countWork } from '../../../../shared/testing/countWork.ts';
import { createWidgetStates } from './widgetStates.ts';

test('what a widget saved last is what stays, however often it saves', async () => {
  const asked: unknown[] = [];
  const first = Promise.withResolvers<void>();
  const states = createWidgetStates('run', 'widget', {
    async load() {
      asked.push('load');
      return { ok: true, revision: 2, state: 3 };
    },
    async save(data) {
      asked.push(data);
      await first.promise;
      return { ok: true, revision: asked.length };
    },
  });
  const outcomes = [states.save(1)];
  await new Promise(setImmediate);
  outcomes.push(states.save(2), states.save(3), states.load(), states.save(4));
  await new Promise(setImmediate);
  assert.deepEqual(asked, [1]);
  first.resolve();
  const revisions = (await Promise.all(outcomes)).map(one => one.ok && one.revision);
  assert.deepEqual(
    [asked, revisions],
    [
      [1, 3, 'load', 4],
      [1, 2, 2, 2, 4],
    ],
  );
});

test('what is more than a widget may keep goes nowhere, and what it asks for over and over is asked once', async () => {
  let asked = 0;
  const core = async () => ({ ok: true, revision: ++asked }) as const;
  const states = createWidgetStates('run', 'restless', { load: core, save: core });
  // A few lists that hold each other ten times are more values than could be counted.
  let nested: unknown = 1;
  for (let depth = 0; depth < 15; depth++) nested = Array(10).fill(nested);
  const worked = countWork();
  for (const state of ['x'.repeat(65_535), { a: 'é'.repeat(40_000) }, Array(40_000).fill(1), nested]) {
    assert.deepEqual(await states.save(state), { ok: false, reasonCode: 'too_large' });
    const message = { protocol: 'vesk-ui-sandbox/1', type: 'state.save', componentId: 'c1', requestId: 'r', state };
    assert.ok(readUiSandboxStateMessage(message, 'c1'));
  }
  assert.ok(worked() < 2_000);
  assert.equal(asked, 0);
  assert.equal((await states.save('x'.repeat(65_534))).ok, true);
  await Promise.all(Array.from({ length: 1_000 }, () => states.load()));
  assert.equal(asked, 2);
});
