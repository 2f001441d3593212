import assert from 'node:assert/strict';
import test from 'node:test';
import type { Ask } from '../page/slots.ts';
import { createFakeApi } from '../testing/fakeApi.ts';
import { createCrossChatAsks } from './crossChatAsks.ts';

const DIGEST = 'd'.repeat(64);
const one = (confirmationId: string) => ({
  confirmationId,
  conversationId: 'c',
  conversationTitle: null,
  preview: 'Hello',
  state: 'pending' as const,
  target: { conversationId: 'd', title: 'Trip' },
  rememberable: true,
  reviewDigest: DIGEST,
  createdAt: null,
});

test('a message to another chat is asked once, with the review that was read, until it is decided anywhere', async () => {
  let waiting = [one('a'), one('of-task')];
  const { api, asked, answers } = createFakeApi({
    'agentTasks:crossChatConfirmations': () => ({ success: true, items: waiting }),
    'agentTasks:decideCrossChat': () => ({ success: false, status: 409, payload: null, error: 'Decided.' }),
  });
  const cards = new Map<string, Ask>();
  const sends = createCrossChatAsks({
    api,
    isSignedIn: () => true,
    isOfTask: id => id === 'of-task',
    asks: { put: card => void cards.set(card.id, card), drop: id => void cards.delete(id) },
  });
  await sends.load();
  const card = cards.get('send:a')!;
  await sends.load();
  assert.deepEqual([cards.size, cards.get('send:a') === card], [1, true]);
  const decided = answers['agentTasks:decideCrossChat']!;
  answers['agentTasks:decideCrossChat'] = () => ({ success: false, status: 0, payload: null, unclear: true }) as never;
  assert.equal((await card.choices[2]!.run())?.success, false, 'while it still waits, nothing was refused');
  answers['agentTasks:decideCrossChat'] = decided;
  waiting = [];
  assert.equal((await card.choices[1]!.run())?.status, 409);
  assert.deepEqual(asked.at(-2)?.slice(1), ['a', { decision: 'approve', rememberTarget: true, reviewDigest: DIGEST }]);
  assert.equal(cards.size, 0);

  answers['agentTasks:crossChatConfirmations'] = () => ({ success: false, code: 'absent', status: 404 });
  await sends.load();
  const { length } = asked;
  await sends.load();
  assert.equal(asked.length, length);
});
