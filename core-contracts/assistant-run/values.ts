/** What Core says of a run, in the order in which a run passes through it; the last four end it. */
export const ASSISTANT_RUN_STATUSES = [
  'queued',
  'route_deciding',
  'routed',
  'executing',
  'succeeded',
  'failed',
  'cancelled',
  'timed_out',
] as const;
export type AssistantRunStatus = (typeof ASSISTANT_RUN_STATUSES)[number];

/** The events that end a run, and the status that each leaves it in. */
export const ASSISTANT_RUN_TERMINAL_EVENTS = {
  run_succeeded: 'succeeded',
  run_failed: 'failed',
  run_cancelled: 'cancelled',
  run_timed_out: 'timed_out',
} as const satisfies Record<string, AssistantRunStatus>;
export type AssistantRunTerminalEventType = keyof typeof ASSISTANT_RUN_TERMINAL_EVENTS;

/** How many events an answer holds at most, and how many it may name as left out. */
export const ASSISTANT_RUN_EVENTS_PAGE_SIZE = 1_000;
