import type { Clock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import { openAccounts } from './accounts.ts';
import { openAdmin } from './admin.ts';
import { openApprovalKeys } from './approvalKeys.ts';
import { openApprovals } from './approvals.ts';
import { openArtifacts } from './artifacts.ts';
import { openAttachments } from './attachments.ts';
import type { PaymentHosts } from './billing.ts';
import { openConversations } from './conversations.ts';
import { openDeviceQueue } from './deviceQueue.ts';
import { openDevices } from './devices.ts';
import { openDeviceTasks } from './deviceTasks.ts';
import { makeUpHistory } from './madeUp.ts';
import { openRecords } from './records.ts';
import type { ContentReport } from './reports.ts';
import { openRuns } from './runs/runs.ts';

/** What the areas of the local Core share. */
export type Core = ReturnType<typeof openCore>;

export function openCore(of: {
  folder: string | undefined;
  clock: Clock;
  log: Log;
  payment: PaymentHosts | null;
  instance: string;
}) {
  const { clock, log, payment, instance } = of;
  const records = openRecords(of.folder);
  const accounts = openAccounts({ records, clock });
  const conversations = openConversations({ records, clock, makeUp: makeUpHistory });
  const artifacts = openArtifacts({ records, conversations });
  const devices = openDevices({ records, clock, log, accounts });
  return {
    clock,
    log,
    payment,
    instance,
    records,
    accounts,
    admin: openAdmin({ records, clock, accounts }),
    devices,
    deviceTasks: openDeviceTasks({ records, clock }),
    deviceQueue: openDeviceQueue({ records, clock }),
    approvals: openApprovals({ records, devices }),
    approvalKeys: openApprovalKeys({ records, clock }),
    conversations,
    artifacts,
    attachments: openAttachments({ records, clock }),
    runs: openRuns({ records, clock, conversations, artifacts }),
    reports: records.listed<ContentReport>('reports'),
  };
}
