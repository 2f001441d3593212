import assert from 'node:assert/strict';
import { test } from 'node:test';
import { runRoutes } from '../../core-contracts/run-stream/routes.ts';
import { RunStartWhileHidden } from '../device-node/polling/devicePollPause.ts';
import { startTestChat } from './testing/testChat.ts';

test('this computer is kept ready for what was sent from the hidden window, until that is over', async t => {
  const hiddenStart = new RunStartWhileHidden();
  let hidden = true;
  const hub = await startTestChat(t, { hiddenStart, windowHidden: () => hidden });
  hub.core.runs.pace(2_000);
  const send = (sessionId: string) => hub.handlers['chat:send'](null, 'Hello', sessionId, [], {});
  const over = (runId: string | undefined) => hub.heard('chat:terminal', one => one.runId === runId);

  hub.core.steer(runRoutes.create, { status: 400, body: { ok: false, error: { code: 'no' } }, times: 1 });
  assert.equal((await send('refused')).success, false);
  assert.equal(hiddenStart.active(), false);

  const answer = Promise.withResolvers<void>();
  hub.core.steer(runRoutes.create, { until: answer.promise, times: 1 });
  const waiting = send('waiting');
  await hub.core.requestTo(runRoutes.create, one => one.text.includes('waiting'));
  hidden = false;
  await over((await send('seen')).runId);
  assert.equal(hiddenStart.active(), true, 'a run that the person saw begin says nothing of the other');
  answer.resolve();
  await over((await waiting).runId);
  assert.equal(hiddenStart.active(), false);
});
