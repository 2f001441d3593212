import { every, systemClock } from '../../shared/clock.ts';
import { chats } from '../chat/state/stores.ts';
import { asks } from '../page/asks.ts';
import { losesOnReload } from '../page/busy.ts';
import { chatNames } from '../page/chatNames.ts';
import { nextIntents } from '../page/nextIntent.ts';
import { nextTasks } from '../page/nextTask.ts';
import { dropView } from '../page/openView.ts';
import { api, ask, isRefusal } from '../state/bridge.ts';
import { connection, route, session } from '../state/stores.ts';
import { createAgentList } from './agentList.ts';
import { createMemoryList } from './memoryList.ts';
import { createVaultList } from './vaultList.ts';

export const memories = createMemoryList({ api, asks, ownAgent: () => agents.get().own?.id });
export const vaults = createVaultList({ api, gone: sourceId => dropView('notes', sourceId) });
const openChat = () => {
  const { route: shown } = route.get();
  return shown.page === 'chat' ? shown.conversationId : null;
};
export const agents = createAgentList({
  api,
  named: names => chatNames.set({ names }),
  // Core did not find it before it was asked in the agent's name.
  inScope: chat => void (chats.get().has(chat) && chats.load(chat)),
  openChat,
});

for (const store of [memories, vaults]) store.start();
losesOnReload(() => nextTasks.get().size + nextIntents.get().size > 0);

/** Whether there is an agent that keeps tasks. */
async function loadTaskKeeper() {
  const answer = await ask(api.personalAssistant.profile());
  const profile = isRefusal(answer) ? null : answer.profile;
  // While Core is away, what was known stays.
  const isAway = isRefusal(answer) && ![403, 404].includes(answer.status ?? 0);
  if (!isAway) nextTasks.keptBy(profile?.lifecycle === 'enabled' ? profile.id : null);
}

const AGAIN_MS = 5 * 60_000;
function loadAgents() {
  if (session.get().phase !== 'signedIn') return;
  void agents.load();
  void loadTaskKeeper();
  // Nobody can ask again on a page that a refusal took out of the sidebar.
  if (memories.get().refusal) void memories.load();
}
addEventListener('focus', loadAgents);
connection.onChanged(isOnline => void (isOnline && loadAgents()));
// An agent may write by itself.
every(systemClock, AGAIN_MS, () => void (document.visibilityState === 'visible' && loadAgents()));

let lastOpen: string | null = null;
const look = () => {
  const chat = openChat();
  if (chat !== null && chat !== lastOpen) void agents.opened(chat);
  lastOpen = chat;
  if (chat !== null && document.hasFocus()) agents.seen(chat);
};
route.subscribe(look);
agents.subscribe(look);
session.onSignedIn(() => {
  void loadTaskKeeper();
  for (const store of [memories, vaults, agents]) void store.load();
});
