/** What Core tells of a run in one sentence of its own. */

import { readAssistantRunModelStepBlockedPayload } from '../../../core-adapter/conversation-facts/context/assistantRunModelFacts.ts';
import { readAssistantRunModelDelegation } from '../../../core-adapter/conversation-facts/context/modelCallSteps.ts';
import {
  readAssistantRunBackgroundTaskControlPayload,
  readAssistantRunModelCallRetriedPayload,
} from '../../../core-adapter/conversation-facts/progress/assistantRunProgressReceipts.ts';
import {
  type AssistantRunIncident,
  readAssistantRunIncident,
} from '../../../core-adapter/conversation-facts/progress/incidents.ts';
import {
  readAssistantRunModelSubstitutedPayload,
  readAssistantRunProgressStalledPayload,
  readAssistantRunRecoveryLinkedPayload,
} from '../../../core-adapter/conversation-facts/progress/progressFacts.ts';
import { readAssistantRunDesktopStepRefused } from '../../../core-adapter/conversation-facts/progress/runObservations.ts';
import { assistantRunTimelineDisplayTier } from '../../../core-adapter/conversation-facts/timeline/displayTier.ts';
import type { RunTimelineStatus } from '../../../core-adapter/conversation-facts/timeline/runTimeline.ts';
import type { AssistantRunEvent } from '../../../core-adapter/fact-forms/observation.ts';
import { readAssistantRunBrowserPlanePayload } from '../../../core-adapter/run-step-facts/browser/browserPlane.ts';
import {
  assistantRunPublicRouteRuleText,
  ROUTE_DECISION_EVENT,
  readAssistantRunPublicRouteRule,
} from '../../../core-adapter/run-step-facts/routeDecisionExtras.ts';
import { own } from '../../../shared/reading/read.ts';
import { type Speech, textDetail, type WorkEntry, workEntry } from '../state/lines.ts';

type Events = readonly AssistantRunEvent[];

const NOTES = [
  readAssistantRunModelSubstitutedPayload,
  readAssistantRunModelStepBlockedPayload,
  readAssistantRunModelCallRetriedPayload,
  readAssistantRunProgressStalledPayload,
  readAssistantRunRecoveryLinkedPayload,
  readAssistantRunBackgroundTaskControlPayload,
];

function noteOf({ type, payload }: AssistantRunEvent, { t, language }: Speech): string | null {
  const delegated = readAssistantRunModelDelegation(payload);
  // Without who offers it.
  const model = delegated?.model.replace(/^.*\//, '');
  if (model) return (delegated?.kind === 'image' ? t.madeBy : t.answeredBy)(model);
  if (type === ROUTE_DECISION_EVENT) {
    return assistantRunPublicRouteRuleText(readAssistantRunPublicRouteRule(own(payload, 'routeRule')), language);
  }
  const told =
    readAssistantRunBrowserPlanePayload(payload)?.detail ?? readAssistantRunDesktopStepRefused(payload)?.line;
  if (told) return told[language];
  for (const read of NOTES) {
    const fact = read(payload);
    if (fact) return fact.localizedDetail?.[language] ?? null;
  }
  return null;
}

const INCIDENTS: Readonly<Record<AssistantRunIncident['state'], RunTimelineStatus>> = {
  open: 'waiting',
  recovered: 'done',
  resolved: 'done',
  failed: 'failed',
};

/** Each trouble where it began, as it stands now. */
function incidentEntries(events: Events, { language }: Speech): WorkEntry[] {
  const incidents = new Map<string, { seq: number; incident: AssistantRunIncident }>();
  for (const { seq, payload } of events) {
    const incident = readAssistantRunIncident(payload);
    if (!incident) continue;
    const { incidentId } = incident;
    incidents.set(incidentId, { seq: incidents.get(incidentId)?.seq ?? seq, incident });
  }
  return [...incidents.values()].flatMap(({ seq, incident }) => {
    const { incidentId, state, localizedTitle, localizedDetail } = incident;
    const title = (localizedTitle ?? localizedDetail)?.[language];
    if (!title) return [];
    const details = localizedTitle ? textDetail(localizedDetail?.[language]) : [];
    const view = { type: 'line', icon: 'note', title, details } as const;
    return [workEntry({ key: incidentId, kind: 'reflection', status: INCIDENTS[state], seq, view })];
  });
}

/** Without the steps for which the line of an incident stands. */
export function withoutAggregated(events: Events): Events {
  if (!events.some(({ payload }) => readAssistantRunIncident(payload))) return events;
  return events.filter(
    event =>
      assistantRunTimelineDisplayTier(event) === 'detail' ||
      assistantRunTimelineDisplayTier(event, { incidents: true }) === 'timeline',
  );
}

export function noteEntries(events: Events, speech: Speech): WorkEntry[] {
  let last: string | null = null;
  const notes = withoutAggregated(events).flatMap(event => {
    const title = noteOf(event, speech);
    // What holds as before is no news.
    if (!title || title === last) return [];
    last = title;
    const isElsewhere = readAssistantRunBrowserPlanePayload(event.payload)?.plane === 'cloud';
    const details = isElsewhere ? [{ type: 'browserElsewhere' as const }] : [];
    const view = { type: 'line', icon: 'note', title, details } as const;
    return [workEntry({ key: event.eventId, kind: 'reflection', status: 'done', seq: event.seq, view })];
  });
  return [...notes, ...incidentEntries(events, speech)];
}
