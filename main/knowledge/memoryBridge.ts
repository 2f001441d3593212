/** The user's memory, personal agent and knowledge at Core, for the window. A page names what it wants, never a route. */

import type { BridgeRequest } from '../../core-adapter/knowledge/knowledgeInputs.ts';
import {
  isPersonalAgentPath,
  type PersonalAgentCapability,
  parsePersonalAgentProfile,
  parsePersonalTaskList,
  parsePersonalTaskProjection,
  personalAgentBlocked,
  personalAgentDisabledResult,
  toldPersonalTask,
} from '../../core-adapter/knowledge/personalTasks.ts';
import { knowledgeVeskHeaders } from '../../core-adapter/knowledge/veskScope.ts';
import { PERSONAL_ASSISTANT_SCHEMA } from '../../core-contracts/knowledge/agentRoutes.ts';
import { knowledgeRoutes, memoryRoutes, personalAgentRoutes } from '../../core-contracts/knowledge/routes.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { messageOf } from '../../shared/messageOf.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { retryAfterMsFromCoreBody } from '../../shared/retryAfter.ts';
import { UnavailableEndpointBackoff } from '../../shared/unavailableEndpointBackoff.ts';
import type { KnowledgeAnswer, KnowledgeRefusal, KnowledgeScope } from '../../window-contract/requests/knowledge.ts';
import type { GatewayUserAnswer } from '../shared/core-requests/userRequests.ts';
import { readOrLost } from '../shared/platform/lostAnswers.ts';

export interface MemoryBridgeOptions {
  request(
    method: string,
    path: string,
    body?: unknown,
    headers?: Readonly<Record<string, string>>,
  ): Promise<GatewayUserAnswer>;
  /** Whom the answers belong to; null when signed out. */
  capabilityScope?(): string | null;
  personalAgentCapability?(): PersonalAgentCapability | null;
  clock?: Clock;
}

/** The request to Core, or what is wrong with what the page gave for it. */
type Asked = BridgeRequest | KnowledgeRefusal;

/** How the body of a success is read. */
type Reading = (data: unknown) => JsonRecord;

const spread: Reading = data => (isRecord(data) ? data : {});
const bare: Reading = () => ({});
const tasks: Reading = data => {
  const { tasks, more } = parsePersonalTaskList(data);
  return { tasks: tasks.map(toldPersonalTask), more };
};
const task: Reading = data => ({ task: toldPersonalTask(parsePersonalTaskProjection(own(spread(data), 'task'))) });
const profile: Reading = data => {
  const body = spread(data);
  if (own(body, 'schema') !== PERSONAL_ASSISTANT_SCHEMA) throw new Error('personal_assistant_contract_invalid');
  return { profile: parsePersonalAgentProfile(own(body, 'profile') ?? null) };
};

/** The words and the code of a refusal, as Core gave them. */
export function coreFailure(status: number, data: unknown, fallback: string) {
  const body = spread(data);
  const inner = spread(own(body, 'error'));
  const said = [own(body, 'error'), inner['message'], inner['detail'], body['detail'], body['message']];
  const error =
    said.find(one => typeof one === 'string' && one !== '') ?? (status ? `${fallback}: HTTP ${status}` : fallback);
  const code = own(body, 'code') ?? own(inner, 'code');
  return { error: error as string, ...(typeof code === 'string' && { code }), status };
}

export function createCoreKnowledgeMemoryBridge(options: MemoryBridgeOptions) {
  const { request, capabilityScope = () => null, personalAgentCapability = () => null, clock = systemClock } = options;

  async function call(
    fallback: string,
    asked: Asked,
    scope: KnowledgeScope | null,
    read: Reading = spread,
  ): Promise<KnowledgeAnswer> {
    if ('success' in asked) return asked;
    const { method, path, body } = asked;
    const blocked = isPersonalAgentPath(path) ? personalAgentBlocked(personalAgentCapability()) : null;
    if (blocked) return personalAgentDisabledResult(blocked.reason);
    const owner = capabilityScope();
    try {
      const headers = knowledgeVeskHeaders(scope);
      const answer = await request(method, path, body, ...(Object.keys(headers).length > 0 ? [headers] : []));
      // What one account remembers is never shown to the next.
      if (capabilityScope() !== owner) return { success: false, error: fallback, code: 'account_changed' };
      const { ok, status, data } = answer;
      if (ok && own(spread(data), 'ok') !== false) {
        return { ...(method === 'GET' ? read(data) : readOrLost(() => read(data))), success: true };
      }
      const retryAfterMs = answer.retryAfterMs ?? retryAfterMsFromCoreBody(data);
      return { success: false, ...coreFailure(status, data, fallback), ...(retryAfterMs !== null && { retryAfterMs }) };
    } catch (error) {
      return { success: false, error: messageOf(error) || fallback };
    }
  }

  /** For what the window asks again and again by itself. `fresh`: the person has just opened what needs it. */
  function gated(fallback: string, run: (scope: KnowledgeScope | null) => Promise<KnowledgeAnswer>) {
    const gate = new UnavailableEndpointBackoff(clock);
    return async (scope: KnowledgeScope | null): Promise<KnowledgeAnswer> => {
      const fresh = scope?.fresh === true;
      const closed = gate.check({ scope: capabilityScope(), fresh });
      if (closed) return { error: fallback, ...closed, success: false, deferred: true };
      const result = await run(scope);
      if (!result.success && (result.disabled || result.code === 'account_changed')) return result;
      const {
        success: ok,
        status = 0,
        retryAfterMs = null,
        code = null,
        error = null,
      } = result as {
        success: boolean;
        status?: number;
        retryAfterMs?: number;
        code?: string;
        error?: string;
      };
      gate.record({ ok, status, retryAfterMs, code, error });
      return result;
    };
  }

  const reads =
    (fallback: string, path: string, read?: Reading) =>
    (scope: KnowledgeScope | null): Promise<KnowledgeAnswer> =>
      call(fallback, { method: 'GET', path }, scope, read);
  const takes =
    (fallback: string, read?: Reading) =>
    (asked: Asked, scope: KnowledgeScope | null): Promise<KnowledgeAnswer> =>
      call(fallback, asked, scope, read);

  return {
    assistantMemory: {
      list: takes('memory_unavailable'),
      create: takes('memory_unavailable'),
      decide: takes('memory_decision_failed'),
      settings: reads('memory_unavailable', memoryRoutes.settings.path()),
      setSettings: takes('memory_settings_failed'),
      resolveGrounding: takes('grounding_unavailable'),
    },
    personalAssistant: {
      profile: gated(
        'personal_assistant_unavailable',
        reads('personal_assistant_unavailable', personalAgentRoutes.profile.path(), profile),
      ),
      updateProfile: takes('personal_assistant_unavailable', profile),
      tasks: gated(
        'personal_task_unavailable',
        reads('personal_task_unavailable', personalAgentRoutes.tasks.path(), tasks),
      ),
      task: takes('personal_task_unavailable', task),
      updateTask: takes('personal_task_unavailable', task),
      memories: reads('memory_unavailable', personalAgentRoutes.memories.path()),
      createMemory: takes('memory_unavailable'),
      editMemory: takes('memory_update_failed', bare),
    },
    knowledgeBase: {
      sources: reads('knowledge_unavailable', knowledgeRoutes.sources.path()),
      settings: reads('knowledge_unavailable', knowledgeRoutes.settings.path()),
      setSettings: takes('knowledge_settings_failed'),
      addText: takes('knowledge_upload_failed'),
      addFile: takes('knowledge_upload_failed'),
      addAttachment: takes('knowledge_upload_failed'),
      addUrl: takes('knowledge_upload_failed'),
      read: takes('knowledge_unavailable'),
      graph: takes('knowledge_unavailable'),
    },
  };
}
