/** The agents of a person. Beside the default one, which they always have, there are those that they named. */
import { NAMED_AGENT_HEADER } from '../../../core-contracts/headers.ts';
import { agentAreaRoutes } from '../../../core-contracts/knowledge/agentRoutes.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { header, hex } from '../server/accounts.ts';
import { notFound, ok, refuse, type Served, serve } from '../server/handlers.ts';
import { conflict, defaultAgentOf } from './memories.ts';

export interface NamedAgent extends JsonRecord {
  id: string;
  userId: string;
  name: string;
  revision: number;
  conversationId: string;
}

/** What belongs to a named agent's conversation is found only by who asks in its name. */
export const inAgentsScope =
  ({ conversations }: Core) =>
  (served: Served): Served => ({
    ...served,
    answer(request) {
      const { conversationId, runId } = served.route.read(request.path) ?? {};
      const id = conversationId ?? (runId && conversations.ofRun(runId)) ?? request.body['conversationId'];
      const agent = typeof id === 'string' ? conversations.agentOf(id) : null;
      if (agent && header(request, NAMED_AGENT_HEADER.toLowerCase()) !== agent) {
        return refuse(404, 'vesk_scope_not_found', 'There is no such conversation.');
      }
      return served.answer(request);
    },
  });

export function agentHandlers({ accounts, conversations, memories, namedAgents: shelf, records }: Core) {
  const made = records.listed<{ id: string }>('named-agents-made');
  const of = (id: string, userId: string) => {
    const found = shelf.get(id);
    return found?.userId === userId ? found : null;
  };
  return serve(agentAreaRoutes, accounts.signedIn, {
    list: {
      GET({ account }) {
        const own = shelf.all().filter(one => one.userId === account.userId);
        const vesk = { id: defaultAgentOf(account), name: 'Vesk', isDefault: true, unread: 0, revision: 1 };
        return ok({ agents: [vesk, ...own] });
      },
      POST({ account: { userId }, body, headers }) {
        const key = String(headers['idempotency-key']);
        const before = made.get(key);
        if (before) return ok({ agent: shelf.get(before.id) });
        const id = hex('personal_agent');
        const conversationId = hex('conversation');
        const agent = { ...body, id, userId, name: String(body['name']), revision: 1, conversationId };
        conversations.create({ conversationId, userId, title: agent.name, veskId: id });
        shelf.put(id, agent);
        made.put(key, { id });
        return ok({ agent });
      },
    },
    agent: {
      PUT({ account, body, values }) {
        const found = of(values.namedAgentId, account.userId);
        if (!found) return notFound('personal_agent');
        const { expectedRevision, ...changes } = body;
        if (expectedRevision !== found.revision) return conflict();
        const agent = { ...found, ...changes, revision: found.revision + 1 };
        shelf.put(found.id, agent);
        return ok({ agent });
      },
      DELETE({ account, body, values }) {
        const found = of(values.namedAgentId, account.userId);
        if (!found) return notFound('personal_agent');
        if (body['expectedRevision'] !== found.revision || body['confirm'] !== true) return conflict();
        shelf.delete(found.id);
        return ok();
      },
    },
    decisions: ({ account, values }) =>
      of(values.namedAgentId, account.userId) ? ok({ decisions: [] }) : notFound('personal_agent'),
    memories: ({ account, values }) =>
      of(values.namedAgentId, account.userId)
        ? ok({ memories: memories.of(account, values.namedAgentId) })
        : notFound('personal_agent'),
    memory({ account, values }) {
      const isDefault = values.namedAgentId === defaultAgentOf(account);
      const found = memories.get(values.veskMemoryId, account.userId);
      if (!found || (isDefault ? found.veskId !== undefined : found.veskId !== values.namedAgentId)) {
        return notFound('memory');
      }
      memories.delete(found.id);
      return ok();
    },
  });
}
