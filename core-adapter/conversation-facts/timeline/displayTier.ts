import { PROGRESS_STEP_EVENT } from '../../../core-contracts/assistant-run/envelope.ts';
import { ASSISTANT_RUN_INCIDENT_STEP_ID } from '../../../core-contracts/conversation-facts/stepIds.ts';
import {
  AGGREGATED_STEP_IDS,
  DETAIL_STEP_IDS,
  TIMELINE_TYPES,
} from '../../../core-contracts/run-step-facts/displayTier.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import { typeOf } from '../../fact-forms/forms.ts';

export type RunTimelineDisplayTier = 'timeline' | 'detail';

const timelineTypes: ReadonlySet<string> = new Set(TIMELINE_TYPES);
const detailSteps: ReadonlySet<string> = new Set(DETAIL_STEP_IDS);
const aggregatedSteps: ReadonlySet<string> = new Set(AGGREGATED_STEP_IDS);
const PROVIDER_START = /^provider\.[a-z_]+\.started$/;

function isShown(stepId: string, status: unknown, incidents: boolean): boolean {
  if (stepId === ASSISTANT_RUN_INCIDENT_STEP_ID) return true;
  if (detailSteps.has(stepId) || PROVIDER_START.test(stepId) || stepId.startsWith('context.')) return false;
  if (aggregatedSteps.has(stepId)) return !incidents;
  return !stepId.startsWith('tool.') || status !== 'started';
}

/** Whether a fact of a run belongs to what everybody reads, or to the details. */
export function assistantRunTimelineDisplayTier(
  event: unknown,
  /** Whether the timeline shows rows of incidents. */
  { incidents }: { incidents?: boolean } = {},
): RunTimelineDisplayTier {
  const type = isRecord(event) ? typeOf(event) : null;
  if (!isRecord(event) || type !== PROGRESS_STEP_EVENT) return timelineTypes.has(type ?? '') ? 'timeline' : 'detail';
  const payload = isRecord(event.payload) ? event.payload : {};
  const stepId = own(payload, 'stepId');
  const shown = typeof stepId === 'string' && stepId !== '' && isShown(stepId, payload.status, incidents === true);
  return shown ? 'timeline' : 'detail';
}
