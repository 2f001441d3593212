/** What an action says of the model that worked on it, of what that model saw, and of the files that it changed. */
import {
  allTexts,
  amountOf,
  filledRecord,
  firstGiven,
  firstUsable,
  listOf,
  vocabulary,
} from '../../../shared/reading/loose.ts';
import { always, members, metadata, pinnedMetadata, raw } from '../../../shared/reading/members.ts';
import { or } from '../../../shared/reading/read.ts';
import { bool } from '../../../shared/reading/values.ts';

/** Absent for a word that is not known. */
export const normalizeSharedModelEffortLevel = vocabulary({
  minimal: 'none',
  low: '',
  medium: 'med',
  high: '',
  max: 'xhigh maximum',
  unknown: '',
});
export const normalizeSharedModelLatencyPreference = or(
  vocabulary({
    fast: 'speed low_latency',
    balanced: 'default',
    quality: 'high_quality',
    low_cost: 'cheap cost',
  }),
  'unknown',
);
export const normalizeSharedContextSourceKind = or(
  vocabulary({
    message: 'chat',
    file: '',
    live_surface: 'annotation',
    brain_memory: 'memory',
    tool_result: 'tool',
    permission: '',
    browser_page: 'page',
    device: '',
    system: '',
  }),
  'unknown',
);
export const normalizeSharedDiffChangeType = or(
  vocabulary({
    added: 'add created',
    modified: 'changed',
    deleted: 'removed',
    renamed: 'moved',
    copied: '',
  }),
  'unknown',
);
const diffFormat = or(
  vocabulary({ unified: 'unified_diff git diff', json_patch: 'jsonpatch', search_replace: 'edit', files: 'file_list' }), // assumed
  'unknown',
);

export const normalizeSharedModelUsageSnapshot = filledRecord(
  members({
    inputTokens: amountOf('inputTokens promptTokens'),
    outputTokens: amountOf('outputTokens completionTokens'),
    cachedInputTokens: amountOf('cachedInputTokens cacheReadTokens'),
    reasoningTokens: amountOf('reasoningTokens'),
    totalTokens: amountOf('totalTokens'),
    metadata,
  }),
);

/** In the unit that the currency names. */
export const normalizeSharedModelCostSnapshot = filledRecord(
  members({
    currency: 'currency',
    inputCost: amountOf('inputCost'),
    outputCost: amountOf('outputCost'),
    totalCost: amountOf('totalCost'),
    estimated: firstUsable('estimated', bool),
    metadata,
  }),
);

const effort = firstGiven('effort reasoningEffort', value => normalizeSharedModelEffortLevel(value));

export const normalizeSharedModelExecutionSummary = filledRecord(
  members({
    provider: 'provider vendor',
    model: 'model modelId',
    effort,
    usage: firstGiven('usage', normalizeSharedModelUsageSnapshot),
    cost: firstGiven('cost', normalizeSharedModelCostSnapshot),
    latencyMs: amountOf('latencyMs'),
    metadata,
  }),
);

/** No preference ever lets a model run beside the gateway. */
const THROUGH_GATEWAY = { allowLocalFallback: false, requireGateway: true } as const;
export const normalizeSharedModelPreference = filledRecord(
  members({
    type: always('shared.model_preference'),
    provider: 'provider vendor',
    model: 'model modelId preferredModel',
    fallbackModels: firstGiven('fallbackModels fallbacks', allTexts),
    effort,
    latencyPreference: firstGiven('latencyPreference preference', normalizeSharedModelLatencyPreference),
    maxInputTokens: amountOf('maxInputTokens'),
    maxOutputTokens: amountOf('maxOutputTokens maxNewTokens'),
    maxTotalCost: amountOf('maxTotalCost maxCost'),
    currency: 'currency',
    allowLocalFallback: always(THROUGH_GATEWAY.allowLocalFallback),
    requireGateway: always(THROUGH_GATEWAY.requireGateway),
    reason: 'reason summary',
    metadata: pinnedMetadata(THROUGH_GATEWAY),
    raw,
  }),
);

export const normalizeSharedMemoryCitationRef = members({
  citationId: 'citationId id',
  sourceId: 'sourceId',
  memoryId: 'memoryId',
  label: 'label',
  title: 'title',
  uri: 'uri url href',
  metadata,
});

/** Null without an id. */
export const normalizeSharedContextSource = members(
  {
    sourceId: 'sourceId id',
    kind: firstGiven('kind type', normalizeSharedContextSourceKind),
    title: 'title name',
    uri: 'uri url href',
    modelVisible: firstUsable('modelVisible', bool),
    tokenEstimate: amountOf('tokenEstimate tokens'),
    citations: firstGiven('citations', listOf(normalizeSharedMemoryCitationRef)),
    metadata,
  },
  ({ sourceId }) => (sourceId === undefined ? null : { sourceId }),
);

export const normalizeSharedDiffHunk = members({
  oldStart: amountOf('oldStart'),
  oldLines: amountOf('oldLines'),
  newStart: amountOf('newStart'),
  newLines: amountOf('newLines'),
  header: 'header',
  preview: 'preview summary',
  metadata,
});

/** Null without a path. */
export const normalizeSharedDiffFileChange = members(
  {
    path: 'path file filePath',
    oldPath: 'oldPath previousPath',
    changeType: firstGiven('changeType type', normalizeSharedDiffChangeType),
    additions: amountOf('additions added'),
    deletions: amountOf('deletions deleted'),
    binary: firstUsable('binary', bool),
    hunks: firstGiven('hunks', listOf(normalizeSharedDiffHunk)),
    metadata,
  },
  ({ path }) => (path === undefined ? null : { path }),
);

export const normalizeSharedDiffResult = filledRecord(
  members({
    diffId: 'diffId id',
    format: firstGiven('format', diffFormat),
    files: firstGiven('files', listOf(normalizeSharedDiffFileChange)),
    reversible: firstUsable('reversible', bool),
    applied: firstUsable('applied', bool),
    metadata,
  }),
);
