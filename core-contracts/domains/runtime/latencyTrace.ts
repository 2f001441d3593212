/** Where the time of a request went. */
import { amountOf, filledRecord, firstGiven, listOf, vocabulary } from '../../../shared/reading/loose.ts';
import { members, metadata, raw } from '../../../shared/reading/members.ts';
import { or } from '../../../shared/reading/read.ts';
import { normalizeRequestRoutingTarget } from './routingTargets.ts';

/** A span that waits is pending; a tool call that waits is queued. */
export const normalizeRuntimeLatencySpanStatus = or(
  vocabulary({
    pending: 'queued',
    running: 'active',
    succeeded: 'success completed done',
    failed: 'error',
    cancelled: 'canceled',
    skipped: 'skip',
  }),
  'unknown',
);

const route = firstGiven('route routingTarget', normalizeRequestRoutingTarget);

/** Null without a name. */
export const normalizeRuntimeLatencySpan = members(
  {
    name: 'name phase span',
    phase: 'phase stage',
    status: firstGiven('status', normalizeRuntimeLatencySpanStatus),
    startedAt: 'startedAt',
    endedAt: 'endedAt',
    durationMs: amountOf('durationMs latencyMs'),
    queueMs: amountOf('queueMs'),
    route,
    metadata,
    raw,
  },
  ({ name }) => (name === undefined ? null : { name }),
);

export const normalizeRuntimeLatencyTrace = filledRecord(
  members({
    traceId: 'traceId id',
    route,
    startedAt: 'startedAt',
    endedAt: 'endedAt',
    totalMs: amountOf('totalMs durationMs latencyMs'),
    queueMs: amountOf('queueMs'),
    routingMs: amountOf('routingMs'),
    modelMs: amountOf('modelMs'),
    toolMs: amountOf('toolMs'),
    bridgeMs: amountOf('bridgeMs'),
    compressionMs: amountOf('compressionMs contextCompressionMs'),
    spans: firstGiven('spans latencySpans', listOf(normalizeRuntimeLatencySpan)),
    metadata,
    raw,
  }),
);
