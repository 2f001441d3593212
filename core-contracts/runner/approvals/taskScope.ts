/**
 * A task may be allowed beforehand what it does within named areas, so that the person is asked once.
 * The areas, the operations and the form of the answer to `taskScope.list` are assumed.
 */
import {
  exact,
  isRecord,
  list,
  or,
  orNull,
  own,
  type Read,
  readable,
  record,
  self,
  to,
  where,
} from '../../../shared/reading/read.ts';
import { is, like, object, oneOf, text } from '../../../shared/reading/values.ts';
import { isTaskRunId, rootId, runnerCode, runnerTime, shownLine, taskRunId, taskScopeGrantId } from '../forms.ts';
import type { PermissionPolicyV2, PermissionRule } from './permissionPolicy.ts';

export const LOCAL_TASK_SCOPE_LIMITS = { scopes: 8, patternChars: 512, rememberBatchRules: 16 } as const;
/** Only this application may ask these of the Runner. */
export const LOCAL_RUNNER_TASK_SCOPE_SOCKET_METHODS = [
  'taskScope.request',
  'taskScope.list',
  'taskScope.end',
  'approval.suggestedRules',
  'approval.rememberBatch',
  'process.taskEnded',
] as const;
export const LOCAL_TASK_SCOPE_EVENT_KINDS = ['task_scope.granted', 'task_scope.ended'] as const;
export const LOCAL_TASK_SCOPE_AREAS = ['folder', 'outside'] as const;
export const LOCAL_TASK_SCOPE_OPERATIONS = ['write', 'move', 'delete'] as const;

const entry = exact({
  area: oneOf(LOCAL_TASK_SCOPE_AREAS),
  pattern: where(
    to(text(), value => value.trim()),
    value => /^[^\u0000-\u001f\u007f\\]+$/.test(value) && value.length <= LOCAL_TASK_SCOPE_LIMITS.patternChars,
  ),
});
export type TaskScopeEntryV1 = Read<typeof entry>;
export const sanitizeTaskScopeEntry = orNull(entry);

const offerFields = {
  scopes: list(entry, LOCAL_TASK_SCOPE_LIMITS.scopes, 1),
  operations: list(oneOf(LOCAL_TASK_SCOPE_OPERATIONS), LOCAL_TASK_SCOPE_OPERATIONS.length, 1),
};
/** Read whole or not at all, and in the Runner's own order: so the person sees it. */
const offer = record(offerFields);
export type TaskScopeOfferV1 = Read<typeof offer>;
export const sanitizeTaskScopeOffer = orNull(offer);

const grant = record({
  grantId: taskScopeGrantId,
  runId: taskRunId,
  rootId,
  ...offerFields,
  source: orNull(oneOf(['card_offer', 'task_start'])),
  state: oneOf(['active', 'ended']),
  createdAt: orNull(runnerTime),
  endedAt: orNull(runnerTime),
  endReason: orNull(runnerCode),
});
export type TaskScopeGrant = Read<typeof grant>;
export const sanitizeTaskScopeGrant = orNull(grant);
/** Of the Runner's answer to `taskScope.list`. */
export const sanitizeTaskScopeGrants = (value: unknown): TaskScopeGrant[] =>
  readable(grant)(isRecord(value) ? own(value, 'grants') : value) ?? [];

const reconcile = record({
  reason: oneOf(['process', 'diverged', 'unknown']),
  capability: orNull(runnerCode),
  files: self(facts => files(own(facts, 'files')) ?? []),
});
const files = readable(
  record({ path: shownLine(1_024), verdict: or(oneOf(['applied', 'not_applied', 'diverged']), 'unknown' as const) }),
  { keep: 8 },
);
/** Why a step that was cut off asks again, and what became of its files. */
export type ReconcileFacts = Read<typeof reconcile>;
export const sanitizeReconcileFacts = orNull(reconcile);

const hosts = readable(like(/^[a-z0-9.-]{1,253}$/), { keep: 16 });
const folderSetting = record({
  network: is('package_registries'),
  hosts: self(setting => hosts(own(setting, 'hosts')) ?? []),
});
/** A question about the network that a setting of the folder answers for good. */
export type SuggestedFolderSetting = Read<typeof folderSetting>;
export const sanitizeSuggestedFolderSetting = orNull(folderSetting);

export interface TaskScopeEvent {
  kind: (typeof LOCAL_TASK_SCOPE_EVENT_KINDS)[number];
  runId: string | null;
  grantId: string | null;
  reason: string | null;
}
const eventKind = oneOf(LOCAL_TASK_SCOPE_EVENT_KINDS);

export function readTaskScopeEvent(rowKind: unknown, row: unknown): TaskScopeEvent | null {
  const kind = eventKind(rowKind);
  if (!kind) return null;
  const whole = object(row) ?? {};
  const payload = object(own(whole, 'payload')) ?? whole;
  return {
    kind,
    runId: [own(whole, 'runId'), own(payload, 'runId')].find(isTaskRunId) ?? null,
    grantId: taskScopeGrantId(own(payload, 'grantId')) ?? null,
    reason: runnerCode(own(payload, 'reason')) ?? null,
  };
}

/** Two rules with one key are the same rule. */
export const permissionRuleKey = ({ effect, match }: PermissionRule): string =>
  JSON.stringify([effect, match.kind, match.pattern]);

/** Whether the folder can be given the package registries: a wider network, or hosts of its own, would be lost. */
export const canAllowPackageRegistries = ({ scope, network }: PermissionPolicyV2): boolean =>
  scope !== 'read_only' && (network === 'off' || network === 'package_registries');
