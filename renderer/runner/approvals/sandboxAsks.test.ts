import assert from 'node:assert/strict';
import test from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import type { UnsandboxedRequest } from '../../../core-contracts/runner/files/runChanges.ts';
import type { Ask } from '../../page/slots.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { createSandboxAsks } from './sandboxAsks.ts';

test('what an older Runner wants outside the sandbox can be refused in its chat, and goes with that', async () => {
  let waiting = [
    { approvalId: 'a', rootId: 'r', runId: 'run', command: 'make', requestedAt: null } as UnsandboxedRequest,
  ];
  const { api, emit, asked } = createFakeApi({
    'localRunner:listUnsandboxed': () => waiting,
    'localRunner:decideUnsandboxed'() {
      waiting = [];
      return { ok: true, value: { approvalId: 'a', decision: 'deny' } };
    },
  });
  const shown = new Map<string, Ask>();
  const sandbox = createSandboxAsks({
    api,
    chats: { chatOf: async ({ runId }) => `chat of ${runId}` },
    asks: { put: ask => shown.set(ask.id, ask), drop: id => shown.delete(id) },
  });
  sandbox.start();
  emit('localRunner:approvalRequested' as never, null as never);
  for (let turns = 0; turns < 8; turns++) await turn();
  const ask = shown.get('a')!;
  assert.deepEqual([ask.chat, ask.choices.length], ['chat of run', 1]);
  assert.equal(await ask.choices[0]!.run(), null);
  for (let turns = 0; turns < 8; turns++) await turn();
  assert.equal(shown.size, 0);
  assert.deepEqual(asked.find(([channel]) => channel === 'localRunner:decideUnsandboxed')?.slice(1), [
    'a',
    { approve: false },
  ]);
});
