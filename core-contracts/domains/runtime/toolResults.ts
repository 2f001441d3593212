/** What a tool call came to: its output in short, what it left, how long it took and whether it can be tried again. */
import {
  amountOf,
  filledRecord,
  firstGiven,
  firstUsable,
  ifAnySet,
  isFilled,
  listOf,
  recordOf,
  vocabulary,
  words,
} from '../../../shared/reading/loose.ts';
import { always, members, metadata, raw } from '../../../shared/reading/members.ts';
import { or, own } from '../../../shared/reading/read.ts';
import { liveTruth } from '../../truths.ts';
import { normalizeSharedActionArtifact } from '../policy/sharedActions.ts';
import { normalizeSharedMemoryCitationRef } from '../policy/sharedModel.ts';
import { normalizeRuntimeLatencyTrace } from './latencyTrace.ts';
import { normalizeRequestRoutingTarget } from './routingTargets.ts';
import { normalizeRuntimeErrorEnvelope, normalizeRuntimeRetryability } from './runtimeErrors.ts';

export const normalizeToolResultSummaryStatus = or(
  vocabulary({
    queued: 'pending',
    running: 'active',
    succeeded: 'success completed done cached_result retried_success',
    failed: 'error retry_exhausted',
    cancelled: 'canceled',
    blocked: 'blocked_transfer',
    skipped: 'skip',
  }),
  'unknown',
);

const retryabilityKnown = (value: unknown, retryable: boolean | undefined) => {
  const got = normalizeRuntimeRetryability(value, retryable);
  return got === 'unknown' ? undefined : got;
};

export const normalizeToolResultErrorSummary = members(
  {
    code: 'code',
    message: firstUsable('message error', words, 'Unknown tool error'),
    retryable: firstUsable('retryable', liveTruth),
    retryability: firstGiven('retryability retry_ability'),
    metadata,
  },
  ({ retryability, retryable }) => ({ retryability: retryabilityKnown(retryability, retryable) }),
);

const cacheSummary = members(
  {
    enabled: firstUsable('enabled cacheEnabled', liveTruth),
    hit: firstUsable('hit cacheHit', liveTruth),
    scope: 'scope cacheScope',
    cacheKeyHash: 'cacheKeyHash',
    ttlSeconds: amountOf('ttlSeconds'),
    maxEntries: amountOf('maxEntries'),
    source: 'source',
    metadata,
    raw,
  },
  ({ enabled, hit, scope, source, metadata }, record) =>
    hit === undefined && enabled === undefined && scope === undefined && !isFilled(own(record, 'cache'))
      ? null
      : { enabled: enabled ?? (hit || undefined), source: source ?? words(own(metadata, 'source')) },
);
/** Absent for a record that says nothing of a cache. */
export const normalizeToolResultCacheSummary = (value: unknown) => cacheSummary(value) ?? undefined;

const budgetSource = firstUsable('budgetSource', words);
const requestRoute = firstGiven('requestRoute');
const isBudgeted = firstUsable('rawToolOutputIsBudgeted', liveTruth);

export const normalizeToolResultBudgetSummary = filledRecord(
  members(
    {
      maxChars: amountOf('maxChars toolResultBudgetChars'),
      usedChars: amountOf('usedChars'),
      remainingChars: amountOf('remainingChars'),
      overBudget: firstUsable('overBudget', liveTruth),
      budgetSource,
      policy: 'policy',
      requestRoute,
      metadata,
      raw,
    },
    ({ metadata, policy, ...got }) => ({
      budgetSource: got.budgetSource ?? budgetSource(metadata),
      policy:
        policy ?? words(own(metadata, 'policy')) ?? (isBudgeted(metadata) ? 'raw_tool_output_budgeted' : undefined),
      requestRoute: normalizeRequestRoutingTarget(got.requestRoute ?? requestRoute(metadata)),
    }),
  ),
);

/** The same as actions have. */
export const normalizeToolResultCitationSummary = normalizeSharedMemoryCitationRef;
export const normalizeToolResultArtifactSummary = normalizeSharedActionArtifact;

const errorEnvelope = firstGiven('errorEnvelope');
const cache = firstGiven('cache resultCache');

const summary = members(
  {
    type: always('tool.result_summary'),
    toolName: 'toolName name tool',
    status: firstGiven('status'),
    actionId: 'actionId',
    callId: 'callId toolCallId',
    jobId: 'jobId',
    summary: 'summary message',
    outputPreview: 'outputPreview preview',
    artifacts: firstGiven('artifacts', listOf(normalizeToolResultArtifactSummary)),
    citations: firstGiven('citations', listOf(normalizeToolResultCitationSummary)),
    latencyMs: amountOf('latencyMs'),
    ok: firstUsable('ok success', liveTruth),
    executionState: 'executionState state',
    durationMs: amountOf('durationMs'),
    attemptCount: amountOf('attemptCount'),
    retryCount: amountOf('retryCount'),
    outputChars: amountOf('outputChars'),
    errorChars: amountOf('errorChars'),
    truncated: firstUsable('truncated', liveTruth),
    cache: record => normalizeToolResultCacheSummary(cache(record) ?? record),
    budget: firstGiven('budget resultBudget toolResultBudget', normalizeToolResultBudgetSummary),
    blockedReason: 'blockedReason',
    retryability: firstGiven('retryability retry_ability retryPolicy'),
    replaySafety: 'replaySafety',
    latencyTrace: firstGiven('latencyTrace latency', normalizeRuntimeLatencyTrace),
    error: ifAnySet(['error'], normalizeToolResultErrorSummary),
    errorEnvelope: record => normalizeRuntimeErrorEnvelope(errorEnvelope(record) ?? record),
    metadata,
    raw,
  },
  ({ toolName, status, executionState, ok, error, retryability }, record) => {
    if (toolName === undefined) return null;
    const done = ok === undefined ? undefined : ok ? 'succeeded' : 'failed';
    const retryable = liveTruth(own(record, 'retryable')) ?? error?.retryable;
    return {
      toolName,
      status: normalizeToolResultSummaryStatus(status ?? executionState ?? done),
      retryability: retryabilityKnown(retryability, retryable) ?? error?.retryability,
    };
  },
);
/** Absent when the record names no tool. */
export const normalizeToolResultSummary = (value: unknown) => summary(recordOf(value)) ?? undefined;
