/** The ids of the steps with which a run says where it stands and what it relied on. */

export const ASSISTANT_RUN_PROGRESS_STALLED_STEP_ID = 'run.progress.stalled';
export const ASSISTANT_RUN_RECOVERY_LINKED_STEP_ID = 'run.recovery.linked';
export const ASSISTANT_RUN_WAITING_USER_STEP_ID = 'run.waiting_user';
export const ASSISTANT_RUN_WAITING_USER_CLEARED_STEP_ID = 'run.waiting_user.cleared';

// These ten are assumed.
export const ASSISTANT_RUN_CLOUD_PARSE_CONSENT_REQUIRED_STEP_ID = 'attachment.cloud_parse_consent.required';
export const ASSISTANT_RUN_MODEL_SUBSTITUTED_STEP_ID = 'run.model.substituted';
export const ASSISTANT_RUN_MODEL_CALL_RETRIED_STEP_ID = 'model.call.retried';
export const ASSISTANT_RUN_BACKGROUND_TASK_CONTROL_STEP_ID = 'background_task.control';
export const ASSISTANT_RUN_MODEL_SNAPSHOT_STEP_ID = 'run.model.snapshot';
export const ASSISTANT_RUN_STEP_MODEL_USED_STEP_ID = 'step.model.used';
export const ASSISTANT_RUN_MODEL_STEP_BLOCKED_STEP_ID = 'run.model.step_blocked';
export const ASSISTANT_RUN_DOCUMENT_PARSED_STEP_ID = 'document.parsed';
export const ASSISTANT_RUN_REQUEST_INCLUDED_SOURCES_STEP_ID = 'request.included_sources';
export const ASSISTANT_RUN_CONCLUSION_VERIFIED_STEP_ID = 'conclusion.verified';

export const ASSISTANT_RUN_MODEL_CALL_STEP_ID = 'model.call';
export const ASSISTANT_RUN_MODEL_ROUTED_STEP_ID = 'model.routed';
export const ASSISTANT_RUN_IMAGE_DELEGATED_STEP_ID = 'run.image.delegated';
export const ASSISTANT_RUN_AGENT_VERIFICATION_STEP_ID = 'agent.task.verification';
export const ASSISTANT_RUN_DESKTOP_STEP_REFUSED_STEP_ID = 'desktop.step.refused';
export const ASSISTANT_RUN_TERMINAL_COST_STEP_ID = 'billing.terminal_cost';
export const ASSISTANT_RUN_SCREENSHOT_STEP_ID = 'tool.screenshot';
export const ASSISTANT_RUN_WEB_SEARCH_STEP_ID = 'tool.web.search';
export const ASSISTANT_RUN_ATTACHMENT_READ_STEP_ID = 'tool.document.attachment_read';

export const ASSISTANT_RUN_INCIDENT_STEP_ID = 'run.incident';
export const CONTENT_PROVENANCE_STEP_ID = 'content.provenance';
export const ASSISTANT_RUN_CONTEXT_ASSEMBLED_STEP_ID = 'context.assembled';
export const ASSISTANT_RUN_CONTEXT_COMPACTED_STEP_ID = 'context.compacted';
export const ASSISTANT_RUN_CONTEXT_GROUNDING_STEP_ID = 'context.grounding';
export const ASSISTANT_RUN_CONTEXT_SKILLS_STEP_ID = 'context.skills';
export const ASSISTANT_RUN_MEMORY_PROPOSAL_STEP_ID = 'memory.proposal';
