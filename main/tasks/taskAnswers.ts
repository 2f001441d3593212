/** Core's answers about tasks as pages get them, and the decisions as Core takes them. */
import { isNativeApprovalSignature } from '../../core-contracts/approvals/approvalReviewContract.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { int } from '../../shared/reading/values.ts';
import {
  type AgentTaskFailure,
  type ConfirmationAnswer,
  readConfirmationDecision,
} from '../../window-contract/requests/agentTasks.ts';

/** Never throws: without an answer the status is 0. */
export type TaskRequest = (
  path: string,
  init?: { method?: string; body?: unknown; headers?: Readonly<Record<string, string>> },
) => Promise<TaskAnswer>;
export interface TaskAnswer {
  ok: boolean;
  status: number;
  payload: unknown;
  retryAfter: string | null;
}

const text = (value: unknown): string | undefined => (typeof value === 'string' && value !== '' ? value : undefined);
/** A member of a member; undefined where there is none. */
export const nestedMember = (value: unknown, ...keys: string[]): unknown =>
  keys.reduce<unknown>((held, key) => (isRecord(held) ? own(held, key) : undefined), value);

export function agentTaskErrorFields({ payload, status }: TaskAnswer, fallback: string): AgentTaskFailure {
  const error = text(nestedMember(payload, 'message')) ?? text(nestedMember(payload, 'error', 'message'));
  const least =
    nestedMember(payload, 'details', 'minimumExtensionCredits') ??
    nestedMember(payload, 'error', 'details', 'minimumExtensionCredits');
  const minimumExtensionCredits = int(1)(least);
  return {
    success: false,
    status,
    code: text(nestedMember(payload, 'code')) ?? text(nestedMember(payload, 'error', 'code')) ?? fallback,
    ...(error !== undefined && { error }),
    ...(minimumExtensionCredits !== undefined && { minimumExtensionCredits }),
  };
}

/** Just what Core takes of a decision; null for one that breaks a rule. */
export function confirmationBody(input: JsonRecord): JsonRecord | null {
  const read = readConfirmationDecision(input);
  if (!read) return null;
  const { decision, riskAcknowledged, rememberTarget, reviewDigest } = read;
  const isApproval = decision === 'approve';
  const nativeApproval = own(input, 'nativeApproval');
  return {
    decision,
    ...(riskAcknowledged && { riskAcknowledged }),
    ...(isApproval && rememberTarget && { rememberTarget }),
    ...(isApproval && reviewDigest !== undefined && { reviewDigest }),
    ...(isApproval && isNativeApprovalSignature(nativeApproval) && { nativeApproval }),
  };
}
export const refusedConfirmation = (status: number, error: string): ConfirmationAnswer => ({
  success: false,
  status,
  payload: null,
  error,
});
export function confirmationAnswer({ ok, status, payload }: TaskAnswer): ConfirmationAnswer {
  if (ok) return { success: true, status, payload };
  const { error, code } = agentTaskErrorFields({ ok, status, payload, retryAfter: null }, '');
  return { success: false, status, payload, error: error ?? (code || `Vesk returned HTTP ${status || 0}.`) };
}
