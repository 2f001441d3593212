import type { ApprovalReviewV1 } from '../approvalReviewContract.ts';

/** A review of something harmless. */
export const testReview = (of: Partial<ApprovalReviewV1> = {}): ApprovalReviewV1 => ({
  type: 'vesk_core.approval_review.v1',
  kind: 'command_plan',
  id: `command_plan_${'a'.repeat(32)}`,
  action: 'desktop.open_file',
  actionLabel: { zh: '打开文件', en: 'Open a file' },
  object: 'report.txt',
  directory: null,
  destination: null,
  recoverable: 'no_side_effect',
  recoverableNote: null,
  executionMode: 'this computer',
  fullParams: { path: 'report.txt' },
  fullParamsDigest: 'd'.repeat(64),
  expandRequired: false,
  aiNote: null,
  binding: {
    paramsDigest: 'd'.repeat(64),
    executionMode: 'this computer',
    target: 'report.txt',
    policyVersion: 'p1',
    bindingDigest: 'b'.repeat(64),
  },
  ...of,
});
