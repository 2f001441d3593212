import {
  type ApprovalReviewKey,
  type ApprovalReviewV1,
  approvalReviewPath,
  parseApprovalReviewResponse,
} from '../../core-contracts/approvals/approvalReviewContract.ts';
import { COMMAND_BUS_BASE, COMMAND_BUS_WINDOW_BASE } from '../../core-contracts/commands/routes.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import { ask, isRefusal } from '../state/bridge.ts';

type AskCore = Pick<WindowApi['core'], 'commandBusRequest'>;

/** Core's own facts of what it asks the person. Null where none can be read. */
export async function reviewOf(
  { commandBusRequest }: AskCore,
  key: ApprovalReviewKey,
): Promise<ApprovalReviewV1 | null> {
  const path = approvalReviewPath(key);
  if (path === null) return null;
  const answer = await ask(commandBusRequest(path.replace(COMMAND_BUS_BASE, COMMAND_BUS_WINDOW_BASE)));
  return isRefusal(answer) ? null : parseApprovalReviewResponse(answer.payload);
}

/**
 * Names the review that the person decides on: another one is never approved in its place. So it is read when the
 * question is shown, not when it is answered.
 */
export const reviewDigestOf = async (core: AskCore, key: ApprovalReviewKey): Promise<string | null> =>
  (await reviewOf(core, key))?.binding.bindingDigest ?? null;
