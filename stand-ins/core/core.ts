import type { Clock } from '../../shared/clock.ts';
import type { Log } from '../../shared/log.ts';
import type { ConnectorSite } from '../connectors/connectorSite.ts';
import { openAdmin } from './account/admin.ts';
import type { PaymentHosts } from './account/billing.ts';
import type { ContentReport } from './account/reports.ts';
import { openNativeActions } from './artifacts/nativeActions.ts';
import { openWatchedBrowsers } from './browser/watchedBrowser.ts';
import { openApprovals } from './chat/approvals.ts';
import { openArtifacts } from './chat/artifacts.ts';
import { openAttachments } from './chat/attachments.ts';
import { openConversations } from './chat/conversations.ts';
import { openCommands } from './commands/commands.ts';
import { openControlSteps } from './desktop-control/controlSteps.ts';
import { openDesktopGrants } from './desktop-control/grants.ts';
import { openApprovalKeys } from './device-node/approvalKeys.ts';
import { openDeviceQueue } from './device-node/deviceQueue.ts';
import { openDevices } from './device-node/devices.ts';
import { openDeviceTasks } from './device-node/deviceTasks.ts';
import type { NamedAgent } from './knowledge/agents.ts';
import { openMemories } from './knowledge/memories.ts';
import { openPersonalTasks } from './knowledge/personalTasks.ts';
import { openVaults } from './knowledge/vaults.ts';
import { makeUpHistory } from './madeUp.ts';
import { openConnectors } from './mcp/connectors.ts';
import type { ImportScan } from './mcp/importRoutes.ts';
import { openFolderSaves } from './projects/folderSaves.ts';
import { openProjectCommands } from './projects/projectCommands.ts';
import { openProjectPreviews } from './projects/projectPreviews.ts';
import { openProjects } from './projects/projects.ts';
import type { DeviceFolder, FolderRequests } from './runner/folders.ts';
import { openRuns } from './runs/runs.ts';
import { openAccounts } from './server/accounts.ts';
import { openRecords } from './server/records.ts';
import { openCrossChat } from './tasks/crossChat.ts';
import { openGoals } from './tasks/goals.ts';
import { openSubtasks } from './tasks/subtasks.ts';

/** What the areas of the local Core share. */
export type Core = ReturnType<typeof openCore>;

export function openCore(of: {
  folder: string | undefined;
  clock: Clock;
  log: Log;
  payment: PaymentHosts | null;
  instance: string;
  connectorSite: ConnectorSite | null;
}) {
  const { clock, log, payment, instance, connectorSite } = of;
  const records = openRecords(of.folder);
  const accounts = openAccounts({ records, clock });
  const conversations = openConversations({ records, clock, makeUp: makeUpHistory });
  const artifacts = openArtifacts({ records, clock, conversations });
  const devices = openDevices({ records, clock, log, accounts });
  const approvals = openApprovals({ records, devices });
  const commands = openCommands();
  const projects = openProjects({ records, clock });
  const deviceTasks = openDeviceTasks({ records, clock, devices });
  openFolderSaves({ projects, devices, deviceTasks });
  const desktopGrants = openDesktopGrants({ records, clock });
  const attachments = openAttachments({ records, clock });
  const runs = openRuns({ records, clock, conversations, artifacts, attachments });
  return {
    clock,
    log,
    payment,
    instance,
    connectorSite,
    records,
    accounts,
    admin: openAdmin({ records, clock, accounts }),
    devices,
    desktopGrants,
    deviceQueue: openDeviceQueue({ records, clock }),
    approvals,
    commands,
    projects,
    projectCommands: openProjectCommands({ records, projects, approvals, commands }),
    projectPreviews: openProjectPreviews({ records, clock }),
    deviceTasks,
    nativeActions: openNativeActions({ records, clock, artifacts, approvals, devices, deviceTasks, commands }),
    approvalKeys: openApprovalKeys({ records, clock }),
    conversations,
    artifacts,
    attachments,
    folderRequests: records.listed<FolderRequests>('folder-requests'),
    deviceFolders: records.listed<DeviceFolder>('runner-folders'),
    runs,
    subtasks: openSubtasks({ records, clock, runs }),
    goals: openGoals({ records, clock, runs }),
    crossChat: openCrossChat({ records, approvals, runs }),
    controlSteps: openControlSteps({ clock, runs, records, desktopGrants }),
    watchedBrowsers: openWatchedBrowsers({ clock }),
    /** By the computer's node id. */
    importScans: records.listed<ImportScan>('mcp-import-scans'),
    /** By their people. */
    skillsOff: records.listed<string[]>('skills-off'),
    connectors: openConnectors({ records, clock, devices, connectorSite }),
    vaults: openVaults({ records, clock }),
    memories: openMemories({ records, clock }),
    personalTasks: openPersonalTasks({ records, clock, runs }),
    namedAgents: records.listed<NamedAgent>('named-agents'),
    reports: records.listed<ContentReport>('reports'),
  };
}
