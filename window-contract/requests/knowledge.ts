/** What VeskBrell remembers and knows of the person, and their agents. */

import {
  buildVeskAreaRequest,
  type VeskAreaOp,
  VeskInputError,
  type VeskRequest,
} from '../../core-adapter/knowledge/agentArea.ts';
import { buildVeskSpaceRequest, type VeskSpaceOp } from '../../core-adapter/knowledge/agentSpaces.ts';
import {
  type FoundationAnswer,
  type FoundationFailure,
  type FoundationRequest,
  knowledgeFoundationInputFailure,
  knowledgeFoundationRequest,
} from '../../core-adapter/knowledge/foundation.ts';
import * as inputs from '../../core-adapter/knowledge/knowledgeInputs.ts';
import type { PersonalAgentProfile, ToldPersonalTask } from '../../core-adapter/knowledge/personalTasks.ts';
import { NAMED_AGENT_ID } from '../../core-contracts/conversation-facts/messages.ts';
import { ifReads, orNull, record } from '../../shared/reading/read.ts';
import { bool, like } from '../../shared/reading/values.ts';
import { idOrNull, tried } from './arguments.ts';
import { type Refusal, type RequestRow, rejectingRequest, request } from './request.ts';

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

const readScope = orNull(record({ veskId: ifReads(like(NAMED_AGENT_ID)), fresh: ifReads(bool) }));

/** Each input makes one request to Core; in place of one that is wrong stands what the page is told. */
type Built = inputs.BridgeRequest | KnowledgeRefusal;
const asked = <Answer = Fields, Input = Fields | undefined>(build: (input: unknown) => inputs.BridgeRequest) =>
  request<[input?: Input, scope?: KnowledgeScope], KnowledgeAnswer<Answer>>()(
    (input): Built => tried(() => build(input), inputs.bridgeInputFailure),
    readScope,
  );
const read = <Answer = Fields>() => request<[scope?: KnowledgeScope], KnowledgeAnswer<Answer>>()(readScope);
/** With the id of what it changes. */
const changed = <Answer = Fields>(
  build: (id: unknown, input: unknown) => inputs.BridgeRequest,
): RequestRow<
  [id: string, input: Fields, scope?: KnowledgeScope],
  [Built, KnowledgeScope | null],
  KnowledgeAnswer<Answer>
> => ({
  readArguments: ([id, input, scope]) => [tried(() => build(id, input), inputs.bridgeInputFailure), readScope(scope)],
});

export interface AgentAnswer {
  ok: boolean;
  status: number;
  data: unknown;
}

const foundationCall: RequestRow<
  [operation: string, args?: Fields, scope?: KnowledgeScope],
  [FoundationRequest | FoundationFailure, KnowledgeScope | null],
  FoundationAnswer
> = {
  readArguments: ([operation, args, scope]) => [
    tried(() => knowledgeFoundationRequest(operation, args), knowledgeFoundationInputFailure),
    readScope(scope),
  ],
};

function agentInputFailure(error: unknown): AgentAnswer {
  if (!(error instanceof VeskInputError)) throw error;
  const { code, message } = error;
  return { ok: false, status: 400, data: { ok: false, code, message } };
}
const agentRequest: RequestRow<
  [operation: VeskAreaOp | VeskSpaceOp, args?: Fields],
  [VeskRequest | AgentAnswer],
  AgentAnswer
> = {
  readArguments: ([operation, args]) => [
    tried(() => buildVeskSpaceRequest(operation, args) ?? buildVeskAreaRequest(operation, args), agentInputFailure),
  ],
};

export const knowledgeRequests = {
  'assistantMemory:list': asked(inputs.memoryListRequest),
  'assistantMemory:create': asked(inputs.memoryCreateRequest),
  'assistantMemory:decide': asked(inputs.memoryDecisionRequest),
  'assistantMemory:settings': read(),
  'assistantMemory:setSettings': asked(inputs.memorySettingsRequest),
  'assistantMemory:resolveGrounding': asked(inputs.groundingRequest),

  'personalAssistant:profile': read<{ profile: PersonalAgentProfile | null }>(),
  'personalAssistant:updateProfile': asked<{ profile: PersonalAgentProfile | null }>(inputs.profileUpdateRequest),
  'personalAssistant:tasks': read<{ tasks: ToldPersonalTask[]; more: boolean }>(),
  'personalAssistant:task': asked<{ task: ToldPersonalTask }, string>(inputs.personalTaskRequest),
  'personalAssistant:updateTask': changed<{ task: ToldPersonalTask }>(inputs.personalTaskUpdateRequest),
  'personalAssistant:memories': read(),
  'personalAssistant:createMemory': asked(inputs.personalMemoryRequest),
  'personalAssistant:editMemory': changed(inputs.personalMemoryEditRequest),

  'knowledgeBase:sources': read(),
  'knowledgeBase:settings': read(),
  'knowledgeBase:setSettings': asked(inputs.knowledgeSettingsRequest),
  'knowledgeBase:addText': asked(inputs.knowledgeTextRequest),
  'knowledgeBase:addFile': asked(inputs.knowledgeFileBody),
  'knowledgeBase:addAttachment': asked(inputs.knowledgeAttachmentBody),
  'knowledgeBase:addUrl': asked(inputs.knowledgeUrlBody),
  'knowledgeBase:read': asked(inputs.knowledgeReadQuery),
  'knowledgeBase:graph': asked(inputs.knowledgeGraphQuery),

  'knowledgeFoundation:call': foundationCall,

  /** Whatever belongs to the conversation is asked for in the agent's name from now on. False for what is no id. */
  'veskArea:scope': rejectingRequest(request<[conversationId: string, veskId: string], boolean>()(idOrNull, idOrNull)),
  'veskArea:request': agentRequest,
};
