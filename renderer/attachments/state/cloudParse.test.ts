import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createFakeApi } from '../../testing/fakeApi.ts';

test('what may be read in the cloud is asked for again once Core can be reached', async () => {
  const { api, answers } = createFakeApi();
  Object.assign(globalThis, { veskbrell: api });
  const { cloudParse, lookAtCloudParse } = await import('./cloudParse.ts');
  const look = async (answer: unknown) => {
    answers['documentAttachment:cloudParseState'] = () => answer as never;
    lookAtCloudParse('c');
    await new Promise(setImmediate);
    return cloudParse.get().get('c');
  };
  const state = { conversationId: 'c', attachments: [], sameFormatConsents: [] };
  assert.equal(await look({ success: false, code: 'network', status: 0 }), undefined);
  assert.equal(await look({ success: true, state }), state);
});
