/** The event of a step, for tests. */
export const stepEvent = (payload: object, more: object = {}) => ({
  eventId: 'e',
  seq: 1,
  conversationId: 'c',
  runId: 'r',
  messageId: 'm',
  type: 'run_progress_step',
  createdAt: '2026-01-01T00:00:00Z',
  payload,
  ...more,
});
