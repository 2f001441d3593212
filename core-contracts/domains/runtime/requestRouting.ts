/** Which way Core chose for a request, and why. */
import { allTexts, filledRecord, firstGiven, firstUsable, share } from '../../../shared/reading/loose.ts';
import { members, metadata, raw } from '../../../shared/reading/members.ts';
import { liveTruth } from '../../truths.ts';
import { normalizeVeskUseExecutionSurface } from '../policy/useActions.ts';
import { normalizeContextBudgetEnvelope, normalizeContextCompressionMetadata } from './contextCompression.ts';
import { normalizeRuntimeLatencyTrace } from './latencyTrace.ts';
import {
  namesExecutionSurface,
  normalizeRequestRoutingTarget,
  normalizeRequestRoutingToolPreference,
} from './routingTargets.ts';

const targets = (value: unknown) =>
  allTexts(value)
    .map(target => normalizeRequestRoutingTarget(target))
    .filter(target => target !== 'unknown');

const surfaceSent = firstGiven('requestedExecutionSurface executionSurface surface');
const metadataSent = firstGiven('metadata');

export const normalizeRequestRoutingDecision = filledRecord(
  members(
    {
      decisionId: 'decisionId id',
      route: firstGiven('route target routingTarget'),
      fallbackRoutes: firstGiven('fallbackRoutes', targets),
      reason: 'reason summary',
      confidence: firstUsable('confidence score', share),
      decisionSource: 'decisionSource source',
      requiresRuntime: firstUsable('requiresRuntime', liveTruth),
      requiresVeskUse: firstUsable('requiresVeskUse', liveTruth),
      requiresLiveSurface: firstUsable('requiresLiveSurface', liveTruth),
      requiresBrainMemory: firstUsable('requiresBrainMemory', liveTruth),
      localOnly: firstUsable('localOnly', liveTruth),
      requestedExecutionSurface: surfaceSent,
      preferredExecutionSurface: firstGiven(
        'preferredExecutionSurface preferredSurface executorSurface',
        normalizeVeskUseExecutionSurface,
      ),
      toolPreference: 'toolPreference tool preferredTool',
      sessionId: 'sessionId',
      conversationId: 'conversationId',
      taskId: 'taskId',
      dispatchId: 'dispatchId',
      browserThreadId: 'browserThreadId',
      budget: firstGiven('budget contextBudget', normalizeContextBudgetEnvelope),
      contextCompression: firstGiven([
        'contextCompression',
        'context_compression_metadata',
        'contextCompressionMetadata',
      ]),
      latencyTrace: firstGiven('latencyTrace latency', normalizeRuntimeLatencyTrace),
      metadata,
      raw,
    },
    ({ route: sentRoute, toolPreference: wish, preferredExecutionSurface: preferred, ...it }, record) => {
      const route = normalizeRequestRoutingTarget(sentRoute);
      const requested = normalizeVeskUseExecutionSurface(
        it.requestedExecutionSurface ?? (namesExecutionSurface(sentRoute) ? sentRoute : undefined),
      );
      const preference = normalizeRequestRoutingToolPreference(wish, route, requested ?? preferred);
      return {
        route,
        requiresRuntime: it.requiresRuntime ?? route === 'live_guidance',
        requiresVeskUse: it.requiresVeskUse ?? (requested ?? preferred) !== undefined,
        requiresLiveSurface: it.requiresLiveSurface ?? (route === 'live_guidance' || route === 'live_surface_edit'),
        localOnly: it.localOnly ?? (requested === 'desktop_local' || preferred === 'desktop_local'),
        requestedExecutionSurface: requested,
        toolPreference: preference === 'unknown' ? undefined : preference,
        legacyToolPreference: preference === 'unknown' ? wish : undefined,
        contextCompression: normalizeContextCompressionMetadata(it.contextCompression ?? metadataSent(record)),
      };
    },
  ),
);
export type RequestRoutingDecision = NonNullable<ReturnType<typeof normalizeRequestRoutingDecision>>;
