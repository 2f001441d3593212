/** The person's decision in the form in which the Runner takes it. */
import { isRunnerDigest } from '../forms.ts';
import { type ApprovalDeniedReason, approvalNeedsAcknowledgement } from './approvalKinds.ts';
import type { LocalApprovalRequest } from './approvalRequest.ts';
import type { NativeDialogConfirmation } from './nativeConfirmation.ts';
import type { PermissionRule } from './permissionPolicy.ts';
import type { TaskScopeOfferV1 } from './taskScope.ts';

export interface ApprovalDecisionExtras {
  /** The page that asked, for the Runner's own record. */
  senderFrame?: string | undefined;
  deniedReason?: ApprovalDeniedReason | undefined;
  confirmation?: NativeDialogConfirmation | undefined;
  /** Of the review that the person saw. */
  reviewDigest?: unknown;
  grantScope?: boolean | undefined;
  grantSite?: boolean | undefined;
}

/** The parameters of `approval.decide`. An older Runner refuses fields that it does not know: none is sent in vain. */
export function buildApprovalDecision(
  request: LocalApprovalRequest,
  approve: boolean,
  remember: PermissionRule | null,
  acknowledged = false,
  extra: ApprovalDecisionExtras = {},
): Record<string, unknown> {
  const { approvalId, rootId, kind, siteGrantOffer } = request;
  const { senderFrame, deniedReason, confirmation, reviewDigest, grantScope, grantSite } = extra;
  const base = { approvalId, ...(rootId !== null && { rootId }), approve };
  const via = senderFrame !== undefined && { decidedVia: { senderFrame: senderFrame.slice(0, 200) } };
  if (!approve) return { ...base, ...(deniedReason && { deniedReason }), ...via };
  const proof = {
    ...(confirmation && { confirmation: { ...confirmation } }),
    ...(isRunnerDigest(reviewDigest) && { reviewDigest }),
    ...via,
  };
  if (approvalNeedsAcknowledgement(kind)) {
    return { ...base, ...(acknowledged === true && { acknowledged: true }), ...proof };
  }
  return {
    ...base,
    ...(remember && { remember: { effect: remember.effect, match: { ...remember.match } } }),
    ...(grantScope === true && { grantScope: true }),
    ...(grantSite === true && siteGrantOffer && { grantSite: true }),
    ...proof,
  };
}

/**
 * The places that may be allowed for the whole task together with the question. Never with one that leaves the sandbox: its
 * yes counts once, and a box that names places would not say so.
 */
export const offeredTaskScope = ({ kind, scopeOffer }: LocalApprovalRequest): TaskScopeOfferV1 | undefined =>
  approvalNeedsAcknowledgement(kind) || kind === 'run_unsandboxed_grant' ? undefined : scopeOffer;

/** What the native confirmation of an approval is bound to. */
export const approvalConfirmationBinding = ({ entryDigest }: LocalApprovalRequest): string | null => entryDigest;

/**
 * The folder that "Always allow" may remember for a write outside: the Runner's own suggestion, when it names a folder
 * below the home and not the home itself in another spelling.
 */
export function outsideRootRememberRule(request: LocalApprovalRequest): PermissionRule | null {
  const { kind, outsideRootAction, suggestedRule } = request;
  if (kind !== 'write_outside_root' || outsideRootAction === 'trash' || !suggestedRule) return null;
  const { effect, match } = suggestedRule;
  const folders = /^~\/(.+)\/\*\*$/s.exec(match.pattern)?.[1]?.split('/');
  const isFolder =
    folders?.every(name => name !== '' && name !== '.' && name !== '..' && !name.includes('\0')) &&
    !folders.at(-1)?.includes('*');
  return effect === 'allow' && match.kind === 'path' && isFolder ? suggestedRule : null;
}
