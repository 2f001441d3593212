/** The agents that the person named. Each has a chat, memories and notes of its own; the default one is VeskBrell itself. */
import { type NamedAgent, readAgents } from '../../core-adapter/knowledge/agents.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import type { AgentAnswer } from '../../window-contract/requests/knowledge.ts';
import { part } from '../page/answers.ts';
import { ask, isRefusal, type Refusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { refusalOf } from './memoryList.ts';

export interface AgentList {
  list: readonly NamedAgent[];
  /** False where Core has none. */
  isThere: boolean;
}
const EMPTY: AgentList = { list: [], isThere: false };

/** What an agent's request brought, as all others answer. */
export async function agentResult(request: Promise<AgentAnswer>): Promise<Record<string, unknown> | Refusal> {
  const answer = await ask(request);
  if (!('ok' in answer)) return answer;
  const { ok, status, data } = answer;
  const body = (data ?? {}) as Record<string, unknown>;
  return ok && body['ok'] !== false ? body : { ...refusalOf(data), status };
}

export interface AgentListOptions {
  api: Pick<WindowApi, 'veskArea'>;
  /** The names of their chats. */
  named(names: ReadonlyMap<string, string>): void;
  /** The chat can be read now. */
  inScope(chat: string): void;
}

export function createAgentList({ api: { veskArea }, named, inScope }: AgentListOptions) {
  const store = createStore<AgentList>(EMPTY);
  const registered = new Set<string>();
  let identity = 0;
  let turn = 0;

  async function load(): Promise<void> {
    const [by, mine] = [identity, ++turn];
    const answer = await part(agentResult(veskArea.request('agents.list')), readAgents);
    if (by !== identity || mine !== turn) return;
    if (isRefusal(answer)) {
      // What was known stays while Core is away.
      return answer.status === 404 ? store.set(EMPTY) : undefined;
    }
    const list = answer.agents.filter(one => !one.isDefault);
    named(new Map(list.flatMap(one => (one.conversationId ? [[one.conversationId, one.name]] : []))));
    for (const { id, conversationId } of list) {
      if (!conversationId) continue;
      // Each time: the main process forgets them when the account works elsewhere.
      const isIn = await ask(veskArea.scope(conversationId, id));
      if (by !== identity) return;
      if (isIn !== true || registered.has(conversationId)) continue;
      registered.add(conversationId);
      inScope(conversationId);
    }
    store.set({ list, isThere: true });
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    load,
    /** Somebody else is signed in, or nobody. */
    reset(): void {
      identity++;
      registered.clear();
      named(new Map());
      store.set(EMPTY);
    },
  };
}
