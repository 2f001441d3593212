/**
 * The decisions and provider starts of the routes that the pinned run contract does not know. A run keeps them as Core
 * sent them; the contract's own checks are shown the same fact of a known route, which moves a run through the same
 * states.
 */

import {
  ADDITIVE_ROUTES,
  type AdditiveRoute,
  PINNED_WEB_SEARCH_START,
  type ProviderStart,
} from '../../core-contracts/assistant-run/additiveRoutes.ts';
import {
  type DurableEnvelope,
  PROGRESS_STEP_EVENT,
  type ProgressStepEvent,
} from '../../core-contracts/assistant-run/envelope.ts';
import { withhold } from '../../shared/reading/pinned.ts';
import {
  exact,
  isRecord,
  type JsonRecord,
  nullable,
  optional,
  type Reader,
  record,
} from '../../shared/reading/read.ts';
import { bool, canonical, code, is, text } from '../../shared/reading/values.ts';
import { isBrandTextV1 } from '../fact-forms/brandText.ts';
import { readEnvelope } from '../fact-forms/observation.ts';
import {
  parseAssistantRouteDecider,
  ROUTE_DECISION_EVENT,
  readAssistantRunPublicRouteRule,
} from './routeDecisionExtras.ts';

type RouteDecisionEvent = DurableEnvelope<typeof ROUTE_DECISION_EVENT>;

const runId = canonical(512);
const modelProfileId = code(120);
const provider = code(80);
const decider: Reader<object> = value => parseAssistantRouteDecider(value) ?? undefined;
const routeRule: Reader<object> = value => readAssistantRunPublicRouteRule(value) ?? undefined;

const WEB_SEARCH = { route: 'web_search', operation: 'web.search' };
const CHAT_ANSWER = { route: 'chat_answer', operation: 'chat.answer' };

/** A decision in the shape that the pinned contract gives to every route without a preview. */
const closedDecision = ({ route, operation }: AdditiveRoute) =>
  exact({
    decisionId: canonical(),
    route: is(route),
    operation: is(operation),
    opensPreview: is(false),
    requiresSurface: is(false),
    artifactKind: is(null),
    model: canonical(512),
    decider: optional(decider),
  });

const closedStart = ({ stepId, phase, status, publicTitle, publicDetail, safeCode }: ProviderStart) =>
  exact({
    stepId: is(stepId),
    phase: is(phase),
    status: is(status),
    publicTitle: is(publicTitle),
    publicDetail: value => (isBrandTextV1(value, publicDetail) ? publicDetail : undefined),
    safeCode: is(safeCode),
    modelProfileId,
    provider,
    order: is(0),
    eventSeq: is(0),
  });

const { document, desktop, projectEdit, kernel } = ADDITIVE_ROUTES;

const documentRoute = additiveRoute({
  ...document,
  decision: closedDecision(document),
  start: closedStart(document.providerStart),
  standIn: WEB_SEARCH,
});

const desktopRoute = additiveRoute({
  ...desktop,
  decision: closedDecision(desktop),
  start: closedStart(desktop.providerStart),
  standIn: WEB_SEARCH,
});

const projectEditRoute = additiveRoute({
  ...projectEdit,
  decision: record({
    decisionId: canonical(),
    operation: is(projectEdit.operation),
    opensPreview: bool,
    requiresSurface: bool,
    artifactKind: optional(nullable(code(64))),
    model: canonical(512),
  }),
  start: record({ phase: is('provider'), status: is('started') }),
  standIn: WEB_SEARCH,
});

const kernelRoute = additiveRoute({
  ...kernel,
  decision: record({
    decisionId: canonical(),
    operation: is(kernel.operation),
    opensPreview: is(false),
    requiresSurface: is(false),
    artifactKind: optional(is(null)),
    model: text(512),
  }),
  start: null,
  standIn: CHAT_ANSWER,
});

const ROUTES = new Map([documentRoute, desktopRoute, projectEditRoute, kernelRoute].map(row => [row.route, row]));

interface RouteRow extends AdditiveRoute {
  /** The payload of the decision, and of the provider start where the route has one of its own. */
  decision: Reader<object>;
  start: Reader<object> | null;
  /** The known route that the pinned checks are shown. */
  standIn: { route: string; operation: string };
}

function additiveRoute(row: RouteRow) {
  const { route, decision, start, providerStart, standIn } = row;

  /** Whether a payload is the decision of this run; a run is routed once. */
  const decides = (payload: JsonRecord, run: string) =>
    payload.route === route && payload.decisionId === `${run}:route` && decision(payload) !== undefined;

  const knownDecision = ({ decisionId, model }: JsonRecord) => ({
    decisionId,
    ...standIn,
    opensPreview: false,
    requiresSurface: false,
    artifactKind: null,
    model,
  });

  const readDecision = (event: unknown): RouteDecisionEvent | null => {
    if (!isRecord(event) || !isRecord(event.payload) || event.payload.route !== route) return null;
    const found = readEnvelope(event, ROUTE_DECISION_EVENT, { keys: 'exact' });
    return found && decides(found.payload, found.runId) ? found : null;
  };

  const readProviderStart = (event: unknown): ProgressStepEvent | null => {
    if (!start || !isRecord(event) || !isRecord(event.payload) || event.payload.stepId !== providerStart?.stepId) {
      return null;
    }
    const found = readEnvelope(event, PROGRESS_STEP_EVENT, { keys: 'exact' });
    return found && start(found.payload) ? found : null;
  };

  return {
    route,
    decides,
    knownDecision,
    readDecision,
    readProviderStart,
    /** The same fact of the known route, or null for any other event. */
    standInFor(event: unknown): DurableEnvelope | null {
      const decided = readDecision(event);
      if (decided) return { ...decided, payload: knownDecision(decided.payload) };
      const started = readProviderStart(event);
      if (!started) return null;
      const { order, eventSeq, ...fixed } = PINNED_WEB_SEARCH_START;
      const model = {
        modelProfileId: modelProfileId(started.payload.modelProfileId) ?? route,
        provider: provider(started.payload.provider) ?? 'vesk_core',
      };
      return { ...started, payload: { ...fixed, ...model, order, eventSeq } };
    },
  };
}

export const parseAssistantRunDocumentRouteDecisionEvent = documentRoute.readDecision;
export const parseAssistantRunDocumentProviderStartedEvent = documentRoute.readProviderStart;
export const assistantRunDocumentCanonicalStandIn = documentRoute.standInFor;

export const parseAssistantRunDesktopRouteDecisionEvent = desktopRoute.readDecision;
export const parseAssistantRunDesktopProviderStartedEvent = desktopRoute.readProviderStart;
export const assistantRunDesktopCanonicalStandIn = desktopRoute.standInFor;

export const parseAssistantRunProjectEditRouteDecisionEvent = projectEditRoute.readDecision;
export const parseAssistantRunProjectEditProviderStartedEvent = projectEditRoute.readProviderStart;
export const assistantRunProjectEditCanonicalStandIn = projectEditRoute.standInFor;

export const parseAssistantRunKernelRouteDecisionEvent = kernelRoute.readDecision;
export const assistantRunKernelCanonicalStandIn = kernelRoute.standInFor;

/** What the pinned checks are shown in place of a fact of any of these routes; null for every other event. */
export function additiveRouteCanonicalStandIn(event: unknown): DurableEnvelope | null {
  for (const row of ROUTES.values()) {
    const standIn = row.standInFor(event);
    if (standIn) return standIn;
  }
  return null;
}

/** A conversation names a decision of a newer route that is not the one of its run. */
export class AssistantDocumentRouteDecisionContractError extends SyntaxError {
  override readonly name = 'AssistantDocumentRouteDecisionContractError';

  constructor() {
    super('Assistant conversation route decision is invalid.');
  }
}

/** Decisions as Core sent them, by run id: those that were shown to the pinned contract in another form. */
export type WithheldRouteDecisions = ReadonlyMap<string, JsonRecord>;

const EXTRAS = { decider, routeRule, routeSource: is('capability_hint') };

/**
 * Takes out of a conversation's answer what its pinned shape refuses among the route decisions: the newer routes, which
 * appear as known ones, and the newer facts of every decision.
 */
export function withholdConversationDocumentRouteDecisions<Body>(body: Body): {
  body: Body;
  documentDecisionsByRunId: WithheldRouteDecisions;
} {
  const held = new Map<string, JsonRecord>();
  const decisions = isRecord(body) ? body.routeDecisions : undefined;
  if (!Array.isArray(decisions)) return { body, documentDecisionsByRunId: held };
  const additive = new Set<string>();
  const routeDecisions = decisions.map(entry => {
    if (!isRecord(entry)) return entry;
    const { rest } = withhold(entry, EXTRAS);
    const { runId: run, ...payload } = rest;
    const row = typeof payload.route === 'string' ? ROUTES.get(payload.route) : undefined;
    if (!row) {
      if (rest !== entry && typeof run === 'string' && !held.has(run)) held.set(run, entry);
      return rest;
    }
    if (runId(run) === undefined || additive.has(run as string) || !row.decides(payload, run as string)) {
      throw new AssistantDocumentRouteDecisionContractError();
    }
    additive.add(run as string);
    held.set(run as string, entry);
    return { runId: run, ...row.knownDecision(payload) };
  });
  const changed = routeDecisions.some((entry, at) => entry !== decisions[at]);
  return { body: changed ? { ...body, routeDecisions } : body, documentDecisionsByRunId: held };
}

/** Puts the decisions' own routes and newer facts back after the pinned reading. */
export function restoreConversationDocumentRouteDecisions<Decision extends { runId: string }>(
  decisions: readonly Decision[],
  documentDecisionsByRunId: WithheldRouteDecisions,
): Decision[] {
  return decisions.map(decision => {
    const sent = documentDecisionsByRunId.get(decision.runId);
    if (!sent) return { ...decision };
    const { route, operation, opensPreview, requiresSurface, artifactKind = null } = sent;
    return {
      ...decision,
      route,
      operation,
      opensPreview,
      requiresSurface,
      artifactKind,
      ...withhold(sent, EXTRAS).held,
    };
  });
}
