/** What stands in for services that the hub does not have yet. Each says so instead of doing half of the work. */
import { commandRoutes } from '../../core-contracts/commands/routes.ts';
import { isRecord } from '../../shared/reading/read.ts';
import type { ApprovalGate } from './commandBus.ts';

const APPROVING = [commandRoutes.confirm, commandRoutes.decide];

/** No approval leaves this computer without its review, and nobody reads reviews yet. */
export const noApprovals: ApprovalGate = {
  commandBusApprovalKey(path, body) {
    const rejects = isRecord(body) && body['decision'] === 'reject';
    return !rejects && APPROVING.some(route => route.accepts(path)) ? { kind: 'unread', id: path } : null;
  },
  sendGatedApproval: async () => ({
    action: 'refuse',
    code: 'native_review_unavailable',
    message: 'The approval review could not be read by the app; try again.',
    status: 503,
  }),
};
