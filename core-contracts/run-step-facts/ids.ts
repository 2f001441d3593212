import { hexId, ID_FORMS } from '../ids.ts';

/** The forms of the ids that a run's steps name. */
export const STEP_FACT_IDS = {
  toolCall: hexId('agent_tool_call'),
  agentTask: hexId('agent_run'),
  browserTask: hexId('browser_task'),
  checkpoint: hexId('workspace_checkpoint'),
  command: hexId('command'),
  commandPlan: hexId('command_plan'),
  deviceAttachment: hexId('device_attachment'),
  deviceConfirmation: /^device_confirmation_[A-Za-z0-9_-]{1,180}$/,
  deviceNode: hexId('device_node'),
  deviceTask: ID_FORMS.taskId, // assumed
  documentRepresentation: hexId('docrep'),
  runnerApproval: hexId('runner_approval'),
  runnerProcess: hexId('runner_process'),
} as const;
