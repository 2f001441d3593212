/**
 * What Core streams while it edits a selected part of a page that is being previewed.
 * `ASSISTANT_SURFACE_EDIT_SCOPE_REASONS_V1`, `ASSISTANT_SURFACE_EDIT_MERGE_REASONS_V1` and
 * `ASSISTANT_SURFACE_EDIT_FAILURE_CODES_V1` are assumed.
 */

export const ASSISTANT_RUN_SURFACE_EDIT_SCOPE_STEP_ID = 'artifact.edit.scope';
export const ASSISTANT_RUN_SURFACE_EDIT_FRAGMENT_STEP_ID = 'artifact.edit.fragment';
export const ASSISTANT_RUN_SURFACE_EDIT_PROGRESS_STEP_ID = 'artifact.edit.progress';
export const ASSISTANT_SURFACE_EDIT_STEP_IDS = [
  ASSISTANT_RUN_SURFACE_EDIT_SCOPE_STEP_ID,
  ASSISTANT_RUN_SURFACE_EDIT_FRAGMENT_STEP_ID,
  ASSISTANT_RUN_SURFACE_EDIT_PROGRESS_STEP_ID,
] as const;
export const ASSISTANT_RUN_SURFACE_EDIT_STEP_IDS = ASSISTANT_SURFACE_EDIT_STEP_IDS;
export type AssistantRunSurfaceEditStepId = (typeof ASSISTANT_SURFACE_EDIT_STEP_IDS)[number];

export const ASSISTANT_SURFACE_EDIT_V1_LIMITS = Object.freeze({
  /** One increment. */
  deltaChars: 16_384,
  /** The whole element. */
  fragmentChars: 262_144,
  /** The elements that a region covers. */
  regionHits: 12,
  deltasPerAttempt: 10_000, // assumed
});

export const ASSISTANT_SURFACE_EDIT_SCOPES_V1 = ['fragment', 'document'] as const;
export const ASSISTANT_SURFACE_EDIT_DECIDED_BY_V1 = ['rule', 'model', 'fallback'] as const;
export const ASSISTANT_SURFACE_EDIT_SCOPE_REASONS_V1 = [
  'element_selected',
  'region_selected',
  /** The region lies in no smaller element than the page, or is too large. */
  'region_root',
  'element_root',
  'element_too_large',
  'selector_unresolved',
  'shared_styles',
  'shared_script',
  'whole_page_requested',
  'model_decision',
  'merge_failed',
] as const;
export const ASSISTANT_SURFACE_EDIT_FRAGMENT_STATUSES_V1 = ['in_progress', 'completed', 'failed'] as const;
export const ASSISTANT_SURFACE_EDIT_MERGE_REASONS_V1 = [
  'selector_unresolved',
  'fragment_invalid',
  'fragment_empty',
  'fragment_too_large',
  'element_changed',
  'document_changed',
  'unsafe_content',
] as const;
export const ASSISTANT_SURFACE_EDIT_FAILURE_CODES_V1 = [
  'surface_edit_merge_failed',
  'surface_edit_generation_failed',
  'surface_edit_timed_out',
  'surface_edit_cancelled',
] as const;
