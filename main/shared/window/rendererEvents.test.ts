import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createRendererEvents } from './rendererEvents.ts';

test('chat events carry the conversation of the send that they come from', async () => {
  const sent: unknown[] = [];
  let window: { isDestroyed(): boolean; webContents: { send(...event: unknown[]): void } } | null = null;
  let isDestroyed = false;
  const { inConversation, sendToRenderer } = createRendererEvents(() => window);
  sendToRenderer('chat:stream', {});
  window = { isDestroyed: () => isDestroyed, webContents: { send: (...event) => void sent.push(event) } };
  sendToRenderer('chat:stream', { text: 'a' });
  await Promise.all([
    inConversation('c1', async () => {
      await Promise.resolve();
      sendToRenderer('chat:stream', { text: 'b' });
      sendToRenderer('chat:stream', { sessionId: null });
      sendToRenderer('chat:stream', ['c']);
      sendToRenderer('runtime:run', { text: 'd' });
    }),
    inConversation('c2', async () => sendToRenderer('chat:stream', { text: 'e' })),
  ]);
  isDestroyed = true;
  sendToRenderer('chat:stream', {});
  assert.deepEqual(sent, [
    ['chat:stream', { text: 'a' }],
    ['chat:stream', { text: 'e', sessionId: 'c2' }],
    ['chat:stream', { text: 'b', sessionId: 'c1' }],
    ['chat:stream', { sessionId: null }],
    ['chat:stream', ['c']],
    ['runtime:run', { text: 'd' }],
  ]);
});
