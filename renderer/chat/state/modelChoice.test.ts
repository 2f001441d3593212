import assert from 'node:assert/strict';
import test from 'node:test';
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
  assert.deepEqual(await choice.forMessage('c', true), carried);
  assert.deepEqual(await choice.forMessage('c', false), carried);
  // A model of one's own choice thinks as much as was chosen for it.
  await choice.choose('c', { modelId: 'a/chat' });
  assert.deepEqual(await choice.forMessage('c', false), { requestedImageModelId: 'a/paints' });
  held.set('c', { imageModelId: 'a/gone' });
  assert.deepEqual(await choice.forMessage('c', false), {});
});
