import assert from 'node:assert/strict';
import { test } from 'node:test';
import { settle } from '../../shared/testClock.ts';
import { createFakeApi } from '../testing/fakeApi.ts';
import { createAgentList } from './agentList.ts';

const idOf = (at: number) => `personal_agent_${String(at).padStart(32, '0')}`;
const many = Array.from({ length: 20 }, (_, at) => ({
  id: idOf(at),
  name: `Agent ${at}`,
  conversationId: `c${at}`,
  unread: at === 3 ? 2 : 0,
  latestSeq: 9,
}));

test('with more agents than can be asked for at once, the chat that is open can be read', async () => {
  const { api, asked } = createFakeApi({
    'veskArea:request': () => ({ ok: true, status: 200, data: { agents: many } }),
    'veskArea:scope': () => true,
  });
  const readable: string[] = [];
  const agents = createAgentList({ api, named() {}, inScope: chat => void readable.push(chat), openChat: () => 'c0' });
  await agents.load();
  assert.deepEqual(asked.at(-1), ['veskArea:scope', 'c0', idOf(0)]);
  await agents.opened('c3');
  assert.deepEqual(asked.at(-1), ['veskArea:scope', 'c3', idOf(3)]);
  assert.equal(readable.at(-1), 'c3');
  await agents.opened('another');
  agents.seen('c3');
  agents.seen('c3');
  await settle();
  assert.deepEqual(asked.slice(-2), [
    ['veskArea:scope', 'c3', idOf(3)],
    ['veskArea:request', 'agents.read', { veskId: idOf(3), throughSeq: 9 }],
  ]);
  assert.equal(agents.get().list[3]!.unread, 0);
});
