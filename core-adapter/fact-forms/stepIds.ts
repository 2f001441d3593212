/** Forms that several of the step facts share. */
import { STEP_FACT_IDS } from '../../core-contracts/run-step-facts/ids.ts';
import { like } from '../../shared/reading/values.ts';

export const agentTaskId = like(STEP_FACT_IDS.agentTask);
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

/** Makes a reader of a function that answers null for what it refuses. */
export const unlessNull =
  <T>(read: (value: unknown) => T | null) =>
  (value: unknown): T | undefined =>
    read(value) ?? undefined;
