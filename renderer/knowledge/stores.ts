import { asks } from '../page/asks.ts';
import { dropView } from '../page/openView.ts';
import { api } from '../state/bridge.ts';
import { session } from '../state/stores.ts';
import { createMemoryList } from './memoryList.ts';
import { createVaultList } from './vaultList.ts';

export const memories = createMemoryList({ api, asks });
export const vaults = createVaultList({ api, gone: sourceId => dropView('notes', sourceId) });

for (const store of [memories, vaults]) store.start();
session.onIdentity(({ phase }) => {
  for (const store of [memories, vaults]) {
    store.reset();
    if (phase === 'signedIn') void store.load();
  }
});
