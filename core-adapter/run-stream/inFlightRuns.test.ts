import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  type AssistantRunCancelTarget,
  AssistantRunInFlightRegistry,
  mergeAssistantRunCancelTargets,
  requireSuccessfulAssistantRunCancellations,
  settleAssistantRunCancellations,
} from './inFlightRuns.ts';

const target = (runId: string, more: Partial<AssistantRunCancelTarget> = {}): AssistantRunCancelTarget => ({
  sessionId: 'c',
  runId,
  clientMessageId: `u-${runId}`,
  ...more,
});
const newlyRegisteredRefs = [{ attachmentId: 'a', contentHash: 'h' }];

test('a run is held until it is acknowledged, its conversation goes or its owner does', () => {
  const registry = new AssistantRunInFlightRegistry();
  const runIds = (owner?: string) => registry.all(owner).map(({ runId }) => runId);
  assert.throws(() => registry.begin(target(' ')), /Assistant Run in-flight identity is incomplete\./);
  assert.throws(
    () => registry.begin(target('r', { newlyRegisteredRefs: [{ attachmentId: 'a', contentHash: ' ' }] })),
    /Assistant Run attachment cleanup identity is incomplete\./,
  );
  assert.deepEqual(runIds(), []);

  registry.begin(target(' one ', { ownerKey: 'me', newlyRegisteredRefs }));
  registry.begin(target('two'));
  registry.all()[0]!.newlyRegisteredRefs![0]!.attachmentId = 'changed';
  assert.deepEqual(registry.all('me'), [
    target('one', { clientMessageId: 'u- one', ownerKey: 'me', newlyRegisteredRefs }),
  ]);
  registry.begin(target('one'));
  assert.deepEqual([runIds(), runIds('me')], [['one', 'two'], []]);

  registry.begin(target('two', { ownerKey: 'me' }));
  registry.clearSession(' c ', 'me');
  assert.deepEqual(registry.forSession('c'), [target('one')]);
  registry.begin(target('three', { sessionId: 'd' }));
  registry.clearSession('c', '');
  assert.deepEqual(runIds(), ['three']);
  registry.acknowledge('d', 'three');
  assert.deepEqual(runIds(), []);
});

test('a run that is known twice is stopped once, with all that is known of it', () => {
  const durable = [target('r'), target('s', { ownerKey: 'me' })];
  const inFlight = [
    target('s'),
    target('r', { clientMessageId: 'other', ownerKey: 'me', newlyRegisteredRefs }),
    target('t'),
  ];
  assert.deepEqual(mergeAssistantRunCancelTargets(durable, inFlight), [
    target('r', { ownerKey: 'me', newlyRegisteredRefs }),
    target('s', { ownerKey: 'me' }),
    target('t'),
  ]);
});

test('runs are stopped one after another, and each is tried', async () => {
  let underWay = 0;
  const settlement = await settleAssistantRunCancellations(
    [target('a'), target('b'), target('c')],
    async ({ runId }) => {
      assert.equal(underWay++, 0);
      await Promise.resolve();
      underWay--;
      if (runId === 'b') throw new Error('Core is away.');
      return runId === 'a' ? { cancelled: true } : {};
    },
  );
  const result = (runId: string, success: boolean, cancelled = false) => ({
    sessionId: 'c',
    runId,
    success,
    cancelled,
  });
  assert.deepEqual(settlement, {
    success: false,
    cancelled: 1,
    results: [result('a', true, true), { ...result('b', false), error: 'Core is away.' }, result('c', true)],
  });
  assert.throws(() => requireSuccessfulAssistantRunCancellations(settlement), /Core is away/);

  const none = await settleAssistantRunCancellations([], () => Promise.reject(new Error()));
  assert.deepEqual(none, { success: true, cancelled: 0, results: [] });
  requireSuccessfulAssistantRunCancellations(none);
});
