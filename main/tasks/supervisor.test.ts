import assert from 'node:assert/strict';
import test from 'node:test';
import {
  orchestratorInterjectionsPath,
  orchestratorInterjectPath,
} from '../../core-adapter/tasks/orchestratorRoutes.ts';
import { createSupervisorBridge } from './supervisor.ts';

test('whoever asks what was added to an answer hears of that which was still on its way, whatever became of it', async () => {
  for (const isLost of [false, true]) {
    const there: string[] = [];
    const arrives = Promise.withResolvers<void>();
    const ask = createSupervisorBridge(async (method, path, body) => {
      if (method === 'POST') {
        await arrives.promise;
        there.push((body as { clientMessageId: string }).clientMessageId);
        if (isLost) throw new Error('The line broke.');
      }
      return { ok: true, status: 200, data: { path, there: [...there] } };
    });
    const body = { text: 'And boots', clientMessageId: 'm' };
    const added = ask(orchestratorInterjectPath('c'), { method: 'POST', body });
    const read = ask(orchestratorInterjectionsPath('c'), {});
    const { payload: elsewhere } = await ask(orchestratorInterjectionsPath('other'), {});
    assert.deepEqual((elsewhere as { there: string[] }).there, [], 'Other chats wait for nothing.');
    arrives.resolve();
    assert.deepEqual(((await read).payload as { there: string[] }).there, ['m']);
    assert.equal((await added).success, !isLost);
  }
});
