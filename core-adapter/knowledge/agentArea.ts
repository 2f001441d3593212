/** What the window asks about a person's agents: an operation and its arguments make one request, the same in every shell. */
import { NAMED_AGENT_HEADER } from '../../core-contracts/headers.ts';
import { ID_FORMS } from '../../core-contracts/ids.ts';
import { VESK_ACCENTS, VESK_STYLES } from '../../core-contracts/knowledge/agentLooks.ts';
import { agentAreaRoutes as paths } from '../../core-contracts/knowledge/agentRoutes.ts';
import type { Method } from '../../core-contracts/routes.ts';
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';
import { knowledgeVeskIdOf } from './veskScope.ts';

export { VESK_ACCENTS, VESK_STYLES };

export const VESK_CONTACT_ACTIONS = ['later', 'tomorrow', 'dont_remind', 'stop'] as const;
export const VESK_INTENT_TEMPLATES_MAX = 40;
export const VESK_REWRITE_DRAFT_MAX = 8_000;
export const VESK_CONTACT_ID = ID_FORMS.contactId;
export const VESK_MEMORY_ID = ID_FORMS.veskMemoryId;

export const VESK_AREA_OPS = [
  'agents.list',
  'agents.read',
  'agents.accent',
  'appearance.get',
  'appearance.put',
  'contacts.list',
  'contacts.reply',
  'urlScope.issue',
  'intentTemplates.get',
  'intentTemplates.put',
  'intentTemplates.reset',
  'memories.delete',
  'assist.rewrite',
  'knowledge.sources',
] as const;
export type VeskAreaOp = (typeof VESK_AREA_OPS)[number];

export interface VeskRequest {
  method: Method;
  /** Of the BFF. */
  path: string;
  body?: JsonRecord;
  /** The named agent that the request acts in. */
  veskId?: string;
  headers?: Readonly<Record<string, string>>;
}

export class VeskInputError extends Error {
  readonly code: string;
  constructor(message: string, code: string) {
    super(message);
    this.code = code;
  }
}
export class VeskAreaInputError extends VeskInputError {
  override name = 'VeskAreaInputError';
  constructor(message: string) {
    super(message, 'vesk_area_request_invalid');
  }
}

export type VeskInputs = ReturnType<typeof veskInputs>;

/** Readers of arguments that refuse in the words of their own family. */
export function veskInputs(refusal: (message: string) => Error) {
  function check(holds: unknown, message: string): asserts holds {
    if (!holds) throw refusal(message);
  }
  const matching = (form: RegExp, value: unknown, label: string): string => {
    check(typeof value === 'string' && form.test(value), `${label} is invalid.`);
    return value;
  };
  return {
    check,
    matching,
    agentOf: ({ veskId }: JsonRecord) => ({ namedAgentId: matching(ID_FORMS.namedAgentId, veskId, 'Vesk id') }),
    oneOf<const T extends string>(members: readonly T[], value: unknown, label: string): T {
      const found = members.find(one => one === value);
      check(found !== undefined, `${label} is invalid.`);
      return found;
    },
    count(value: unknown, label: string, max = Number.MAX_SAFE_INTEGER): number {
      check(Number.isSafeInteger(value) && (value as number) >= 0 && (value as number) <= max, `${label} is invalid.`);
      return value as number;
    },
  };
}

const inputs = veskInputs(message => new VeskAreaInputError(message));
const { matching, agentOf, oneOf, count } = inputs;
const check: VeskInputs['check'] = inputs.check;
const MAX_REVISION = 2_147_483_647;
const revisionOf = ({ expectedRevision }: JsonRecord) => count(expectedRevision, 'Revision', MAX_REVISION);

const BUILDERS: Readonly<Record<VeskAreaOp, (args: JsonRecord) => VeskRequest>> = {
  'agents.list': () => ({ method: 'GET', path: paths.list.path() }),
  'agents.read': args => ({
    method: 'POST',
    path: paths.read.path(agentOf(args)),
    body: { throughSeq: count(args['throughSeq'], 'Sequence') },
  }),
  'agents.accent': args => ({
    method: 'PATCH',
    path: paths.agent.path(agentOf(args)),
    body: { expectedRevision: revisionOf(args), accent: oneOf(VESK_ACCENTS, args['accent'], 'Accent') },
  }),
  'appearance.get': () => ({ method: 'GET', path: paths.appearance.path() }),
  'appearance.put': ({ style }) => ({
    method: 'PUT',
    path: paths.appearance.path(),
    body: { style: oneOf(VESK_STYLES, style, 'Style') },
  }),
  'contacts.list': args => ({ method: 'GET', path: paths.contacts.path(agentOf(args)) }),
  'contacts.reply': args => {
    const contactId = matching(VESK_CONTACT_ID, args['contactId'], 'Contact id');
    const action = oneOf(VESK_CONTACT_ACTIONS, args['action'], 'Contact action');
    const path = paths.contactReply.path({ ...agentOf(args), contactId });
    return { method: 'POST', path, body: { action, expectedRevision: revisionOf(args) } };
  },
  'urlScope.issue': args => ({ method: 'POST', path: paths.urlScope.path(agentOf(args)) }),
  'intentTemplates.get': args => ({ method: 'GET', path: paths.intentTemplates.path(agentOf(args)) }),
  'intentTemplates.put': args => {
    const { templates } = args;
    check(Array.isArray(templates) && templates.length <= VESK_INTENT_TEMPLATES_MAX, 'Templates are invalid.');
    const path = paths.intentTemplates.path(agentOf(args));
    return { method: 'PUT', path, body: { expectedRevision: revisionOf(args), templates } };
  },
  'intentTemplates.reset': args => ({
    method: 'POST',
    path: paths.intentTemplatesReset.path(agentOf(args)),
    body: { expectedRevision: revisionOf(args) },
  }),
  'memories.delete': args => {
    const veskMemoryId = matching(VESK_MEMORY_ID, args['memoryId'], 'Memory id');
    return { method: 'DELETE', path: paths.memory.path({ ...agentOf(args), veskMemoryId }) };
  },
  'assist.rewrite': args => {
    const { draft, sourceRefs } = args;
    const isDraft = typeof draft === 'string' && draft.trim() !== '' && draft.length <= VESK_REWRITE_DRAFT_MAX;
    check(isDraft, 'Draft is invalid.');
    check(sourceRefs === undefined || Array.isArray(sourceRefs), 'Source refs are invalid.');
    const path = paths.rewrite.path(agentOf(args));
    return { method: 'POST', path, body: { draft, ...(sourceRefs !== undefined && { sourceRefs }) } };
  },
  'knowledge.sources': args => {
    const veskId = knowledgeVeskIdOf(args);
    check(veskId !== null || (args['veskId'] ?? null) === null, 'Vesk id is invalid.');
    return { method: 'GET', path: paths.knowledgeSources.path(), ...(veskId !== null && { veskId }) };
  },
};

export function buildVeskAreaRequest(operation: unknown, args: unknown): VeskRequest {
  const name = VESK_AREA_OPS.find(one => one === operation);
  check(name, 'Unknown operation.');
  check(args === undefined || isRecord(args), 'Arguments must be an object.');
  return BUILDERS[name](args ?? {});
}

export const veskAreaRequestHeaders = ({ body, veskId, headers }: VeskRequest): Record<string, string> => ({
  Accept: 'application/json',
  ...(body !== undefined && { 'Content-Type': 'application/json' }),
  ...(veskId !== undefined && { [NAMED_AGENT_HEADER]: veskId }),
  ...headers,
});
