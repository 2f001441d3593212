import assert from 'node:assert/strict';
import { test } from 'node:test';
import { browserSessionRoutes } from '../../../core-contracts/browser/session.ts';
import { openBrowserElsewhere } from './elsewhere.wiring.ts';

test('what was typed into a browser elsewhere never goes out once its session has ended', async () => {
  const ended = AbortSignal.abort();
  const { handlers } = openBrowserElsewhere({
    userToken: () => 'of-the-next-person',
    sessionSignal: () => ended,
    saveAs: () => assert.fail('nothing is saved'),
    sendToRenderer: () => assert.fail('nothing is told'),
  });
  const sessionId = `browser_session_${'a'.repeat(32)}`;
  handlers['browserElsewhere:watch'](null, sessionId);
  const body = { tabId: 't', seq: 1, events: [{ kind: 'text', text: 'secret' }] };
  const path = browserSessionRoutes.input.path({ sessionId });
  const answer = await handlers['browserElsewhere:request'](null, path, { method: 'POST', body });
  assert.deepEqual(answer, { success: false, error: 'browser_elsewhere_not_watched' });
  const fileId = `browser_file_${'a'.repeat(32)}`;
  const saved = await handlers['browserElsewhere:saveFile'](null, sessionId, fileId, 'a.txt');
  assert.equal(saved.success, false);
});
