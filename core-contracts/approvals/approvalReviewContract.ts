/** Core's own facts of something that it asks the person to approve, and when a card in the window is not enough. */
import { isRecord, type JsonRecord, nullable, orNull, own, type Read, record } from '../../shared/reading/read.ts';
import { any, bool, digest, is, oneOf, text } from '../../shared/reading/values.ts';
import { readableJson } from '../../shared/shownText.ts';
import { commandRoutes } from '../commands/routes.ts';
import {
  APPROVAL_REVIEW_FIELD_BOUNDS,
  APPROVAL_REVIEW_KINDS,
  APPROVAL_REVIEW_LIMITS,
  APPROVAL_REVIEW_RECOVERABLE,
  APPROVAL_REVIEW_TYPE,
  CARD_ONLY_POLICY,
  HIGH_RISK_POLICY,
  RUN_COMMAND_ACTION,
} from './values.ts';

export { isNativeApprovalSignature, type NativeApprovalSignatureV1 } from '../device-node/signedRecords.ts';

/** Which approval is meant. */
export interface ApprovalReviewKey {
  kind: string;
  id: string;
}

const { fieldChars, aiNoteChars } = APPROVAL_REVIEW_LIMITS;
const bounds = APPROVAL_REVIEW_FIELD_BOUNDS;
const words = text(fieldChars, 0);
/** A title or a path may be of any length: who shows it cuts it, and shows the whole when asked. */
const whole = text(undefined, 0);
const fact = nullable(whole);

const review = record({
  type: is(APPROVAL_REVIEW_TYPE),
  kind: oneOf(APPROVAL_REVIEW_KINDS),
  id: text(bounds.id),
  action: text(bounds.action),
  actionLabel: record({ zh: words, en: words }),
  object: fact,
  directory: fact,
  destination: fact,
  recoverable: oneOf(APPROVAL_REVIEW_RECOVERABLE),
  recoverableNote: fact,
  executionMode: text(bounds.executionMode, 0),
  fullParams: any,
  fullParamsDigest: digest,
  expandRequired: bool,
  /** The model's own words, never a fact. */
  aiNote: nullable(record({ source: is('model'), text: text(aiNoteChars, 0) })),
  binding: record({
    paramsDigest: digest,
    executionMode: text(bounds.executionMode, 0),
    target: whole,
    policyVersion: text(bounds.policyVersion, 0),
    /** Names the review as a whole: a card sends it back as `reviewDigest`, and the device signs it. */
    bindingDigest: digest,
  }),
});
export type ApprovalReviewV1 = Read<typeof review>;

export const parseApprovalReview = orNull(review);

/** Of Core's answer to `approvalReviewPath`. */
export const parseApprovalReviewResponse = (body: unknown): ApprovalReviewV1 | null =>
  isRecord(body) ? parseApprovalReview(own(body, 'review')) : null;

/** Where the gateway serves the review; null for an approval that has none. */
export const approvalReviewPath = ({ kind, id }: ApprovalReviewKey): string | null =>
  (APPROVAL_REVIEW_KINDS as readonly string[]).includes(kind)
    ? commandRoutes.approvalReview.pathOrNull({ approvalReviewKind: kind, approvalReviewId: id })
    : null;

export const isReviewDigest = (value: unknown): value is string => digest(value) !== undefined;

export const approvalReviewActionLabel = ({ actionLabel }: ApprovalReviewV1, locale: string): string =>
  /^zh/i.test(locale) ? actionLabel.zh : actionLabel.en;

/** What the action is given, whole and over several lines. */
export const approvalReviewParamsText = ({ fullParams }: ApprovalReviewV1): string => readableJson(fullParams);

const params = orNull(record({ params: record({ command: text() }) }));

/** The command that a review is about, from what would really run; null for any other action. */
export function approvalReviewRunCommand({ action, fullParams, directory }: ApprovalReviewV1) {
  if (action !== RUN_COMMAND_ACTION) return null;
  return { command: params(fullParams)?.params.command ?? null, cwdScope: directory };
}

/** Whether the approval must be finished in a box of the system. Core decides by the same rule what it wants signed. */
export function approvalNeedsNativeReview(
  { expandRequired, recoverable, action, binding }: ApprovalReviewV1,
  body: JsonRecord,
): boolean {
  if (binding.policyVersion.endsWith(CARD_ONLY_POLICY)) return false;
  return (
    expandRequired ||
    recoverable === 'not_recoverable' ||
    action === RUN_COMMAND_ACTION ||
    binding.policyVersion.endsWith(HIGH_RISK_POLICY) ||
    own(body, 'riskAcknowledged') === true
  );
}
