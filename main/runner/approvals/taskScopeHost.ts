/** Asks the Runner for what a task may do beforehand, and ties every box about it to the facts that are known here. */
import { createHash } from 'node:crypto';
import type { LocalApprovalRequest } from '../../../core-contracts/runner/approvals/approvalRequest.ts';
import { ruleText, sanitizePermissionRule } from '../../../core-contracts/runner/approvals/permissionPolicy.ts';
import {
  LOCAL_TASK_SCOPE_LIMITS,
  permissionRuleKey,
  readTaskScopeEvent,
  sanitizeTaskScopeGrant,
  sanitizeTaskScopeGrants,
  sanitizeTaskScopeOffer,
  type TaskScopeEvent,
  type TaskScopeGrant,
  type TaskScopeOfferV1,
} from '../../../core-contracts/runner/approvals/taskScope.ts';
import {
  rememberBatchMaterial,
  taskScopeGrantMaterial,
  taskScopeOfferMaterial,
} from '../../../core-contracts/runner/approvals/taskScopeMaterial.ts';
import {
  isLocalRootId,
  isRunnerApprovalId,
  isTaskRunId,
  rootId as rootIdForm,
} from '../../../core-contracts/runner/forms.ts';
import { BoundedMap } from '../../../shared/boundedMap.ts';
import type { Log } from '../../../shared/log.ts';
import { own, readable, record, self } from '../../../shared/reading/read.ts';
import { count, like, object } from '../../../shared/reading/values.ts';
import type { SuggestedRule } from '../../../window-contract/requests/runner/runner.ts';
import type { NativeConfirmPrompt } from '../../approvals/nativeConfirmText.ts';
import { codeOfFailure, hostError } from '../connection/hostError.ts';
import { type RunnerLink, requireConnection } from '../connection/runnerLink.ts';
import type { FolderRecords } from '../folders/folderRecords.ts';
import { type Confirmer, personConfirmation } from './confirmThen.ts';

export const HOST_TASK_RUN_LIMIT = 256;
const CODES = {
  cancelled: 'approval_native_dialog_cancelled',
  automated: 'approval_automation_context',
  unavailable: 'approval_native_confirmation_unavailable',
  tooLong: 'approval_native_confirmation_text_too_long',
};
const sha256 = (material: string) => createHash('sha256').update(material).digest('hex');

const kinds = readable(like(/^[a-z_]{1,32}$/), { keep: 8 });
const suggestion = record({
  rootId: rootIdForm,
  rule: self(row => sanitizePermissionRule(own(row, 'rule')) ?? undefined),
  /** The questions that it would answer. */
  kinds: self(row => kinds(own(row, 'kinds')) ?? []),
});
const suggestions = readable(suggestion, { keep: LOCAL_TASK_SCOPE_LIMITS.rememberBatchRules });
export interface TaskScopeHostOptions {
  link: Pick<RunnerLink, 'current'>;
  records: Pick<FolderRecords, 'hostRecord' | 'ownRecord'>;
  deviceName(): string;
  confirmer: Confirmer;
  emit(event: TaskScopeEvent): void;
  /** The Runner has added rules to the folder's policy. */
  remembered(rootId: string): unknown;
  log: Pick<Log, 'info' | 'warn'>;
}
export type LocalTaskScopeHost = ReturnType<typeof createTaskScopeHost>;

/** Of a card that is approved together with the scope that it offers. */
export function taskScopeOfferBinding({ approvalId, entryDigest, scopeOffer: offer }: LocalApprovalRequest): string {
  if (!offer) throw hostError('task_scope_not_offered');
  return sha256(taskScopeOfferMaterial({ approvalId, baseBinding: entryDigest ?? '', offer }));
}

/** Of the answer to a decision. */
export const grantOf = (answer: unknown): TaskScopeGrant | null =>
  sanitizeTaskScopeGrant(own(object(answer) ?? {}, 'taskScope'));

export function createTaskScopeHost(options: TaskScopeHostOptions) {
  const { link, records, deviceName, confirmer, emit, remembered, log } = options;
  /** The tasks of this application that ran something through the Runner. */
  const hostTasks = new BoundedMap<string, true>(HOST_TASK_RUN_LIMIT);
  const invalid = () => hostError('task_scope_invalid');
  const ask = (method: string, params: object) => requireConnection(link).rpc.request(method, params);

  async function suggestedRules(runId: unknown): Promise<SuggestedRule[]> {
    if (!isTaskRunId(runId)) throw invalid();
    return suggestions(own(object(await ask('approval.suggestedRules', { runId })) ?? {}, 'rules')) ?? [];
  }

  return {
    async requestTaskScope(runId: unknown, rootId: unknown, scope: TaskScopeOfferV1) {
      if (!isTaskRunId(runId) || !isLocalRootId(rootId)) throw invalid();
      const answer = object(await ask('taskScope.request', { runId, rootId, ...scope })) ?? {};
      const approvalId = own(answer, 'approvalId');
      const granted = sanitizeTaskScopeOffer(answer);
      if (!isRunnerApprovalId(approvalId) || !granted) throw hostError('runner_answer_invalid');
      const generation = records.hostRecord(rootId)?.generation;
      const digest = own(answer, 'bindingDigest');
      if (generation !== undefined && typeof digest === 'string') {
        const derived = sha256(taskScopeGrantMaterial({ runId, rootId, generation, offer: granted }));
        if (derived !== digest) {
          log.warn(
            `Task scope ${approvalId}: the Runner's binding does not match this host's facts; approving it will be refused.`,
          );
        }
      }
      const { scopes, operations } = granted;
      log.info(
        `Task scope requested for run ${runId} (${scopes.length} area(s), ${operations.join('/')}) → ${approvalId}.`,
      );
      return { approvalId, scopes, operations };
    },

    async listTaskScopes(runId?: unknown, rootId?: unknown): Promise<TaskScopeGrant[]> {
      if ((runId && !isTaskRunId(runId)) || (rootId && !isLocalRootId(rootId))) throw invalid();
      const params = { ...(runId ? { runId } : {}), ...(rootId ? { rootId } : {}), state: 'active' };
      return sanitizeTaskScopeGrants(await ask('taskScope.list', params));
    },

    async endTaskScope(of: { grantId: string } | { runId: string }): Promise<{ ended: number }> {
      const answer = await ask('taskScope.end', of);
      return { ended: count(own(object(answer) ?? {}, 'ended')) ?? 0 };
    },

    /** The person is never shown another scope than the one that the Runner bound the card to. */
    verifyTaskScopeGrant({ kind, runId, rootId, entryDigest, taskScope: offer }: LocalApprovalRequest): void {
      if (kind !== 'task_scope_grant') return;
      const generation = rootId === null ? undefined : records.hostRecord(rootId)?.generation;
      const isBound =
        offer !== undefined &&
        runId !== null &&
        rootId !== null &&
        generation !== undefined &&
        entryDigest === sha256(taskScopeGrantMaterial({ runId, rootId, generation, offer }));
      if (!isBound) throw hostError('task_scope_binding_mismatch');
    },

    scopePrompt(request: LocalApprovalRequest, base: NativeConfirmPrompt): NativeConfirmPrompt {
      const scope: TaskScopeOfferV1 | undefined =
        request.kind === 'task_scope_grant' ? request.taskScope : request.scopeOffer;
      if (!scope) throw hostError('task_scope_not_offered');
      const taskScope = { scopes: [...scope.scopes], operations: [...scope.operations] };
      return { ...base, kind: 'task_scope', rememberRule: null, taskScope };
    },

    suggestedRules,

    /** What goes to the Runner are its own rules: the window only chose among them. */
    async rememberBatch(runId: unknown, rootId: unknown, chosen: unknown): Promise<{ remembered: number }> {
      if (!isTaskRunId(runId) || !isLocalRootId(rootId)) throw invalid();
      const picked = (Array.isArray(chosen) ? chosen : []).slice(0, LOCAL_TASK_SCOPE_LIMITS.rememberBatchRules);
      if (picked.length === 0) throw hostError('remember_batch_empty');
      const wanted = picked.map(item => {
        const rule = sanitizePermissionRule(item);
        if (!rule) throw hostError('approval_rule_invalid');
        return permissionRuleKey(rule);
      });
      const offered = new Map(
        (await suggestedRules(runId))
          .filter(row => row.rootId === rootId)
          .map(({ rule }) => [permissionRuleKey(rule), rule]),
      );
      const rules = new Set(
        wanted.map(key => {
          const own = offered.get(key);
          if (!own) throw hostError('approval_remember_not_suggested');
          return own;
        }),
      );
      const facts = { runId, rootId, rules: [...rules] };
      const folder = records.hostRecord(rootId);
      const connection = requireConnection(link);
      const confirmation = await personConfirmation({
        confirmer,
        connection,
        codes: CODES,
        prompt: {
          kind: 'remember_batch',
          subject: folder?.label ?? rootId,
          deviceName: deviceName(),
          folder: folder?.displayPath || folder?.label || null,
          network: null,
          evidence: [],
          changes: facts.rules.map(ruleText),
        },
        subject: { purpose: 'approval', subjectId: runId, binding: sha256(rememberBatchMaterial(facts)) },
        stillAsked() {
          if (!records.ownRecord(rootId)) throw hostError('binding_not_found');
        },
        refused: code => log.info(`Remember batch for run ${runId} not confirmed (${code}).`),
      });
      const answer = await connection.rpc.request('approval.rememberBatch', { ...facts, confirmation });
      remembered(rootId);
      log.info(`Remembered ${facts.rules.length} suggested rule(s) of run ${runId} in one confirmation.`);
      return { remembered: count(own(object(answer) ?? {}, 'remembered')) ?? facts.rules.length };
    },

    hostTaskStarted(taskRunId: unknown): void {
      if (isTaskRunId(taskRunId)) hostTasks.set(taskRunId, true);
    },
    knowsHostTask: (taskRunId: string) => hostTasks.has(taskRunId),

    /** Ends what still waits for a task of this application. Never fails, and tells each end once. */
    async hostTaskEnded(taskRunId: unknown, reason: string): Promise<{ reported: boolean; expired: number }> {
      const nothing = { reported: false, expired: 0 };
      if (!isTaskRunId(taskRunId) || !hostTasks.delete(taskRunId)) return nothing;
      const rpc = link.current()?.rpc;
      if (!rpc || rpc.closed) return nothing;
      try {
        const answer = await rpc.request('process.taskEnded', { taskRunId, reason });
        return { reported: true, expired: count(own(object(answer) ?? {}, 'expired')) ?? 0 };
      } catch (error) {
        const code = codeOfFailure(error, 'unknown');
        if (!['runner_method_unsupported', 'rpc_method_not_found'].includes(code)) {
          log.warn(`process.taskEnded for ${taskRunId} failed: ${code}.`);
        }
        return nothing;
      }
    },

    /** Whether the row was about a scope; the window reads the list again. */
    onRunnerEvent(kind: string, row: unknown): boolean {
      const event = readTaskScopeEvent(kind, row);
      if (event) emit(event);
      return event !== null;
    },
  };
}
