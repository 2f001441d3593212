/** What VeskBrell remembers and knows of the person, and their agents. The main process tells a bad input by its words. */

import type { VeskAreaOp } from '../../core-adapter/knowledge/agentArea.ts';
import type { VeskSpaceOp } from '../../core-adapter/knowledge/agentSpaces.ts';
import type { FoundationAnswer } from '../../core-adapter/knowledge/foundation.ts';
import type { PersonalAgentProfile, ToldPersonalTask } from '../../core-adapter/knowledge/personalTasks.ts';
import { idOrNull, recordOrNone, recordOrNull } from './arguments.ts';
import { type Refusal, request, unread } from './request.ts';

/** In whose name it is asked; the default agent without one. `fresh`: the person has just opened what needs it. */
export interface KnowledgeScope {
  veskId?: string;
  fresh?: boolean;
}
export interface KnowledgeRefusal extends Refusal {
  /** Nothing was asked, since Core does not offer it now. */
  deferred?: boolean;
  disabled?: boolean;
  reason?: string;
}
/** Core's own fields stand beside `success`. */
export type KnowledgeAnswer<Fields = Record<string, unknown>> = ({ success: true } & Fields) | KnowledgeRefusal;
type Fields = Record<string, unknown>;

/** A request with an input, and one with the id of what it changes too. */
const asked = <Answer = Fields>() =>
  request<[input?: Fields, scope?: KnowledgeScope], KnowledgeAnswer<Answer>>()(unread, recordOrNull);
const read = <Answer = Fields>() => request<[scope?: KnowledgeScope], KnowledgeAnswer<Answer>>()(recordOrNull);
const changed = <Answer = Fields>() =>
  request<[id: string, input: Fields, scope?: KnowledgeScope], KnowledgeAnswer<Answer>>()(
    idOrNull,
    unread,
    recordOrNull,
  );

export interface AgentAnswer {
  ok: boolean;
  status: number;
  data: unknown;
}

export const knowledgeRequests = {
  'assistantMemory:list': asked(),
  'assistantMemory:create': asked(),
  'assistantMemory:decide': asked(),
  'assistantMemory:settings': read(),
  'assistantMemory:setSettings': asked(),
  'assistantMemory:resolveGrounding': asked(),

  'personalAssistant:profile': read<{ profile: PersonalAgentProfile | null }>(),
  'personalAssistant:updateProfile': asked<{ profile: PersonalAgentProfile | null }>(),
  'personalAssistant:tasks': read<{ tasks: ToldPersonalTask[]; more: boolean }>(),
  'personalAssistant:task': request<
    [id: string, scope?: KnowledgeScope],
    KnowledgeAnswer<{ task: ToldPersonalTask }>
  >()(idOrNull, recordOrNull),
  'personalAssistant:updateTask': changed<{ task: ToldPersonalTask }>(),
  'personalAssistant:memories': read(),
  'personalAssistant:createMemory': asked(),
  'personalAssistant:editMemory': changed(),

  'knowledgeBase:sources': read(),
  'knowledgeBase:settings': read(),
  'knowledgeBase:setSettings': asked(),
  'knowledgeBase:addText': asked(),
  'knowledgeBase:addFile': asked(),
  'knowledgeBase:addAttachment': asked(),
  'knowledgeBase:addUrl': asked(),
  'knowledgeBase:read': asked(),
  'knowledgeBase:graph': asked(),

  'knowledgeFoundation:call': request<[operation: string, args?: Fields, scope?: KnowledgeScope], FoundationAnswer>()(
    idOrNull,
    recordOrNone,
    recordOrNull,
  ),

  /** Whatever belongs to the conversation is asked for in the agent's name from now on. False for what is no id. */
  'veskArea:scope': request<[conversationId: string, veskId: string], boolean>()(idOrNull, idOrNull),
  'veskArea:request': request<[operation: VeskAreaOp | VeskSpaceOp, args?: Fields], AgentAnswer>()(idOrNull, unread),
};
