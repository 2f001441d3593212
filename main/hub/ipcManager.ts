/** The window's hub: it owns the stores and services of the main process, and starts and ends them in order. */
import {
  accountPageHandlers,
  accountSessionHandlers,
  accountSignInHandlers,
  adminHandlers,
  openDesktopAccount,
} from '../account/account.wiring.ts';
import { createIdentityLifetime } from '../account/session/identityLifetime.ts';
import { createSessionEnd } from '../account/session/sessionEndSignal.ts';
import { openDesktopApprovalGate } from '../approvals/approvals.wiring.ts';
import { createGatedApprovalSender } from '../approvals/gatedApprovalSender.ts';
import { desktopChatHandlers, openDesktopChat } from '../chat/chat.wiring.ts';
import { createDesktopDevicePolling } from '../device-node/devicePolling.wiring.ts';
import { createUploadedAttachmentLedger } from '../device-node/keys/chatOriginAttestation.ts';
import { openDesktopDeviceNode } from '../device-node/openDeviceNode.wiring.ts';
import { fetchJson } from '../shared/core-requests/fetchJson.ts';
import { createUserRequests } from '../shared/core-requests/userRequests.ts';
import { logger } from '../shared/platform/logger.ts';
import {
  applicationMenu,
  createTrayManager,
  keepsNoCredentials,
  prefersChinese,
  trustedIpcMain,
} from '../shared/processWide.wiring.ts';
import { createSecrets } from '../shared/stores/secrets.ts';
import { systemStringEncryption } from '../shared/stores/secrets.wiring.ts';
import { openDesktopStores } from '../shared/stores/settingsStore.wiring.ts';
import { createRendererEvents, type EventWindow } from '../shared/window/rendererEvents.ts';
import { registerRequests } from '../shared/window/requestRegistrar.ts';
import { createAppState } from './appState.ts';
import { clearDataHandlers } from './clearData.ts';
import { openDesktopClearData, retireDesktopLegacyGateway } from './clearData.wiring.ts';
import { createPreferences, preferenceHandlers } from './preferences.ts';
import { desktopAppearance, systemLoginItem } from './preferences.wiring.ts';
import { desktopWindowHandlers, openDeveloperTools } from './windowHandlers.wiring.ts';

type TrayWindow = Parameters<ReturnType<typeof createTrayManager>['init']>[0];
export type HubWindow = EventWindow & TrayWindow;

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

  readonly #device = openDesktopDeviceNode({
    secrets: this.#secrets,
    userId: () => this.#account.session.user()?.id ?? null,
    currentContextBinding: () => this.#account.productContext.currentProductContext(),
    abilities: () => ({ computer: null, appScriptsOn: false }),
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
  });
  readonly #account = openDesktopAccount({
    store: this.store,
    secrets: this.#secrets,
    lifetime: this.#lifetime,
    sendToRenderer: this.sendToRenderer,
    deviceId: () => this.#device.holder.identity.deviceId,
    registerDesktopDevice: this.#device.desktop.registerDesktopDevice,
    unregisterDesktopDevice: this.#device.desktop.unregisterDesktopDevice,
    notifySessionEnded: this.notifySessionEnded,
    cancelRuns: source => this.#chat.cancel.handleCancelChat(null, source),
    forgetRunsAndTasks: () => this.#chat.forgetRuns(),
    forgetHiddenStarts: () => this.#polling.runStartWhileHidden.close(),
    forgetAttachments: () => this.#uploadedAttachments.clear(),
    refreshVaultWatchers() {},
    accountViews: () => [],
  });
  readonly handleDeepLink = this.#account.handleDeepLink;
  readonly #approvalGate = openDesktopApprovalGate({
    userToken: this.#userToken,
    signer: this.#device.signer,
    sessionSignal: this.#sessionEnd.sessionSignal,
  });
  readonly #chat = openDesktopChat({
    store: this.#stores.chat,
    userRequests: createUserRequests({ fetchJson, userToken: this.#userToken }),
    session: this.#account.session,
    productContext: this.#account.productContext,
    lifetime: this.#lifetime,
    sendToRenderer: this.sendToRenderer,
    inConversation: this.#events.inConversation,
    hiddenStart: this.#polling.runStartWhileHidden,
    signer: this.#device.signer,
    uploadedAttachments: this.#uploadedAttachments,
    sendGatedApproval: createGatedApprovalSender(this.#approvalGate),
  });

  readonly #tray = createTrayManager(systemLoginItem);
  readonly #preferences = createPreferences({
    store: this.store,
    tray: this.#tray,
    rebuildApplicationMenu: applicationMenu.rebuild,
    appearance: desktopAppearance(this.store),
    sendToRenderer: this.sendToRenderer,
    log,
  });
  readonly #clearData = openDesktopClearData({
    session: this.#account.session,
    cancelRuns: source => this.#chat.cancel.handleCancelChat(null, source),
    clearLocalAuthSession: this.#account.clearLocalAuthSession,
    clearSettings: this.#secrets.clearSettings,
    clearChats: () => {
      this.#chat.unsent.forget();
      this.#stores.chat.clear();
    },
    settingsCleared: this.#preferences.settingsCleared,
  });
  #stopPolling = () => {};

  constructor() {
    retireDesktopLegacyGateway(this.store);
    this.#secrets.migrateStoredSecrets();
    this.#lifetime.onIdentityTransition(() => {
      this.#polling.resetBackoff();
      this.#uploadedAttachments.clear();
    });
  }

  /** Called once, before the window's pages load. */
  init(mainWindow: HubWindow): void {
    this.#mainWindow = mainWindow;
    this.#account.start();
    this.#chat.start();
    this.#startTray(mainWindow);
    this.#registerHandlers();
    this.#stopPolling = this.#polling.startDeviceNodePolling();
    openDeveloperTools();
    log.info('IPC Manager initialized');
  }

  /** Called once, when the application quits. */
  destroy(): void {
    this.#stopPolling();
    this.#account.stop();
    this.#chat.destroy();
    this.#tray.destroy();
  }

  get authenticatedLifetimeGeneration(): number {
    return this.#lifetime.generation;
  }

  set authenticatedLifetimeGeneration(next: number) {
    this.#lifetime.generation = next;
  }

  #startTray(mainWindow: HubWindow) {
    const { trayChanges } = this.#preferences;
    this.#tray.setIconEnabledChangeCallback(trayChanges.iconEnabled);
    this.#tray.setAutoLaunchChangeCallback(trayChanges.autoLaunch);
    this.#tray.setTerminalSshAgentChangeCallback(trayChanges.terminalSshAgent);
    this.#tray.init(mainWindow, { iconEnabled: this.store.get('showMenuBarIcon') === true, prefersChinese });
    this.#tray.setTerminalSshAgent(this.store.get('terminalForwardSshAgent') === true);
    applicationMenu.rebuild();
  }

  #registerHandlers() {
    const { handleGetState } = createAppState({
      identity: () => this.#device.holder.identity,
      settings: this.store,
      chat: this.#stores.chat,
      userToken: this.#userToken,
      getSettings: this.#preferences.getSettings,
      actionCount: 0,
    });
    const { handleGetIdentity, handleExportIdentity, handleImportIdentity } = this.#device.identityRequests;
    registerRequests(trustedIpcMain, {
      'app:getState': handleGetState,
      ...preferenceHandlers(this.#preferences),
      'identity:get': handleGetIdentity,
      'identity:export': handleExportIdentity,
      'identity:import': handleImportIdentity,
      ...accountSignInHandlers(this.#account),
      ...accountSessionHandlers(this.#account),
      ...adminHandlers(this.#account),
      ...accountPageHandlers(this.#account, this.#device.desktop),
      ...desktopChatHandlers(this.#chat),
      ...this.#device.requestHandlers,
      ...clearDataHandlers(this.#clearData),
      ...desktopWindowHandlers(this),
    });
    log.info('All IPC handlers registered');
  }
}
