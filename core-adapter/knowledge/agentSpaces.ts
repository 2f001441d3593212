/**
 * The operations of one agent's space: its home, what it waits for, whom it works with, and what it listens to.
 * `SOURCE_MODES`, `SOURCE_SCOPES` and `SOURCE_CELLS` are assumed.
 */
import { DELEGATION_FILTERS, agentAreaRoutes as paths } from '../../core-contracts/knowledge/agentRoutes.ts';
import type { Method } from '../../core-contracts/routes.ts';
import { isRecord, type JsonRecord } from '../../shared/reading/read.ts';
import { VeskInputError, type VeskInputs, type VeskRequest, veskInputs } from './agentArea.ts';

export class VeskSpaceInputError extends VeskInputError {
  override name = 'VeskSpaceInputError';
  constructor(message: string) {
    super(message, 'vesk_space_request_invalid');
  }
}

const inputs = veskInputs(message => new VeskSpaceInputError(message));
const { matching, agentOf, oneOf, count } = inputs;
const check: VeskInputs['check'] = inputs.check;

const PROFILE_TEXT_LIMITS = { name: 80, title: 80, addressAs: 80, standingRules: 4_000 } as const;
const LABEL_MAX = 120;
const ALLOWLIST_MAX = 200;
const MAX_REVISION = 2_147_483_647;
const REPOSITORY = /^[A-Za-z0-9-]{1,39}\/(?!\.+$)[A-Za-z0-9._-]{1,100}$/;
const LOGIN = /^[A-Za-z0-9](?:[A-Za-z0-9-]{0,38})(?:\[bot\])?$/;
const ID = /^(?!\.+$)[A-Za-z0-9._:-]{1,512}$/;
export const SOURCE_MODES = ['off', 'observe', 'act'] as const;
const SOURCE_SCOPES = /^[a-z][a-z0-9_.]{0,63}$/;
const SOURCE_CELLS = ['ignore', 'ask', 'admit'] as const;

/** Absent stays absent, and null clears the text where that is allowed. */
export function profileText(value: unknown, limit: number, nullable: boolean): string | null | undefined {
  if (value === undefined || (value === null && nullable)) return value;
  check(typeof value === 'string' && value.trim() !== '' && value.length <= limit, 'Profile text is invalid.');
  return value.trim();
}
const present = (record: JsonRecord): JsonRecord =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined));

const profileBody = ({ name, title, addressAs, standingRules }: JsonRecord) =>
  present({
    name: profileText(name, PROFILE_TEXT_LIMITS.name, false),
    title: profileText(title, PROFILE_TEXT_LIMITS.title, true),
    addressAs: profileText(addressAs, PROFILE_TEXT_LIMITS.addressAs, true),
    standingRules: profileText(standingRules, PROFILE_TEXT_LIMITS.standingRules, true),
  });
const revision = (value: unknown) => count(value, 'Revision', MAX_REVISION);
const maybe = <T>(value: unknown, read: (value: unknown) => T) => (value === undefined ? undefined : read(value));
const bool = (value: unknown, label: string): boolean => {
  check(typeof value === 'boolean', `${label} is invalid.`);
  return value;
};
const ids = (value: unknown, label: string): readonly string[] => {
  check(Array.isArray(value) && value.length <= 50, `${label} are invalid.`);
  return value.map(one => matching(ID, one, label));
};

const SOURCE_KEYS = [
  ...['id', 'expectedRevision', 'kind', 'label', 'repository', 'mode', 'allowlist', 'admissionTable'],
  ...['botLogin', 'replyApproval', 'removed'],
];

/** One change of what an agent listens to: only the keys that the person changed. */
export function sourcePutItem(value: unknown): JsonRecord {
  check(isRecord(value), 'Source entry is invalid.');
  check(
    Object.keys(value).every(key => SOURCE_KEYS.includes(key)),
    'Source entry has unsupported fields.',
  );
  const { id, expectedRevision, kind, label, repository, mode, allowlist, admissionTable, botLogin } = value;
  check((id === undefined) === (expectedRevision === undefined), 'A change names its source and revision.');
  check(kind === undefined || kind === 'github', 'Source kind is invalid.');
  check(repository !== undefined || id !== undefined, 'A new source needs its repository.');
  const isLogins =
    Array.isArray(allowlist) &&
    allowlist.length <= ALLOWLIST_MAX &&
    allowlist.every(one => typeof one === 'string' && LOGIN.test(one));
  check(allowlist === undefined || isLogins, 'Allowlist is invalid.');
  const cells = isRecord(admissionTable) ? Object.entries(admissionTable) : [];
  const isTable =
    cells.length > 0 &&
    cells.every(([scope, cell]) => SOURCE_SCOPES.test(scope) && SOURCE_CELLS.some(one => one === cell));
  check(admissionTable === undefined || isTable, 'Admission table is invalid.');
  const isBot = botLogin === undefined || botLogin === null || (typeof botLogin === 'string' && LOGIN.test(botLogin));
  check(isBot, 'Bot account is invalid.');
  const { replyApproval, removed } = value;
  check([undefined, 'none', 'granted'].includes(replyApproval as 'none'), 'Reply approval is invalid.');
  check(removed === undefined || (removed === true && id !== undefined), 'Removed is invalid.');
  return present({
    ...value,
    id: maybe(id, one => matching(ID, one, 'Source id')),
    expectedRevision: maybe(expectedRevision, revision),
    label: profileText(label, LABEL_MAX, false),
    repository: maybe(repository, one => matching(REPOSITORY, one, 'Repository')),
    mode: maybe(mode, one => oneOf(SOURCE_MODES, one, 'Mode')),
  });
}

const ask = (method: Method, path: string, body?: JsonRecord): VeskRequest => ({ method, path, ...(body && { body }) });

const BUILDERS = {
  'space.home': args => ask('GET', paths.home.path(agentOf(args))),
  'space.decisions': args => ask('GET', paths.decisions.path(agentOf(args))),
  'space.answerDecision'(args) {
    const agentDecisionId = matching(ID, args['decisionId'], 'Decision id');
    const { reviewDigest, riskAcknowledged, text } = args;
    const body = present({
      action: matching(/^[a-z][a-z0-9_]{0,63}$/, args['action'], 'Action'),
      text: profileText(text, 8_000, false),
      expectedRevision: maybe(args['expectedRevision'], revision),
      reviewDigest: maybe(reviewDigest, one => matching(/^[A-Za-z0-9:_-]{1,200}$/, one, 'Review digest')),
      riskAcknowledged: maybe(riskAcknowledged, one => bool(one, 'Risk acknowledgement')),
    });
    return ask('POST', paths.decisionAnswer.path({ ...agentOf(args), agentDecisionId }), body);
  },
  'space.delegations'(args) {
    const status = maybe(args['status'], one => oneOf(DELEGATION_FILTERS, one, 'Status'));
    return ask('GET', paths.delegations.path({ ...agentOf(args), status }));
  },
  'space.delegation'(args) {
    const delegationId = matching(ID, args['delegationId'], 'Delegation id');
    return ask('GET', paths.delegation.path({ ...agentOf(args), delegationId }));
  },
  'space.updateProfile'(args) {
    const expectedRevision = maybe(args['expectedRevision'], revision);
    return ask('PUT', paths.agent.path(agentOf(args)), present({ ...profileBody(args), expectedRevision }));
  },
  'space.create'(args) {
    const key = matching(/^[A-Za-z0-9_-]{8,128}$/, args['idempotencyKey'], 'Idempotency key');
    check(args['name'] !== undefined, 'Profile text is invalid.');
    return { ...ask('POST', paths.list.path(), profileBody(args)), headers: { 'Idempotency-Key': key } };
  },
  'space.remove'(args) {
    const body = { expectedRevision: revision(args['expectedRevision']), confirm: true };
    return ask('DELETE', paths.agent.path(agentOf(args)), body);
  },
  'space.memories': args => ask('GET', paths.memories.path(agentOf(args))),
  'space.removeMemory'(args) {
    const veskMemoryId = matching(/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i, args['memoryId'], 'Memory id');
    const expectedRevision = maybe(args['expectedRevision'], revision);
    const body = expectedRevision === undefined ? undefined : { expectedRevision };
    return ask('DELETE', paths.memory.path({ ...agentOf(args), veskMemoryId }), body);
  },
  'space.contactPreferences': () => ask('GET', paths.contactPreferences.path()),
  'space.setContactPreferences'({ preferences }) {
    check(isRecord(preferences), 'Preferences are invalid.');
    return ask('PUT', paths.contactPreferences.path(), preferences);
  },
  'space.watch'(args) {
    const conversationId = matching(ID, args['conversationId'], 'Conversation id');
    const runIds = maybe(args['runIds'], one => ids(one, 'Run ids'));
    return ask('POST', paths.watches.path(agentOf(args)), present({ conversationId, runIds }));
  },
  'space.unwatch'(args) {
    const watchId = matching(ID, args['watchId'], 'Watch id');
    return ask('DELETE', paths.watch.path({ ...agentOf(args), watchId }));
  },
  'space.routines': args => ask('GET', paths.routines.path({ ownerVeskId: agentOf(args).namedAgentId })),
  'space.routineResults': ({ routineId }) =>
    ask('GET', paths.routineResults.path({ routineId: matching(ID, routineId, 'Routine id') })),
  'space.sources': args => ask('GET', paths.sources.path(agentOf(args))),
  'space.updateSources'(args) {
    const { sources } = args;
    check(Array.isArray(sources) && sources.length > 0 && sources.length <= 50, 'Sources are invalid.');
    return ask('PUT', paths.sources.path(agentOf(args)), { sources: sources.map(sourcePutItem) });
  },
  'space.sourceDecisions'(args) {
    const agentSourceId = matching(ID, args['sourceId'], 'Source id');
    const query = {
      filter: maybe(args['filter'], one => matching(/^[a-z_]{1,40}$/, one, 'Filter')),
      cursor: maybe(args['cursor'], one => matching(/^[A-Za-z0-9_-]{1,2048}$/, one, 'Cursor')),
      limit: maybe(args['limit'], one => count(one, 'Limit', 200)),
    };
    return ask('GET', paths.sourceDecisions.path({ ...agentOf(args), agentSourceId, ...query }));
  },
  'space.reevaluate'(args) {
    const agentSourceId = matching(ID, args['sourceId'], 'Source id');
    const triggerIds = maybe(args['triggerIds'], one => ids(one, 'Trigger ids'));
    return ask('POST', paths.sourceReevaluate.path({ ...agentOf(args), agentSourceId }), present({ triggerIds }));
  },
  'space.pauseIntake': args =>
    ask('POST', paths.pauseIntake.path(agentOf(args)), { paused: bool(args['paused'], 'Paused') }),
  'space.runFollowUps': args => ask('POST', paths.followUps.path(agentOf(args))),
} satisfies Record<string, (args: JsonRecord) => VeskRequest>;

export type VeskSpaceOp = keyof typeof BUILDERS;
const isSpaceOp = (name: unknown): name is VeskSpaceOp => typeof name === 'string' && Object.hasOwn(BUILDERS, name);

/** Null when it is not an operation of a space. */
export const buildVeskSpaceRequest = (operation: unknown, args: unknown): VeskRequest | null =>
  isSpaceOp(operation) ? BUILDERS[operation](isRecord(args) ? args : {}) : null;
