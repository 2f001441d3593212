/**
 * The window's hub: it owns the stores and services of the main process, and starts and ends them in order.
 *
 * How a subject joins: its folder has a `*.wiring.ts` with a function `openDesktop…`, which is handed what it needs of the
 * others and gives back a `Service`, that is its `handlers`, `start` and `stop`, beside whatever others call. Here it gets
 * a field, and its line in the list of services. What is opened further down is handed in as a function, to be called
 * only once the hub stands.
 */
import type { IpcMainInvokeEvent } from 'electron';
import {
  LOCAL_RUNNER_BROWSER_PAGE_FACTS_FEATURE,
  LOCAL_RUNNER_V1_BROWSER_HOST_REQUEST_KIND,
} from '../../core-contracts/browser/actionRecords.ts';
import { own } from '../../shared/reading/read.ts';
import type { WindowChannel } from '../../window-contract/channels.ts';
import type { UpdateChannel } from '../../window-contract/requests/updates.ts';
import { openDesktopAccount } from '../account/account.wiring.ts';
import { contextKey } from '../account/session/contextKey.ts';
import { createIdentityLifetime } from '../account/session/identityLifetime.ts';
import { createSessionEnd } from '../account/session/sessionEndSignal.ts';
import { openDesktopApprovalGate } from '../approvals/approvals.wiring.ts';
import { createGatedApprovalSender } from '../approvals/gatedApprovalSender.ts';
import { openLiveConsents } from '../approvals/liveConsents.wiring.ts';
import { openDesktopPermissions } from '../approvals/permissions.wiring.ts';
import { openDesktopArtifacts } from '../artifacts/artifacts.wiring.ts';
import { openDesktopAttachments } from '../attachments/requests/attachments.wiring.ts';
import { openDesktopDocuments } from '../attachments/requests/documents.wiring.ts';
import { openDesktopBrowser } from '../browser/desktop/browser.wiring.ts';
import { openBrowserElsewhere } from '../browser/elsewhere/elsewhere.wiring.ts';
import { openDesktopChat } from '../chat/chat.wiring.ts';
import { openDesktopControl } from '../desktop-control/desktopControl.wiring.ts';
import { openDesktopSteps } from '../desktop-control/desktopSteps.wiring.ts';
import { openDesktopControlGrant } from '../desktop-control/grant/grant.wiring.ts';
import { openDesktopControlOverlay } from '../desktop-control/overlay/overlay.wiring.ts';
import { openDesktopStepKinds } from '../desktop-control/step-kinds/stepKinds.wiring.ts';
import { createDesktopDevicePolling } from '../device-node/devicePolling.wiring.ts';
import { createUploadedAttachmentLedger } from '../device-node/keys/chatOriginAttestation.ts';
import { signDevicePayload } from '../device-node/keys/deviceIdentityCore.ts';
import { openDesktopDeviceNode } from '../device-node/openDeviceNode.wiring.ts';
import { openDesktopKnowledge } from '../knowledge/knowledge.wiring.ts';
import { openDesktopVault } from '../knowledge/vault.wiring.ts';
import { openDesktopCatalog } from '../mcp/catalog/catalog.wiring.ts';
import { openDesktopDeviceMcp } from '../mcp/deviceMcp.wiring.ts';
import { serveHostCaptures } from '../previews/capture/capture.wiring.ts';
import type { LocalArtifactMounts } from '../previews/local/localArtifactMounts.ts';
import { openLocalSandboxes } from '../previews/local/localSandboxes.wiring.ts';
import { openSurfacePopover } from '../previews/popover/surfacePopover.wiring.ts';
import { openDesktopPreviews } from '../previews/previews.wiring.ts';
import { openSecurePreviews } from '../previews/securePreviews.wiring.ts';
import { createProjectFileSaveHandler } from '../projects/file-save/projectFileSave.ts';
import { openDesktopProjectFolders } from '../projects/projectFolders.wiring.ts';
import { openDesktopProjects } from '../projects/projects.wiring.ts';
import { approvalEndOf } from '../runner/approvals/approvalEnds.ts';
import { requireConnection } from '../runner/connection/runnerLink.ts';
import { openDesktopLocalRunner } from '../runner/localRunner.wiring.ts';
import { veskConversationScopes } from '../shared/core-requests/conversationScopes.ts';
import { CORE_REQUEST_BASES } from '../shared/core-requests/coreAddresses.ts';
import { bffRateLimitCircuit, fetchJson } from '../shared/core-requests/fetchJson.ts';
import { createUserRequests } from '../shared/core-requests/userRequests.ts';
import { logger } from '../shared/platform/logger.ts';
import { keepsNoCredentials, trustedIpcMain } from '../shared/processWide.wiring.ts';
import { createSecrets } from '../shared/stores/secrets.ts';
import { systemStringEncryption } from '../shared/stores/secrets.wiring.ts';
import { openDesktopStores } from '../shared/stores/settingsStore.wiring.ts';
import { placedViews } from '../shared/views/views.wiring.ts';
import type { AppWindow } from '../shared/window/focusWindow.ts';
import { createRendererEvents, type EventWindow } from '../shared/window/rendererEvents.ts';
import { answering, createServices, type Quit } from '../shared/window/services.ts';
import { openDesktopSpeech } from '../speech/speech.wiring.ts';
import { openRunEvidence } from '../tasks/runEvidence.ts';
import { openDesktopTasks } from '../tasks/tasks.wiring.ts';
import { openDesktopTerminal } from '../terminal/terminal.wiring.ts';
import { openDesktopUiComponents } from '../ui-components/uiComponents.wiring.ts';
import { openDesktopViewers } from '../viewers/viewers.wiring.ts';
import { createAppState } from './appState.ts';
import { openDesktopClearData, retireDesktopLegacyGateway } from './clearData.wiring.ts';
import { createPageFarewell } from './pageFarewell.ts';
import { openDesktopPreferences } from './preferences.wiring.ts';
import { openWindowRequests } from './windowHandlers.wiring.ts';

type HubWindow = EventWindow & AppWindow;

const log = logger.of('ipc');

export class IPCManager {
  #mainWindow: HubWindow | null = null;
  readonly #events = createRendererEvents(() => this.#mainWindow);
  readonly sendToRenderer = this.#events.sendToRenderer;
  readonly #lifetime = createIdentityLifetime();
  readonly #sessionEnd = createSessionEnd(log);
  readonly onSessionEnded = this.#sessionEnd.onSessionEnded;
  readonly notifySessionEnded = this.#sessionEnd.notifySessionEnded;

  readonly #stores = openDesktopStores();
  readonly store = this.#stores.settings;
  readonly #secrets = createSecrets({
    store: this.store,
    encryption: systemStringEncryption,
    memoryOnly: keepsNoCredentials(),
    log,
  });
  readonly #userToken = () => this.#secrets.getStoredSecret('userToken');
  readonly #uploadedAttachments = createUploadedAttachmentLedger();
  readonly #userRequests = createUserRequests({ fetchJson, userToken: this.#userToken });

  readonly #desktop = openDesktopControl({ isWithdrawn: () => this.#controlGrant.client.blocksInput() });
  readonly #device = openDesktopDeviceNode({
    secrets: this.#secrets,
    userId: () => this.#account.session.user()?.id ?? null,
    currentContextBinding: () => this.#account.productContext.currentProductContext(),
    abilities: () => ({ ...this.#desktop.abilities(), appScriptsOn: this.#runner.isAppScriptOn() }),
    deviceModel: () => this.#account.deviceModel.current(),
    clearRevocationAlert: () => this.#account.revocationAlert.clear(),
    sendQueuedSignOuts: () => this.#account.pendingSignOut.flush(),
  });
  readonly #polling = createDesktopDevicePolling({
    node: this.#device,
    getUserToken: this.#userToken,
    signOutInFlight: () => this.#account.session.signOutInFlight,
    currentContextBinding: () => this.#account.productContext.currentProductContext(),
    refreshProductContextInBackground: token => this.#account.productContext.refreshProductContextInBackground(token),
    nudgeDeviceQueue: () => this.#tasks.nudgeDeviceQueue(),
    hasRecentVaultWork: () => this.#vault.vault.hasRecentActivity(),
  });
  readonly #account = openDesktopAccount({
    store: this.store,
    secrets: this.#secrets,
    lifetime: this.#lifetime,
    sendToRenderer: this.sendToRenderer,
    deviceId: () => this.#device.holder.identity.deviceId,
    registerDesktopDevice: this.#device.desktop.registerDesktopDevice,
    heartbeatDesktopDevice: this.#device.desktop.heartbeatDesktopDevice,
    unregisterDesktopDevice: this.#device.desktop.unregisterDesktopDevice,
    notifySessionEnded: this.notifySessionEnded,
    cancelRuns: source => this.#chat.cancel.handleCancelChat(null, source),
    forgetRunsAndTasks: () => this.#chat.forgetRuns(),
    forgetHiddenStarts: () => this.#polling.runStartWhileHidden.close(),
    forgetAttachments: () => this.#uploadedAttachments.clear(),
    refreshVaultWatchers: () => this.#vault.vault.refreshWatchers(),
    accountViews: () => [...this.#securePreviews.accountViews, ...this.#viewers.accountViews],
  });
  readonly handleDeepLink = this.#account.handleDeepLink;
  readonly #approvalGate = openDesktopApprovalGate({
    userToken: this.#userToken,
    signer: this.#device.signer,
    sessionSignal: this.#sessionEnd.sessionSignal,
  });
  readonly #chat = openDesktopChat({
    scopes: veskConversationScopes,
    store: this.#stores.chat,
    userRequests: this.#userRequests,
    session: this.#account.session,
    productContext: this.#account.productContext,
    lifetime: this.#lifetime,
    sendToRenderer: this.sendToRenderer,
    inConversation: this.#events.inConversation,
    hiddenStart: this.#polling.runStartWhileHidden,
    signer: this.#device.signer,
    uploadedAttachments: this.#uploadedAttachments,
    sendGatedApproval: createGatedApprovalSender(this.#approvalGate),
    runTargetFor: of => this.#runner.services.runTargets.runTargetFor(of),
    documentsOf: id => this.#documents.documents.runAttachmentRefIds(id),
    saveAs: (fileName, read) => this.#artifacts.saveAs(fileName, read),
    nudgeDeviceQueue: () => this.#tasks.nudgeDeviceQueue(),
    onRunStop: runId => {
      this.#desktopSteps.executor.runStopped(runId);
      // It may take a moment until whoever works for it has heard of it.
      this.#browser.executor.runFinished(runId);
      void this.#runner.services.cancelAgentRun(runId);
      this.#runner.services.approvals.declineFor(runId);
    },
    observeRunEvent: (sessionId, event) => {
      this.#tasks.observeRunEvent(sessionId, event);
      this.#liveConsents.observeRunEvent(sessionId, event);
    },
    runLeft: (sessionId, runId) => this.#liveConsents.runLeft(sessionId, runId),
  });

  readonly #liveConsents = openLiveConsents({
    userToken: this.#userToken,
    sessionSignal: this.#sessionEnd.sessionSignal,
    onSessionEnded: this.onSessionEnded,
    sendToRenderer: this.sendToRenderer,
  });

  readonly #files = openDesktopAttachments({
    scopes: veskConversationScopes,
    store: this.store,
    userToken: this.#userToken,
    ownerKey: this.#chat.ownerKey,
    attachments: this.#chat.attachments,
    ledger: this.#uploadedAttachments,
    onSessionEnded: this.onSessionEnded,
    isInProject: folder => this.#runner.services.runTargets.runTargetForFolder(folder) !== null,
    runnerRequest: async (...asked) => requireConnection(this.#runner.host).rpc.request(...asked),
  });

  readonly #ownsFolders = () => this.#account.session.accountOwnerKey('local-runner-owner-v1');
  readonly #previews = openDesktopPreviews({ sendToRenderer: this.sendToRenderer });
  readonly #isDeskReady = () => Object.values(this.#device.credentials()).every(token => token !== '');
  readonly #projectRoot = (projectId: string) =>
    this.#runner.services.records.rootPathForProject(projectId) ?? this.#projects.folders.rootFor(projectId);
  readonly #terminal = openDesktopTerminal({
    store: this.store,
    rootFor: this.#projectRoot,
    isRootThere: projectId =>
      this.#runner.services.records.isRootThere(projectId) ?? this.#projects.folders.isRootThere(projectId),
    emit: this.sendToRenderer,
  });
  readonly #runner = openDesktopLocalRunner({
    deviceId: () => this.#device.holder.identity.deviceId,
    deviceStatus: () => this.#device.actions.status(),
    remoteApprovalKey: this.#device.remoteApprovalKey,
    onPolled: this.#polling.onPolled,
    sendToRenderer: this.sendToRenderer,
    onSessionEnded: this.onSessionEnded,
    sessionSignal: this.#sessionEnd.sessionSignal,
    ownerKey: this.#ownsFolders,
    identity: () => ({
      ...this.#device.credentials(),
      ownerKey: this.#ownsFolders(),
      deviceNodeId: this.#device.actions.deviceNodeId || null,
    }),
    isDeskReady: this.#isDeskReady,
    isAutoCreated: rootId => this.#projectFolders.isAutoCreated(rootId),
    device: () => this.#device.holder.identity,
    coreRequest: this.#device.actions.request,
    signedHeaders: this.#device.actions.signedHeaders,
    userRequest: this.#userRequests.bffUserJsonRequest,
    remoteStartAccepted: id => this.#tasks.remoteStartAccepted(id),
    previewView: () => this.#previews.runnerPreview,
    terminals: {
      terminal: () => this.#terminal.forAssistant,
      authorizeTerminal: this.#terminal.forAssistant.authorize,
      showTerminal: this.#terminal.forAssistant.show,
    },
  });
  readonly #documents = openDesktopDocuments({
    userToken: this.#userToken,
    runner: this.#runner.deviceLocalRequest,
    deviceNodeId: () => this.#device.actions.deviceNodeId || null,
    sensitivePathReason: this.#files.sensitivePathReason,
    pastedPaths: this.#files.pastedDocuments,
    projectRoot: this.#projectRoot,
    sessionSignal: this.#sessionEnd.sessionSignal,
    onSessionEnded: this.onSessionEnded,
    onConversationDeleted: this.#chat.onConversationDeleted,
    onRunnerStatus: this.#runner.onLocalRunnerStatus,
  });
  readonly #projectFolders = openDesktopProjectFolders({
    runner: this.#runner,
    onPolled: this.#polling.onPolled,
    ownerKey: this.#ownsFolders,
    isDeskReady: this.#isDeskReady,
  });
  readonly #projects = openDesktopProjects({
    store: this.store,
    fileHashes: () => this.#stores.fileHashes,
    userToken: this.#userToken,
    ownerKey: () => this.#account.session.accountOwnerKey('local-folder-owner-v1'),
    deviceId: () => this.#device.holder.identity.deviceId,
    deviceNodeId: () => this.#device.actions.deviceNodeId,
    rootKey: this.#secrets.localFolderRootKey,
    importRequest: this.#device.actions.signedProjectWorkspaceLocalImport,
    runnerFolderLabel: projectId => this.#runner.services.records.bindingForProject(projectId)?.label ?? null,
    sendToRenderer: this.sendToRenderer,
  });
  readonly #deviceMcp = openDesktopDeviceMcp({
    runner: this.#runner,
    userToken: this.#userToken,
    account: () => this.#account.session.accountOwnerKey('connector-owner-v1'),
    deviceNodeId: () => this.#device.actions.deviceNodeId || null,
    emit: this.sendToRenderer,
  });
  readonly #browser = openDesktopBrowser({
    store: this.store,
    userToken: this.#userToken,
    accountKey: () => this.#account.session.accountOwnerKey('in-app-browser-owner-v1'),
    sendResume: async to => {
      const resumed = await this.#runner.services.hostRequests.resumeBrowserControl(to);
      return resumed === null ? null : { resumed };
    },
    declineSteps: runId => this.#runner.services.approvals.declineFor(runId, 'browser_action'),
    pushBrowserFrames: this.#runner.pushBrowserFrames,
    readRemoteSettings: () => this.#runner.services.getRemoteSettings(),
    onRemoteControlSwitch: this.#runner.services.onRemoteControlSwitch,
    onAuthReady: this.#device.desktop.onAuthReady,
    pageFactsSupported: () =>
      this.#runner.host.current()?.hello.capabilities.includes(LOCAL_RUNNER_BROWSER_PAGE_FACTS_FEATURE) ?? false,
    pictureTaken: (...taken) => this.#desktopSteps.browserPictureTaken(...taken),
    sendToRenderer: this.sendToRenderer,
  });
  readonly #controlGrant = openDesktopControlGrant({
    store: this.store,
    getUserToken: this.#userToken,
    getDeviceToken: () => this.#device.credentials().deviceToken,
    signedCoreRequest: this.#device.actions.signedCoreRequest,
    onAuthReady: this.#device.desktop.onAuthReady,
    onPolled: this.#polling.onPolled,
    onSessionEnded: this.onSessionEnded,
    onLocalRunnerStatus: this.#runner.onLocalRunnerStatus,
    sendToRenderer: this.sendToRenderer,
  });
  readonly #farewell = createPageFarewell(this.sendToRenderer);
  readonly #desktopOverlay = openDesktopControlOverlay({
    platform: this.#desktop.abilities().platform,
    inputActivity: () => this.#desktop.computer.inputActivity(),
    stepActive: () => this.#desktopSteps.executor.stepActive(),
    sendToRenderer: this.sendToRenderer,
  });
  readonly #desktopSteps = openDesktopSteps({
    computer: this.#desktop.computer,
    desktop: this.#desktop.desktop,
    presenter: this.#desktopOverlay.presenter,
    kept: { store: this.store, secrets: this.#secrets },
    request: this.#device.actions.signedCoreRequest,
    hasSession: this.#isDeskReady,
    currentContextBinding: () => this.#account.productContext.currentProductContext(),
    isWithdrawn: () => this.#controlGrant.client.blocksInput(),
    reportsInterruptedByUser: () => this.#controlGrant.client.reportsInterruptedByUser(),
    evidence: this.#runner.desktopControlEvidence,
    onHostTaskEnded: (commandId, reason) =>
      void this.#runner.services.scopes.hostTaskEnded(commandId, reason).catch(() => {}),
    inAppBrowserAvailable: () => this.#runner.host.current() !== null,
    onUserPauseEnded: () => this.#desktopOverlay.end('run_finished'),
    stepKinds: openDesktopStepKinds({
      runHostCommand: this.#runner.services.runHostCommand,
      stopHostCommand: this.#runner.services.stopHostCommand,
      runAppScript: this.#runner.services.runAppScript,
      rootIdForProject: id => this.#runner.services.records.rootIdForProject(id),
      asksForAdministrator: this.#runner.asksForAdministrator,
      isAppScriptOn: this.#runner.isAppScriptOn,
    }),
  });
  readonly #tasks = openDesktopTasks({
    settings: this.store,
    chatStore: this.#stores.chat,
    chat: this.#chat,
    userToken: this.#userToken,
    nodeId: () => this.#device.actions.deviceNodeId,
    deviceId: () => this.#device.holder.identity.deviceId,
    signer: this.#device.signer,
    placementRequest: this.#device.sessionPlacement,
    bffRequest: this.#userRequests.bffUserJsonRequest,
    runFacts: this.#chat.agentTaskRunFacts,
    heartbeat: this.#device.desktop.heartbeatDesktopDevice,
    sendGatedApproval: createGatedApprovalSender(this.#approvalGate),
    isSignedIn: () => this.#userToken() !== '' && this.#account.productContext.currentProductContext() !== null,
    onSessionRevoked: revocation => this.#account.handlePushedRevocation(this.#userToken(), revocation),
    remoteTaskStartAllowed: async () => {
      const settings = await this.#runner.services.getRemoteSettings();
      return settings.ok ? (settings.value.allowRemoteTaskStart ?? null) : null;
    },
    send: this.sendToRenderer,
  });
  readonly #artifacts = openDesktopArtifacts({
    store: this.store,
    device: this.#device.actions,
    contextKey: () => contextKey(this.#account.productContext.currentProductContext()),
    sendGatedApproval: createGatedApprovalSender(this.#approvalGate),
    requestPoll: this.#polling.accelerate,
    sendToRenderer: this.sendToRenderer,
  });
  readonly #surfacePopover = openSurfacePopover({ sendToRenderer: this.sendToRenderer });
  readonly #securePreviews = openSecurePreviews({
    signedCoreRequest: this.#device.actions.signedCoreRequest,
    coreRendererOrigin: this.#device.actions.coreRendererOrigin,
    deviceId: () => this.#device.holder.identity.deviceId,
    deviceNodeId: () => this.#device.actions.deviceNodeId || null,
    sign: text => signDevicePayload(this.#device.holder.identity.privateKeyPem, text),
    authGeneration: () => this.#lifetime.generation,
    signedIn: () => this.#userToken() !== '',
    landed: this.#artifacts.localBytes.persistedDeliverableBytes,
    onSelecting: this.#surfacePopover.prepare,
    sendToRenderer: this.sendToRenderer,
  });
  readonly #knowledge = openDesktopKnowledge({
    scopes: veskConversationScopes,
    userToken: this.#userToken,
    request: this.#userRequests.coreUserJsonRequest,
    capabilityScope: () => this.#account.session.accountOwnerKey('knowledge-owner-v1'),
    personalAgentCapability: () => this.#account.productContext.productContextFacts().personalAgent,
  });
  readonly #viewers = openDesktopViewers({
    scopes: veskConversationScopes,
    userToken: this.#userToken,
    readBoundImageBytes: this.#runner.services.boundFiles.readBoundImageBytes,
    getEvidence: this.#runner.services.getEvidence,
    resolveBoundMediaFile: this.#runner.services.boundFiles.resolveBoundMediaFile,
    account: () => this.#account.session.accountOwnerKey('isolated-media-owner-v1'),
    sendToRenderer: this.sendToRenderer,
  });
  readonly #vault = openDesktopVault({
    store: this.store,
    fileHashes: () => this.#stores.fileHashes,
    deviceNodeId: () => this.#device.actions.deviceNodeId,
    currentContextBinding: () => this.#account.productContext.currentProductContext(),
    coreRequest: (method, path, body, timeoutMs, veskId) =>
      this.#device.actions.signedCoreRequest(method, path, body, timeoutMs, undefined, veskId),
    userRequest: this.#userRequests.coreUserJsonRequest,
    requestPoll: this.#polling.accelerate,
    onPolled: this.#polling.onPolled,
    emit: update => this.sendToRenderer('knowledgeVault:update', update),
  });
  readonly #sandboxes = openLocalSandboxes({
    signedIn: () => this.#userToken() !== '',
    landed: this.#artifacts.localBytes.persistedDeliverableBytes,
    delivered: this.#artifacts.localBytes.fetchSelfContainedDeliverable,
  });
  readonly #preferences = openDesktopPreferences({ store: this.store, sendToRenderer: this.sendToRenderer });
  readonly #clearData = openDesktopClearData({
    session: this.#account.session,
    cancelRuns: source => this.#chat.cancel.handleCancelChat(null, source),
    endAtCore: this.#account.signOut.endAtCore,
    clearLocalAuthSession: this.#account.clearLocalAuthSession,
    clearSettings: this.#secrets.clearSettings,
    clearChats: () => {
      this.#chat.unsent.forget();
      this.#stores.chat.clear();
    },
    settingsCleared: this.#preferences.settingsCleared,
  });
  readonly #appState = createAppState({
    identity: () => this.#device.holder.identity,
    settings: this.store,
    chat: this.#stores.chat,
    // A page that begins meanwhile would go in, and out again where the sign-in fails.
    userToken: () => (this.#account.session.signInInFlight ? '' : this.#userToken()),
    getSettings: this.#preferences.getSettings,
    actionCount: 0,
  });

  readonly #runEvidence = openRunEvidence({ token: this.#userToken, baseUrl: CORE_REQUEST_BASES.bff });

  /** In the order of their start. They end the other way round. */
  readonly #services = createServices<IpcMainInvokeEvent, HubWindow>(
    answering<Exclude<WindowChannel, UpdateChannel>>()({
      account: this.#account,
      chat: this.#chat,
      files: this.#files,
      documents: this.#documents,
      preferences: this.#preferences,
      appState: this.#appState,
      device: this.#device,
      clearData: this.#clearData,
      runEvidence: this.#runEvidence,
      farewell: this.#farewell,
      tasks: this.#tasks,
      windowRequests: openWindowRequests({
        sendToRenderer: this.sendToRenderer,
        vault: this.#vault.vault,
        fileActionStatus: () => this.#device.actions.status(),
      }),
      placedViews,
      polling: this.#polling,
      runner: this.#runner,
      previews: this.#previews,
      hostCaptures: serveHostCaptures(this.#runner, this.#previews.runnerPreview),
      terminal: this.#terminal,
      speech: openDesktopSpeech({
        store: this.store,
        userToken: this.#userToken,
        onSessionEnded: this.onSessionEnded,
        sendToRenderer: this.sendToRenderer,
      }),
      permissions: openDesktopPermissions({
        store: this.store,
        userToken: this.#userToken,
        sendToRenderer: this.sendToRenderer,
      }),
      liveConsents: this.#liveConsents,
      projectFolders: this.#projectFolders,
      catalog: openDesktopCatalog({ userToken: this.#userToken, oauthOpener: this.#deviceMcp.cloudSignIn }),
      projects: { ...this.#projects, guard: this.#runner.guard },
      uiComponents: openDesktopUiComponents({ userToken: this.#userToken }),
      deviceMcp: { ...this.#deviceMcp, guard: this.#runner.guard },
      browser: this.#browser,
      browserElsewhere: openBrowserElsewhere({
        userToken: this.#userToken,
        sessionSignal: this.#sessionEnd.sessionSignal,
        saveAs: this.#artifacts.saveAs,
        sendToRenderer: this.sendToRenderer,
      }),
      controlGrant: { ...this.#controlGrant, guard: this.#runner.guard },
      desktop: this.#desktop,
      desktopSteps: this.#desktopSteps,
      desktopOverlay: { ...this.#desktopOverlay, guard: this.#runner.guard },
      artifacts: this.#artifacts,
      knowledge: this.#knowledge,
      vault: this.#vault,
      sandboxes: this.#sandboxes,
      securePreviews: this.#securePreviews,
      viewers: this.#viewers,
      surfacePopover: this.#surfacePopover,
    }),
    { gate: trustedIpcMain, log },
  );

  constructor() {
    this.#device.actions.attachTaskHandler(
      createProjectFileSaveHandler({
        rootFor: this.#projects.folders.rootFor,
        isRootThere: this.#projects.folders.isRootThere,
        runnerFilesFor: this.#runner.services.files.projectFilesForProject,
        ledger: this.#projects.folders,
        log,
      }),
    );
    retireDesktopLegacyGateway(this.store);
    this.#secrets.migrateStoredSecrets();
    this.#runner.services.onRemoteSettingsSaved(this.#tasks.remoteSettingsChanged);
    this.onSessionEnded(this.#browser.sessionEnded);
    this.onSessionEnded(() => this.#desktopOverlay.end('session_ended'));
    this.onSessionEnded(this.#desktopSteps.sessionEnded);
    this.#device.actions.attachControlWorker(this.#desktopSteps.executor);
    this.#desktopOverlay.onTakeover(({ paused }) => {
      if (paused) return this.#desktopSteps.executor.pauseForUser();
      this.#desktopSteps.executor.resumeForUser();
      this.#polling.accelerate();
    });
    this.onSessionEnded(this.#artifacts.sessionEnded);
    this.#lifetime.onIdentityTransition(this.#browser.identityChanged);
    this.#lifetime.onIdentityTransition(this.#deviceMcp.identityChanged);
    this.#runner.services.hostRequests.serve(LOCAL_RUNNER_V1_BROWSER_HOST_REQUEST_KIND, this.#browser.executor.handle);
    this.#runner.intake.on({
      'agent.run.finished': ({ runId }, { isHistory }) =>
        void (isHistory || this.#browser.executor.runFinished(runId ?? '')),
      'approval.decided': ({ local, runId }, { isHistory }) => {
        const isStep = own(local, 'kind') === 'browser_action'; // assumed
        if (isStep && !isHistory && approvalEndOf(local) === 'denied') this.#browser.executor.stepDeclined(runId ?? '');
      },
    });
    this.#clearData.onAllDataClearing(this.#browser.allDataClearing);
    this.#clearData.onAllDataClearing(this.#deviceMcp.allDataClearing);
    this.onSessionEnded(reason => this.#previews.runnerPreview.close(reason));
    this.onSessionEnded(this.#terminal.sessionEnded);
    this.onSessionEnded(this.#projects.sessionEnded);
    this.#lifetime.onIdentityTransition(this.#projects.identityChanged);
    this.#lifetime.onIdentityTransition(this.#sandboxes.identityChanged);
    this.#lifetime.onIdentityTransition(this.#securePreviews.identityChanged);
    this.#lifetime.onIdentityTransition(this.#viewers.identityChanged);
    this.#lifetime.onIdentityTransition(() => {
      bffRateLimitCircuit.clear();
      veskConversationScopes.clear();
      this.#polling.resetBackoff();
      this.#uploadedAttachments.clear();
      this.#tasks.ownerChanged();
    });
  }

  /** Called once, before the window's pages load. */
  init(mainWindow: HubWindow, { localSandboxes }: { localSandboxes: LocalArtifactMounts }): void {
    this.#sandboxes.serveFrom(localSandboxes);
    this.#mainWindow = mainWindow;
    this.#services.start(mainWindow);
    log.info('IPC Manager initialized');
  }

  letPageFinish(): Promise<void> {
    return this.#farewell.ask();
  }

  /** Resolves when all services have ended. */
  destroy(quit: Quit): Promise<void> {
    return this.#services.stop(quit);
  }

  get authenticatedLifetimeGeneration(): number {
    return this.#lifetime.generation;
  }

  set authenticatedLifetimeGeneration(next: number) {
    this.#lifetime.generation = next;
  }
}
