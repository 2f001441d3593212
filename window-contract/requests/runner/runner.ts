/** Bound folders: what they allow, what lies in them, what was done there and what waits for the person. */
import type { RunnerNodeSettings, RunnerNodeSwitches } from '../../../core-adapter/projects/localWorkspaceBinding.ts';
import type { LocalApprovalRequest } from '../../../core-contracts/runner/approvals/approvalRequest.ts';
import type { PermissionPolicyV2, PermissionRule } from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import type {
  LOCAL_RUN_UNSANDBOXED_GRANT_STATES,
  LocalPermissionPreset,
} from '../../../core-contracts/runner/approvals/permissionPresets.ts';
import type { PolicyInventory } from '../../../core-contracts/runner/approvals/policyInventory.ts';
import {
  sanitizeTaskScopeOffer,
  type TaskScopeEvent,
  type TaskScopeGrant,
  type TaskScopeOfferV1,
} from '../../../core-contracts/runner/approvals/taskScope.ts';
import type {
  FileBatchDecision,
  FileBatchDetail,
  FileBatchSummary,
  RunnerApprovalReview,
} from '../../../core-contracts/runner/files/fileBatch.ts';
import type {
  LocalFileContent,
  LocalFileDeleteReceipt,
  LocalFileListing,
  LocalFileSearchResult,
  LocalFileWriteReceipt,
} from '../../../core-contracts/runner/files/projectFiles.ts';
import type {
  FileRecoverability,
  HeldDeletionBatch,
  HeldDeletionDecision,
  ProtectedProposal,
  ProtectedProposalDetail,
  RevertDataPurge,
} from '../../../core-contracts/runner/files/recoverability.ts';
import type {
  LocalFileChange,
  LocalFileDiff,
  LocalRevertResult,
  LocalRunChanges,
  UnsandboxedRequest,
} from '../../../core-contracts/runner/files/runChanges.ts';
import type { RunNote } from '../../../core-contracts/runner/files/runNotes.ts';
import type { LocalRunnerActivity } from '../../../core-contracts/runner/files/runnerActivity.ts';
import { folderPath, taskRunId, taskScopeGrantId } from '../../../core-contracts/runner/forms.ts';
import { LOCAL_RUNNER_SHADOW_LIMITS } from '../../../core-contracts/runner/limits.ts';
import type { LocalRunnerChangesHint } from '../../../core-contracts/runner/runs/eventChannels.ts';
import type { LocalDataPolicy } from '../../../core-contracts/runner/settings.ts';
import { either, exact, list, nullable, optional, or, record, to } from '../../../shared/reading/read.ts';
import { any, bool, is, object, text } from '../../../shared/reading/values.ts';
import { flag } from '../arguments.ts';
import { event } from '../group.ts';
import { guardedRequest, plainRequest, refusedWith, request } from '../request.ts';
import { deleteOptions, readOptions, searchOptions, writeOptions } from './fileOptions.ts';
import { type OperationResult, refused } from './operation.ts';
import { id, options, path, rootId, wholeText, word } from './runnerArguments.ts';

export interface CoreRegistration {
  /** "registered" also names in its code why the Runner did not attach the folder. */
  state: 'pending' | 'registered' | 'failed' | 'unsupported';
  code: string | null;
  /** The generation that Core holds, where that is another one. */
  currentGeneration: number | null;
}
export interface FolderRuntimeSpec {
  state: 'not_registered' | 'issued' | 'failed';
  runtimeSpecId: string | null;
  permissionGrantId: string | null;
  preset: string | null;
  code: string | null;
}

/** A folder of this computer in which the assistant may work. */
export interface LocalRunnerBindingSummary {
  rootId: string;
  generation: number;
  label: string;
  /** From the home on, as "~/site". */
  displayPath: string;
  editStrategy: 'direct' | 'worktree' | null;
  preset: LocalPermissionPreset;
  policy: PermissionPolicyV2;
  dataPolicy: LocalDataPolicy;
  projectId: string | null;
  workspaceBindingId: string | null;
  storageLocation: 'device' | 'cloud' | null;
  /** The Runner takes Core's commands for it. */
  attached: boolean;
  coreRegistration: CoreRegistration;
  runtimeSpec: FolderRuntimeSpec;
  manifest: { fileCount: number; totalBytes: number; digest: string } | null;
  createdAt: string | null;
  /** The application made the folder for its project. */
  autoCreated?: true;
  /** The folder is not in its place: its disk may be gone, or another folder stands there. */
  isAway?: true;
}

export interface BindFolderOptions {
  projectId?: string;
  /** Of the picker. */
  title?: string;
  /** Where the picker begins. */
  defaultPath?: string;
}

/** A folder as Core lists it, on this computer or another one of the account. */
export interface CoreBindingView {
  bindingId: string;
  projectId: string;
  rootId: string;
  rootLabel: string;
  generation: number;
  storageLocation: 'device' | 'cloud';
  revoked: boolean;
  /** It is bound on this computer. */
  local: boolean;
  generationMismatch: boolean;
  fileCount: number | null;
  totalBytes: number | null;
}

/** "derived" where the Runner knows no policies. */
export interface FolderPolicyAnswer {
  policy: PermissionPolicyV2;
  source: 'runner' | 'derived';
}
export interface PolicyChangeAnswer {
  binding: LocalRunnerBindingSummary;
  /** An older Runner took the nearest preset, and can't honour what the notice names. */
  applied: 'policy_v2' | 'preset_v1';
  notice: string[] | null;
}

/** Whether the folder's task may leave the sandbox now. */
export interface FullAccessStatus {
  state: (typeof LOCAL_RUN_UNSANDBOXED_GRANT_STATES)[number] | 'not_applicable' | 'no_run';
  runId: string | null;
  rootId: string;
  grantId: string | null;
  approvalId: string | null;
  endReason: string | null;
}

/** What a run changed, with what its commands told about it. */
export interface RunChangesWithFacts extends Omit<LocalRunChanges, 'files'> {
  /** Without a word on whether it can be undone, the Runner gave none. */
  files: (LocalFileChange & { recoverability?: Exclude<FileRecoverability, 'unknown'> })[];
  notes: RunNote[];
}

/** Where a question stands after the person decided. */
export interface ApprovalDecided {
  approvalId: string;
  decision: 'approved' | 'denied';
  /** What the task may do from now on, where it was allowed with it. */
  taskScope: TaskScopeGrant | null;
}
export interface ApprovalDecisionAsked {
  approve: boolean;
  remember?: PermissionRule | null;
  /** The person's tick under the danger. */
  acknowledged?: boolean;
  /** Of the review that the card showed. */
  reviewDigest?: string | null;
  grantScope?: boolean;
  grantSite?: boolean;
}
/** Its rule and its digest are read with the question that it answers, which has a code for each. */
const approvalDecision = or(
  record({
    approve: flag,
    acknowledged: flag,
    grantScope: flag,
    grantSite: flag,
    remember: optional(any),
    reviewDigest: optional(any),
  }),
  { approve: false, acknowledged: false, grantScope: false, grantSite: false },
);
const bindOptions = record({ projectId: word(200), title: word(120), defaultPath: or(text(4_096), '') });
export interface SuggestedRule {
  rootId: string;
  rule: PermissionRule;
  /** The questions that it would answer. */
  kinds: string[];
}
export interface FileReadOptions {
  offset?: number;
  length?: number;
  encoding?: 'utf8' | 'base64';
}
export interface FileWriteOptions {
  encoding?: 'utf8' | 'base64';
  /** Of the last read; without it only a new file is written. */
  expectedRevision?: string | null;
  /** What the change is called in the folder's history. */
  summary?: string | null;
}
export interface OutputFolders {
  outputs: { path: string; source: string; createdAt: string | null }[];
  /** Folders that can be registered now. */
  offered: string[];
  /** Declared to be the person's own material. */
  originals?: { path: string; createdAt: string | null }[];
}

type Asked<Value> = OperationResult<Value>;

export const runnerRequests = {
  'localRunner:listBindings': request<[], LocalRunnerBindingSummary[]>()(),
  'localRunner:bindFolder': request<[options?: BindFolderOptions], Asked<{ binding: LocalRunnerBindingSummary }>>()(
    or(bindOptions, { projectId: '', title: '', defaultPath: '' }),
  ),
  'localRunner:rebindFolder': request<[rootId: string], Asked<{ binding: LocalRunnerBindingSummary }>>()(rootId),
  'localRunner:revokeBinding': request<
    [rootId: string],
    Asked<{ rootId: string; coreRevoked: boolean; coreCode: string | null }>
  >()(rootId),
  'localRunner:listCoreBindings': request<[], Asked<CoreBindingView[]>>()(),
  'localRunner:revealFile': guardedRequest(
    request<[rootId: string, path: string, mode: 'reveal' | 'open'], Asked<{ shown: 'reveal' | 'open' }>>()(
      rootId,
      path,
      word(16),
    ),
  ),

  'localRunner:getPolicy': request<[rootId: string], Asked<FolderPolicyAnswer>>()(rootId),
  /** The folder's own reader has a code for each fault of its policy. */
  'localRunner:setPolicy': guardedRequest(
    request<[rootId: string, policy: PermissionPolicyV2], Asked<PolicyChangeAnswer>>()(rootId, options),
  ),
  'localRunner:setPreset': request<[rootId: string, preset: LocalPermissionPreset], Asked<LocalRunnerBindingSummary>>()(
    rootId,
    word(64),
  ),
  'localRunner:setFolderPackageRegistries': guardedRequest(
    request<[rootId: string, allow: boolean], Asked<PolicyChangeAnswer>>()(rootId, or(bool, false)),
  ),
  /** Null from a Runner that keeps none. */
  'localRunner:getPolicyInventory': request<[], PolicyInventory | null>()(),

  'localRunner:listApprovals': request<[], LocalApprovalRequest[]>()(),
  'localRunner:decideApproval': guardedRequest(
    request<[approvalId: string, decision: ApprovalDecisionAsked], Asked<ApprovalDecided>>()(id, approvalDecision),
  ),
  'localRunner:rememberPackageRegistries': guardedRequest(
    request<[approvalId: string], Asked<PolicyChangeAnswer>>()(id),
  ),
  /** Older Runners ask so to leave the sandbox; from here it can only be refused. */
  'localRunner:listUnsandboxed': request<[], UnsandboxedRequest[]>()(),
  'localRunner:decideUnsandboxed': guardedRequest(
    request<[approvalId: string, decision: { approve: false }], Asked<{ approvalId: string; decision: 'deny' }>>()(
      id,
      or(record({ approve: or(is(false), true) }), { approve: true }),
    ),
  ),
  /** Null from a Runner without reviews: the card then shows what it has. */
  'localRunner:reviewApproval': request<
    [approvalId: string],
    Asked<{ review: RunnerApprovalReview | null; supported: boolean }>
  >()(id),
  'localRunner:fullAccessStatus': request<[rootId: string, runId?: string], Asked<FullAccessStatus>>()(rootId, id),

  'localRunner:requestTaskScope': guardedRequest(
    refusedWith(
      refused('task_scope_invalid'),
      request<
        [runId: string, rootId: string, offer: TaskScopeOfferV1],
        Asked<{ approvalId: string } & TaskScopeOfferV1>
      >()(
        id,
        rootId,
        to(sanitizeTaskScopeOffer, offer => offer ?? undefined),
      ),
    ),
  ),
  'localRunner:listTaskScopes': request<[runId?: string, rootId?: string], Asked<TaskScopeGrant[]>>()(id, rootId),
  'localRunner:endTaskScope': guardedRequest(
    refusedWith(
      refused('task_scope_invalid'),
      plainRequest<Asked<{ ended: number }>>()(
        either(exact({ grantId: taskScopeGrantId }), exact({ runId: taskRunId })),
      ),
    ),
  ),
  'localRunner:suggestedRules': request<[runId: string], Asked<SuggestedRule[]>>()(id),
  /** Only rules that the Runner suggested: what is wrong with one is told when they are compared. */
  'localRunner:rememberRuleBatch': guardedRequest(
    request<[runId: string, rootId: string, rules: PermissionRule[]], Asked<{ remembered: number }>>()(
      id,
      rootId,
      or(list(object), null),
    ),
  ),
  'localRunner:hostTaskEnded': guardedRequest(
    request<[taskRunId: string, reason: string], { reported: boolean; expired: number }>()(id, word(64)),
  ),

  'localRunner:listFileBatches': request<[rootId: string], Asked<FileBatchSummary[]>>()(rootId),
  'localRunner:getFileBatch': request<[batchId: string], Asked<FileBatchDetail>>()(id),
  'localRunner:confirmFileBatch': guardedRequest(request<[batchId: string], Asked<FileBatchDecision>>()(id)),
  'localRunner:discardFileBatch': guardedRequest(request<[batchId: string], Asked<FileBatchDecision>>()(id)),
  'localRunner:cancelPreparing': guardedRequest(
    request<[runId: string, commandId?: string], Asked<{ cancelled: boolean; via: 'command' | 'run' }>>()(id, id),
  ),

  'localRunner:filesList': request<[rootId: string, directory?: string], Asked<LocalFileListing>>()(rootId, path),
  'localRunner:filesRead': refusedWith(
    refused('files_request_invalid'),
    request<[rootId: string, path: string, options?: FileReadOptions], Asked<LocalFileContent>>()(
      rootId,
      path,
      readOptions,
    ),
  ),
  'localRunner:filesWrite': guardedRequest(
    refusedWith(
      refused('files_request_invalid'),
      request<
        [rootId: string, path: string, content: string, options?: FileWriteOptions],
        Asked<LocalFileWriteReceipt>
      >()(rootId, path, wholeText, writeOptions),
    ),
  ),
  'localRunner:filesDelete': guardedRequest(
    refusedWith(
      refused('files_request_invalid'),
      request<[rootId: string, path: string, options?: { expectedRevision: string }], Asked<LocalFileDeleteReceipt>>()(
        rootId,
        path,
        deleteOptions,
      ),
    ),
  ),
  'localRunner:filesSearch': refusedWith(
    refused('files_request_invalid'),
    request<
      [rootId: string, query: string, options?: { limit?: number; pathPrefix?: string }],
      Asked<LocalFileSearchResult>
    >()(rootId, word(300), searchOptions),
  ),

  'localRunner:listChanges': request<[rootId: string], Asked<RunChangesWithFacts[]>>()(rootId),
  /** How many files each run changed, undone ones aside: work in a folder may change thousands a minute. */
  'localRunner:countChanges': request<[rootId: string], Asked<{ runId: string; files: number }[]>>()(rootId),
  'localRunner:fileDiff': request<[rootId: string, runId: string, path: string], Asked<LocalFileDiff>>()(
    rootId,
    id,
    path,
  ),
  /** Null undoes all that the run changed. */
  'localRunner:revert': guardedRequest(
    refusedWith(
      refused('revert_request_invalid'),
      request<[rootId: string, runId: string, paths: string[] | null], Asked<LocalRevertResult>>()(
        rootId,
        id,
        nullable(list(folderPath, LOCAL_RUNNER_SHADOW_LIMITS.revertTargets, 1)),
      ),
    ),
  ),

  'localRunner:listHeldDeletions': request<[rootId: string], Asked<HeldDeletionBatch[]>>()(rootId),
  'localRunner:confirmHeldDeletions': guardedRequest(request<[batchId: string], Asked<HeldDeletionDecision>>()(id)),
  'localRunner:discardHeldDeletions': guardedRequest(request<[batchId: string], Asked<HeldDeletionDecision>>()(id)),
  'localRunner:listProposals': request<[rootId: string], Asked<ProtectedProposal[]>>()(rootId),
  'localRunner:getProposal': request<[proposalId: string], Asked<ProtectedProposalDetail>>()(id),
  'localRunner:applyProposal': guardedRequest(
    request<[proposalId: string], Asked<{ proposalId: string; decision: 'applied'; path: string | null }>>()(id),
  ),
  'localRunner:discardProposal': guardedRequest(
    request<[proposalId: string], Asked<{ proposalId: string; decision: 'discarded' }>>()(id),
  ),
  'localRunner:listOutputs': request<[rootId: string], Asked<OutputFolders>>()(rootId),
  'localRunner:registerOutput': guardedRequest(
    request<[rootId: string, path: string], Asked<{ path: string; added: boolean }>>()(rootId, path),
  ),
  'localRunner:unregisterOutput': guardedRequest(
    request<[rootId: string, path: string], Asked<{ path: string; removed: boolean }>>()(rootId, path),
  ),
  'localRunner:purgeRevertData': guardedRequest(request<[rootId: string], Asked<RevertDataPurge>>()(rootId)),

  /** What may be done to this computer through Core. Core answers the last four only when they were set. */
  'localRunner:getRemoteSettings': request<[], Asked<RunnerNodeSettings>>()(),
  /** The switches of a node are read where the node's are: a change without any is refused there. */
  'localRunner:setRemoteSettings': guardedRequest(
    request<[patch: Partial<RunnerNodeSwitches>], Asked<RunnerNodeSettings>>()(options),
  ),
};

export const runnerEvents = {
  'localRunner:bindings': event<LocalRunnerBindingSummary[]>(),
  /** Something of a folder is to be read again. */
  'localRunner:changes': event<LocalRunnerChangesHint>(),
  /** A new question; null when one or more were settled: read the list again. */
  'localRunner:approvalRequest': event<LocalApprovalRequest | null>(),
  'localRunner:approvalRequested': event<UnsandboxedRequest | null>(),
  'localRunner:activity': event<LocalRunnerActivity>(),
  /** What tasks may do beforehand has changed. */
  'localRunner:taskScope': event<TaskScopeEvent>(),
};
