import { routes } from '../routes.ts';

/** The Command Bus. The window writes these paths with `COMMAND_BUS_WINDOW_BASE` in place of `COMMAND_BUS_BASE`. */
export const COMMAND_BUS_BASE = '/v1/commands';
export const COMMAND_BUS_WINDOW_BASE = '/api/commands';

export const commandRoutes = routes('gateway', {
  fileTree: { methods: ['POST'], path: '/v1/commands/file/tree' },
  fileRead: { methods: ['POST'], path: '/v1/commands/file/read' },
  searchCode: { methods: ['POST'], path: '/v1/commands/search/code' },
  searchSymbol: { methods: ['POST'], path: '/v1/commands/search/symbol' },
  editPlan: { methods: ['POST'], path: '/v1/commands/edit/plan' },
  checkpointRestore: { methods: ['POST'], path: '/v1/commands/checkpoint/restore' },
  syntaxCheck: { methods: ['POST'], path: '/v1/commands/syntax/check' },
  confirm: { methods: ['POST'], path: '/v1/commands/:commandId/confirm' },
  cancel: { methods: ['POST'], path: '/v1/commands/:commandId/cancel' },
  hydrate: { methods: ['GET'], path: '/v1/commands/:commandId/hydrate' },
  decide: { methods: ['POST'], path: '/v1/commands/pending-confirmations/:pendingConfirmationId/decision' },
  approvalReview: { methods: ['GET'], path: '/v1/commands/approval-reviews/:approvalReviewKind/:approvalReviewId' }, // assumed
});
