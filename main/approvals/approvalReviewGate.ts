/**
 * No approval of a question of Core leaves this computer on the window's word alone: whoever controls the page could
 * press its buttons. The gate reads Core's own review, and where the risk is high the person confirms in a box of the
 * system.
 */
import {
  type ApprovalReviewKey,
  type ApprovalReviewV1,
  approvalNeedsNativeReview,
  type NativeApprovalSignatureV1,
  parseApprovalReviewResponse,
} from '../../core-contracts/approvals/approvalReviewContract.ts';
import { commandRoutes } from '../../core-contracts/commands/routes.ts';
import { hexId } from '../../core-contracts/ids.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { isRecord, type JsonRecord, own } from '../../shared/reading/read.ts';
import { like } from '../../shared/reading/values.ts';
import { createOpenQuestions, type QuestionEnd } from '../shared/native/openQuestions.ts';
import { type PersonAsked, refusesAutomation } from '../shared/native/personAsked.ts';
import { nativeReviewDialogOptions, nativeReviewParamsHtml } from './nativeReviewDialog.ts';
import type { OpenParamsWindow } from './paramsWindow.ts';

/** How long one confirmation may stay open, with all its boxes and windows. */
export const NATIVE_APPROVAL_DIALOG_MAX_MS = 600_000;
const MAX_ROUNDS = 20;

export interface ApprovalRefusal {
  action: 'refuse';
  code: string;
  status: number;
  message: string;
}
export type ApprovalGateOutcome = { action: 'forward'; body: JsonRecord } | ApprovalRefusal;

export type ApprovalReviewGate = (
  key: ApprovalReviewKey,
  body: JsonRecord,
  options?: { forceNative?: boolean },
) => Promise<ApprovalGateOutcome>;

export interface ApprovalReviewGateOptions {
  /** Core's answer to the request for a review, or null. */
  readReview(key: ApprovalReviewKey): Promise<unknown>;
  person: PersonAsked;
  openParamsWindow: OpenParamsWindow;
  /** Null when nothing can be signed: the approval then goes without. */
  signApproval(review: ApprovalReviewV1): NativeApprovalSignatureV1 | null;
  /** Aborts when the session that is there now ends. What was asked under it is void then. */
  sessionSignal(): AbortSignal;
  locale?(): string;
  dialogMaxMs?: number;
  clock?: Clock;
}

const refusal = (code: string, status: number, message: string): ApprovalRefusal => ({
  action: 'refuse',
  code,
  status,
  message,
});
const REFUSALS = {
  unavailable: refusal(
    'native_review_unavailable',
    503,
    'The approval review could not be read by the app; try again.',
  ),
  stale: refusal('approval_review_stale', 409, 'The question changed since it was shown; review it again.'),
  digestRequired: refusal(
    'approval_review_digest_required',
    428,
    'Approving needs the review digest the card showed (reviewDigest).',
  ),
  automated: refusal(
    'automation_context',
    403,
    'This app instance is automated or being debugged; high-risk approvals are not possible here.',
  ),
  timeout: refusal(
    'native_dialog_failed',
    503,
    'The system confirmation stayed open too long and was closed; try again.',
  ),
  superseded: refusal(
    'native_dialog_failed',
    503,
    'The system confirmation was replaced by a newer request; try again.',
  ),
  boxFailed: refusal('native_dialog_failed', 503, 'The system confirmation could not be shown; try again.'),
  windowFailed: refusal('native_dialog_failed', 503, 'The full parameters could not be shown; try again.'),
  cancelled: refusal('native_dialog_cancelled', 409, 'The approval was cancelled in the system confirmation.'),
};

const planId = like(hexId('command_plan'));
const deviceConfirmationId = like(/^device_confirmation_[A-Za-z0-9_-]{1,180}$/);

/** Which approval a request to the Command Bus is about, its body in the form in which it is sent; null for none. */
export function commandBusApprovalKey(path: string, body: unknown): ApprovalReviewKey | null {
  if (!isRecord(body)) return null;
  const keyOf = (kind: string, id: string | undefined) => (id === undefined ? null : { kind, id });
  const approvedStep = (id: unknown) =>
    own(body, 'decision') === 'approve' ? keyOf('device_task', deviceConfirmationId(id)) : null;
  if (commandRoutes.confirm.accepts(path)) {
    // An empty one may count as none at Core, and the plan would run.
    const isStep = ['taskId', 'confirmationId'].some(key => Boolean(own(body, key)));
    return isStep ? approvedStep(own(body, 'confirmationId')) : keyOf('command_plan', planId(own(body, 'planId')));
  }
  return approvedStep(commandRoutes.decide.read(path)?.pendingConfirmationId);
}

/** The confirmation of a plan has no decision: whatever one says, the plan would run. */
export const isRejection = ({ kind }: ApprovalReviewKey, body: JsonRecord): boolean =>
  kind !== 'command_plan' && own(body, 'decision') === 'reject';

const nameOf = (error: unknown) => (error instanceof Error ? error.name : 'error');

export function createApprovalReviewGate(options: ApprovalReviewGateOptions): ApprovalReviewGate {
  const { person, openParamsWindow, signApproval, sessionSignal, locale = () => 'en', clock = systemClock } = options;
  const { log } = person;
  const questions = createOpenQuestions({ clock, limitMs: options.dialogMaxMs ?? NATIVE_APPROVAL_DIALOG_MAX_MS });

  async function readReview(key: ApprovalReviewKey): Promise<ApprovalReviewV1 | null> {
    try {
      const review = parseApprovalReviewResponse(await options.readReview(key));
      return review?.kind === key.kind && review.id === key.id ? review : null;
    } catch {
      return null;
    }
  }

  async function confirm(review: ApprovalReviewV1, body: JsonRecord, session: AbortSignal) {
    const label = `${review.kind} ${review.id}`;
    const subject = `${review.kind}:${review.id}`;
    if (questions.isOpen(subject)) log.warn(`Native approval dialog superseded by a newer request (${label}).`);
    const question = questions.begin(subject, session);
    const { signal } = question;

    const ended = (end: QuestionEnd) => {
      log.warn(`Native approval dialog aborted (${label}): ${end === 'timeout' ? 'time limit' : end}.`);
      return end === 'timeout' ? REFUSALS.timeout : REFUSALS.superseded;
    };
    let viewed = false;
    try {
      for (let round = 1; round <= MAX_ROUNDS; round++) {
        const before = question.over();
        if (before) return ended(before);
        const { buttons, options: box } = nativeReviewDialogOptions(review, locale(), viewed);
        log.info(`Native approval dialog showing (${label}, round ${round}).`);
        let response: number;
        try {
          ({ response } = await person.showMessageBox({ ...box, signal }));
        } catch (error) {
          log.warn(`Native approval dialog failed (${label}): ${nameOf(error)}.`);
          return REFUSALS.boxFailed;
        }
        // A box that was closed for the person answers as if they had cancelled.
        const end = question.over();
        if (end) return ended(end);
        const answer = buttons[response] ?? 'cancel';
        log.info(`Native approval dialog answered (${label}): ${answer}.`);
        if (answer === 'cancel') return REFUSALS.cancelled;
        if (answer === 'approve') return approved(review, body);
        try {
          if (await openParamsWindow(nativeReviewParamsHtml(review, locale()), { signal })) viewed = true;
        } catch (error) {
          log.warn(`Native approval parameter window failed (${label}): ${nameOf(error)}.`);
          return REFUSALS.windowFailed;
        }
        log.info(`Native approval parameter window closed (${label}).`);
      }
      return REFUSALS.cancelled;
    } finally {
      question.done();
    }
  }

  function approved(review: ApprovalReviewV1, body: JsonRecord): ApprovalGateOutcome {
    log.info(`High-risk Core approval confirmed natively (${review.kind}).`);
    const nativeApproval = signApproval(review);
    const reviewDigest = review.binding.bindingDigest;
    return { action: 'forward', body: { ...body, reviewDigest, ...(nativeApproval && { nativeApproval }) } };
  }

  return async (key, sent, { forceNative = false } = {}) => {
    const session = sessionSignal();
    // Only this gate signs.
    const { nativeApproval: _, ...body } = sent;
    if (isRejection(key, body)) return { action: 'forward', body };
    const review = await readReview(key);
    // Whoever is there by now has allowed nothing.
    if (session.aborted) return REFUSALS.superseded;
    if (!review) return REFUSALS.unavailable;
    const shownDigest = own(body, 'reviewDigest');
    if (shownDigest !== undefined && shownDigest !== review.binding.bindingDigest) return REFUSALS.stale;
    if (!forceNative && !approvalNeedsNativeReview(review, body)) {
      return shownDigest === undefined ? REFUSALS.digestRequired : { action: 'forward', body };
    }
    if (refusesAutomation(person, 'High-risk Core approval refused')) return REFUSALS.automated;
    return confirm(review, body, session);
  };
}
