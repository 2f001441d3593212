import { createHash } from 'node:crypto';
import {
  type ApprovalReviewV1,
  approvalNeedsNativeReview,
  isNativeApprovalSignature,
} from '../../../core-contracts/approvals/approvalReviewContract.ts';
import {
  APPROVAL_NATIVE_REVIEW_REQUIRED_CODE,
  APPROVAL_REVIEW_TYPE,
} from '../../../core-contracts/approvals/values.ts';
import { commandRoutes } from '../../../core-contracts/commands/routes.ts';
import { buildNativeApprovalPayloadV1 } from '../../../core-contracts/device-node/signedTexts.ts';
import type { JsonRecord } from '../../../shared/reading/read.ts';
import type { Core } from '../core.ts';
import type { Devices } from '../device-node/devices.ts';
import { type AskedByUser, hex } from '../server/accounts.ts';
import { notFound, ok, type Reply, refuse, serve } from '../server/handlers.ts';
import type { Records } from '../server/records.ts';

interface Approval {
  review: ApprovalReviewV1;
  decision: 'approve' | 'reject' | null;
  /** Whether the person gave it in a box of the system. */
  isNative: boolean;
}

/** What a test or a run asks the person; the rest of the review follows from it. */
export type AskedApproval = Partial<Omit<ApprovalReviewV1, 'type' | 'fullParamsDigest' | 'binding'>> & {
  /** Also decides how high the risk is. */
  policyVersion?: string;
};

const sha256 = (value: unknown) => createHash('sha256').update(JSON.stringify(value)).digest('hex');

export type Approvals = ReturnType<typeof openApprovals>;

export function openApprovals({ records, devices }: { records: Records; devices: Devices }) {
  const approvals = records.listed<Approval>('approvals');

  return {
    get: approvals.get,

    ask({ policyVersion = 'p1', ...of }: AskedApproval): ApprovalReviewV1 {
      const kind = of.kind ?? 'command_plan';
      const facts: Omit<ApprovalReviewV1, 'fullParamsDigest' | 'binding'> = {
        type: APPROVAL_REVIEW_TYPE,
        kind,
        id: hex(kind === 'device_task' ? 'device_confirmation' : kind),
        action: 'desktop.open_file',
        actionLabel: { zh: '打开文件', en: 'Open a file' },
        object: null,
        directory: null,
        destination: null,
        recoverable: 'no_side_effect',
        recoverableNote: null,
        executionMode: 'this computer',
        fullParams: {},
        expandRequired: false,
        aiNote: null,
        ...of,
      };
      const paramsDigest = sha256(facts.fullParams);
      const { executionMode } = facts;
      const bound = { paramsDigest, executionMode, target: facts.object ?? '', policyVersion };
      const binding = { ...bound, bindingDigest: sha256([facts, bound]) };
      const review: ApprovalReviewV1 = { ...facts, fullParamsDigest: paramsDigest, binding };
      approvals.put(review.id, { review, decision: null, isNative: false });
      return review;
    },

    /** Takes the person's word, where the risk is high only with the signature of their device. */
    decide(id: unknown, { account, body }: AskedByUser): Reply {
      const approval = typeof id === 'string' ? approvals.get(id) : undefined;
      if (!approval || typeof id !== 'string') return notFound('approval');
      const { review } = approval;
      const { reviewDigest, nativeApproval } = body as JsonRecord;
      const decision = review.kind === 'command_plan' ? 'approve' : body['decision'];
      if (decision === 'reject') {
        approvals.put(id, { ...approval, decision });
        return ok({ decision });
      }
      if (decision !== 'approve') return refuse(400, 'decision_invalid', 'It is approved or rejected.');
      if (reviewDigest !== review.binding.bindingDigest) {
        return refuse(409, 'approval_review_stale', 'This is not the review that is asked about.');
      }
      if (approvalNeedsNativeReview(review, body)) {
        const message = 'Approve it in a box of the system.';
        if (!isNativeApprovalSignature(nativeApproval)) {
          return refuse(403, APPROVAL_NATIVE_REVIEW_REQUIRED_CODE, message);
        }
        const { deviceId, signedAt, nonce, signature } = nativeApproval;
        const device = devices.get(deviceId);
        if (device?.userId !== account.userId) return refuse(403, APPROVAL_NATIVE_REVIEW_REQUIRED_CODE, message);
        const text = buildNativeApprovalPayloadV1({
          deviceId,
          nonce,
          signedAtMs: signedAt,
          userId: account.userId,
          reviewKind: review.kind,
          reviewId: id,
          reviewDigest: review.binding.bindingDigest,
        });
        const { publicKey } = device;
        const refused = devices.checkSignature('approval signature', { publicKey, text, signature, nonce });
        if (refused) return refused;
      }
      approvals.put(id, { ...approval, decision, isNative: nativeApproval !== undefined });
      return ok({ decision });
    },
  };
}

export function approvalHandlers({ accounts, approvals }: Core) {
  return serve(commandRoutes, accounts.signedIn, {
    approvalReview({ values }) {
      const review = approvals.get(values.approvalReviewId)?.review;
      return review?.kind === values.approvalReviewKind ? ok({ review }) : notFound('approval');
    },
    decide: request => approvals.decide(request.values.pendingConfirmationId, request),
  });
}
