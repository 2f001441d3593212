import { type Clock, systemClock } from '../../shared/clock.ts';
import { type Log, silentLog } from '../../shared/log.ts';
import type { ConnectorSite } from '../connectors/connectorSite.ts';
import { adminHandlers } from './account/admin.ts';
import { appCapabilityHandlers } from './account/appCapabilities.ts';
import { billingHandlers, type PaymentHosts } from './account/billing.ts';
import { modelHandlers } from './account/models.ts';
import { profileHandlers } from './account/profile.ts';
import { reportHandlers } from './account/reports.ts';
import { signInHandlers } from './account/signIn.ts';
import { usageHandlers } from './account/usage.ts';
import { convertedDocumentHandlers } from './artifacts/convertedDocuments.ts';
import { projectUpdateHandlers } from './artifacts/intoProject.ts';
import { nativeActionHandlers } from './artifacts/nativeActions.ts';
import { browserExtensionHandlers } from './browser/extension.ts';
import { browserSessionHandlers } from './browser/sessions.ts';
import { watchedBrowserHandlers } from './browser/watchedBrowser.ts';
import { approvalHandlers } from './chat/approvals.ts';
import { artifactHandlers } from './chat/artifacts.ts';
import { attachmentHandlers } from './chat/attachments.ts';
import { cloudParseHandlers } from './chat/cloudParse.ts';
import { conversationHandlers } from './chat/conversationRoutes.ts';
import { liveConsentHandlers } from './chat/liveConsents.ts';
import { messageSearchHandlers } from './chat/messageSearch.ts';
import { permissionAutoHandlers } from './chat/permissionAuto.ts';
import { searchHandlers } from './chat/search.ts';
import { speechHandlers } from './chat/speech.ts';
import { statusLineHandlers } from './chat/statusLine.ts';
import { commandHandlers } from './commands/commands.ts';
import { componentHandlers } from './components/componentHandlers.ts';
import { uiLibraryHandlers } from './components/uiLibraries.ts';
import { openCore } from './core.ts';
import { controlStepHandlers } from './desktop-control/controlSteps.ts';
import { desktopGrantHandlers } from './desktop-control/grants.ts';
import { deviceQueueHandlers } from './device-node/deviceQueue.ts';
import { deviceHandlers } from './device-node/deviceRoutes.ts';
import { deviceTaskHandlers } from './device-node/deviceTasks.ts';
import { agentSpaceHandlers } from './knowledge/agentSpaces.ts';
import { agentHandlers, inAgentsScope } from './knowledge/agents.ts';
import { memoryHandlers } from './knowledge/memories.ts';
import { sourceHandlers } from './knowledge/sources.ts';
import { vaultHandlers } from './knowledge/vaults.ts';
import { wikiHandlers } from './knowledge/wiki.ts';
import { settlePeople } from './madeUp.ts';
import { connectorHandlers } from './mcp/connectorRoutes.ts';
import { importHandlers } from './mcp/importRoutes.ts';
import { connectorReportHandlers } from './mcp/reaching.ts';
import { registryHandlers } from './mcp/registryRoutes.ts';
import { connectorSignInHandlers } from './mcp/signIns.ts';
import { skillHandlers } from './mcp/skills.ts';
import { toolHandlers } from './mcp/tools.ts';
import { rendererHandlers } from './previews/renderer.ts';
import { folderImportHandlers } from './projects/folderImports.ts';
import { projectCommandHandlers } from './projects/projectCommands.ts';
import { projectHandlers } from './projects/projectHandlers.ts';
import { projectPackageHandlers, projectPreviewHandlers } from './projects/projectPreviews.ts';
import { projectRuleHandlers } from './projects/projectRules.ts';
import { deviceRunHandlers } from './runner/agentRuns.ts';
import { farFileHandlers } from './runner/farFiles.ts';
import { runnerFolderHandlers } from './runner/folders.ts';
import { previewServiceHandlers } from './runs/previewService.ts';
import { runHandlers } from './runs/runHandlers.ts';
import { startServer } from './server/server.ts';
import { agentTaskHandlers } from './tasks/agentTasks.ts';
import { companionHandlers } from './tasks/companion.ts';
import { remoteControlHandlers } from './tasks/phone.ts';
import { routineHandlers } from './tasks/routines.ts';
import { supervisorHandlers } from './tasks/supervisor.ts';

export interface LocalCoreOptions {
  /** Where it keeps what it knows between starts; in memory without it. */
  folder?: string;
  ports?: { bff?: number; gateway?: number };
  clock?: Clock;
  log?: Log;
  /** Without them nothing can be bought. */
  payment?: PaymentHosts;
  /** What it answers to whoever asks which one it is. */
  instance?: string;
  /** Without it nobody can sign in to a connector. */
  connectorSite?: ConnectorSite;
}

export type LocalCore = Awaited<ReturnType<typeof createLocalCore>>;

/** Plays Core, the BFF and the gateway, on two ports of this computer. */
export async function createLocalCore(options: LocalCoreOptions = {}) {
  const {
    folder,
    ports,
    clock = systemClock,
    log = silentLog,
    payment = null,
    instance = '',
    connectorSite = null,
  } = options;
  const core = openCore({ folder, clock, log, payment, instance, connectorSite });
  const people = settlePeople(core);
  // A second start finds this Core by its address and the people in its folder.
  core.records.flush();
  const areas = [
    signInHandlers,
    profileHandlers,
    usageHandlers,
    billingHandlers,
    modelHandlers,
    reportHandlers,
    adminHandlers,
    deviceHandlers,
    deviceTaskHandlers,
    desktopGrantHandlers,
    controlStepHandlers,
    deviceQueueHandlers,
    runnerFolderHandlers,
    deviceRunHandlers,
    farFileHandlers,
    projectUpdateHandlers,
    watchedBrowserHandlers,
    browserExtensionHandlers,
    browserSessionHandlers,
    approvalHandlers,
    conversationHandlers,
    messageSearchHandlers,
    appCapabilityHandlers,
    artifactHandlers,
    convertedDocumentHandlers,
    commandHandlers,
    projectHandlers,
    projectCommandHandlers,
    projectPreviewHandlers,
    projectPackageHandlers,
    projectRuleHandlers,
    folderImportHandlers,
    nativeActionHandlers,
    rendererHandlers,
    attachmentHandlers,
    cloudParseHandlers,
    runHandlers,
    previewServiceHandlers,
    componentHandlers,
    uiLibraryHandlers,
    statusLineHandlers,
    searchHandlers,
    permissionAutoHandlers,
    liveConsentHandlers,
    speechHandlers,
    connectorHandlers,
    connectorSignInHandlers,
    connectorReportHandlers,
    registryHandlers,
    importHandlers,
    skillHandlers,
    toolHandlers,
    remoteControlHandlers,
    agentTaskHandlers,
    routineHandlers,
    companionHandlers,
    supervisorHandlers,
    memoryHandlers,
    agentHandlers,
    agentSpaceHandlers,
    vaultHandlers,
    sourceHandlers,
    wikiHandlers,
  ];
  const server = await startServer({
    served: areas.flatMap(area => area(core)).map(inAgentsScope(core)),
    ports: { bff: ports?.bff ?? 0, gateway: ports?.gateway ?? 0 },
    clock,
    log,
  });
  const { accounts, admin, approvals, approvalKeys, conversations, deviceQueue, devices, deviceTasks, runs } = core;
  const { folderRequests } = core;
  return {
    ...server,
    /** The accounts that it came with, and how to sign in as them. */
    people,
    accounts,
    admin,
    approvals,
    approvalKeys,
    artifacts: core.artifacts,
    projects: core.projects,
    conversations,
    deviceQueue,
    devices,
    deviceTasks,
    folderRequests,
    runs,
    connectors: core.connectors,
    memories: core.memories,
    vaults: core.vaults,
    desktopGrants: core.desktopGrants,
    controlSteps: core.controlSteps,
    /** Ends the session of a token; whoever presents it again is told this code. */
    revoke(token: string, code?: string) {
      const session = accounts.byToken(token);
      if (!session) throw new Error('No session has this token.');
      accounts.endSession(session, code);
    },
    async close() {
      runs.close();
      await server.close();
      core.records.flush();
    },
  };
}
