/** What Core remembers of a person: what came with the account, what they told it, and what it drew from their chats. */
import { createHash, randomUUID } from 'node:crypto';
import { ASSISTANT_RUN_MEMORY_PROPOSAL_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import { PERSONAL_ASSISTANT_SCHEMA, PERSONAL_TASK_SCHEMA } from '../../../core-contracts/knowledge/agentRoutes.ts';
import { memoryRoutes, personalAgentRoutes } from '../../../core-contracts/knowledge/routes.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import type { Run } from '../runs/run.ts';
import { restOf } from '../runs/script.ts';
import { type Account, iso } from '../server/accounts.ts';
import { notFound, ok, Reply, refuse, serve } from '../server/handlers.ts';
import type { Records } from '../server/records.ts';

export interface KeptMemory {
  id: string;
  userId: string;
  /** Of a named agent; the default one keeps the others. */
  veskId?: string;
  content: string;
  kind: string;
  scope: string;
  /** Of the project that it holds for alone. */
  projectId?: string;
  sensitivity?: string;
  status: 'active' | 'pending_confirmation' | 'rejected';
  conversationId: string | null;
  revision: number;
  createdAt: string;
}

const CAME_WITH_IT = [
  ['profile', 'Two cats, and nobody is at home on Fridays.'],
  ['preference', 'Letters: short, and no “hereby”.'],
  ['project', 'The club meets every second Thursday.'],
] as const;

export const defaultAgentOf = ({ userId }: Pick<Account, 'userId'>) =>
  `personal_agent_${createHash('sha256').update(userId).digest('hex').slice(0, 32)}`;

/** What a person tells it may hold for one project or one chat alone. */
export const limitsIn = ({ scope, projectId, conversationId }: JsonRecord) => ({
  scope: String(scope),
  ...(scope === 'project' && { projectId: String(projectId) }),
  ...(scope === 'conversation' && { conversationId: String(conversationId) }),
});

export type Memories = ReturnType<typeof openMemories>;

export function openMemories({ records, clock }: { records: Records; clock: Clock }) {
  const shelf = records.listed<KeptMemory>('memories');
  const begun = records.listed<{ at: string }>('memories-begun');

  function add(of: Partial<KeptMemory> & Pick<KeptMemory, 'userId' | 'content'>): KeptMemory {
    const more = { kind: 'fact', scope: 'user', status: 'active' as const, conversationId: null };
    const made = { id: randomUUID(), ...more, revision: 1, createdAt: iso(clock.now()), ...of };
    shelf.put(made.id, made);
    return made;
  }
  return {
    add,
    /** Those of one agent, the newest first. */
    of({ userId, madeUp }: Account, veskId?: string): KeptMemory[] {
      if (madeUp && !begun.get(userId)) {
        begun.put(userId, { at: iso(clock.now()) });
        for (const [kind, content] of CAME_WITH_IT) add({ userId, kind, content });
      }
      return shelf
        .all()
        .filter(one => one.userId === userId && one.veskId === veskId)
        .reverse();
    },
    get: (id: string, userId: string) => {
      const found = shelf.get(id.toLowerCase());
      return found?.userId === userId ? found : null;
    },
    put: (memory: KeptMemory) => shelf.put(memory.id, memory),
    delete: (id: string) => shelf.delete(id.toLowerCase()),
  };
}

/** What a run proposed to remember is the rest of its message. */
const contentOf = ({ asked }: Run) => restOf(asked.userText) || 'You would rather take the train than fly.';

export function memoryHandlers({ accounts, clock, memories, personalTasks, records, runs }: Core) {
  const settings = records.listed<JsonRecord>('memory-settings');
  const settingsOf = (userId: string) => ({
    recallEnabled: true,
    autoCandidatesEnabled: true,
    ...settings.get(userId),
  });
  const names = records.listed<JsonRecord & { revision: number }>('personal-agents');

  const drawn = records.listed<{ at: string }>('memories-drawn');
  /** Takes up what the runs proposed since the last look. */
  function draw({ userId }: Account) {
    for (const run of runs.of(userId)) {
      for (const { payload } of run.events) {
        const { stepId, memoryId: id, outcome } = payload as JsonRecord;
        const isNew = stepId === ASSISTANT_RUN_MEMORY_PROPOSAL_STEP_ID && typeof id === 'string' && !drawn.get(id);
        if (!isNew) continue;
        drawn.put(id, { at: iso(clock.now()) });
        const status = outcome === 'saved' ? 'active' : 'pending_confirmation';
        memories.add({ id, userId, status, conversationId: run.run.conversationId, content: contentOf(run) });
      }
    }
  }

  const profileOf = (account: Account) => ({
    schema: PERSONAL_ASSISTANT_SCHEMA,
    id: defaultAgentOf(account),
    contextId: account.contextId,
    product: 'veskbrell',
    name: 'Vesk',
    lifecycle: 'enabled',
    revision: 1,
    createdAt: iso(0),
    updatedAt: iso(0),
    ...names.get(account.userId),
  });
  const profile = (account: Account) => ok({ schema: PERSONAL_ASSISTANT_SCHEMA, profile: profileOf(account) });

  return [
    ...serve(memoryRoutes, accounts.signedIn, {
      memories: {
        GET({ account, values }) {
          draw(account);
          const wanted = values.status?.split(',');
          const words = (values.q ?? '').toLowerCase();
          const found = memories
            .of(account)
            .filter(one => !wanted || wanted.includes(one.status))
            .filter(one => one.content.toLowerCase().includes(words));
          const from = Number(values.offset ?? 0);
          return ok({ memories: found.slice(from, from + Number(values.limit ?? 50)), total: found.length });
        },
        POST: ({ account, body }) =>
          ok({
            memory: memories.add({
              userId: account.userId,
              content: String(body['content']),
              kind: String(body['kind']),
              ...limitsIn(body),
            }),
          }),
      },
      decide({ account, body }) {
        const { decision, ids } = body as { decision: string; ids: string[] };
        const results = ids.map(id => {
          const found = memories.get(id, account.userId);
          if (!found)
            return { id, ok: false, error: { code: 'memory_not_found', message: 'There is no such memory.' } };
          const status = decision === 'confirm' ? ('active' as const) : ('rejected' as const);
          const memory = { ...found, status, revision: found.revision + 1 };
          memories.put(memory);
          return { id, ok: true, memory };
        });
        return ok({ decision, results });
      },
      grounding({ account, body }) {
        const ids = body['memoryIds'] as string[];
        // What a script says that it drew on is one of those that there are.
        const [some] = memories.of(account).filter(one => one.status === 'active' && one.scope === 'user');
        const known = ids.flatMap(id => memories.get(id, account.userId) ?? (some ? { ...some, id } : []));
        const chunks = (body['chunkIds'] as string[]).map(chunkId => ({ chunkId, title: 'Night trains' }));
        return ok({ memories: known, chunks });
      },
      settings: {
        GET: ({ account }) => ok({ settings: settingsOf(account.userId) }),
        PUT({ account, body }) {
          settings.put(account.userId, { ...settingsOf(account.userId), ...body });
          return ok({ settings: settingsOf(account.userId) });
        },
      },
    }),
    ...serve(personalAgentRoutes, accounts.signedIn, {
      profile: {
        GET: ({ account }) => profile(account),
        PATCH({ account, body }) {
          const { expectedRevision, ...changes } = body;
          const { revision } = profileOf(account);
          if (expectedRevision !== revision) return conflict();
          names.put(account.userId, { ...names.get(account.userId), ...changes, revision: revision + 1 });
          return profile(account);
        },
      },
      tasks({ account }) {
        const tasks = personalTasks.list(account).toReversed();
        return new Reply(200, {
          ok: true,
          schema: PERSONAL_TASK_SCHEMA,
          tasks: tasks.slice(0, 50),
          more: tasks.length > 50,
        });
      },
      task: {
        PATCH({ account, body, values }) {
          const task = personalTasks.change(account, values.personalTaskId, body);
          return task ? ok({ task }) : conflict();
        },
      },
      memories: {
        GET: ({ account }) => ok({ memories: memories.of(account) }),
        POST: ({ account, body }) =>
          ok({
            memory: memories.add({
              userId: account.userId,
              content: String(body['content']),
              kind: String(body['kind'] ?? 'fact'),
              sensitivity: String(body['sensitivity'] ?? 'general'),
            }),
          }),
      },
      memory: {
        PATCH({ account, body, values }) {
          const found = memories.get(values.personalMemoryId, account.userId);
          if (!found) return notFound('memory');
          if (found.revision !== body['expectedRevision']) return conflict();
          const { expectedRevision: _, ...changes } = body;
          const memory = { ...found, ...changes, revision: found.revision + 1 };
          memories.put(memory);
          return ok({ memory });
        },
      },
    }),
  ];
}

export const conflict = () => refuse(409, 'revision_conflict', 'It was changed elsewhere in the meantime.');
