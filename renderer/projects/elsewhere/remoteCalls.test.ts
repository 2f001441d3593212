import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Clock } from '../../../shared/clock.ts';
import { callNode } from './remoteCalls.ts';

const nodeId = `device_node_${'a'.repeat(32)}`;
const data = { source: 'runner', observedAt: 1, items: [{ a: 1 }], truncated: false, bytes: 1, redactions: 0 };

test('a call to another computer is made once, then asked after until it has an answer', async () => {
  const asked: string[] = [];
  const waited: boolean[] = [];
  const after = (_ms: number, act: () => void) => {
    queueMicrotask(act);
    return () => {};
  };
  const clock = { now: () => 0, after } as Clock;
  const answers = [{ state: 'queued' }, { state: 'waits', awaitingApproval: true }, { result: { ok: true, data } }];
  const call = { ok: true, callId: 'c1', tool: 'app.run.cancel', kind: 'control', state: 'done', dataPolicyId: 'p' };
  const relay = {
    async localRunnerRelayRequest(path: string, { method = 'GET' }: { method?: string } = {}) {
      asked.push(`${method} ${path.split('/').slice(5).join('/')}`);
      return { success: true, status: 200, payload: { ...call, ...answers.shift() } };
    },
  };
  const stop = { kind: 'control' as const, nodeId, tool: 'app.run.cancel', given: { runId: 'r' } };
  const told = await callNode(relay, { ...stop, waits: is => waited.push(is) }, clock);
  assert.deepEqual('items' in told && told.items, [{ a: 1 }]);
  const later = 'GET control/calls/c1?waitMs=20000';
  assert.deepEqual(
    [asked, waited],
    [
      ['POST control/app.run.cancel', later, later],
      [false, true],
    ],
  );

  answers.push({ result: { ok: false, code: 'app_target_not_owned', message: 'Not yours.' } } as never);
  assert.deepEqual(await callNode(relay, stop, clock), {
    success: false,
    code: 'app_target_not_owned',
    error: 'Not yours.',
  });
  assert.ok('code' in (await callNode(relay, { ...stop, tool: 'shell.run' }, clock)));
  assert.equal(asked.length, 4);
});
