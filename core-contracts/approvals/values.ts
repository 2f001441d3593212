/** Values are assumed where nothing else is said. */

export const APPROVAL_REVIEW_TYPE = 'vesk_core.approval_review.v1';
/** A plan of the Command Bus, a step of a device task, a tool call of an agent's task, a message to another chat. */
export const APPROVAL_REVIEW_KINDS = ['command_plan', 'device_task', 'agent_tool_call', 'cross_chat'] as const;
export const APPROVAL_REVIEW_RECOVERABLE = ['no_side_effect', 'recoverable', 'not_recoverable', 'unknown'] as const; // agreed

/** A longer text makes the review unreadable: nobody approves what was cut. */
export const APPROVAL_REVIEW_LIMITS = { fieldChars: 8000, aiNoteChars: 8000 } as const;
export const APPROVAL_REVIEW_FIELD_BOUNDS = {
  id: 512,
  action: 200,
  executionMode: 200,
  policyVersion: 512,
} as const;

/** What the policy version of a review ends with, when its card already was the confirmation. */
export const CARD_ONLY_POLICY = '|card_only';
export const HIGH_RISK_POLICY = '|risk:high'; // agreed
export const RUN_COMMAND_ACTION = 'desktop.run_command'; // agreed

/** With status 403: a high-risk approval needs the signature of the device on which it was given. */
export const APPROVAL_NATIVE_REVIEW_REQUIRED_CODE = 'approval_native_review_required'; // agreed
