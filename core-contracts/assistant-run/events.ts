/**
 * The run's durable events as the contract that this build was made for knows them. A record is closed where all its
 * keys are known; elsewhere the members that this device reads are required and the others pass as they came.
 */
import {
  asSent,
  exact,
  nullable,
  optional,
  type Read,
  type Reader,
  record,
  variants,
} from '../../shared/reading/read.ts';
import { canonical, code, count, int, is, object, text, time } from '../../shared/reading/values.ts';
import { PINNED_WEB_SEARCH_START } from './additiveRoutes.ts';
import { PROGRESS_STEP_EVENT } from './envelope.ts';
import type { ASSISTANT_RUN_TERMINAL_EVENTS } from './values.ts';

export const assistantRunId = canonical(512);

const ROUTES = {
  artifact_edit: { operation: 'artifact.edit', opensPreview: true, requiresSurface: true, artifactKind: 'web_page' },
  artifact_create: {
    operation: 'artifact.create',
    opensPreview: true,
    requiresSurface: true,
    artifactKind: 'web_page',
  },
  image_generate: { operation: 'artifact.image', opensPreview: false, requiresSurface: false, artifactKind: 'image' },
  video_generate: {
    operation: 'artifact.media_pack',
    opensPreview: false,
    requiresSurface: false,
    artifactKind: 'media_pack',
  },
  web_search: { operation: 'web.search', opensPreview: false, requiresSurface: false, artifactKind: null },
  chat_answer: { operation: 'chat.answer', opensPreview: false, requiresSurface: false, artifactKind: null },
  needs_context: { operation: 'context.request', opensPreview: false, requiresSurface: false, artifactKind: null },
  unsupported: { operation: 'unsupported', opensPreview: false, requiresSurface: false, artifactKind: null },
} as const;
export type AssistantRunRoute = keyof typeof ROUTES;

const decision = <const R extends AssistantRunRoute>(route: R) =>
  exact({
    decisionId: assistantRunId,
    route: is(route),
    operation: is(ROUTES[route].operation),
    opensPreview: is(ROUTES[route].opensPreview),
    requiresSurface: is(ROUTES[route].requiresSurface),
    artifactKind: is(ROUTES[route].artifactKind),
    model: canonical(512),
  });

/** What Core decided to do with the user's message. */
export const routeDecisionPayload = variants('route', {
  artifact_edit: decision('artifact_edit'),
  artifact_create: decision('artifact_create'),
  image_generate: decision('image_generate'),
  video_generate: decision('video_generate'),
  web_search: decision('web_search'),
  chat_answer: decision('chat_answer'),
  needs_context: decision('needs_context'),
  unsupported: decision('unsupported'),
});
export type AssistantRunRouteDecision = Read<typeof routeDecisionPayload>;

const providerStart = <const Id extends string>(stepId: Id, publicDetail: Reader<string> = canonical()) =>
  exact({
    stepId: is(stepId),
    phase: is('provider'),
    status: is('started'),
    publicTitle: canonical(),
    publicDetail,
    safeCode: code(120),
    modelProfileId: code(120),
    provider: code(80),
    order: count,
    eventSeq: count,
  });

/** The steps that move a run's status; every other step is an observation with a reader of its own. */
export const ROUTE_STARTED_STEP_ID = 'route.started';
export const PINNED_PROVIDER_STEP_IDS = [
  'provider.chat_answer.started',
  'provider.media_generation.started',
  'provider.web_search.started',
  'provider.artifact_generation.started',
] as const;

const progressStep = variants('stepId', {
  'route.started': asSent(record({ stepId: is(ROUTE_STARTED_STEP_ID), phase: canonical(), status: canonical() })),
  'provider.chat_answer.started': providerStart('provider.chat_answer.started'),
  'provider.media_generation.started': providerStart('provider.media_generation.started'),
  'provider.web_search.started': providerStart('provider.web_search.started', is(PINNED_WEB_SEARCH_START.publicDetail)),
  'provider.artifact_generation.started': providerStart('provider.artifact_generation.started'),
});

const version = { artifactId: assistantRunId, artifactVersionId: assistantRunId };

const event = <const Type extends string, Payload>(type: Type, payload: Reader<Payload>) =>
  exact({
    eventId: assistantRunId,
    seq: int(1),
    conversationId: assistantRunId,
    runId: assistantRunId,
    messageId: assistantRunId,
    type: is(type),
    createdAt: time,
    payload,
  });

const events = {
  run_created: event('run_created', object),
  run_progress_step: event(PROGRESS_STEP_EVENT, progressStep),
  route_decision: event('route_decision', routeDecisionPayload),
  assistant_content_done: event(
    'assistant_content_done',
    asSent(record({ content: text(undefined, 0), artifactCard: optional(nullable(asSent(record(version)))) })),
  ),
  billing_usage_committed: event('billing_usage_committed', asSent(record({ billingSummary: object }))),
  artifact_file_committed: event(
    'artifact_file_committed',
    asSent(record({ ...version, filePath: text(), mimeType: text(), contentHash: text(), byteLength: count })),
  ),
  artifact_manifest_committed: event('artifact_manifest_committed', asSent(record(version))),
  artifact_version_committed: event(
    'artifact_version_committed',
    asSent(record({ ...version, primaryFilePath: text(), contentHash: text(), previewUrl: nullable(text()) })),
  ),
  artifact_self_repair_started: event('artifact_self_repair_started', object),
  artifact_self_repair_done: event('artifact_self_repair_done', object),
  artifact_self_repair_failed: event('artifact_self_repair_failed', object),
  run_succeeded: event('run_succeeded', object),
  run_failed: event('run_failed', object),
  run_cancelled: event('run_cancelled', object),
  run_timed_out: event('run_timed_out', object),
} satisfies Record<string, Reader<unknown>> & Record<keyof typeof ASSISTANT_RUN_TERMINAL_EVENTS, Reader<unknown>>;

export const AssistantRunDurableEventV1 = variants('type', events);
export type AssistantRunDurableEventV1 = Read<typeof AssistantRunDurableEventV1>;
export const ASSISTANT_RUN_EVENT_TYPES: ReadonlySet<string> = new Set(Object.keys(events));
