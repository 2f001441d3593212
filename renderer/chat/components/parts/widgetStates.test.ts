import assert from 'node:assert/strict';
import test from 'node:test';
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
