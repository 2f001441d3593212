import assert from 'node:assert/strict';
import { test } from 'node:test';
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
