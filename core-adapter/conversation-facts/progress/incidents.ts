/** Repeated trouble with one step of a run: its failures, stalls and reflections in one fact. */
import {
  ASSISTANT_RUN_INCIDENT_ID,
  ASSISTANT_RUN_INCIDENT_KINDS,
  ASSISTANT_RUN_INCIDENT_LIMITS,
  ASSISTANT_RUN_INCIDENT_STATES,
} from '../../../core-contracts/conversation-facts/incidents.ts';
import { ASSISTANT_RUN_INCIDENT_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import { either, orNull, type Read, record, where } from '../../../shared/reading/read.ts';
import { int, like, oneOf, text, time } from '../../../shared/reading/values.ts';
import { bilingual, eventId, ofStep, stepKey, tolerant } from '../../fact-forms/forms.ts';
import { observation } from '../../fact-forms/observation.ts';

const limits = ASSISTANT_RUN_INCIDENT_LIMITS;
const times = int(0, limits.count);

const incident = ofStep(
  ASSISTANT_RUN_INCIDENT_STEP_ID,
  record({
    incidentId: like(ASSISTANT_RUN_INCIDENT_ID),
    stepKey,
    state: oneOf(ASSISTANT_RUN_INCIDENT_STATES),
    latest: oneOf(ASSISTANT_RUN_INCIDENT_KINDS),
    count: int(1, limits.count),
    counts: record({ stepFailed: times, stalled: times, reflected: times }),
    /** The newest fact that is counted here. */
    sourceEventId: eventId,
    localizedTitle: orNull(bilingual(limits.title)),
    localizedDetail: orNull(bilingual(limits.detail)),
  }),
);
export type AssistantRunIncident = Read<typeof incident>;
export const readAssistantRunIncident = tolerant(incident);

/** A date, or a date with a time. Core writes an incident's also without an offset. */
const dateOrTime = either(
  time,
  where(text(), value => time(`${value}Z`) !== undefined || time(`${value}T00:00Z`) !== undefined),
);
export const parseAssistantRunIncidentEvent = observation({
  stepIds: [ASSISTANT_RUN_INCIDENT_STEP_ID],
  time: dateOrTime,
  payload: incident,
  result: 'same',
});
