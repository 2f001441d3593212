/** Core's durable run event: what every event carries around its payload, in this order. */
export const ENVELOPE_KEYS = [
  'eventId',
  'seq',
  'conversationId',
  'runId',
  'messageId',
  'type',
  'createdAt',
  'payload',
] as const;

export interface DurableEnvelope<Type extends string = string, Payload = Record<string, unknown>> {
  eventId: string;
  /** Rises by one with each event of a run, from 1. */
  seq: number;
  conversationId: string;
  runId: string;
  messageId: string;
  type: Type;
  createdAt: string;
  payload: Payload;
}

export const PROGRESS_STEP_EVENT = 'run_progress_step';
/** A run reports most of what it does as steps, told apart by the payload's `stepId`. */
export type ProgressStepEvent<Payload = Record<string, unknown>> = DurableEnvelope<typeof PROGRESS_STEP_EVENT, Payload>;
