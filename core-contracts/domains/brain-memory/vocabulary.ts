/**
 * The words of the assistant's long-term memory. Every list has a fallback of its own.
 * The words of `normalizeRetrievalStrategy`, `normalizeBrainMemoryLinkDirection` and
 * `normalizeBrainMemoryVectorProbeStatus` are assumed.
 */
import { fold, vocabulary } from '../../../shared/reading/loose.ts';
import { or } from '../../../shared/reading/read.ts';

export const normalizeBrainMemoryKind = or(
  vocabulary({
    page: 'note memory',
    compiled_truth: 'compiled truth',
    entity: 'person company',
    fact: 'claim',
    relationship: 'link',
    typed_link: 'edge',
    timeline_entry: 'timeline event',
    raw_source: 'raw source',
    session_summary: 'session',
    task: '',
    skill: '',
  }),
  'unknown',
);
export const normalizeBrainMemoryScope = or(
  vocabulary({
    user: 'personal',
    workspace: '',
    project: '',
    organization: 'org company',
    product: '',
    runtime: 'session',
  }),
  'user',
);
export const normalizeBrainMemorySourceType = or(
  vocabulary({
    manual: '',
    user_message: 'user user_input',
    user_profile: 'profile',
    conversation: 'chat message',
    tool: '',
    browser: 'page',
    document: 'file',
    meeting: '',
    email: '',
    code: 'repo',
    api: '',
    calendar: '',
    contact: '',
    social: '',
    correction: '',
    long_term_memory: 'ltm',
    short_term_memory: 'stm',
    brain_maintenance: 'maintenance',
    eval: 'evaluation',
    raw: '',
    system: '',
    import: '',
  }),
  'system',
);
export const normalizeBrainMemoryUserFactKind = or(
  vocabulary({
    identity: '',
    company: 'organization org',
    product_line: 'product',
    project: '',
    role: 'title',
    preference: '',
    constraint: 'rule',
    relationship: 'link',
    contact: '',
    account: '',
    workspace: '',
    custom: '',
  }),
  'custom',
);
export const normalizeBrainMemoryEvidenceKind = or(
  vocabulary({
    observed: 'observation',
    self_described: 'self_reported user_said',
    inferred: 'inference',
    user_corrected: 'correction',
    system_derived: 'derived',
    imported: 'import',
  }),
  'unknown',
);
/** Absent for a word that is not known, and for a number, which some records keep under the same key. */
export const normalizeBrainMemoryConfidence = vocabulary({
  unknown: '',
  low: 'weak',
  medium: 'med',
  high: 'strong',
  verified: 'confirmed',
});
export const normalizeBrainMemoryDeleteMode = or(
  vocabulary({
    tombstone: 'soft_delete',
    detach_link: 'unlink',
    supersede: 'replace',
    hard_delete_requested: 'hard_delete',
  }),
  'unknown',
);
export const normalizeBrainMemoryCitationDisplayMode = or(
  vocabulary({ inline: '', footnote: '', card: '', source_list: 'sourcelist list', hidden: '' }),
  'inline',
);
export const normalizeBrainMemoryCitationQualityLevel = or(
  vocabulary({ missing: 'absent', weak: 'low', partial: 'incomplete', good: 'ok high', verified: 'trusted' }),
  'unknown',
);
export const normalizeRetrievalChannel = or(
  vocabulary({
    keyword: 'fts lexical',
    vector: 'embedding',
    graph: '',
    timeline: 'event',
    code: 'symbol',
    link: 'backlink',
  }),
  'unknown',
);
export const normalizeRetrievalStrategy = or(
  vocabulary({ hybrid: 'fusion rrf', keyword: 'fts lexical', vector: 'embedding semantic', graph: '', timeline: '' }),
  'unknown',
);
export const normalizeBrainMemoryLinkDirection = or(
  vocabulary({ outgoing: 'out forward', incoming: 'in backward backlink', bidirectional: 'both undirected' }),
  'unknown',
);
export const normalizeBrainMemoryPersonalCardKind = or(
  vocabulary({
    person: 'people human',
    company: 'organization org',
    project: '',
    timeline: 'event',
    preference: 'user_preference',
    source: 'raw_source',
    task: '',
  }),
  'unknown',
);
export const normalizeUserFactCandidateStatus = or(
  vocabulary({ proposed: 'pending', accepted: 'approved', rejected: 'denied', superseded: '' }),
  'proposed',
);
export const normalizeRelationshipCandidateStatus = normalizeUserFactCandidateStatus;
export const normalizeBrainMemoryWriteOperation = or(
  vocabulary({
    upsert: 'create update',
    append_timeline: 'timeline event',
    link: 'relationship',
    merge: '',
    correct: 'correction',
    delete: 'remove',
    ignore: '',
  }),
  'upsert',
);
export const normalizeBrainMemoryWriteStatus = or(
  vocabulary({ proposed: 'pending', accepted: 'approved', applied: 'done', rejected: 'denied', superseded: '' }),
  'proposed',
);
export const normalizeBrainMemoryWriteIntentReviewStatus = or(
  vocabulary({
    proposed: 'pending',
    needs_review: 'review',
    approved: 'accepted',
    rejected: 'denied',
    applied: 'done',
    superseded: '',
    unknown: '',
  }),
  'proposed',
);
export const normalizeBrainMemoryVectorBackendKind = or(
  vocabulary({ pgvector: 'postgres postgresql', pglite: '', external_vector: 'external', in_memory: 'memory' }),
  'unknown',
);
export const normalizeBrainMemoryVectorBackendStatus = or(
  vocabulary({ disabled: 'off', gated: '', read_only: 'readonly', write_enabled: 'enabled', unhealthy: 'error' }),
  'unknown',
);
export const normalizeBrainMemoryVectorProbeStatus = or(
  vocabulary({ healthy: 'ok ready passed', degraded: 'limited', unhealthy: 'error failed', skipped: 'disabled' }),
  'unknown',
);
export const normalizeBrainMemoryEmbeddingRefreshStatus = or(
  vocabulary({
    disabled: 'off',
    gated: 'gate',
    dry_run: 'dryrun probe_only',
    queued: 'pending',
    running: 'active',
    completed: 'done',
    failed: 'error',
    blocked: '',
  }),
  'unknown',
);
export const normalizeBrainMemoryGraphWriterGateStatus = or(
  vocabulary({
    disabled: 'off',
    gated: 'gate',
    blocked: 'denied',
    candidate_only: 'proposed_only proposal_only',
    dry_run: 'dryrun',
    ready: 'ok',
    commit_blocked: 'commit_denied',
    unknown: '',
  }),
  'gated',
);
export const normalizeBrainMemoryGraphWriterDryRunStatus = or(
  vocabulary({ pass: 'passed ok', fail: 'failed error', blocked: 'denied gated' }),
  'unknown',
);
export const normalizeBrainMemoryGraphWriterPlanStatus = or(
  vocabulary({
    proposed: 'pending',
    dry_run: 'dryrun evaluated',
    ready: 'approved',
    blocked: 'denied',
    committed: 'applied',
    rolled_back: 'rollback reverted',
    unknown: '',
  }),
  'proposed',
);
export const normalizeBrainMemoryMaintenanceWorkerGateStatus = or(
  vocabulary({
    disabled: 'off',
    gated: '',
    blocked: 'denied',
    probe_only: 'probe admin_probe',
    dry_run: 'dryrun',
    unknown: '',
  }),
  'gated',
);
export const normalizeBrainMemoryGraphWriterOperation = or(
  vocabulary({ link: 'create add', unlink: 'detach delete', supersede: 'replace' }),
  'unknown',
);
export const normalizeBrainMemoryGraphWriterOwnerThread = or(
  vocabulary({
    'platform-owner': 'architecture architecture_control platform',
    'vesk-core': 'shared_platform contract',
    'runtime-engine': 'runtime engine',
    'release-safety': 'release deploy',
  }),
  'unknown',
);

const approvalState = vocabulary({
  proposed: 'proposal candidate candidate_only proposed_only proposal_only review review_only',
  gated: 'gate disabled blocked dry_run dryrun ready commit_blocked',
  production_enabled: 'production enabled committed applied approved_for_production',
});
export type GraphWriterApprovalState = NonNullable<ReturnType<typeof approvalState>>;

/** How far a graph writer is approved, told by its own word or else by the fallback's. */
export const normalizeBrainMemoryGraphWriterApprovalState = (
  value: unknown,
  fallback?: unknown,
): GraphWriterApprovalState => approvalState(value) ?? approvalState(fallback) ?? 'gated';

const OWNERS: [names: RegExp, owner: string][] = [
  [/contract|vesk_core/, 'vesk-core'],
  [/runtime|engine/, 'runtime-engine'],
  [/release/, 'release-safety'],
  [/architecture|platform/, 'platform-owner'],
];

/** Who answers for a condition, told by its name. */
export const inferGraphWriterOwnerThread = (conditionId: unknown): string => {
  const name = fold(conditionId);
  return OWNERS.find(([names]) => names.test(name))?.[1] ?? 'unknown';
};
