/** What Core remembers and knows of the person, as a service of the hub. */
import {
  type FoundationAnswer,
  type FoundationFailure,
  type FoundationRequest,
  knowledgeFoundationFailure,
} from '../../core-adapter/knowledge/foundation.ts';
import { knowledgeVeskHeaders } from '../../core-adapter/knowledge/veskScope.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import type { KnowledgeScope } from '../../window-contract/requests/knowledge.ts';
import { type RequestHandlers, withoutEvent } from '../shared/window/requestRegistrar.ts';
import { type AgentRequestsOptions, createVeskAreaHandler } from './agentRequests.ts';
import { createCoreKnowledgeMemoryBridge, type MemoryBridgeOptions } from './memoryBridge.ts';

export interface KnowledgeOptions extends AgentRequestsOptions, MemoryBridgeOptions {
  /** Which conversations are those of named agents. */
  scopes: { register(conversationId: unknown, veskId: unknown): boolean };
}

export const createCoreKnowledgeFoundationBridge =
  ({ request, capabilityScope = () => null }: Pick<MemoryBridgeOptions, 'request' | 'capabilityScope'>) =>
  async (asked: FoundationRequest | FoundationFailure, scope: KnowledgeScope | null): Promise<FoundationAnswer> => {
    if ('ok' in asked) return asked;
    const headers = knowledgeVeskHeaders(scope);
    const owner = capabilityScope();
    try {
      const more = Object.keys(headers).length > 0 ? [headers] : [];
      const { ok, status, data } = await request(asked.method, asked.path, asked.body, ...more);
      if (capabilityScope() !== owner) return { ok: false, status: 0, code: 'account_changed', message: '' };
      const isRefused = !ok || (isRecord(data) && own(data, 'ok') === false);
      return isRefused ? knowledgeFoundationFailure(status, data) : { ok: true, status, data };
    } catch {
      return { ok: false, status: 0, code: 'network_error', message: '' };
    }
  };

type Bridge = ReturnType<typeof createCoreKnowledgeMemoryBridge>;
type BridgeChannel = { [Area in keyof Bridge]: `${Area}:${keyof Bridge[Area] & string}` }[keyof Bridge];

/** A channel for each method of the bridge. */
const bridgeHandlers = (bridge: Bridge) =>
  withoutEvent(
    Object.fromEntries(
      Object.entries(bridge).flatMap(([area, face]) =>
        Object.entries(face).map(([name, method]) => [`${area}:${name}`, method]),
      ),
    ),
  ) as Pick<RequestHandlers<unknown>, BridgeChannel>;

export function openKnowledge(options: KnowledgeOptions) {
  const bridge = createCoreKnowledgeMemoryBridge(options);
  const foundation = createCoreKnowledgeFoundationBridge(options);
  const agents = createVeskAreaHandler(options);
  const handlers = {
    ...bridgeHandlers(bridge),
    'knowledgeFoundation:call': (_event, asked, scope) => foundation(asked, scope),
    'veskArea:scope': (_event, conversationId, veskId) => options.scopes.register(conversationId, veskId),
    'veskArea:request': (_event, asked) => agents(asked),
  } satisfies RequestHandlers<unknown>;
  return { handlers };
}
