import {
  type ApprovalReviewKey,
  approvalReviewPath,
  parseApprovalReviewResponse,
} from '../../core-contracts/approvals/approvalReviewContract.ts';
import { COMMAND_BUS_BASE, COMMAND_BUS_WINDOW_BASE } from '../../core-contracts/commands/routes.ts';
import type { WindowApi } from '../../window-contract/api.ts';
import { ask, isRefusal } from '../state/bridge.ts';

/**
 * Names the review that the person decides on: another one is never approved in its place. So it is read when the
 * question is shown, not when it is answered. Null where none can be read.
 */
export async function reviewDigestOf(
  { commandBusRequest }: Pick<WindowApi['core'], 'commandBusRequest'>,
  key: ApprovalReviewKey,
): Promise<string | null> {
  const path = approvalReviewPath(key);
  if (path === null) return null;
  const answer = await ask(commandBusRequest(path.replace(COMMAND_BUS_BASE, COMMAND_BUS_WINDOW_BASE)));
  return isRefusal(answer) ? null : (parseApprovalReviewResponse(answer.payload)?.binding.bindingDigest ?? null);
}
