import { chats } from '../chat/state/stores.ts';
import { asks } from '../page/asks.ts';
import { chatNames } from '../page/chatNames.ts';
import { dropView } from '../page/openView.ts';
import { api } from '../state/bridge.ts';
import { route, session } from '../state/stores.ts';
import { createAgentList } from './agentList.ts';
import { createMemoryList } from './memoryList.ts';
import { createVaultList } from './vaultList.ts';

export const memories = createMemoryList({ api, asks });
export const vaults = createVaultList({ api, gone: sourceId => dropView('notes', sourceId) });
export const agents = createAgentList({
  api,
  named: names => chatNames.set({ names }),
  // Core did not find it before it was asked in the agent's name.
  inScope: chat => void (chats.get().has(chat) && chats.load(chat)),
});

for (const store of [memories, vaults]) store.start();
addEventListener('focus', () => void (session.get().phase === 'signedIn' && agents.load()));
const look = () => {
  const { route: shown } = route.get();
  if (shown.page === 'chat' && shown.conversationId !== null && document.hasFocus()) agents.seen(shown.conversationId);
};
route.subscribe(look);
agents.subscribe(look);
session.onIdentity(({ phase }) => {
  for (const store of [memories, vaults, agents]) {
    store.reset();
    if (phase === 'signedIn') void store.load();
  }
});
