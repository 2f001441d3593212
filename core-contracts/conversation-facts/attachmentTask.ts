/**
 * What a run says of the models that it chose, and of how it read and checked attached documents.
 * Values are assumed where nothing else is said.
 */
import { VESKBRELL_EFFORT_TIERS } from '../account/effortTiers.ts';
import { VESKBRELL_MODEL_POLICY_MODES } from '../account/modelValues.ts';

export const ASSISTANT_RUN_MODEL_EFFORT_TIERS = VESKBRELL_EFFORT_TIERS; // agreed
/** With `core_auto` Core chooses, and the snapshot names no model. */
export const ASSISTANT_RUN_MODEL_SNAPSHOT_SOURCES = [
  'core_auto',
  'user',
  'message',
  'conversation',
  'project',
  'account',
  'inherited',
  'default',
] as const;
export const ASSISTANT_RUN_MODEL_POLICY_MODES = VESKBRELL_MODEL_POLICY_MODES; // agreed
export const ASSISTANT_RUN_AUXILIARY_KINDS = [
  'title',
  'route',
  'summary',
  'compaction',
  'memory',
  'embedding',
  'rerank',
  'vision',
  'ocr',
  'transcription',
  'speech',
  'image',
  'video',
  'search',
  'safety',
] as const;
export const ASSISTANT_RUN_MODEL_CAPABILITY_STATES = [
  'verified',
  'declared',
  'supported',
  'limited',
  'unsupported',
  'unknown',
] as const;
/** Why no other model took the step over; `not_allowed` where the model is fixed. */
export const ASSISTANT_RUN_MODEL_STEP_BLOCKED_SUBSTITUTION = [
  'not_allowed',
  'no_candidate',
  'none_capable',
  'price_limit',
  'data_policy',
  'unavailable',
  'failed',
] as const;

/** What a call of a model is for. The answer is the chat's own; the others are steps of the agent. */
export const ASSISTANT_RUN_MODEL_CALL_ROLES = ['answer', 'plan', 'execute', 'reflect', 'verify', 'summarize'] as const;
export type AssistantRunModelCallRole = (typeof ASSISTANT_RUN_MODEL_CALL_ROLES)[number];

export const ASSISTANT_RUN_DOCUMENT_SOURCE_KINDS = [
  'pdf',
  'docx',
  'xlsx',
  'pptx',
  'iwork',
  'odf',
  'csv',
  'text',
  'markdown',
  'html',
  'code',
  'epub',
  'email',
  'image',
  'audio',
  'video',
  'archive',
  'other',
] as const;
export const ASSISTANT_RUN_DOCUMENT_PARSED_ON = ['device', 'core', 'cloud_parser'] as const;
export const ASSISTANT_RUN_DOCUMENT_RETENTION = [
  'retained',
  'until_run_end',
  'until_conversation_end',
  'deleted',
  'not_retained',
  'device_only',
] as const;
export const ASSISTANT_RUN_DOCUMENT_CHART_CHECKS = [
  'not_needed',
  'pending',
  'partial',
  'checked',
  'failed',
  'unavailable',
] as const;
export const ASSISTANT_RUN_DOCUMENT_AVAILABILITY = [
  'available',
  'partial',
  'device_offline',
  'expired',
  'deleted',
  'unavailable',
] as const;
export const ASSISTANT_RUN_REQUEST_INCLUDED_MODES = [
  'full',
  'selected',
  'excerpts',
  'overview',
  'references',
  'none',
] as const;
export const ASSISTANT_RUN_EVIDENCE_TASK_KINDS = [
  'question',
  'lookup',
  'summary',
  'comparison',
  'extraction',
  'calculation',
  'translation',
  'review',
  'writing',
  'other',
] as const;
export const ASSISTANT_RUN_EVIDENCE_VERDICTS = [
  'verified',
  'partial',
  'unverified',
  'invalid',
  'failed',
  'not_applicable',
] as const;

/** Names the rule under which a model stood in for another. */
export const MODEL_POLICY_REF = /^[A-Za-z0-9_.:/@-]{1,512}$/;
/** Names a place in a source on which an answer relies. */
export const EVIDENCE_ID = /^[A-Za-z0-9_.:/#@-]{1,512}$/;
/** An attachment, or another source that Core keeps. */
export const DOCUMENT_SOURCE_ID = /^[A-Za-z0-9_.:-]{1,512}$/;
export const DOCUMENT_VERSION = /^[A-Za-z0-9_.:-]{1,200}$/;

const STEP_KEYS = ['stepId', 'phase', 'status', 'taskId'] as const; // agreed
// assumed: the keys of each fact that a run's state keeps.
export const ASSISTANT_RUN_MODEL_SNAPSHOT_KEYS = [...STEP_KEYS, 'snapshot', 'localizedDetail'] as const; // agreed
export const ASSISTANT_RUN_STEP_MODEL_USED_KEYS = [
  ...STEP_KEYS,
  'stepKey',
  'role',
  'stepAttempt',
  'requested',
  'used',
  'usedProvider',
  'effortApplied',
  'substituted',
  'policyRef',
  'capability',
] as const; // agreed
export const ASSISTANT_RUN_MODEL_STEP_BLOCKED_KEYS = [
  ...STEP_KEYS,
  'stepKey',
  'purpose',
  'model',
  'mode',
  'substitution',
  'reasonCode',
  'required',
  'actual',
  'localizedDetail',
] as const; // agreed
export const ASSISTANT_RUN_DOCUMENT_PARSED_KEYS = [...STEP_KEYS, 'sources'] as const; // agreed
export const ASSISTANT_RUN_REQUEST_INCLUDED_SOURCES_KEYS = [
  ...STEP_KEYS,
  'stepKey',
  'stepAttempt',
  'mode',
  'blocks',
  'omitted',
  'priority',
  'evidenceIds',
  'evidenceIdsTotal',
  'sourceTextIncluded',
  'contentStaysLocal',
] as const; // agreed
export const ASSISTANT_RUN_CONCLUSION_VERIFIED_KEYS = [
  ...STEP_KEYS,
  'stage',
  'taskKind',
  'verdict',
  'counts',
  'codes',
  'failedEvidence',
  'subgoals',
  'localizedDetail',
] as const; // agreed
