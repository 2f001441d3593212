/**
 * What Core says while it waits for a model.
 * All values here but `ASSISTANT_RUN_PROVIDER_HEARTBEAT_STEP_ID` are assumed.
 */

export const ASSISTANT_RUN_PROVIDER_HEARTBEAT_STEP_ID = 'provider.generation.heartbeat';
/** What the model is at. */
export const ASSISTANT_RUN_HEARTBEAT_ACTIVITIES = [
  'provider_connecting',
  'provider_waiting',
  'provider_reasoning',
  'provider_generating',
  'provider_idle',
] as const;
export const ASSISTANT_RUN_HEARTBEAT_STREAM_PHASES = [
  'connecting',
  'waiting',
  'reasoning',
  'content',
  'tool_call',
  'idle',
] as const;
