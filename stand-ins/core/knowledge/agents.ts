/** The agents of a person. Beside the default one, which they always have, there are those that they named. */
import { agentAreaRoutes } from '../../../core-contracts/knowledge/agentRoutes.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import { notFound, ok, serve } from '../server/handlers.ts';
import { defaultAgentOf } from './memories.ts';

export interface NamedAgent extends JsonRecord {
  id: string;
  userId: string;
  name: string;
  revision: number;
}

export function agentHandlers({ accounts, memories }: Core) {
  return serve(agentAreaRoutes, accounts.signedIn, {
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
