/**
 * Lets a run go on with the facts of a newer Core: what the pinned contract cannot read is claimed by readers of this
 * device or keeps its place as a neutral event, and what it can read does not lose the keys that were added.
 */
import { ASSISTANT_RUN_EVENTS_PAGE_SIZE } from '../../../core-contracts/assistant-run/values.ts';
import { exact, isRecord, list, type Reader, where } from '../../../shared/reading/read.ts';
import { int, like } from '../../../shared/reading/values.ts';
import { reportIgnoredFact } from '../../fact-forms/assistantRunDiagnostics.ts';
import { withoutUnknownEnvelopeKeys } from '../../fact-forms/assistantRunEnvelope.ts';
import { AssistantRunStateConflictError } from '../../fact-forms/assistantRunErrors.ts';
import { hasCurrentBrandText, withLegacyBrandText } from '../../fact-forms/brandText.ts';
import type { AssistantRunEvent } from '../../fact-forms/observation.ts';
import { dropInvalidResearchBrowserTaskIds } from '../../run-step-facts/researchFacts.ts';
import { dropInvalidRouteDecisionDecider } from '../../run-step-facts/routeDecisionExtras.ts';
import { toleratedAssistantRunEvent } from './assistantRunTolerance.ts';
import { readLocalFact } from './eventReaders.ts';
import { hasPinnedAdditions, withholdPinnedAdditions } from './pinnedAdditions.ts';
import { runWithCursor } from './runCursor.ts';
import { withRun } from './runSnapshots.ts';
import type { AssistantRunState } from './runState.ts';

export { withholdRouteDecisionAdditiveKeys } from './pinnedAdditions.ts';

/** The event as the first reader that claims it keeps it; null when the pinned contract has to read it. */
export const parseLocalProgressStep = (input: unknown): AssistantRunEvent | null =>
  readLocalFact(input) ?? toleratedAssistantRunEvent(input);

/** The event without optional facts that would cost it the whole reading. */
export function withoutInvalidOptionalFacts<Event>(input: Event): Event {
  const decision = dropInvalidRouteDecisionDecider(input);
  if (decision.dropped) reportIgnoredFact(input, 'invalid_route_decider');
  const research = dropInvalidResearchBrowserTaskIds(decision.event);
  if (research.dropped > 0) reportIgnoredFact(input, 'invalid_research_browser_task_id');
  return research.event;
}

/** The event as the pinned contract knows it, for checks only. */
export const pinnedCanonicalEvent = (input: unknown): unknown =>
  withholdPinnedAdditions(withLegacyBrandText(input), false).event;

/** Whether an answer has an event that the pinned shape of the whole answer would refuse or cut. */
export const containsHeartbeat = (body: unknown): boolean =>
  isRecord(body) &&
  Array.isArray(body.events) &&
  body.events.some(
    event =>
      hasPinnedAdditions(event) ||
      hasCurrentBrandText(event) ||
      parseLocalProgressStep(withoutUnknownEnvelopeKeys(event)) !== null,
  );

const skippedEvents = where(
  // Core's contract names the reasons; one that is new here must not cost the page.
  list(exact({ seq: int(1), reason: like(/^[a-z][a-z0-9_]{0,63}$/) }), ASSISTANT_RUN_EVENTS_PAGE_SIZE, 1),
  entries => new Set(entries.map(({ seq }) => seq)).size === entries.length,
);

/** Takes off a page the names of those events that Core left out of it. */
export function withholdSkippedEvents(body: unknown): { body: unknown; skipped: ReadonlySet<number> } {
  if (!isRecord(body) || !Object.hasOwn(body, 'skippedEvents')) return { body, skipped: new Set() };
  const { skippedEvents: named, ...rest } = body;
  const entries = skippedEvents(named);
  // The cursor cannot move safely over a list that does not read.
  if (!entries) throw new AssistantRunStateConflictError('Assistant event page skippedEvents is invalid.');
  return { body: rest, skipped: new Set(entries.map(({ seq }) => seq)) };
}

/** Moves the run's cursor over an event that Core left out; adjacent ones have to come in ascending order. */
export function advanceOverSkippedSeq(state: AssistantRunState, runId: string, seq: number): AssistantRunState {
  const run = state.runs.get(runId);
  if (run?.lastContiguousSeq !== seq - 1) return state;
  return withRun(state, runWithCursor(run, seq));
}

/** The shape of an answer without the rules about its page, for readings that take its events one by one. */
export function envelopeSchema<T>(schema: Reader<T>): Reader<T> {
  const { plain } = schema as { plain?: Reader<T> };
  if (!plain) throw new AssistantRunStateConflictError('Assistant response contract has no envelope schema.');
  return plain;
}

const MAX_DESCRIBED = 5;

/** What does not fit a pinned shape, by codes and places and never by values; null for any other failure. */
export function contractParseFailureMessage(error: unknown): string | null {
  if (!isRecord(error) || error.name !== 'ShapeError' || !Array.isArray(error.issues)) return null;
  const described = error.issues.slice(0, MAX_DESCRIBED).map((issue: unknown) => {
    const { code, path } = isRecord(issue) ? issue : {};
    const parts = (Array.isArray(path) ? path : []).map(part =>
      typeof part === 'string' || typeof part === 'number' ? String(part) : '?',
    );
    return `${typeof code === 'string' ? code : 'issue'}${parts.length > 0 ? ` at ${parts.join('.')}` : ''}`;
  });
  if (error.issues.length > MAX_DESCRIBED) described.push('…');
  return `Assistant run contract parse failed (${described.join('; ')})`;
}

/** Runs a fold whose answer Core has already acted on: a contradiction is told and nothing is folded. */
export function tolerateAssistantRunReplayConflict<T>(apply: () => T, onConflict: (text: string) => void): T | null {
  try {
    return apply();
  } catch (error) {
    const text = error instanceof AssistantRunStateConflictError ? error.message : contractParseFailureMessage(error);
    if (text === null) throw error;
    try {
      onConflict(text);
    } catch {
      // The stop goes on whether or not the warning could be written.
    }
    return null;
  }
}
