/**
 * The records of Core's Command Bus: commands that change a project, the plans that the person confirms, and what came of
 * them. Required is what this application relies on; the rest passes as it came.
 * The `lifecycle` of a command and `COMMAND_BUS_SEARCH_LIMITS` are assumed.
 */
import { asSent, exact, list, nullable, optional, type Read, record } from '../../shared/reading/read.ts';
import { bytes, canonical, count, digest, id, int, object, oneOf, text } from '../../shared/reading/values.ts';
import { workspaceProjectId } from './projectWorkspace.ts';

export const commandId = id('command');
export const planId = id('command_plan');
const name = canonical(512);
const fact = optional(nullable(name));

export const CommandBusCommandV1 = asSent(
  record({
    commandId,
    planId: nullable(planId),
    authorizationVersion: count,
    contextId: name,
    product: name,
    productForm: name,
    domain: name,
    ownerUserId: fact,
    mode: fact,
    intentDigest: fact,
    requestHash: fact,
    targetDigest: fact,
    projectId: fact,
    changesetId: fact,
    artifactId: fact,
    artifactVersionId: fact,
    mediaJobId: fact,
    runBinding: optional(nullable(object)),
    generation: count,
    fence: count,
    latestEventSeq: count,
    /** Such as "awaiting_confirmation", "succeeded" or "conflicted". */
    lifecycle: optional(text(120)),
  }),
);
export type CommandBusCommandV1 = Read<typeof CommandBusCommandV1>;

/** Either touches a file, and has an `effect`, or is an `action` of its own. */
const operation = asSent(
  record({
    ordinal: int(1),
    effect: optional(text(64)),
    action: optional(text(64)),
    relativePath: optional(text(512)),
  }),
);
export const CommandBusPlanV1 = asSent(
  record({
    commandId,
    planId,
    authorizationVersion: count,
    planDigest: digest,
    confirmationChallenge: digest,
    operations: list(operation, 256),
  }),
);
export type CommandBusPlanV1 = Read<typeof CommandBusPlanV1>;

export const CommandBusReceiptV1 = asSent(record({ commandId, planDigest: digest, generation: count, fence: count }));
export type CommandBusReceiptV1 = Read<typeof CommandBusReceiptV1>;
const CommandBusActionReceiptV1 = asSent(record({ commandId, planId, ordinal: int(1), action: text(64) }));
const CommandBusEventV1 = asSent(record({ commandId, seq: int(1) }));
export const CommandBusEventPageV1 = asSent(
  record({ commandId, afterSeq: count, latestSeq: count, events: list(CommandBusEventV1, 1_000) }),
);
export type CommandBusEventPageV1 = Read<typeof CommandBusEventPageV1>;
export const CommandBusChatPageV1 = asSent(record({ commandId, entries: list(asSent(record({ commandId }))) }));
export const CommandBusHydrateV1 = asSent(
  record({
    command: CommandBusCommandV1,
    plan: nullable(CommandBusPlanV1),
    receipt: nullable(CommandBusReceiptV1),
    actionReceipts: list(CommandBusActionReceiptV1, 256),
    events: list(CommandBusEventV1),
  }),
);
export type CommandBusHydrateV1 = Read<typeof CommandBusHydrateV1>;

/** A hit of a search, and an entry of a file tree. */
export const CommandBusSearchResultV1 = asSent(
  record({
    projectId: workspaceProjectId,
    fileId: optional(name),
    fileVersionId: optional(name),
    relativePath: optional(text(512)),
    line: optional(int(1)),
    preview: optional(text(4_096, 0)),
  }),
);
export type CommandBusSearchResultV1 = Read<typeof CommandBusSearchResultV1>;

export const CommandBusContextV1 = asSent(record({ contextId: name, product: name, productForm: name, domain: name }));
export type CommandBusContextV1 = Read<typeof CommandBusContextV1> & { sessionGeneration?: unknown };

const COMMAND_BUS_SEARCH_LIMITS = Object.freeze({ queryBytes: 1_024, results: 200 });
export const CommandBusSearchRequestV1 = exact({
  projectId: workspaceProjectId,
  query: bytes(COMMAND_BUS_SEARCH_LIMITS.queryBytes),
  limit: int(1, COMMAND_BUS_SEARCH_LIMITS.results),
});
export const CommandBusConfirmRequestV1 = exact({ planId, authorizationVersion: count, confirmationDigest: digest });

const FILE_EFFECTS = ['read', 'patch', 'create', 'replace'] as const;
export const fileEffect = oneOf(FILE_EFFECTS);
