/** Sends approvals that have passed the review, also to a Core that knows no signatures yet. */
import type { ApprovalReviewKey } from '../../core-contracts/approvals/approvalReviewContract.ts';
import { APPROVAL_NATIVE_REVIEW_REQUIRED_CODE } from '../../core-contracts/approvals/values.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { type Deadline, deadlineIn, timeLeft } from '../../shared/deadline.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import { type ApprovalRefusal, type ApprovalReviewGate, isRejection } from './approvalReviewGate.ts';

/** How long approvals go unsigned after a signed one was refused as malformed. */
export const NATIVE_APPROVAL_UNSUPPORTED_MS = 600_000;

export type SendGatedApproval = <Result>(
  key: ApprovalReviewKey,
  body: JsonRecord,
  /** Sends one approval to Core. */
  transmit: (body: JsonRecord) => Promise<Result>,
  /** What Core answered. */
  inspect: (result: Result) => { status: number; code: string | null },
) => Promise<ApprovalRefusal | { action: 'sent'; result: Result }>;

/** Each sender remembers for itself whether the other side takes signatures. */
export function createGatedApprovalSender(
  gate: ApprovalReviewGate,
  { clock = systemClock }: { clock?: Clock } = {},
): SendGatedApproval {
  let unsupportedUntil: Deadline | null = null;

  return async (key, body, transmit, inspect) => {
    async function send(reviewed: JsonRecord) {
      const { nativeApproval, ...unsigned } = reviewed;
      const isSigned = nativeApproval !== undefined && timeLeft(clock, unsupportedUntil) === 0;
      const result = await transmit(isSigned ? reviewed : unsigned);
      if (!isSigned || inspect(result).status !== 400) return result;
      unsupportedUntil = deadlineIn(clock, NATIVE_APPROVAL_UNSUPPORTED_MS);
      return transmit(unsigned);
    }

    const first = await gate(key, body);
    if (first.action === 'refuse') return first;
    const result = await send(first.body);
    const wantsNative = inspect(result).code === APPROVAL_NATIVE_REVIEW_REQUIRED_CODE;
    if (!wantsNative || isRejection(key, body)) return { action: 'sent', result };
    // Whoever asks for a signature knows them.
    unsupportedUntil = null;
    const second = await gate(key, body, { forceNative: true });
    return second.action === 'refuse' ? second : { action: 'sent', result: await send(second.body) };
  };
}
