import { asks } from '../page/asks.ts';
import { api } from '../state/bridge.ts';
import { session } from '../state/stores.ts';
import { createMemoryList } from './memoryList.ts';

export const memories = createMemoryList({ api, asks });
memories.start();
session.onIdentity(({ phase }) => {
  memories.reset();
  if (phase === 'signedIn') void memories.load();
});
