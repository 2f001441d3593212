/**
 * What Core's agent kernel reports of a run: its events, its invocations, and what a context offers it.
 * `AGENT_KERNEL_V1_LIMITS`, the proof of a lease and `AgentKernelRunCreateRequestV1` are assumed.
 */
import {
  asSent,
  defaulted,
  exact,
  list,
  nullable,
  optional,
  type Read,
  type Reader,
  record,
  rules,
  where,
} from '../../shared/reading/read.ts';
import { canonical, count, digest, id, int, is, object, oneOf, text, time } from '../../shared/reading/values.ts';
import { canonicalText } from '../artifacts/forms.ts';
import { PRODUCTS } from '../domains/registries/productForms.ts';

const AGENT_KERNEL_V1_LIMITS = Object.freeze({
  /** Also holds the complete history of a run. */
  events: 5_000,
  directoryEntries: 1_000,
  requested: 256,
});
const LIMITS = AGENT_KERNEL_V1_LIMITS;

const identifier = canonical(512);
const identifiers: Reader<string[]> = where(
  list(identifier, LIMITS.requested),
  names => new Set(names).size === names.length,
);
const agentRunId = id('agent_run');
const contextId = id('context');
const product = oneOf(PRODUCTS);

export const AgentKernelRunV1 = exact({
  type: is('agent_kernel.run.v1'),
  runId: agentRunId,
  contextId,
  domain: oneOf(['assistant', 'runtime']),
  product,
  lifecycle: oneOf(['queued', 'leased', 'running', 'waiting', 'succeeded', 'failed', 'cancelled']),
  goalDigest: digest,
  requestedSkills: identifiers,
  requestedTools: identifiers,
  latestEventSeq: count,
  resultDigest: nullable(digest),
  failureCode: nullable(identifier),
  createdAt: time,
  updatedAt: time,
  terminalAt: nullable(time),
});
export type AgentKernelRunV1 = Read<typeof AgentKernelRunV1>;

const AGENT_KERNEL_EVENT_TYPES = [
  'run.created',
  'run.cancelled',
  'worker.leased',
  'worker.started',
  'worker.succeeded',
  'worker.failed',
  'worker.cancelled',
  'invocation.started',
  'invocation.succeeded',
  'invocation.failed',
  'worker.checkpointed',
  'worker.waiting',
  'worker.resumed',
  'public_read.requested',
  'public_read.started',
  'public_read.succeeded',
  'public_read.failed',
] as const;

export const AgentKernelEventV1 = exact({
  type: is('agent_kernel.event.v1'),
  eventId: id('agent_event'),
  runId: agentRunId,
  seq: int(1),
  eventType: oneOf(AGENT_KERNEL_EVENT_TYPES),
  facts: object,
  factsDigest: digest,
  occurredAt: time,
});
export type AgentKernelEventV1 = Read<typeof AgentKernelEventV1>;

export const AgentKernelEventPageV1 = record({
  runId: agentRunId,
  afterSeq: count,
  events: list(AgentKernelEventV1, LIMITS.events),
});
export type AgentKernelEventPageV1 = Read<typeof AgentKernelEventPageV1>;

/** Shows that the worker who reports still holds the run. */
const leaseProof = {
  leaseId: identifier,
  leaseToken: text(512, 32),
  generation: count,
  fence: count,
};

export const AgentKernelWorkerCompletionRequestV1 = rules(
  exact({
    ...leaseProof,
    lifecycle: oneOf(['succeeded', 'failed', 'cancelled']),
    result: optional(object),
    failureCode: optional(identifier),
  }),
  ({ lifecycle, failureCode }, report) => {
    if ((lifecycle === 'succeeded') !== (failureCode === undefined)) {
      report('Terminal result and failure facts are inconsistent.');
    }
  },
);

export const AgentKernelWorkerCheckpointRequestV1 = rules(
  exact({
    ...leaseProof,
    lifecycle: oneOf(['running', 'waiting']),
    checkpoint: object,
    waitReason: optional(identifier),
  }),
  ({ lifecycle, waitReason }, report) => {
    if ((lifecycle === 'waiting') !== (waitReason !== undefined)) {
      report('Waiting checkpoints require one bounded wait reason.');
    }
  },
);

/** A public web page that a run asked for. */
export const AgentKernelPublicReadV1 = exact({
  type: is('agent_kernel.public_read.v1'),
  readId: id('public_read'),
  runId: agentRunId,
  url: where(text(4_096), value => URL.canParse(value)),
  lifecycle: oneOf(['requested', 'running', 'succeeded', 'failed']),
  requestDigest: digest,
  responseDigest: nullable(digest),
  statusCode: nullable(int(100, 599)),
  contentType: nullable(canonicalText(256)),
  failureCode: nullable(identifier),
  createdAt: time,
  updatedAt: time,
  completedAt: nullable(time),
});
export type AgentKernelPublicReadV1 = Read<typeof AgentKernelPublicReadV1>;

const kind = oneOf(['skill', 'tool', 'mcp']);

export const AgentKernelInvocationRequestV1 = rules(
  exact({ kind, name: identifier, endpointId: optional(identifier), arguments: defaulted(object, () => ({})) }),
  ({ kind, endpointId }, report) => {
    if ((kind === 'mcp') !== (endpointId !== undefined)) {
      report('MCP invocation requires exactly one endpoint identifier.', 'endpointId');
    }
  },
);
export type AgentKernelInvocationRequestV1 = Read<typeof AgentKernelInvocationRequestV1>;

export const AgentKernelInvocationV1 = exact({
  type: is('agent_kernel.invocation.v1'),
  invocationId: id('agent_invocation'),
  runId: agentRunId,
  kind,
  name: identifier,
  endpointId: nullable(identifier),
  lifecycle: oneOf(['running', 'succeeded', 'failed']),
  inputDigest: digest,
  outputDigest: nullable(digest),
  failureCode: nullable(identifier),
  createdAt: time,
  completedAt: nullable(time),
});
export type AgentKernelInvocationV1 = Read<typeof AgentKernelInvocationV1>;

const entries = list(object, LIMITS.directoryEntries);
/** What a context offers its runs. Its entries are read by whoever shows them. */
export const AgentKernelDirectoryV1 = exact({
  type: is('agent_kernel.directory.v1'),
  contextId,
  product,
  skills: entries,
  tools: entries,
  mcpEndpoints: entries,
});
export type AgentKernelDirectoryV1 = Read<typeof AgentKernelDirectoryV1>;

export const AgentKernelCheckpointV1 = object;

export const AgentKernelRunHydrateV1 = exact({
  run: AgentKernelRunV1,
  events: list(AgentKernelEventV1, LIMITS.events),
  invocations: list(AgentKernelInvocationV1, LIMITS.events),
  checkpoint: defaulted(nullable(AgentKernelCheckpointV1), () => null),
  browserPublicReads: defaulted(list(AgentKernelPublicReadV1, LIMITS.events), () => []),
});
export type AgentKernelRunHydrateV1 = Read<typeof AgentKernelRunHydrateV1>;

/** What a run is asked for. Core checks the members that are not named here. */
export const AgentKernelRunCreateRequestV1 = asSent(
  record({ goal: text(32_000), requestedSkills: optional(identifiers), requestedTools: optional(identifiers) }),
);
export type AgentKernelRunCreateRequestV1 = Read<typeof AgentKernelRunCreateRequestV1>;
