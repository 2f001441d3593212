import assert from 'node:assert/strict';
import test from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import type { ModelSelectionOptions } from '../../../core-adapter/account/modelSelection.ts';
import { createFakeApi } from '../../testing/fakeApi.ts';
import { createModelChoice, type Wishes } from './modelChoice.ts';

test('what is wished of the answers goes along with each message, as long as Core offers it', async () => {
  const options = {
    options: [{ modelId: 'a/chat', displayLabel: 'Chat' }],
    autoOrchestrator: { modelId: 'auto', displayLabel: 'Auto', effortTiers: ['standard', 'deep'] },
    mediaCatalog: [
      { modelId: 'a/paints', displayLabel: 'Paints', category: 'image', free: false },
      { modelId: 'a/films', displayLabel: 'Films', category: 'video', free: false },
    ],
  } as unknown as ModelSelectionOptions;
  const { api } = createFakeApi({
    'modelSelection:getOptions': () => options,
    'modelSelection:preference': () => ({ success: true, payload: {} }),
  });
  const held = new Map<string, Wishes>([['', { effortTier: 'deep', imageModelId: 'a/paints' }]]);
  const wishes = {
    of: (id: string) => held.get(id),
    set: (id: string, wish: Wishes | undefined) => void (wish && held.set(id, wish)),
  };
  const choice = createModelChoice(api, wishes);
  await choice.open(null);
  assert.deepEqual(
    choice.get().imageModels.map(({ modelId }) => modelId),
    ['a/paints'],
  );
  const carried = { effortTier: 'deep', requestedImageModelId: 'a/paints' };
  const first = choice.forMessage('');
  choice.move('', 'c');
  held.set('', {});
  assert.deepEqual(await first('c'), carried, 'what another new chat has is none of its own');
  assert.deepEqual(await choice.forMessage('c')('c'), carried);
  // A model of one's own choice thinks as much as was chosen for it.
  await choice.choose('c', { modelId: 'a/chat' });
  assert.deepEqual(await choice.forMessage('c')('c'), { requestedImageModelId: 'a/paints' });
  held.set('c', { imageModelId: 'a/gone' });
  assert.deepEqual(await choice.forMessage('c')('c'), {});
});

test('of quick choices the last counts, a message waits for it, and what Core did not take is not shown', async () => {
  const held = new Map<string, string>();
  const asked: { method: string; answer(how: 'done' | 'lost' | 'refused'): void }[] = [];
  const { api } = createFakeApi({
    'modelSelection:preference': request => {
      const { method, conversationId: id, body } = request as { method: string; conversationId: string; body: object };
      const preference = held.has(id)
        ? { modelId: held.get(id), revision: 1, updatedAt: '2026-01-01T00:00:00Z' }
        : null;
      const told = preference && { ...preference, available: true, unavailableReason: null };
      const type = 'model_routing.conversation_preference.v1';
      if (method === 'GET') return { success: true, payload: { type, conversationId: id, preference: told } } as never;
      return new Promise(resolve => {
        asked.push({
          method,
          answer(how) {
            if (how !== 'refused') held.set(id, (body as { modelId: string }).modelId);
            resolve(how === 'done' ? { success: true } : { success: false, ...(how === 'lost' && { unclear: true }) });
          },
        });
      }) as never;
    },
  });
  const choice = createModelChoice(api, { of: () => undefined, set() {} });
  const shown = () => [choice.get().chosen.get('c')?.modelId, choice.get().failed.has('c')];
  const choose = (modelId: string) => void choice.choose('c', { modelId });
  choose('a/one');
  await turn();
  choose('a/two');
  choose('a/three');
  let hasLeft = false;
  const leaving = choice
    .forMessage('c')('c')
    .then(() => void (hasLeft = true));
  await turn();
  assert.deepEqual([asked.length, shown(), hasLeft], [1, ['a/three', false], false]);
  asked[0]!.answer('done');
  await turn();
  asked[1]!.answer('lost');
  await leaving;
  assert.deepEqual([asked.length, held.get('c'), shown()], [2, 'a/three', ['a/three', false]]);

  choose('a/four');
  await turn();
  asked[2]!.answer('refused');
  await turn();
  assert.deepEqual(shown(), ['a/three', true]);
  assert.ok(!choice.get().failed.has('another'));
});
