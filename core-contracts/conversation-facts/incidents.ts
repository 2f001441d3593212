/**
 * Repeated trouble with one step of a run, told as one fact.
 * All values here are assumed.
 */

export const ASSISTANT_RUN_INCIDENT_ID = /^[A-Za-z0-9_.:-]{1,200}$/;
export const ASSISTANT_RUN_INCIDENT_STATES = ['open', 'recovered', 'resolved', 'failed'] as const;
export const ASSISTANT_RUN_INCIDENT_KINDS = ['step_failed', 'stalled', 'reflected'] as const;
export const ASSISTANT_RUN_INCIDENT_LIMITS = { count: 100_000, title: 200, detail: 400 } as const;
