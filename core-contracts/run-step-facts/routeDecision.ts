/** What a newer Core adds to a route decision: who decided, and by which of its rules. */

/** Counts that the decider's state record may carry, with their upper bounds. */
export const ASSISTANT_ROUTE_STATE_COUNT_LIMITS = {
  localFolderRefs: 8,
  attachments: 32,
  attachmentTextChars: 10_000_000,
} as const;

export const ASSISTANT_RUN_PUBLIC_ROUTE_RULE_RULES = [
  'bound_project_generation',
  'bound_folder_file_ops',
  'followup_resume',
  'local_reference_routing',
  'single_file_mode',
] as const;
export const ASSISTANT_RUN_PUBLIC_ROUTE_RULE_OUTCOMES = [
  'override',
  'kept',
  'folder_required',
  'resume',
  'bind_required',
  'project_override',
  'document_override',
  'agent_task_override',
] as const;
export const ASSISTANT_RUN_PUBLIC_ROUTE_RULE_KEYS = ['outcome', 'reason', 'rule'] as const;

export type AssistantRunPublicRouteRuleName = (typeof ASSISTANT_RUN_PUBLIC_ROUTE_RULE_RULES)[number];
export type AssistantRunPublicRouteRuleOutcome = (typeof ASSISTANT_RUN_PUBLIC_ROUTE_RULE_OUTCOMES)[number];
type Reasons = readonly (string | null)[];

/** Kinds of a deliverable that is one file; with `_library` it stays in the artifact library. */
export const SINGLE_FILE_KINDS = ['web_page', 'poster', 'menu', 'document', 'slides', 'chart'] as const;
const singleFileReasons: Reasons = [...SINGLE_FILE_KINDS, ...SINGLE_FILE_KINDS.map(kind => `${kind}_library`)];

/** Where a reference to this computer's folders leads, and why. */
export const ASSISTANT_LOCAL_REFERENCE_ROUTE_OUTCOMES = {
  bind_required: ['folder_reference', 'folder_intent', 'reselect'],
  project_override: ['folder_reference'],
  document_override: ['attachment_analysis'],
  agent_task_override: ['attachment_over_budget'],
} as const satisfies Partial<Record<AssistantRunPublicRouteRuleOutcome, Reasons>>;

/** Rule, outcome, reasons; null stands for a rule that gives no reason. */
export const ASSISTANT_RUN_PUBLIC_ROUTE_RULE_TABLE: Readonly<
  Record<AssistantRunPublicRouteRuleName, Readonly<Partial<Record<AssistantRunPublicRouteRuleOutcome, Reasons>>>>
> = {
  bound_project_generation: {
    override: [null],
    kept: [
      'project_read_only',
      'chat_inline_requested',
      'composer_mode_artifact_create',
      'one_off_artifact',
      'standalone_reference',
      'project_edit_unavailable',
    ],
  },
  bound_folder_file_ops: { override: [null], folder_required: [null] },
  followup_resume: { resume: [null] },
  local_reference_routing: ASSISTANT_LOCAL_REFERENCE_ROUTE_OUTCOMES,
  single_file_mode: { kept: singleFileReasons, override: singleFileReasons },
};

/** The model and provider that a decision names when Core's rules made it alone. */
export const ASSISTANT_RUN_ROUTE_RULES_MODEL = 'core-route-rules';
export const ASSISTANT_RUN_ROUTE_RULES_PROVIDER = 'vesk_core';
/** Core keeps these with its own copy of a decision and never publishes them. */
export const ASSISTANT_RUN_ROUTE_DECISION_STORED_ONLY_KEYS = ['routeRulesFirst'] as const;

/** The keys of Core's device loop parity record, each optional; the values are passed on unread. */
export const AGENT_RUN_DEVICE_LOOP_PARITY_KEYS = [
  'evidenceStandardV2',
  'documentWorkingSet',
  'modelPolicySnapshot',
  'workingMemory',
  'browserWorkingMemory',
  'historyKeepChars',
  'contextWindowTokens',
] as const;
export type AgentRunDeviceLoopParityV1 = Partial<Record<(typeof AGENT_RUN_DEVICE_LOOP_PARITY_KEYS)[number], unknown>>;
