/**
 * Core's answers about commands. Each is bound to what was asked: the same product context, the chosen project, the same
 * command and plan. Whatever does not fit throws with a fixed sentence; nothing is repaired, dropped or made up.
 */
import { PRODUCT } from '../../core-contracts/account/values.ts';
import {
  CommandBusChatPageV1,
  CommandBusCommandV1,
  CommandBusContextV1,
  type CommandBusEventPageV1,
  CommandBusHydrateV1,
  CommandBusPlanV1,
  CommandBusReceiptV1,
  CommandBusSearchResultV1,
  CommandBusEventPageV1 as eventPage,
} from '../../core-contracts/projects/commandBus.ts';
import { ProjectWorkspaceFileContentV1 } from '../../core-contracts/projects/projectWorkspace.ts';
import { canonicalJson } from '../../shared/canonicalJson.ts';
import { parse } from '../../shared/reading/pinned.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import type { ProductContext } from '../core-access/productContext.ts';
import {
  type CommandBusPatchOperation,
  parseCheckpointRestore,
  parseCommandBusPatchOperation,
  parseSyntaxCheck,
} from './commandBusPatch.ts';
import { exactEnvelope, isGapFree, must, recordOf } from './strictRecords.ts';

/** What the caller had chosen when it asked. An absent fact is not compared. */
export interface CommandBusTarget {
  projectId?: string;
  changesetId?: string;
  artifactId?: string;
  artifactVersionId?: string;
  runId?: string;
  conversationId?: string;
  mediaJobId?: string;
}

type Operation = CommandBusPlanV1['operations'][number] | CommandBusPatchOperation;
/** A plan whose operations may be patches, which the pinned plan does not know. */
export type CommandBusPlan = Omit<CommandBusPlanV1, 'operations'> & { operations: Operation[] };
export type CommandBusHydrate = Omit<CommandBusHydrateV1, 'plan'> & { plan: CommandBusPlan | null };

const MAX_OPERATIONS = 256;
const MAX_TREE = 4_096;
const RUN_FACTS: readonly string[] = ['runId', 'conversationId'];
const BINDING = [
  ...(['commandId', 'contextId', 'product', 'productForm', 'domain', 'ownerUserId', 'mode', 'intentDigest'] as const),
  ...(['requestHash', 'targetDigest', 'projectId', 'changesetId', 'artifactId', 'artifactVersionId'] as const),
  'mediaJobId',
] as const;

const envelope = (value: unknown, ...keys: string[]) => exactEnvelope(value, 'Command Bus', keys);
const listed = (value: unknown, message: string, max = Number.POSITIVE_INFINITY): unknown[] => {
  must(Array.isArray(value) && value.length <= max, message);
  return value;
};

export function assertTarget(command: CommandBusCommandV1, target: CommandBusTarget = {}): void {
  const run = command.runBinding ?? {};
  for (const [fact, chosen] of Object.entries(target)) {
    const told = own(RUN_FACTS.includes(fact) ? run : command, fact);
    must(
      chosen === undefined || told === chosen,
      'Command Bus response target does not match the selected Core facts.',
    );
  }
}

export function assertAssistantCommand(
  command: CommandBusCommandV1,
  { contextId, productForm }: ProductContext,
  target?: CommandBusTarget,
): CommandBusCommandV1 {
  const run = command.runBinding;
  const isOurs =
    command.contextId === contextId &&
    command.product === PRODUCT &&
    command.productForm === productForm &&
    command.domain === 'assistant' &&
    (!run ||
      (own(run, 'domain') === 'assistant' &&
        typeof own(run, 'conversationId') === 'string' &&
        own(run, 'conversationId') !== ''));
  must(isOurs, 'Command Bus command does not belong to the current VeskBrell Assistant context.');
  assertTarget(command, target);
  return command;
}

export function assertAssistantContext(context: CommandBusContextV1, product: ProductContext): CommandBusContextV1 {
  const isOurs =
    context.contextId === product.contextId &&
    context.product === PRODUCT &&
    context.productForm === product.productForm &&
    context.domain === 'assistant' &&
    context.sessionGeneration === product.sessionGeneration;
  must(isOurs, 'Command Bus context does not belong to the current VeskBrell Assistant session.');
  return context;
}

export function assertSameCommandBinding(
  command: CommandBusCommandV1,
  expected: CommandBusCommandV1,
): CommandBusCommandV1 {
  const isSame =
    BINDING.every(fact => command[fact] === expected[fact]) &&
    canonicalJson([command.runBinding ?? null]) === canonicalJson([expected.runBinding ?? null]) &&
    (command.runBinding === undefined) === (expected.runBinding === undefined);
  must(isSame, 'Command Bus response changed the immutable command binding.');
  return command;
}

export function assertEvents(page: CommandBusEventPageV1, { commandId }: CommandBusCommandV1): CommandBusEventPageV1 {
  const { afterSeq, latestSeq, events } = page;
  must(page.commandId === commandId && latestSeq >= afterSeq, 'Command Bus event cursor is inconsistent.');
  const follow = events.every(one => one.commandId === commandId) && isGapFree(events, afterSeq);
  must(follow, 'Command Bus events are not contiguous and ascending.');
  return page;
}

export function assertHydrate<H extends CommandBusHydrate>(
  hydrate: H,
  context: ProductContext,
  target?: CommandBusTarget,
): H {
  const { command, plan, receipt, actionReceipts, events } = hydrate;
  const { commandId, planId, generation, fence } = command;
  assertAssistantCommand(command, context, target);
  const isPlanned = !plan || (plan.commandId === commandId && plan.planId === planId);
  must(isPlanned, 'Command Bus plan binding is inconsistent.');
  must(!receipt || receipt.commandId === commandId, 'Command Bus receipt binding is inconsistent.');
  const isReceipt =
    !receipt ||
    (receipt.planDigest === plan?.planDigest && receipt.generation === generation && receipt.fence === fence);
  must(isReceipt, 'Command Bus receipt facts do not match the immutable plan and command fence.');
  const done = new Set<number>();
  for (const one of actionReceipts) {
    const operation = plan?.operations.find(({ ordinal }) => ordinal === one.ordinal);
    const isBound =
      one.commandId === commandId &&
      one.planId === plan?.planId &&
      !done.has(one.ordinal) &&
      operation !== undefined &&
      own(operation, 'action') === one.action;
    must(isBound, 'Command Bus action receipt is not bound to the immutable Core action plan.');
    done.add(one.ordinal);
  }
  const ascend = events.every(one => one.commandId === commandId) && isGapFree(events);
  must(ascend, 'Command Bus hydrate events are not ascending.');
  const last = events.at(-1);
  must(!last || last.seq === command.latestEventSeq, 'Command Bus hydrate cursor is stale.');
  return hydrate;
}

export function parseCommandBusPlanCompat(value: unknown): CommandBusPlan {
  const sent = recordOf(value, 'Command Bus plan');
  const operations = listed(sent['operations'], 'Command Bus plan operations are invalid.', MAX_OPERATIONS);
  const isPatch = (one: unknown) => isRecord(one) && own(one, 'effect') === 'patch';
  const patches = operations.filter(isPatch).map(parseCommandBusPatchOperation);
  const plan = parse(CommandBusPlanV1, { ...sent, operations: operations.filter(one => !isPatch(one)) });
  const all = [...plan.operations, ...patches].sort((left, right) => left.ordinal - right.ordinal);
  must(new Set(all.map(one => one.ordinal)).size === all.length, 'Command Bus plan ordinals are not unique.');
  return { ...plan, operations: all };
}

const isPlanOf = (plan: CommandBusPlan, { commandId, planId, authorizationVersion }: CommandBusCommandV1) =>
  plan.commandId === commandId && plan.planId === planId && plan.authorizationVersion === authorizationVersion;
const isAction = (operation: Operation) => Object.hasOwn(operation, 'action');

export function parseCommandBusSearchResponse(value: unknown, projectId?: string) {
  const results = listed(envelope(value, 'results')['results'], 'Command Bus search response is invalid.');
  const message = 'Command Bus search result belongs to a different Core project.';
  return ofProject(results, projectId, message);
}

export function parseCommandBusFileTreeResponse(value: unknown, projectId: string) {
  const files = listed(envelope(value, 'files')['files'], 'Command Bus file tree is invalid.', MAX_TREE);
  return ofProject(files, projectId, 'Command Bus file tree belongs to a different Core project.');
}

function ofProject(sent: readonly unknown[], projectId: string | undefined, message: string) {
  const results = sent.map(one => {
    const result = parse(CommandBusSearchResultV1, one);
    must(projectId === undefined || result.projectId === projectId, message);
    return result;
  });
  return Object.freeze(results);
}

export function parseCommandBusFileReadResponse(value: unknown, projectId: string, fileId: string) {
  const content = parse(ProjectWorkspaceFileContentV1, envelope(value, 'content')['content']);
  const isAsked = content.projectId === projectId && content.fileId === fileId;
  must(isAsked, 'Command Bus file content belongs to a different Core file.');
  return content;
}

function replayFact(replayed: unknown): boolean {
  must(typeof replayed === 'boolean', 'Command Bus replay fact is invalid.');
  return replayed;
}

export function parseCommandBusCreateResponse(value: unknown, context: ProductContext, target?: CommandBusTarget) {
  const answer = envelope(value, 'replayed', 'command');
  const replayed = replayFact(answer['replayed']);
  const command = assertAssistantCommand(parse(CommandBusCommandV1, answer['command']), context, target);
  return Object.freeze({ replayed, command });
}

/** The command alone, as after its confirmation or its end. */
export function parseCommandBusCommandResponse(
  value: unknown,
  context: ProductContext,
  target: CommandBusTarget | undefined,
  expected: CommandBusCommandV1,
) {
  const command = parse(CommandBusCommandV1, envelope(value, 'command')['command']);
  return assertSameCommandBinding(assertAssistantCommand(command, context, target), expected);
}

export function parseCommandBusContextResponse(value: unknown, product: ProductContext) {
  return assertAssistantContext(parse(CommandBusContextV1, envelope(value, 'context')['context']), product);
}

export function parseCommandBusPlanResponse(
  value: unknown,
  context: ProductContext,
  target?: CommandBusTarget,
  expected?: CommandBusCommandV1,
) {
  const answer = envelope(value, 'command', 'plan');
  const command = assertAssistantCommand(parse(CommandBusCommandV1, answer['command']), context, target);
  if (expected) assertSameCommandBinding(command, expected);
  const plan = parse(CommandBusPlanV1, answer['plan']);
  must(isPlanOf(plan, command), 'Command Bus plan response is inconsistent.');
  return Object.freeze({ command, plan });
}

export function parseCommandBusActionPlanResponse(value: unknown, context: ProductContext, target?: CommandBusTarget) {
  const answer = envelope(value, 'replayed', 'command', 'plan');
  const replayed = replayFact(answer['replayed']);
  const command = assertAssistantCommand(parse(CommandBusCommandV1, answer['command']), context, target);
  const plan = parse(CommandBusPlanV1, answer['plan']);
  const isBound = isPlanOf(plan, command) && plan.operations.every(isAction);
  must(isBound, 'Typed Command Bus action plan is inconsistent.');
  return Object.freeze({ replayed, command, plan });
}

export function parseCommandBusEditPlanResponse(value: unknown, context: ProductContext, target?: CommandBusTarget) {
  const answer = envelope(value, 'replayed', 'command', 'plan');
  const replayed = replayFact(answer['replayed']);
  const command = assertAssistantCommand(parse(CommandBusCommandV1, answer['command']), context, target);
  const plan = parseCommandBusPlanCompat(answer['plan']);
  must(isPlanOf(plan, command), 'Command Bus plan response is inconsistent.');
  must(!plan.operations.some(isAction), 'Edit plans carry file operations only.');
  return Object.freeze({ replayed, command, plan });
}

export function parseCommandBusHydrateResponse(
  value: unknown,
  context: ProductContext,
  target?: CommandBusTarget,
  commandId?: string,
) {
  const hydrate = parse(CommandBusHydrateV1, envelope(value, 'hydrate')['hydrate']);
  assertHydrate(hydrate, context, target);
  const isAsked = commandId === undefined || hydrate.command.commandId === commandId;
  must(isAsked, 'Command Bus hydrate returned a different command.');
  return hydrate;
}

export function parseCommandBusHydrateCompatResponse(
  value: unknown,
  context: ProductContext,
  commandId: string,
): CommandBusHydrate {
  const sent = recordOf(envelope(value, 'hydrate')['hydrate'], 'Command Bus hydrate');
  const sentPlan = own(sent, 'plan') ?? null;
  const plan = sentPlan === null ? null : parseCommandBusPlanCompat(sentPlan);
  const hydrate = { ...parse(CommandBusHydrateV1, { ...sent, plan: null }), plan };
  assertHydrate(hydrate, context);
  must(hydrate.command.commandId === commandId, 'Command Bus hydrate returned a different command.');
  return hydrate;
}

export function parseCommandBusReceiptResponse(value: unknown, command: CommandBusCommandV1) {
  const receipt = parse(CommandBusReceiptV1, envelope(value, 'receipt')['receipt']);
  const { commandId, generation, fence } = command;
  const isItsOwn = receipt.commandId === commandId && receipt.generation === generation && receipt.fence === fence;
  must(isItsOwn, 'Command Bus receipt does not match the terminal command facts.');
  return receipt;
}

export function parseCommandBusEventPageResponse(value: unknown, command: CommandBusCommandV1) {
  return assertEvents(parse(eventPage, envelope(value, 'page')['page']), command);
}

export function parseCommandBusChatPageResponse(value: unknown, { commandId }: CommandBusCommandV1) {
  const page = parse(CommandBusChatPageV1, envelope(value, 'page')['page']);
  const isItsOwn = [page, ...page.entries].every(one => one.commandId === commandId);
  must(isItsOwn, 'Command chat belongs to a different command.');
  return page;
}

export const parseCommandBusRestoreResponse = (value: unknown, projectId: string) =>
  parseCheckpointRestore(envelope(value, 'restore')['restore'], projectId);

export const parseCommandBusSyntaxCheckResponse = (value: unknown, projectId: string, changesetId: string) =>
  parseSyntaxCheck(envelope(value, 'check')['check'], projectId, changesetId);
