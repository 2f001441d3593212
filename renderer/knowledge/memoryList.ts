/** What VeskBrell remembers, and what it asks whether to remember: under Knowledge, and in the chat where it was said. */
import { readAssistantRunMemoryProposals } from '../../core-adapter/conversation-facts/context/memoryProposals.ts';
import { type Memory, readMemories } from '../../core-adapter/knowledge/memories.ts';
import { MEMORY_BATCH_DECISION_MAX } from '../../core-contracts/knowledge/memory.ts';
import { type Cancel, type Clock, systemClock } from '../../shared/clock.ts';
import { sameJson } from '../../shared/json.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import { doneOnce, isGone, isSo, newIn, part } from '../page/answers.ts';
import type { Ask } from '../page/slots.ts';
import { isRefusal, type Refusal, settled } from '../state/bridge.ts';
import { createStore } from '../state/createStore.ts';
import { knowledgeWords } from './knowledgeWords.ts';
import type { Reach } from './parts/ReachChoice.tsx';
import { agentResult, refusalOf } from './parts/results.ts';

export interface MemoryList {
  /** What waits for a word of the person. */
  waiting: readonly Memory[];
  /** Null until it was read. */
  kept: readonly Memory[] | null;
  hasMore: boolean;
  query: string;
  refusal: Refusal | null;
}
const PAGE = 20;
const SEARCH_AFTER_MS = 200;
/** As many as Core tells at once. */
const ACTIVE_MAX = 200;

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
  const store = createStore<MemoryList>({ waiting: [], kept: null, hasMore: false, query: '', refusal: null });
  /** The chats in which this window saw that something was proposed, by the id of the memory: Core may not name them. */
  const proposedIn = new Map<string, string>();
  const asked = new Set<string>();
  let cancelSearch: Cancel = () => {};
  const turns = { waiting: 0, kept: 0 };

  const read = (query: Record<string, unknown>) => part(assistantMemory.list(query), readMemories);

  /** Those that hold, beyond the first ones, until there are so many. */
  async function readKept(first: readonly Memory[], upTo: number, q = '') {
    let kept = first;
    let hasMore = true;
    for (let offset = first.length; hasMore && kept.length < upTo; ) {
      const limit = Math.min(upTo - kept.length, ACTIVE_MAX - 1);
      const answer = await read({ status: 'active', limit: limit + 1, offset, ...(q && { q }) });
      if (isRefusal(answer)) return answer;
      offset += limit;
      const { memories, total } = answer;
      const known = new Set(kept.map(({ id }) => id));
      const page = memories.slice(0, limit).filter(({ id }) => !known.has(id));
      kept = [...kept, ...page];
      // One that can't be read is missing, and ends nothing; a Core that only repeats itself has no more.
      hasMore = total === undefined ? memories.length > limit : offset < total;
      if (page.length === 0 && memories.length > 0) hasMore = false;
    }
    return { kept, hasMore };
  }

  /** To see what became of a change whose answer was lost, of any of them; null when Core doesn't say. */
  async function active() {
    const answer = await readKept([], Number.POSITIVE_INFINITY);
    return isRefusal(answer) ? null : answer.kept;
  }
  const readWaiting = () => read({ status: 'pending_confirmation', limit: MEMORY_BATCH_DECISION_MAX });

  function showAsks(waiting: readonly Memory[]) {
    for (const id of asked) {
      if (waiting.some(one => one.id === id)) continue;
      asked.delete(id);
      asks.drop(`memory:${id}`);
    }
    for (const { id, content, createdAt, conversationId = null } of waiting) {
      // A card that is being read stays as it is.
      if (asked.has(id)) continue;
      asked.add(id);
      asks.put({
        id: `memory:${id}`,
        chat: proposedIn.get(id) ?? conversationId,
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
    const mine = ++turns.waiting;
    const answer = await readWaiting();
    if (mine !== turns.waiting || isRefusal(answer)) return;
    store.set(held => ({ ...held, waiting: answer.memories }));
    showAsks(answer.memories);
  }

  /** The newest, or with `more` those after the ones that are shown. */
  async function loadKept(more = false): Promise<void> {
    const mine = ++turns.kept;
    const { kept, query } = store.get();
    const there = kept?.length ?? 0;
    // As many as the person has opened stay open after a change.
    const upTo = more ? there + PAGE : Math.max(PAGE, there);
    const answer = await readKept((more && kept) || [], upTo, query.trim());
    if (mine !== turns.kept) return;
    if (isRefusal(answer)) return store.set(held => ({ ...held, refusal: answer }));
    store.set(held => ({ ...held, ...answer, refusal: null }));
  }
  const load = async () => void (await Promise.all([loadWaiting(), loadKept()]));

  async function decide(id: string, decision: 'confirm' | 'reject'): Promise<Refusal | null> {
    const answer = await settled(assistantMemory.decide({ ids: [id], decision }), () =>
      isGone(
        async () => {
          const now = await readWaiting();
          return isRefusal(now) ? null : now.memories;
        },
        one => one.id === id,
      ),
    );
    // Each memory has an answer of its own, which may be a refusal.
    const [result] = answer === true || isRefusal(answer) || !Array.isArray(answer['results']) ? [] : answer['results'];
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
      const { kept } = store.get();
      // Only the personal agent knows how personal a memory is, and it limits none; every Core takes the others.
      const create = () =>
        sensitivity === 'general'
          ? assistantMemory.create({ ...memory, ...reach })
          : personalAssistant.createMemory({ ...memory, sensitivity });
      const isIt = ({ content }: Memory) => content.trim() === memory.content.trim();
      return changed(await doneOnce(['memory', memory, sensitivity, reach], create, () => newIn(kept, active, isIt)));
    },
    async correct(
      { id, revision, ...before }: Partial<Memory> & Pick<Memory, 'id'>,
      { content, sensitivity }: MemoryDraft,
    ) {
      const changes = {
        ...(content !== before.content && { content }),
        ...(sensitivity !== before.sensitivity && { sensitivity }),
      };
      if (Object.keys(changes).length === 0) return null;
      const request = personalAssistant.editMemory(id, { expectedRevision: revision, ...changes });
      const isIt = (one: Memory) => one.id === id && sameJson({ ...one, ...changes }, one);
      return changed(await settled(request, () => isSo(active, all => all.some(isIt))));
    },
    async forget({ id }: Pick<Memory, 'id'>, known = ownAgent()): Promise<Refusal | null> {
      // The profile is refused where the agent is switched off; its memories can be forgotten all the same.
      const agent = known ? { id: known } : await part(personalAssistant.profile({ fresh: true }), it => it.profile);
      if (isRefusal(agent)) return agent;
      const answer = await settled(
        agentResult(veskArea.request('memories.delete', { veskId: agent.id, memoryId: id })),
        () => isGone(active, one => one.id === id),
      );
      // It is gone already.
      return changed(isRefusal(answer) && answer.status === 404 ? null : answer);
    },
    start: (): (() => void) =>
      api.on('runtime:run', ({ sessionId, runId, run }) => {
        const fresh = readAssistantRunMemoryProposals(runId, run.events).filter(
          ({ memoryId, outcome }) => memoryId !== null && outcome !== 'saved' && !proposedIn.has(memoryId),
        );
        for (const { memoryId } of fresh) proposedIn.set(memoryId!, sessionId);
        if (fresh.length > 0) void loadWaiting();
      }),
  };
}
