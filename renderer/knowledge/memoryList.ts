/** What VeskBrell remembers, and what it asks whether to remember: under Knowledge, and in the chat where it was said. */
import { readAssistantRunMemoryProposals } from '../../core-adapter/conversation-facts/context/memoryProposals.ts';
import { type Memory, readMemories } from '../../core-adapter/knowledge/memories.ts';
import { MEMORY_BATCH_DECISION_MAX } from '../../core-contracts/knowledge/memory.ts';
import { type Cancel, type Clock, systemClock } from '../../shared/clock.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import { part } from '../page/answers.ts';
import type { Ask } from '../page/slots.ts';
import { ask, isRefusal, type Refusal } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { knowledgeWords } from './knowledgeWords.ts';
import type { Reach } from './parts/ReachChoice.tsx';
import { refusalOf } from './parts/results.ts';

export interface MemoryList {
  /** What waits for a word of the person. */
  waiting: readonly Memory[];
  /** Null until it was read. */
  kept: readonly Memory[] | null;
  hasMore: boolean;
  query: string;
  refusal: Refusal | null;
}
const EMPTY: MemoryList = { waiting: [], kept: null, hasMore: false, query: '', refusal: null };
const PAGE = 20;
const SEARCH_AFTER_MS = 200;

export type MemoryDraft = Pick<Memory, 'content' | 'kind' | 'sensitivity'>;

export interface MemoryListOptions {
  api: Pick<WindowApi, 'on' | 'assistantMemory' | 'personalAssistant' | 'veskArea'>;
  asks: { put(ask: Ask): void; drop(id: string): void };
  /** The id of the agent that everybody has, once it is known. */
  ownAgent?(): string | undefined;
  clock?: Clock;
}

export function createMemoryList(options: MemoryListOptions) {
  const { api, asks, ownAgent = () => undefined, clock = systemClock } = options;
  const { assistantMemory, personalAssistant, veskArea } = api;
  const store = createStore<MemoryList>(EMPTY);
  /** The chats in which this window saw that something was proposed, by the id of the memory. */
  const proposedIn = new Map<string, string>();
  const asked = new Set<string>();
  let identity = 0;
  let cancelSearch: Cancel = () => {};
  const turns = { waiting: 0, kept: 0 };

  const read = (query: Record<string, unknown>) => part(assistantMemory.list(query), readMemories);

  function showAsks(waiting: readonly Memory[]) {
    const here = new Map(waiting.flatMap(one => (proposedIn.has(one.id) ? [[one.id, one]] : [])));
    for (const id of asked) {
      if (here.has(id)) continue;
      asked.delete(id);
      asks.drop(`memory:${id}`);
    }
    for (const [id, { content, createdAt }] of here) {
      // A card that is being read stays as it is.
      if (asked.has(id)) continue;
      asked.add(id);
      asks.put({
        id: `memory:${id}`,
        chat: proposedIn.get(id)!,
        isWhole: true,
        since: Date.parse(createdAt ?? '') || 0,
        question: knowledgeWords.shouldRemember,
        about: content,
        choices: [
          { verb: knowledgeWords.remember, kind: 'primary', run: () => decide(id, 'confirm') },
          { verb: knowledgeWords.dont, run: () => decide(id, 'reject') },
        ],
      });
    }
  }

  async function loadWaiting(): Promise<void> {
    const [by, mine] = [identity, ++turns.waiting];
    const answer = await read({ status: 'pending_confirmation', limit: MEMORY_BATCH_DECISION_MAX });
    if (by !== identity || mine !== turns.waiting || isRefusal(answer)) return;
    store.set(held => ({ ...held, waiting: answer.memories }));
    showAsks(answer.memories);
  }

  /** The newest, or with `more` those after the ones that are shown. */
  async function loadKept(more = false): Promise<void> {
    const [by, mine] = [identity, ++turns.kept];
    const { kept, query } = store.get();
    const before = more ? (kept ?? []) : [];
    // As many as the person has opened stay open after a change.
    const limit = more ? PAGE : Math.min(Math.max(PAGE, kept?.length ?? 0), 199);
    const q = query.trim();
    const answer = await read({ status: 'active', limit: limit + 1, offset: before.length, ...(q && { q }) });
    if (by !== identity || mine !== turns.kept) return;
    if (isRefusal(answer)) return store.set(held => ({ ...held, refusal: answer }));
    const known = new Set(before.map(({ id }) => id));
    const page = answer.memories.slice(0, limit).filter(({ id }) => !known.has(id));
    const hasMore = answer.memories.length > limit;
    store.set(held => ({ ...held, kept: [...before, ...page], hasMore, refusal: null }));
  }
  const load = async () => void (await Promise.all([loadWaiting(), loadKept()]));

  async function decide(id: string, decision: 'confirm' | 'reject'): Promise<Refusal | null> {
    const by = identity;
    const answer = await ask(assistantMemory.decide({ ids: [id], decision }));
    if (by !== identity) return null;
    // Each memory has an answer of its own, which may be a refusal.
    const [result] = isRefusal(answer) || !Array.isArray(answer['results']) ? [] : answer['results'];
    const refusal = isRefusal(answer) ? answer : result?.ok === false ? refusalOf(result.error) : null;
    await load();
    return refusal;
  }

  async function changed(answer: unknown): Promise<Refusal | null> {
    // Also after a refusal: somebody else may have changed it.
    await loadKept();
    return isRefusal(answer) ? answer : null;
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    load,
    loadMore: () => loadKept(true),
    search(query: string): void {
      store.set(held => ({ ...held, query }));
      // Not once for each letter.
      cancelSearch();
      cancelSearch = clock.after(query === '' ? 0 : SEARCH_AFTER_MS, () => void loadKept());
    },
    decide,
    async add({ sensitivity, ...memory }: MemoryDraft, reach: Reach) {
      const earlier = store.get().kept?.map(({ id }) => id);
      // Only the personal agent knows how personal a memory is, and it limits none; every Core takes the others.
      const request =
        sensitivity === 'general'
          ? assistantMemory.create({ ...memory, ...reach })
          : personalAssistant.createMemory({ ...memory, sensitivity });
      const refusal = await changed(await ask(request));
      // Core may have it although its answer was lost: who tried again would have it twice.
      const isIt = ({ id, content }: Memory) => !earlier?.includes(id) && content.trim() === memory.content.trim();
      return earlier && store.get().kept?.some(isIt) ? null : refusal;
    },
    async correct({ id, revision, ...before }: Memory, { content, sensitivity }: MemoryDraft) {
      const changes = {
        ...(content !== before.content && { content }),
        ...(sensitivity !== before.sensitivity && { sensitivity }),
      };
      if (Object.keys(changes).length === 0) return null;
      return changed(await ask(personalAssistant.editMemory(id, { expectedRevision: revision, ...changes })));
    },
    async forget({ id }: Pick<Memory, 'id'>, known = ownAgent()): Promise<Refusal | null> {
      // The profile is refused where the agent is switched off; its memories can be forgotten all the same.
      const agent = known ? { id: known } : await part(personalAssistant.profile({ fresh: true }), it => it.profile);
      if (isRefusal(agent)) return agent;
      const answer = await ask(veskArea.request('memories.delete', { veskId: agent.id, memoryId: id }));
      if (!('ok' in answer)) return changed(answer);
      // It is gone already.
      const isGone = answer.ok || answer.status === 404;
      return changed(isGone ? null : { ...refusalOf(answer.data), status: answer.status });
    },
    start: (): (() => void) =>
      api.on('runtime:run', ({ sessionId, runId, run }) => {
        const fresh = readAssistantRunMemoryProposals(runId, run.events).filter(
          ({ memoryId, outcome }) => memoryId !== null && outcome !== 'saved' && !proposedIn.has(memoryId),
        );
        for (const { memoryId } of fresh) proposedIn.set(memoryId!, sessionId);
        if (fresh.length > 0) void loadWaiting();
      }),
    /** Somebody else is signed in, or nobody. */
    reset(): void {
      identity++;
      cancelSearch();
      proposedIn.clear();
      asked.clear();
      store.set(EMPTY);
    },
  };
}
