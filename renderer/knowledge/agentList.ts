/** The agents that the person named. Each has a chat, memories and notes of its own; the default one is VeskBrell itself. */
import { type NamedAgent, readAgents } from '../../core-adapter/knowledge/agents.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import { part } from '../page/answers.ts';
import { ask, isRefusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { agentResult } from './parts/results.ts';

export interface AgentList {
  list: readonly NamedAgent[];
  /** The one that everybody has. */
  own: NamedAgent | null;
  /** False where Core has none. */
  isThere: boolean;
  /** Whether anybody knows by now. */
  isRead: boolean;
}
const EMPTY: AgentList = { list: [], own: null, isThere: false, isRead: false };

export interface AgentListOptions {
  api: Pick<WindowApi, 'veskArea'>;
  /** The names of their chats. */
  named(names: ReadonlyMap<string, string>): void;
  /** The chat can be read now. */
  inScope(chat: string): void;
  /** The chat that is open. */
  openChat(): string | null;
}

/** The main process asks in the name of so many agents at once: the last that it was told of. */
const AT_ONCE = 16;

export function createAgentList({ api: { veskArea }, named, inScope, openChat }: AgentListOptions) {
  const store = createStore<AgentList>(EMPTY);
  const registered = new Set<string>();
  let turn = 0;

  /** All agents as they are now; null when Core doesn't say. */
  async function load(): Promise<readonly NamedAgent[] | null> {
    const mine = ++turn;
    const answer = await part(agentResult(veskArea.request('agents.list')), readAgents);
    if (isRefusal(answer)) {
      // What was known stays while Core is away.
      if (mine === turn && answer.status === 404) store.set({ ...EMPTY, isRead: true });
      return null;
    }
    if (mine === turn) await take(answer.agents);
    return answer.agents;
  }

  async function take(agents: readonly NamedAgent[]): Promise<void> {
    const list = agents.filter(one => !one.isDefault);
    named(new Map(list.flatMap(one => (one.conversationId ? [[one.conversationId, one.name]] : []))));
    const open = openChat();
    const isOpen = (one: NamedAgent) => Number(one.conversationId === open);
    for (const { id, conversationId } of list.toSorted((a, b) => isOpen(a) - isOpen(b))) {
      if (!conversationId) continue;
      // Each time: the main process forgets them when the account works elsewhere.
      const isIn = await ask(veskArea.scope(conversationId, id));
      if (isIn !== true || registered.has(conversationId)) continue;
      registered.add(conversationId);
      inScope(conversationId);
    }
    store.set({ list, own: agents.find(one => one.isDefault) ?? null, isThere: true, isRead: true });
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    load,
    /** The person has opened a chat. */
    async opened(chat: string): Promise<void> {
      const { list } = store.get();
      const agent = list.find(({ conversationId }) => conversationId === chat);
      if (!agent || list.length <= AT_ONCE) return;
      const isIn = await ask(veskArea.scope(chat, agent.id));
      if (isIn === true) inScope(chat);
    },
    /** The person looks at this chat: what was said in it is read. */
    seen(chat: string): void {
      const agent = store.get().list.find(({ conversationId }) => conversationId === chat);
      if (!agent?.unread || agent.latestSeq === undefined) return;
      const { id: veskId, latestSeq: throughSeq } = agent;
      const list = store.get().list.map(one => (one === agent ? { ...one, unread: 0 } : one));
      store.set(held => ({ ...held, list }));
      void ask(veskArea.request('agents.read', { veskId, throughSeq }));
    },
  };
}
