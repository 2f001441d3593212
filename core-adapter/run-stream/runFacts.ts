/** The readers of a run's facts for whoever holds a run state and wants them in one place. */
export * from '../artifact-workspace/assistantArtifactProjectPlacement.ts';
export * from '../conversation-facts/assistantRunMessageAttachments.ts';
export * from '../conversation-facts/assistantRunMessageOrigin.ts';
export * from '../run-step-facts/agentTaskFacts.ts';
export * from '../run-step-facts/agentTaskStepReaders.ts';
export * from '../run-step-facts/agentTaskView.ts';
export * from '../run-step-facts/desktopRouteFacts.ts';
export * from '../run-step-facts/documentRouteFacts.ts';
export * from '../run-step-facts/projectUpdateFacts.ts';
export * from '../run-step-facts/researchFacts.ts';
export * from '../run-step-facts/routeDecisionExtras.ts';
export * from '../run-step-facts/surfaceEditFacts.ts';
export * from '../run-step-facts/toolStepFacts.ts';
