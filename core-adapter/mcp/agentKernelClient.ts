/**
 * Core's agent kernel, as the pages ask it: what the current context offers, and the runs in it. Every answer belongs to
 * the context in which it arrives, so a page of one account never shows what is another's.
 */
import {
  AgentKernelDirectoryV1,
  AgentKernelEventPageV1,
  type AgentKernelEventV1,
  AgentKernelInvocationRequestV1,
  AgentKernelInvocationV1,
  AgentKernelRunCreateRequestV1,
  AgentKernelRunHydrateV1,
  AgentKernelRunV1,
} from '../../core-contracts/mcp/agentKernel.ts';
import { isRecord, type JsonRecord, list, nullable, own } from '../../shared/reading/read.ts';
import { bool, canonical, count, object, oneOf } from '../../shared/reading/values.ts';
import type { ProductContext } from '../core-access/productContext.ts';
import { contract, distinctList, fail, hasExactly, must, recordOf } from './labelled.ts';

type Context = Pick<ProductContext, 'contextId'> | null;
const RESPONSE = 'Agent Kernel response';
const word = canonical();
const textOr = (value: unknown, otherwise: string) => (typeof value === 'string' ? value : otherwise);

function current(context: Context): Pick<ProductContext, 'contextId'> {
  return context ?? fail('Authoritative ProductContext is unavailable.');
}

function envelope(value: unknown, member: 'directory' | 'page' | 'hydrate'): unknown {
  const answer = recordOf(value, RESPONSE);
  const isWhole = hasExactly(answer, ['ok', member]) && answer['ok'] === true;
  return isWhole ? answer[member] : fail('Agent Kernel response envelope is invalid.');
}

const skillOf = (value: unknown) => {
  const skill = recordOf(value, 'Agent Kernel skill');
  const { enabled, pinned } = skill;
  if (bool(enabled) === undefined || bool(pinned) === undefined) fail('Agent Kernel skill policy is invalid.');
  return Object.freeze({
    skillId: must(word, skill['skillId'], 'skillId'),
    description: must(word, skill['description'], 'skill description'),
    riskLevel: must(word, skill['riskLevel'], 'skill riskLevel'),
    permissionClass: must(word, skill['permissionClass'], 'skill permissionClass'),
    requiredTools: distinctList(list(word), skill['requiredTools'], 'skill requiredTools'),
    enabled: enabled as boolean,
    pinned: pinned as boolean,
    usageCount: must(count, skill['usageCount'], 'skill usageCount'),
    revision: must(count, skill['revision'], 'skill revision'),
  });
};

const toolOf = (value: unknown) => {
  const tool = recordOf(value, 'Agent Kernel tool');
  const { enabled } = tool;
  if (bool(enabled) === undefined) fail('Agent Kernel tool policy is invalid.');
  return Object.freeze({
    toolId: must(word, tool['toolId'], 'toolId'),
    description: must(word, tool['description'], 'tool description'),
    domain: must(word, tool['domain'], 'tool domain'),
    riskLevel: must(word, tool['riskLevel'], 'tool riskLevel'),
    permissionClass: must(word, tool['permissionClass'], 'tool permissionClass'),
    enabled: enabled as boolean,
    revision: must(count, tool['revision'], 'tool revision'),
  });
};

const source = oneOf(['contract_registry', 'product_context']);
const endpointOf = (value: unknown) => {
  const endpoint = recordOf(value, 'Agent Kernel MCP endpoint');
  return Object.freeze({
    endpointId: must(word, endpoint['endpointId'], 'endpointId'),
    displayName: textOr(endpoint['displayName'], ''),
    vendor: textOr(endpoint['vendor'], ''),
    transport: must(word, endpoint['transport'], 'MCP transport'),
    source: source(endpoint['source']) ?? fail('Agent Kernel MCP source is invalid.'),
    lifecycle: textOr(endpoint['lifecycle'], 'available'),
    availability: textOr(endpoint['availability'], 'available'),
    exposedTools: distinctList(list(word), endpoint['exposedTools'], 'MCP exposedTools'),
  });
};

const readDirectory = contract(AgentKernelDirectoryV1, 'Agent Kernel directory');
export type AgentKernelDirectory = ReturnType<typeof parseAgentKernelDirectoryResponse>;

export function parseAgentKernelDirectoryResponse(value: unknown, context: Context) {
  const { contextId } = current(context);
  const read = readDirectory(envelope(value, 'directory'));
  if (read.product !== 'veskbrell' || read.contextId !== contextId) {
    fail('Agent Kernel directory does not belong to the current VeskBrell context.');
  }
  return Object.freeze({
    type: read.type,
    contextId,
    product: 'veskbrell' as const,
    skills: Object.freeze(read.skills.map(skillOf)),
    tools: Object.freeze(read.tools.map(toolOf)),
    mcpEndpoints: Object.freeze(read.mcpEndpoints.map(endpointOf)),
  });
}

const readRun = contract(AgentKernelRunV1, 'Agent Kernel run');

function belongs(run: AgentKernelRunV1, context: Context): AgentKernelRunV1 {
  const { contextId } = current(context);
  const isOurs = run.product === 'veskbrell' && run.domain === 'assistant' && run.contextId === contextId;
  return isOurs ? run : fail('Agent Kernel run does not belong to the current VeskBrell Assistant context.');
}

export function parseAgentKernelRunResponse(value: unknown, context: Context): AgentKernelRunV1 {
  const answer = recordOf(value, 'Agent Kernel run response');
  const isWhole =
    hasExactly(answer, ['ok', 'run']) ||
    // Core has repeated an earlier one.
    (hasExactly(answer, ['ok', 'replayed', 'run']) && typeof answer['replayed'] === 'boolean');
  if (!isWhole || answer['ok'] !== true) fail('Agent Kernel run response envelope is invalid.');
  return belongs(readRun(answer['run']), context);
}

/** Numbered without gaps, from the one after `afterSeq` on. */
const isUnbroken = (events: readonly AgentKernelEventV1[], runId: string, afterSeq: number) =>
  events.every((event, at) => event.runId === runId && event.seq === afterSeq + at + 1);

const BROKEN_PAGE = 'Agent Kernel event page is not contiguous and ascending.';
const readPage = contract(AgentKernelEventPageV1, 'Agent Kernel event page');
export function parseAgentKernelEventPageResponse(value: unknown, context: Context, run: AgentKernelRunV1) {
  belongs(run, context);
  const page = readPage(envelope(value, 'page'));
  if (page.runId !== run.runId) fail('Agent Kernel event page runId mismatch.');
  return isUnbroken(page.events, run.runId, page.afterSeq) ? page : fail(BROKEN_PAGE);
}

const PUBLIC_READS_MAX = 200;
const lifecycle = oneOf(['requested', 'running', 'succeeded', 'failed']);

function publicReadOf(value: unknown, runId: string) {
  const read = recordOf(value, 'Agent Kernel public read');
  const found = Object.freeze({
    readId: must(word, read['readId'], 'public read id'),
    runId: must(word, read['runId'], 'public read run id'),
    url: must(word, read['url'], 'public read URL'),
    lifecycle: lifecycle(read['lifecycle']) ?? fail('Agent Kernel public read lifecycle is invalid.'),
    statusCode: must(nullable(count), read['statusCode'], 'public read status'),
    contentType: must(nullable(word), read['contentType'], 'public read content type'),
    responseDigest: must(nullable(word), read['responseDigest'], 'public read digest'),
    failureCode: must(nullable(word), read['failureCode'], 'public read failure'),
  });
  return found.runId === runId ? found : fail('Agent Kernel public read runId mismatch.');
}

/** Nobody can change what several places show. */
function frozenCopy<T>(value: T): T {
  if (Array.isArray(value)) return Object.freeze(value.map(frozenCopy)) as T;
  if (!isRecord(value)) return value;
  const entries = Object.entries(value as JsonRecord).map(([key, one]) => [key, frozenCopy(one)]);
  return Object.freeze(Object.fromEntries(entries)) as T;
}

const readHydrate = contract(AgentKernelRunHydrateV1, 'Agent Kernel hydrate');
export type AgentKernelHydrate = ReturnType<typeof parseAgentKernelHydrateResponse>;

export function parseAgentKernelHydrateResponse(value: unknown, context: Context) {
  const hydrate = recordOf(envelope(value, 'hydrate'), 'Agent Kernel hydrate');
  const { run, events, invocations } = readHydrate({
    run: own(hydrate, 'run'),
    events: own(hydrate, 'events'),
    invocations: own(hydrate, 'invocations'),
  });
  const { runId } = belongs(run, context);
  if (!isUnbroken(events, runId, 0)) fail('Agent Kernel hydrate events are not canonical.');
  if (invocations.some(one => one.runId !== runId)) fail('Agent Kernel hydrate invocation runId mismatch.');
  const reads = own(hydrate, 'browserPublicReads') ?? [];
  if (!Array.isArray(reads) || reads.length > PUBLIC_READS_MAX) return fail('Agent Kernel public reads are invalid.');
  const checkpoint = own(hydrate, 'checkpoint') ?? null;
  return frozenCopy({
    run,
    events,
    invocations,
    checkpoint: checkpoint === null ? null : must(object, checkpoint, 'Agent Kernel checkpoint'),
    browserPublicReads: reads.map(one => publicReadOf(one, runId)),
  });
}

const readInvocation = contract(AgentKernelInvocationV1, 'Agent Kernel invocation');
function invocationOf(value: unknown, runId: string): AgentKernelInvocationV1 {
  const answer = recordOf(value, 'Agent Kernel invocation response');
  if (!hasExactly(answer, ['invocation', 'ok', 'result']) || answer['ok'] !== true) {
    fail('Agent Kernel invocation response envelope is invalid.');
  }
  const invocation = readInvocation(answer['invocation']);
  return invocation.runId === runId ? invocation : fail('Agent Kernel invocation runId mismatch.');
}

export interface AgentKernelClientOptions {
  /** Gives the body of the answer. It rejects what Core refused: else nobody hears of that. */
  transport(path: string, init?: { method: string; headers: Record<string, string>; body: string }): Promise<unknown>;
  /** Asked once the answer is there. */
  context(): Context;
  basePath?: string;
}

const checkCreate = contract(AgentKernelRunCreateRequestV1, 'Agent Kernel run request');
const checkInvoke = contract(AgentKernelInvocationRequestV1, 'Agent Kernel invocation request');

export function createAgentKernelClient({
  transport,
  context,
  basePath = '/api/agent-kernel',
}: AgentKernelClientOptions) {
  const base = basePath.replace(/\/$/, '');
  const path = (...parts: string[]) => [base, ...parts.map(encodeURIComponent)].join('/');
  const send = (method: string, to: string, body: unknown) =>
    transport(to, { method, headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) });
  const directory = async () => parseAgentKernelDirectoryResponse(await transport(path('directory')), context());

  return {
    directory,
    createRun: async (input: unknown) =>
      parseAgentKernelRunResponse(await send('POST', path('runs'), checkCreate(input)), context()),
    getRun: async (runId: string) => parseAgentKernelRunResponse(await transport(path('runs', runId)), context()),
    async events(run: AgentKernelRunV1, afterSeq = 0, limit = 200) {
      const answer = await transport(`${path('runs', run.runId, 'events')}?afterSeq=${afterSeq}&limit=${limit}`);
      const page = parseAgentKernelEventPageResponse(answer, context(), run);
      // Another page than the one asked for would leave a gap.
      return isUnbroken(page.events, run.runId, afterSeq) ? page : fail(BROKEN_PAGE);
    },
    hydrate: async (runId: string) =>
      parseAgentKernelHydrateResponse(await transport(path('runs', runId, 'hydrate')), context()),
    executePublicRead: async (runId: string, readId: string) =>
      parseAgentKernelHydrateResponse(
        await send('POST', path('runs', runId, 'public-reads', readId, 'execute'), {}),
        context(),
      ),
    cancel: async (runId: string) =>
      parseAgentKernelRunResponse(await send('POST', path('runs', runId, 'cancel'), {}), context()),
    invoke: async (runId: string, input: unknown) =>
      invocationOf(await send('POST', path('runs', runId, 'invocations'), checkInvoke(input)), runId),
    async setSkillPolicy(skillId: string, enabled: boolean, pinned: boolean) {
      await send('PUT', path('directory', 'skills', skillId), { enabled, pinned });
      return directory();
    },
    async setToolPolicy(toolId: string, enabled: boolean) {
      await send('PUT', path('directory', 'tools', toolId), { enabled });
      return directory();
    },
  };
}

/** What was read, by run. */
export interface AgentKernelState<Binding = unknown> {
  readonly contextBinding: Binding;
  readonly directory: AgentKernelDirectory | null;
  readonly runs: ReadonlyMap<string, AgentKernelRunV1>;
  readonly events: ReadonlyMap<string, readonly AgentKernelEventV1[]>;
  readonly invocations: ReadonlyMap<string, readonly AgentKernelInvocationV1[]>;
  readonly publicReads: ReadonlyMap<string, AgentKernelHydrate['browserPublicReads']>;
}

export const createAgentKernelState = <Binding>(contextBinding: Binding): AgentKernelState<Binding> =>
  Object.freeze({
    contextBinding,
    directory: null,
    runs: new Map(),
    events: new Map(),
    invocations: new Map(),
    publicReads: new Map(),
  });

export function applyAgentKernelHydrate<Binding>(
  state: AgentKernelState<Binding>,
  { run, events, invocations, browserPublicReads }: AgentKernelHydrate,
): AgentKernelState<Binding> {
  const { runId } = run;
  const put = <T extends object>(map: ReadonlyMap<string, T>, value: T): ReadonlyMap<string, T> =>
    new Map(map).set(runId, value);
  return Object.freeze({
    ...state,
    runs: put(state.runs, run),
    events: put(state.events, events),
    invocations: put(state.invocations, invocations),
    publicReads: put(state.publicReads, browserPublicReads),
  });
}

type Held = AgentKernelDirectory | null;
export const enabledAgentKernelSkills = (directory: Held) => directory?.skills.filter(({ enabled }) => enabled) ?? [];
export const enabledAgentKernelTools = (directory: Held) => directory?.tools.filter(({ enabled }) => enabled) ?? [];
export const availableAgentKernelMcpEndpoints = (directory: Held) =>
  directory?.mcpEndpoints.filter(
    ({ lifecycle: state, availability }) => state !== 'revoked' && availability !== 'unavailable',
  ) ?? [];
