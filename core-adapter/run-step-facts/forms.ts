/** Forms that several of the step facts share. */
import { STEP_FACT_IDS } from '../../core-contracts/run-step-facts/ids.ts';
import { type Reader, record } from '../../shared/reading/read.ts';
import { canonical, like } from '../../shared/reading/values.ts';

export const browserTaskId = like(STEP_FACT_IDS.browserTask);
export const checkpointId = like(STEP_FACT_IDS.checkpoint);
export const commandId = like(STEP_FACT_IDS.command);
export const commandPlanId = like(STEP_FACT_IDS.commandPlan);
export const deviceAttachmentId = like(STEP_FACT_IDS.deviceAttachment);
export const deviceConfirmationId = like(STEP_FACT_IDS.deviceConfirmation);
export const deviceNodeId = like(STEP_FACT_IDS.deviceNode);
export const deviceTaskId = like(STEP_FACT_IDS.deviceTask);
export const documentRepresentationId = like(STEP_FACT_IDS.documentRepresentation);
export const runnerApprovalId = like(STEP_FACT_IDS.runnerApproval);
export const runnerProcessId = like(STEP_FACT_IDS.runnerProcess);
export const toolCallId = like(STEP_FACT_IDS.toolCall);

/** Words of the program itself in both of its languages. */
export interface LocalizedPair {
  readonly zh: string;
  readonly en: string;
}

/** Core's words in both languages. */
export const bilingual = (max: number): Reader<LocalizedPair> => record({ zh: canonical(max), en: canonical(max) });
