import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createFakeApi } from '../testing/fakeApi.ts';

test('no page is said to be written once its run has ended', async () => {
  const { api, emit } = createFakeApi();
  Object.assign(globalThis, { veskbrell: api, addEventListener() {} });
  const { pagesBeingWritten } = await import('./pagesBeingWritten.ts');
  for (const [type, phase] of [
    ['run_succeeded', 'written'],
    ['run_failed', 'left'],
  ]) {
    emit('chat:webpageDraftLive', { sessionId: 'c', live: { runId: 'r', reference: {} } } as never);
    assert.equal(pagesBeingWritten.get().get('r')?.phase, 'writing');
    emit('chat:terminal', { sessionId: 'c', runId: 'r', type } as never);
    assert.equal(pagesBeingWritten.get().get('r')?.phase, phase);
  }
});
