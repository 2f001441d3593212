import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Ask } from '../page/slots.ts';
import { createFakeApi } from '../testing/fakeApi.ts';
import { createMemoryList } from './memoryList.ts';

const memory = (content: string) => ({ id: crypto.randomUUID(), content });

test('a memory that Core took before the line was cut is no failure, and another refusal stays one', async () => {
  const held = [memory('The boat leaks.')];
  const lost = { success: false, status: 0, error: 'fetch failed', unclear: true as const };
  const { api } = createFakeApi({
    'assistantMemory:list': () => ({ success: true, memories: held }),
    'assistantMemory:create'(given) {
      if (given?.['content'] === 'Two cats.') held.push(memory('Two cats.'));
      return lost;
    },
  });
  const list = createMemoryList({ api, asks: { put() {}, drop() {} } });
  await list.load();
  const add = (content: string) => list.add({ content, kind: 'fact', sensitivity: 'general' }, { scope: 'user' });
  assert.equal(await add('Two cats.'), null);
  assert.equal((await add('The boat leaks.'))?.success, false);
});

test('what becomes of a memory far down is told truly, and the list stays open as far as it was', async () => {
  const held: object[] = Array.from({ length: 450 }, (_, at) => memory(`Memory ${at}`));
  held[3] = { id: 'unreadable' };
  const { api } = createFakeApi({
    'assistantMemory:list'(query) {
      const { limit, offset = 0 } = query as { limit: number; offset?: number };
      const memories = held.slice(offset, offset + Math.min(limit, 200));
      return { success: true, memories, total: held.length };
    },
    'veskArea:request': () => ({ ok: false, status: 0, data: null, unclear: true as const }),
  });
  const list = createMemoryList({ api, asks: { put() {}, drop() {} }, ownAgent: () => 'own' });
  await list.load();
  while (list.get().hasMore) await list.loadMore();
  const { kept } = list.get();
  assert.equal(kept?.length, 449);
  assert.equal((await list.forget(kept.at(-1)!))?.success, false, 'it is still there');
  assert.equal(list.get().kept?.length, 449);
  held.pop();
  assert.equal(await list.forget(kept.at(-1)!), null);
});

test('what waits for the person’s word is asked after a restart, too, in its chat if Core names it', async () => {
  const conversationId = 'conversation_a';
  const waiting = [{ ...memory('The boat leaks.'), conversationId }, memory('Two cats.')];
  const { api } = createFakeApi({
    'assistantMemory:list': query => ({
      success: true,
      memories: query?.['status'] === 'pending_confirmation' ? waiting : [],
    }),
  });
  const asked = new Map<string, string | null>();
  const asks = { put: ({ id, chat }: Ask) => void asked.set(id, chat), drop: (id: string) => void asked.delete(id) };
  const list = createMemoryList({ api, asks });
  await list.load();
  assert.deepEqual([...asked.values()], [conversationId, null]);
  waiting.splice(0);
  await list.load();
  assert.equal(asked.size, 0);
});
