/** What happens on something that user and assistant look at together, and who may see what is known of it. */
import {
  allTexts,
  amountOf,
  filledRecord,
  firstGiven,
  firstUsable,
  fold,
  isFilled,
  recordOf,
  vocabulary,
} from '../../../shared/reading/loose.ts';
import { always, members, metadata } from '../../../shared/reading/members.ts';
import { type JsonRecord, or } from '../../../shared/reading/read.ts';
import { cut } from '../../../shared/reading/values.ts';
import { liveTruth } from '../../truths.ts';

const EVENT_KINDS = {
  task_started: 'task_begin',
  task_completed: 'task_done',
  task_failed: 'task_error',
  tool_invoked: 'tool_call',
  tool_returned: 'tool_result',
  tool_failed: 'tool_error',
  artifact_written: 'artifact_created artifact_saved',
  artifact_updated: 'artifact_patched',
  permission_requested: 'permission_ask',
  permission_granted: 'permission_allow',
  permission_denied: 'permission_block',
  user_takeover_started: 'takeover_start',
  user_takeover_completed: 'takeover_done',
  handoff_initiated: 'handoff_start',
  handoff_completed: 'handoff_done',
  surface_paused: 'paused',
  surface_resumed: 'resumed',
  surface_terminated: 'terminated closed',
} as const;
export type LiveSurfaceEventKind = keyof typeof EVENT_KINDS;
export const LIVE_SURFACE_EVENT_KINDS = Object.freeze(Object.keys(EVENT_KINDS) as LiveSurfaceEventKind[]);
export const normalizeLiveSurfaceEventKind = or(vocabulary(EVENT_KINDS), 'unknown');

export const normalizeLiveSurfaceLifecyclePhase = or(
  vocabulary({
    created: 'create',
    attached: 'attach',
    hydrating: 'hydrate',
    ready: '',
    observe: 'observation',
    plan: 'planning',
    execute: 'executing',
    verify: 'verification',
    continue: '',
    stop: '',
    paused: 'pause',
    resuming: 'resume',
    completed: 'complete',
    failed: 'error',
    closed: 'close',
  }),
  'unknown',
);
export const normalizeLiveSurfaceLifecycleStatus = or(
  vocabulary({
    pending: 'queued',
    active: 'running',
    waiting: '',
    blocked: 'needs_permission',
    resumable: 'resume_ready',
    completed: 'complete succeeded',
    failed: 'error',
    closed: '',
  }),
  'unknown',
);
export const normalizeLiveSurfaceVisibilityState = or(
  vocabulary({
    visible: 'show model_visible',
    summary_only: 'summary',
    metadata_only: 'metadata',
    redacted: 'redact',
    hidden: 'hide private',
    runtime_only: 'runtime internal',
  }),
  'unknown',
);
export const normalizeLiveSurfaceVisibilityScope = or(
  vocabulary({
    model_context: 'model',
    user_surface: 'user ui',
    audit: '',
    support_bundle: 'support',
    runtime: 'internal',
  }),
  'unknown',
);
export const normalizeLiveSurfaceVisibilityTool = or(
  vocabulary({
    live_surface_annotation: 'live_surface_annotations annotation annotations',
    live_surface_lifecycle: 'lifecycle',
    live_surface_event_stream: 'event_stream stream',
    vesk_use: 'vesk_use_action vesk_use_action_batch',
    browser_snapshot: 'snapshot',
    browser_dom_read: 'dom_read dom_snapshot',
    browser_action_result: 'browser_action action_result',
    artifact_preview: 'artifact_preview_context',
    vesk_live_source_signal: 'source_signal',
    device_presence: 'device_registry',
    runtime_progress: 'progress',
    tool_result_summary: 'tool_result',
  }),
  'unknown',
);
export const normalizeLiveSurfaceVisibilitySchema = or(
  vocabulary({
    'live_surface.annotations': 'live_surface_annotations annotations',
    'live_surface.lifecycle': 'live_surface_lifecycle lifecycle',
    'live_surface.lifecycle.batch': 'live_surface_lifecycle_batch lifecycle_batch batch',
    'live_surface.visibility_policy': 'live_surface_visibility_policy visibility_policy',
    'vesk_use.action_batch': 'vesk_use_action_batch',
    'artifact_preview.context': 'artifact_preview_context',
    'vesk_live_preview.context': 'vesk_live_preview_context',
    'runtime.progress': 'runtime_progress',
    'tool.result_summary': 'tool_result_summary',
    'device_registry.extension_sync_contract': 'device_registry_extension_sync_contract',
  }),
  'unknown',
);

const lifecycleEvent = filledRecord(
  members({
    eventId: 'eventId id',
    kind: firstGiven('kind eventKind type event', normalizeLiveSurfaceEventKind),
    phase: firstGiven('phase lifecyclePhase', normalizeLiveSurfaceLifecyclePhase),
    status: firstGiven('status lifecycleStatus', normalizeLiveSurfaceLifecycleStatus),
    surfaceId: 'surfaceId',
    summary: 'summary message',
    occurredAt: 'occurredAt createdAt timestamp',
    metadata,
  }),
); // assumed
/** One thing that happened on a surface; null when neither what happened nor the phase is known. */
export const normalizeLiveSurfaceLifecycleEvent = (value: unknown) => {
  const got = lifecycleEvent(value);
  return got && (got.kind !== 'unknown' || got.phase !== 'unknown') ? got : null;
};

const CONTENT_KEYS = new Set(
  'artifact_bytes artifactbytes content dom dom_snapshot domsnapshot full_page_text fullpagetext html page_text pagetext raw_content rawcontent screen screen_pixels screenpixels screenshot text'.split(
    ' ',
  ),
);
const SHORT_LIST = 25;

function withoutBulk(value: unknown): unknown {
  if (Array.isArray(value)) return value.length > SHORT_LIST ? `[array:${value.length}]` : value;
  return typeof value === 'object' && value !== null ? '[object]' : value;
}

/** The record without content, and with long lists and records only counted. */
export const sanitizeVisibilityRaw = (record: JsonRecord): JsonRecord =>
  Object.fromEntries(
    Object.entries(record)
      .filter(([key]) => !CONTENT_KEYS.has(fold(key)))
      .map(([key, value]) => [key, withoutBulk(value)]),
  );

const scopes = (value: unknown) => [
  ...new Set(
    allTexts(value)
      .map(scope => normalizeLiveSurfaceVisibilityScope(scope))
      .filter(scope => scope !== 'unknown'),
  ),
];

/** No policy ever carries content along. */
const WITHOUT_CONTENT = {
  rawContentIncluded: false,
  screenPixelsIncluded: false,
  domSnapshotIncluded: false,
  fullPageTextIncluded: false,
  artifactBytesIncluded: false,
} as const;

const policyRecord = members(
  {
    type: always('live_surface.visibility_policy'),
    policyId: 'policyId id',
    sourceTool: 'sourceTool toolName tool',
    sourceSchema: 'sourceSchema schemaName schema type',
    visibilityState: firstGiven('visibilityState state mode', normalizeLiveSurfaceVisibilityState),
    scopes: firstGiven('scopes visibilityScopes', scopes),
    modelVisible: firstUsable('modelVisible', liveTruth),
    userVisible: firstUsable('userVisible', liveTruth),
    auditVisible: firstUsable('auditVisible', liveTruth, true),
    supportVisible: firstUsable('supportVisible', liveTruth, false),
    runtimeOnly: firstUsable('runtimeOnly', liveTruth, false),
    modelVisibleTextAllowed: firstUsable('modelVisibleTextAllowed', liveTruth, true),
    maxModelVisibleChars: amountOf('maxModelVisibleChars maxChars'),
    redactionReason: 'redactionReason reason',
    metadata,
  },
  ({ sourceTool, sourceSchema }) => ({
    sourceTool: sourceTool && normalizeLiveSurfaceVisibilityTool(sourceTool),
    sourceSchema: sourceSchema && normalizeLiveSurfaceVisibilitySchema(sourceSchema),
  }),
);

/**
 * Who may see something of a surface. An empty record says nothing, unless the fallback hides it from the model: then it
 * hides everything.
 */
export function normalizeLiveSurfaceVisibilityPolicy(value: unknown, fallbackModelVisible = true) {
  if (!isFilled(value) && fallbackModelVisible) return undefined;
  const got = policyRecord(value);
  const toolAllowed = got.sourceTool !== 'unknown';
  const schemaAllowed = got.sourceSchema !== 'unknown';
  const blockedReasons = [
    ...(toolAllowed ? [] : ['tool_not_allowed']),
    ...(schemaAllowed ? [] : ['schema_not_allowed']),
  ];
  const runtimeOnly = got.visibilityState === 'runtime_only' || got.runtimeOnly;
  const isHidden = got.visibilityState === 'hidden';
  const modelVisible =
    !runtimeOnly && !isHidden && blockedReasons.length === 0 && (got.modelVisible ?? fallbackModelVisible);
  return {
    ...got,
    toolAllowed,
    schemaAllowed,
    blockedReasons,
    modelVisible,
    userVisible: !runtimeOnly && (got.userVisible ?? !isHidden),
    runtimeOnly,
    modelVisibleTextAllowed: modelVisible && got.modelVisibleTextAllowed,
    ...WITHOUT_CONTENT,
    metadata: { ...got.metadata, ...WITHOUT_CONTENT, toolAllowed, schemaAllowed, blockedReasons },
    raw: sanitizeVisibilityRaw(recordOf(value)),
  };
}
export type LiveSurfaceVisibilityPolicy = NonNullable<ReturnType<typeof normalizeLiveSurfaceVisibilityPolicy>>;
export const visibilityOf = firstGiven('visibility visibilityPolicy');

/** What the model may see of a text. */
export function applyLiveSurfaceVisibilityPolicy(
  text: string,
  policy: LiveSurfaceVisibilityPolicy | undefined,
): string {
  if (!policy) return text;
  if (!policy.modelVisible || !policy.modelVisibleTextAllowed) return '';
  const { maxModelVisibleChars: max = -1 } = policy;
  return max >= 0 ? cut(text, Math.floor(max)) : text;
}
