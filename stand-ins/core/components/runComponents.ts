/** What snapshots and pages of the history say of the components in a run's reply. */
import type { DurableEnvelope } from '../../../core-contracts/assistant-run/envelope.ts';
import { UI_COMPONENT_REJECTED_STEP_ID, UI_COMPONENT_STEP_ID } from '../../../core-contracts/ui-components/values.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';

const STATUSES = new Map<unknown, string>([
  [UI_COMPONENT_STEP_ID, 'rendered'],
  [UI_COMPONENT_REJECTED_STEP_ID, 'rejected'],
]);

export function runComponents(events: readonly DurableEnvelope[], states: readonly JsonRecord[] = []): JsonRecord {
  const uiComponents = events.flatMap(({ eventId, seq, payload }) => {
    const status = STATUSES.get(payload['stepId']);
    return status ? [{ ...payload, eventId, seq, status }] : [];
  });
  return uiComponents.length > 0 ? { uiComponents, uiComponentStates: states } : {};
}
