/**
 * The pages' way to the files of a project at Core: look, search, ask for a plan of changes, confirm or drop it, go back to
 * an earlier state. It keeps nothing between calls. A request that failed is repeated with the same idempotency key.
 */
import { COMMAND_BUS_WINDOW_BASE } from '../../core-contracts/commands/routes.ts';
import { IDEMPOTENCY_KEY_HEADER } from '../../core-contracts/headers.ts';
import {
  type CommandBusCommandV1,
  CommandBusConfirmRequestV1,
  CommandBusSearchRequestV1,
  fileEffect,
} from '../../core-contracts/projects/commandBus.ts';
import { canonicalProjectPath } from '../../core-contracts/projects/projectPath.ts';
import { workspaceProjectId } from '../../core-contracts/projects/projectWorkspace.ts';
import { parse } from '../../shared/reading/pinned.ts';
import { exact, isRecord, optional, type Read } from '../../shared/reading/read.ts';
import { bytes, canonical } from '../../shared/reading/values.ts';
import type { ProductContext } from '../core-access/productContext.ts';
import {
  type CommandBusPlan,
  parseCommandBusCommandResponse,
  parseCommandBusEditPlanResponse,
  parseCommandBusFileReadResponse,
  parseCommandBusFileTreeResponse,
  parseCommandBusHydrateCompatResponse,
  parseCommandBusRestoreResponse,
  parseCommandBusSearchResponse,
  parseCommandBusSyntaxCheckResponse,
} from './commandBus.ts';
import { type PatchSpec, parsePatchSpec } from './commandBusPatch.ts';
import { must } from './strictRecords.ts';

export interface ClientRequest {
  method: 'POST';
  headers: Record<string, string>;
  /** JSON. */
  body: string;
}
/** Gives the decoded answer. Without a description it is a GET. */
export type ClientTransport = (path: string, request?: ClientRequest) => Promise<unknown>;

const MAX_OPERATIONS = 256;
const INTENT_BYTES = 16_384;
const SEARCH_RESULTS = 50;
const KEY = /^[!-~]{1,256}$/;
const name = canonical(512);
const intent = bytes(INTENT_BYTES);

const boundRun = exact({ runId: name, conversationId: name });
const editSource = exact({
  runId: name,
  conversationId: optional(name),
  artifactId: name,
  artifactVersionId: name,
  filePath: optional(canonicalProjectPath),
});
export type EditSource = Read<typeof editSource>;

export interface EditOperation {
  effect: Read<typeof fileEffect>;
  relativePath: string;
  /** The version that the person saw: both, or none. */
  expectedFileId?: string;
  expectedFileVersionId?: string;
  patch?: PatchSpec;
  source?: EditSource;
}
export interface EditPlanRequest {
  /** In the person's words. */
  intent: string;
  projectId: string;
  /** The run that the changes come from. */
  source?: Read<typeof boundRun>;
  operations: readonly EditOperation[];
}

const isGiven = (record: object, key: string) => (record as Record<string, unknown>)[key] !== undefined;

function canonicalOperation(value: unknown, taken: Set<string>): EditOperation {
  const isWell = isRecord(value) && fileEffect(value['effect']) && canonicalProjectPath(value['relativePath']);
  must(isWell && !taken.has(isWell), 'Edit operation is invalid.');
  taken.add(isWell);
  const given = value as unknown as EditOperation;
  const { effect, relativePath, expectedFileId, expectedFileVersionId } = given;
  const asserts = isGiven(given, 'expectedFileId');
  const takesSource = effect === 'create' || effect === 'replace';
  must(asserts === isGiven(given, 'expectedFileVersionId'), 'Expected file identities are paired.');
  must(isGiven(given, 'patch') === (effect === 'patch'), 'Only a patch operation carries a patch spec.');
  must(isGiven(given, 'source') === takesSource, 'Only create / replace carry a source, and they must.');
  must(effect !== 'create' || !asserts, 'Create cannot assert an existing file.');
  must(effect !== 'replace' || asserts, 'Replace asserts the current file version.');
  const source = takesSource ? editSource(given.source) : null;
  must(source !== undefined, 'Edit source is invalid.');
  return {
    effect,
    relativePath,
    ...(asserts && { expectedFileId: expectedFileId!, expectedFileVersionId: expectedFileVersionId! }),
    ...(effect === 'patch' && { patch: parsePatchSpec(given.patch) }),
    ...(source && { source }),
  };
}

/** The request as it is sent; throws the first thing that is wrong with it. */
export function canonicalCommandBusEditPlanRequest(input: EditPlanRequest) {
  const wish = intent(typeof input.intent === 'string' ? input.intent.trim() : '');
  must(wish, 'Edit intent is invalid.');
  const projectId = workspaceProjectId(input.projectId);
  must(projectId, 'Edit project is invalid.');
  const run = input.source === undefined ? null : boundRun(input.source);
  must(run !== undefined, 'Edit source binding is invalid.');
  const { operations: sent } = input;
  must(Array.isArray(sent) && sent.length > 0 && sent.length <= MAX_OPERATIONS, 'Edit operations are invalid.');
  const taken = new Set<string>();
  const operations = sent.map(one => canonicalOperation(one, taken));
  const isOfRun = ({ source }: EditOperation) =>
    !run ||
    !source ||
    (source.runId === run.runId && (!source.conversationId || source.conversationId === run.conversationId));
  must(operations.every(isOfRun), 'Edit sources must come from the bound run.');
  return { intent: wish, target: { projectId, ...run }, operations };
}

export interface CommandBusEditingClientOptions {
  basePath?: string;
  /** Asked when an answer is there: it must fit whoever is signed in by then. */
  context(): ProductContext | null | undefined;
  transport: ClientTransport;
}
export type CommandBusEditingClient = ReturnType<typeof createCommandBusEditingClient>;

export function createCommandBusEditingClient(options: CommandBusEditingClientOptions) {
  const { basePath = COMMAND_BUS_WINDOW_BASE, transport } = options;
  const base = basePath.replace(/\/$/, '');

  const context = () => {
    const held = options.context();
    must(held, 'Authoritative ProductContext is unavailable.');
    return held;
  };
  const ofCore = (projectId: unknown): string => {
    const read = workspaceProjectId(projectId);
    must(read, 'Core project is invalid.');
    return read;
  };
  async function post(path: string, body: object, key?: string): Promise<unknown> {
    must(key === undefined || KEY.test(key), 'Idempotency key is invalid.');
    const headers = { 'Content-Type': 'application/json', ...(key !== undefined && { [IDEMPOTENCY_KEY_HEADER]: key }) };
    return transport(base + path, { method: 'POST', headers, body: JSON.stringify(body) });
  }
  const ofCommand = ({ commandId }: { commandId: string }, step: string) => `/${encodeURIComponent(commandId)}/${step}`;

  return Object.freeze({
    async fileTree(projectId: string) {
      const id = ofCore(projectId);
      return parseCommandBusFileTreeResponse(await post('/file/tree', { projectId: id }), id);
    },

    async readFile(projectId: string, fileId: string, fileVersionId?: string) {
      const body = { projectId: ofCore(projectId), fileId, ...(fileVersionId !== undefined && { fileVersionId }) };
      return parseCommandBusFileReadResponse(await post('/file/read', body), projectId, fileId);
    },

    async search(projectId: string, query: string, kind: 'code' | 'symbol' = 'code', limit = SEARCH_RESULTS) {
      const body = parse(CommandBusSearchRequestV1, { projectId: ofCore(projectId), query, limit });
      const path = kind === 'symbol' ? '/search/symbol' : '/search/code';
      return parseCommandBusSearchResponse(await post(path, body), projectId);
    },

    async editPlan(input: EditPlanRequest, idempotencyKey: string) {
      must(idempotencyKey, 'Edit plans require an idempotency key.');
      const request = canonicalCommandBusEditPlanRequest(input);
      const answer = await post('/edit/plan', request, idempotencyKey);
      return parseCommandBusEditPlanResponse(answer, context(), request.target);
    },

    /** `reviewDigest`: of the review of this plan that the person saw. */
    async confirm(
      command: CommandBusCommandV1,
      plan: CommandBusPlan,
      { reviewDigest }: { reviewDigest?: string } = {},
    ) {
      const isItsOwn = plan.commandId === command.commandId && plan.planId === command.planId;
      must(isItsOwn, 'Command confirmation no longer matches the immutable Core plan.');
      const { planId, authorizationVersion, confirmationChallenge: confirmationDigest } = plan;
      const body = parse(CommandBusConfirmRequestV1, { planId, authorizationVersion, confirmationDigest });
      const answer = await post(ofCommand(command, 'confirm'), { ...body, ...(reviewDigest && { reviewDigest }) });
      return parseCommandBusCommandResponse(answer, context(), undefined, command);
    },

    async cancel(command: CommandBusCommandV1) {
      const answer = await post(ofCommand(command, 'cancel'), {});
      return parseCommandBusCommandResponse(answer, context(), undefined, command);
    },

    async hydrate(commandId: string) {
      const answer = await transport(base + ofCommand({ commandId }, 'hydrate'));
      return parseCommandBusHydrateCompatResponse(answer, context(), commandId);
    },

    async restoreCheckpoint(
      input: { projectId: string; checkpointId: string; expectedHeadCheckpointId?: string | null },
      idempotencyKey: string,
    ) {
      must(idempotencyKey, 'Checkpoint restore requires an idempotency key.');
      const projectId = ofCore(input.projectId);
      const { checkpointId, expectedHeadCheckpointId } = input;
      const body = { projectId, checkpointId, expectedHeadCheckpointId };
      return parseCommandBusRestoreResponse(await post('/checkpoint/restore', body, idempotencyKey), projectId);
    },

    async syntaxCheck(projectId: string, changesetId: string) {
      const answer = await post('/syntax/check', { projectId: ofCore(projectId), changesetId });
      return parseCommandBusSyntaxCheckResponse(answer, projectId, changesetId);
    },
  });
}
