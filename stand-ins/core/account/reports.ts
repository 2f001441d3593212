import { accountGatewayRoutes } from '../../../core-contracts/account/routes.ts';
import type { Core } from '../core.ts';
import { hex, iso } from '../server/accounts.ts';
import { ok, refuse, serve } from '../server/handlers.ts';

export interface ContentReport {
  reportId: string;
  userId: string;
  targetKind: string;
  targetId: string;
  reason: string;
  note: string | null;
  status: string;
  resolutionNote: string | null;
  assignedTo: string | null;
  createdAt: string;
}

export function reportHandlers({ accounts, clock, reports }: Core) {
  return serve(accountGatewayRoutes, accounts.signedIn, {
    report({ account, body }) {
      const { targetKind, targetId, reason, note } = body;
      if (typeof targetKind !== 'string' || typeof targetId !== 'string' || typeof reason !== 'string') {
        return refuse(400, 'report_invalid', 'A report names what it is about and why.');
      }
      const report: ContentReport = {
        reportId: hex('crp'),
        userId: account.userId,
        targetKind,
        targetId,
        reason,
        note: typeof note === 'string' ? note : null,
        status: 'open',
        resolutionNote: null,
        assignedTo: null,
        createdAt: iso(clock.now()),
      };
      reports.put(report.reportId, report);
      return ok({ report });
    },
    ownReports: ({ account }) => ok({ reports: reports.all().filter(one => one.userId === account.userId) }),
  });
}
