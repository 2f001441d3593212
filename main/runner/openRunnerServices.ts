/** What is done through the Local Runner for the person: folders, permissions, questions, files and changes. */

import type { LocalPermissionPreset } from '../../core-contracts/runner/approvals/permissionPresets.ts';
import type { TaskScopeOfferV1 } from '../../core-contracts/runner/approvals/taskScope.ts';
import { COMMAND_RUN_PREFIX } from '../../core-contracts/runner/forms.ts';
import { VPN_DAEMON_HOST_REQUEST_KIND } from '../../core-contracts/runner/hostRequest.ts';
import type { LocalDataPolicy, LocalRunnerTransport } from '../../core-contracts/runner/settings.ts';
import type { Clock } from '../../shared/clock.ts';
import { createListeners } from '../../shared/listeners.ts';
import type { Log } from '../../shared/log.ts';
import type { SessionEndReason } from '../account/session/sessionEndSignal.ts';
import type { HeldDeletion } from '../approvals/heldDeletionConfirm.ts';
import type { CoreRequest } from '../device-node/coreRequest.ts';
import type { DeviceIdentity } from '../device-node/keys/deviceIdentityCore.ts';
import type { NativeConfirmOutcome } from '../shared/native/personAsked.ts';
import { createThrottledLog } from '../shared/platform/throttledLog.ts';
import { withoutEvent } from '../shared/window/requestRegistrar.ts';
import { type ApprovalChoice, createLocalApprovals } from './approvals/approvals.ts';
import { createBatchReview } from './approvals/batchReview.ts';
import type { Confirmer } from './approvals/confirmThen.ts';
import { createFolderPolicies } from './approvals/folderPolicy.ts';
import { createHostCommandStop } from './approvals/hostCommandStop.ts';
import { createHostCommands } from './approvals/hostCommands.ts';
import { createRunGrants } from './approvals/runGrants.ts';
import { createTaskScopeHost } from './approvals/taskScopeHost.ts';
import type { RunnerEventIntake } from './connection/eventIntake.ts';
import { hostError } from './connection/hostError.ts';
import { call } from './connection/operation.ts';
import type { RunnerConnection, RunnerLink } from './connection/runnerLink.ts';
import { createBoundFiles } from './folders/boundFiles.ts';
import { createCoreBindings } from './folders/coreBindings.ts';
import { createFolderBinding, type PickFolder } from './folders/folderBinding.ts';
import { createFolderRecords } from './folders/folderRecords.ts';
import { createFolderRegistration, type FolderTimings } from './folders/folderRegistration.ts';
import type { LocalRunnerHostStore } from './folders/hostStore.ts';
import { createProjectFiles } from './folders/projectFiles.ts';
import { createRunFolders } from './folders/runFolders.ts';
import { createRunTargets } from './folders/runTargets.ts';
import { createRuntimeSpecIssuer } from './folders/runtimeSpec.ts';
import { createRemoteSettings } from './host/remoteSettings.ts';
import { createRunnerSessionEnd } from './host/sessionEnd.ts';
import { createControlRequest } from './relay/controlRequest.ts';
import { createCoreRelay, type RelayAnswer } from './relay/coreRelay.ts';
import { createRunnerSigning } from './relay/runnerSigning.ts';
import { AppControlHost, type AppControlOptions, type PrivilegedCommands } from './requests/appControlHost.ts';
import { createAppScripts } from './requests/appScript.ts';
import { createHostRequests } from './requests/hostRequests.ts';
import { createRunnerRequests } from './requests/runnerRequests.ts';
import { createSecretHandoff } from './requests/secretHandoff.ts';
import { createVpnStartGate } from './requests/vpnStartGate.ts';
import { openRuns, type RunsOptions } from './runs/openRuns.ts';
import { createRecoverability } from './runs/recoverability.ts';
import { createRunChanges } from './runs/runChanges.ts';
import { noteRemoteStart, REMOTE_START_ACCEPTED_EVENT } from './runs/runEvents.ts';
import { createVpnDaemonHost, type VpnDaemonHostOptions } from './vpn/vpnDaemonHost.ts';
import { createVpnStatusReader } from './vpn/vpnStatusReader.ts';

export interface RunnerServicesOptions
  extends Pick<RunsOptions, 'identity' | 'userRequest' | 'previewView' | 'remoteStartAccepted'> {
  link: RunnerLink;
  intake: Pick<RunnerEventIntake, 'on'>;
  store: LocalRunnerHostStore;
  timings: FolderTimings & RunsOptions['timings'];
  settings(): { defaultPreset: LocalPermissionPreset; defaultDataPolicy: LocalDataPolicy; agentDispatch: boolean };
  allowsStrongIsolation(): boolean;
  /** Why no file can be reached now. */
  unavailable(): 'runner_not_installed' | 'runner_unavailable' | null;
  headSeq?(): number | null;
  /** Connected, and healthy. */
  isRunning(): boolean;
  /** Whether the Runner holds Core's key for approvals from elsewhere. */
  syncRemoteApprovalKey(allowed?: boolean): unknown;

  /** Of this device to Core. */
  coreRequest: CoreRequest;
  coreUrl: string;
  /** The device's proof of a request that is sent from here. */
  signedHeaders(method: string, path: string, bodyText: string): Record<string, string>;
  device(): DeviceIdentity;
  transport: LocalRunnerTransport;
  appVersion: string;
  /** Names the signed-in account; null while nobody is. */
  ownerKey(): string | null;
  /** Whether Core knows this device, and somebody is signed in. */
  isDeskReady(): boolean;
  /** Whether the application made the folder for its project. */
  isAutoCreated(rootId: string): boolean;

  confirmer: Confirmer;
  confirmHeldDeletion: ((deletion: HeldDeletion) => Promise<NativeConfirmOutcome>) | null;
  pickFolder: PickFolder;
  /** Whether there is a window that could show a file. */
  rendererAvailable?(): boolean;
  showItemInFolder(path: string): void;
  openPath(path: string): Promise<string>;
  /** For one file; null when the person closed the box. */
  pickFile(title: string, extensions: string[]): Promise<string | null>;
  openExternal(url: string): Promise<unknown>;
  logTail: AppControlOptions['logTail'];
  /** The terminals, for the assistant. */
  terminals?: Omit<AppControlOptions, 'log' | 'logTail' | 'privilegedCommands'>;
  /** Runs one thing at a time as root, each after the system's own prompt. */
  administrator?: VpnDaemonHostOptions['administrator'] & PrivilegedCommands;
  isStopping(): boolean;
  deviceName(): string;
  userData: string;
  home?: string;
  emit(channel: string, payload: unknown): void;
  clock?: Clock;
  log: Pick<Log, 'info' | 'warn'>;
}
/** What the services ask of the application around the hub, and of the hub itself. */
export type RunnerServicesPlatform = Pick<
  RunnerServicesOptions,
  | 'confirmer'
  | 'confirmHeldDeletion'
  | 'pickFolder'
  | 'pickFile'
  | 'rendererAvailable'
  | 'showItemInFolder'
  | 'openPath'
  | 'openExternal'
  | 'logTail'
  | 'administrator'
>;
export type RunnerServicesHub = Pick<
  RunnerServicesOptions,
  | 'coreRequest'
  | 'signedHeaders'
  | 'device'
  | 'ownerKey'
  | 'identity'
  | 'isDeskReady'
  | 'isAutoCreated'
  | 'userRequest'
  | 'remoteStartAccepted'
  | 'previewView'
  | 'terminals'
>;

export type RunnerServices = ReturnType<typeof openRunnerServices>;

/** The frame that asked, for the Runner's own record: never with its query. */
function senderFrameOf(event: unknown): { senderFrame?: string } {
  const frame = (event as { senderFrame?: { url?: unknown } | null } | null)?.senderFrame;
  const address = String(frame?.url ?? '');
  if (!URL.canParse(address)) return {};
  const { protocol, host, pathname } = new URL(address);
  return { senderFrame: `${protocol}//${host}${pathname}`.slice(0, 200) };
}

export function openRunnerServices(options: RunnerServicesOptions) {
  const { link, intake, store, timings, settings, ownerKey, isDeskReady, confirmer, deviceName, emit, log } = options;
  const place = { userData: options.userData, ...(options.home !== undefined && { home: options.home }) };
  const control = createControlRequest(options.coreRequest, timings.coreRequestTimeoutMs);

  const records = createFolderRecords({
    store,
    link,
    timings,
    ownerKey,
    emit,
    ...place,
    isAutoCreated: options.isAutoCreated,
  });
  const runFolders = createRunFolders(records);
  const isOwnFolder = (rootId: string) => records.ownRecord(rootId) !== null;
  const registration = createFolderRegistration({ control, isDeskReady, isOwnFolder, timings, log });
  const issueRuntimeSpec = createRuntimeSpecIssuer({
    control,
    isOwnFolder,
    registration,
    timings,
    hasPolicies: () => policies.hasPolicies(),
  });
  const binding = createFolderBinding({
    link,
    records,
    registration,
    issueRuntimeSpec,
    control,
    ownerKey,
    timings,
    log,
    ...place,
    pickFolder: options.pickFolder,
    defaults: settings,
  });
  const policies = createFolderPolicies({
    link,
    records,
    issueRuntimeSpec,
    confirmer,
    deviceName,
    timings,
    log,
    allowsStrongIsolation: options.allowsStrongIsolation,
  });

  const reviews = createBatchReview({
    link,
    confirmer,
    deviceName,
    emit,
    log,
    folderLabel: rootId => records.hostRecord(rootId)?.label ?? null,
    isOwnFolder,
    boundRoots: () => records.all().map(({ rootId }) => rootId),
    isAgentRun: runId => !runId.startsWith(COMMAND_RUN_PREFIX) && runFolders.rootOf(runId) !== null,
  });
  const scopes = createTaskScopeHost({
    link,
    records,
    deviceName,
    confirmer,
    log,
    emit: event => emit('localRunner:taskScope', event),
    remembered: policies.getPolicy,
  });
  const grants = createRunGrants({ link, runFolders, timings, emit, log, approvals: () => approvals });
  const approvals = createLocalApprovals({
    link,
    records,
    reviews,
    scopes,
    policies,
    confirmer,
    deviceName,
    emit,
    log,
    taskTitle: grants.taskTitle,
  });

  const files = createProjectFiles({ link, records, timings, emit, unavailable: options.unavailable });
  const boundFiles = createBoundFiles({
    records,
    showItemInFolder: options.showItemInFolder,
    openPath: options.openPath,
  });
  const recoverability = createRecoverability({
    link,
    records,
    runFolders,
    timings,
    emit,
    log,
    confirmHeldDeletion: options.confirmHeldDeletion,
  });
  const changes = createRunChanges({
    link,
    records,
    runFolders,
    recoverability,
    emit,
    log,
    headSeq: options.headSeq ?? (() => null),
    ...(options.clock && { clock: options.clock }),
  });
  const sessionEnd = createRunnerSessionEnd({ link, store, timings, log });
  const remoteSettings = createRemoteSettings({
    control,
    ownerKey,
    log,
    syncRemoteApprovalKey: options.syncRemoteApprovalKey,
  });
  const runHostCommand = createHostCommands({ link, scopes, timings, isRunning: options.isRunning });
  const hostCommandStop = createHostCommandStop({ link, log });
  const listCoreBindings = createCoreBindings(records, control);
  const runTargets = createRunTargets({ records, agentDispatch: () => settings().agentDispatch });

  const relayed = createListeners<[path: string, body: unknown, answer: RelayAnswer]>(error =>
    log.warn('A listener to a relayed report of the Local Runner failed.', error),
  );
  // What the Runner asks for in a loop must not fill the log.
  const throttledLog = createThrottledLog(log);
  const relay = createCoreRelay({
    relayed: relayed.tell,
    link,
    timings,
    log: throttledLog,
    coreUrl: options.coreUrl,
    credentialHeaders(method, path, bodyText) {
      const { userToken } = options.identity();
      if (!userToken) throw hostError('not_signed_in');
      return { authorization: `Bearer ${userToken}`, ...options.signedHeaders(method, path, bodyText) };
    },
    ...(options.clock && { clock: options.clock }),
  });
  link.onDisconnected(relay.abortRelayedLongPolls);
  const hostRequests = createHostRequests({
    link,
    records,
    ownerKey,
    emit,
    log: throttledLog,
    isStopping: options.isStopping,
    deviceNodeId: () => options.identity().deviceNodeId,
    healthTimeoutMs: timings.healthTimeoutMs,
    ...(options.rendererAvailable && { rendererAvailable: options.rendererAvailable }),
  });
  const appControl = new AppControlHost({
    log,
    logTail: options.logTail,
    ...(options.terminals ?? { terminal: () => null }),
    ...(options.administrator && { privilegedCommands: options.administrator }),
  });
  hostRequests.serveOthers((params, connection) => appControl.handle(params, () => link.current() === connection));
  link.onDisconnected(() => appControl.cancelPrivilegedCommands());
  const vpnStatus = createVpnStatusReader();
  const vpn = createVpnStartGate({
    vpnDaemon: options.administrator ? createVpnDaemonHost({ administrator: options.administrator, log }) : null,
    noteDaemon: vpnStatus.noteDaemon,
    log,
  });
  hostRequests.serve(VPN_DAEMON_HOST_REQUEST_KIND, vpn.answerVpnDaemonStart);
  intake.on(vpn.rows);
  const secrets = createSecretHandoff({
    link,
    cards: approvals,
    pickFile: options.pickFile,
    openExternal: options.openExternal,
    log,
  });

  const requests = createRunnerRequests({
    relay,
    answers: { 'host.request': hostRequests.answerHostRequest },
    notifications: {
      'host.request': hostRequests.answerHostRequestAsNotification,
      [REMOTE_START_ACCEPTED_EVENT]: params => noteRemoteStart(params, options.remoteStartAccepted),
    },
    signing: createRunnerSigning({ ...options, credentials: options.identity }),
    hostInfo: () => ({
      appVersion: options.appVersion,
      deviceName: deviceName(),
      deviceNodeId: options.identity().deviceNodeId,
    }),
  });
  const runs = openRuns({ ...options, records, runFolders });

  // The card must be there before its box is opened.
  intake.on(approvals.rows);
  intake.on(grants.rows);
  intake.on(recoverability.rows);
  intake.on(changes.rows);
  intake.on(hostCommandStop.rows);
  const activity = ({ row }: { row: unknown }, { isHistory }: { isHistory: boolean }) =>
    void (isHistory || reviews.onRunnerEvent(row));
  intake.on({
    'source_write.preparing': activity,
    'source_write.exception_restored': activity,
    'file_batch.*': activity,
    'exec_config.held': activity,
    'task_scope.*': ({ kind, row }, { isHistory }) => void (isHistory || scopes.onRunnerEvent(kind, row)),
    'binding.*': (_row, { refresh }) => refresh('bindings'),
  });

  /** Ends what waits for a folder that is no longer bound, or for an account that is no longer signed in. */
  function voidApprovals(reason: string, rootId?: string) {
    approvals.voidPendingApprovals(reason, rootId);
    changes.dropUnsandboxed(request => rootId === undefined || request.rootId === rootId);
  }
  binding.onRevoked(rootId => {
    voidApprovals('binding_revoked', rootId);
    recoverability.forgetFolder(rootId);
  });

  const handlers = {
    ...withoutEvent({
      'localRunner:listBindings': () => records.summaries(),
      'localRunner:bindFolder': binding.bindFolder,
      'localRunner:rebindFolder': binding.rebindFolder,
      'localRunner:revokeBinding': binding.revokeBinding,
      'localRunner:listCoreBindings': () => listCoreBindings(),
      'localRunner:revealFile': boundFiles.revealBoundFile,

      'localRunner:getPolicy': policies.getPolicy,
      'localRunner:setPolicy': policies.setPolicy,
      'localRunner:setPreset': policies.setPreset,
      'localRunner:setFolderPackageRegistries': policies.setFolderPackageRegistries,
      'localRunner:getPolicyInventory': () => policies.inventory(),

      'localRunner:listApprovals': () => approvals.list(),
      'localRunner:rememberPackageRegistries': approvals.rememberPackageRegistries,
      'localRunner:provideSshSecret': secrets.provideSshSecret,
      'localRunner:provideVpnSecret': secrets.provideVpnSecret,
      'localRunner:pickVpnProfile': secrets.pickVpnProfile,
      'localRunner:openVpnSignIn': secrets.openVpnSignIn,
      'localRunner:listUnsandboxed': () => changes.pendingUnsandboxed(),
      'localRunner:decideUnsandboxed': changes.decideUnsandboxed,
      'localRunner:reviewApproval': reviews.reviewForRenderer,
      'localRunner:fullAccessStatus': grants.fullAccessStatus,

      'localRunner:requestTaskScope': (runId: string, rootId: string, offer: TaskScopeOfferV1) =>
        call(() => scopes.requestTaskScope(runId, rootId, offer), 'task_scope_failed'),
      'localRunner:listTaskScopes': (runId: string, rootId: string) =>
        call(() => scopes.listTaskScopes(runId, rootId), 'task_scope_failed'),
      'localRunner:endTaskScope': (of: { grantId: string } | { runId: string }) =>
        call(() => scopes.endTaskScope(of), 'task_scope_failed'),
      'localRunner:suggestedRules': (runId: string) => call(() => scopes.suggestedRules(runId), 'task_scope_failed'),
      'localRunner:rememberRuleBatch': (runId: string, rootId: string, rules: unknown) =>
        call(() => scopes.rememberBatch(runId, rootId, rules), 'remember_batch_failed'),
      'localRunner:hostTaskEnded': scopes.hostTaskEnded,

      'localRunner:listFileBatches': reviews.listFileBatches,
      'localRunner:getFileBatch': reviews.getFileBatch,
      'localRunner:confirmFileBatch': reviews.confirmFileBatch,
      'localRunner:discardFileBatch': reviews.discardFileBatch,
      'localRunner:cancelPreparing': reviews.cancelPreparing,

      'localRunner:filesList': files.filesList,
      'localRunner:filesRead': files.filesRead,
      'localRunner:filesWrite': files.filesWrite,
      'localRunner:filesDelete': files.filesDelete,
      'localRunner:filesSearch': files.filesSearch,

      'localRunner:listChanges': changes.listChanges,
      'localRunner:countChanges': changes.countChanges,
      'localRunner:fileDiff': changes.fileDiff,
      'localRunner:revert': changes.revert,

      'localRunner:listHeldDeletions': recoverability.listHeldDeletions,
      'localRunner:confirmHeldDeletions': recoverability.confirmHeldDeletions,
      'localRunner:discardHeldDeletions': recoverability.discardHeldDeletions,
      'localRunner:listProposals': recoverability.listProposals,
      'localRunner:getProposal': recoverability.getProposal,
      'localRunner:applyProposal': recoverability.applyProposal,
      'localRunner:discardProposal': recoverability.discardProposal,
      'localRunner:listOutputs': recoverability.listOutputs,
      'localRunner:registerOutput': recoverability.registerOutput,
      'localRunner:unregisterOutput': recoverability.unregisterOutput,
      'localRunner:purgeRevertData': recoverability.purgeRevertData,

      'localRunner:vpnStatus': vpnStatus.read,

      'localRunner:getRemoteSettings': () => remoteSettings.getRemoteSettings(),
      'localRunner:setRemoteSettings': remoteSettings.setRemoteSettings,
    }),
    'localRunner:decideApproval': (event: unknown, approvalId: string, decision: ApprovalChoice) =>
      approvals.decideApproval(approvalId, decision, senderFrameOf(event)),
    ...runs.handlers,
  };

  return {
    handlers,
    /** Awaited at each connection, once events flow. */
    async ready(connection: RunnerConnection): Promise<void> {
      await records.refreshBindings();
      await policies.refreshPolicyInventory(connection);
    },
    refreshBindings: records.refreshBindings,
    voidApprovals,
    /** Ends what the session's account was asked and had allowed. Wait for it before another one signs in. */
    async sessionEnded(reason: SessionEndReason): Promise<void> {
      voidApprovals(reason);
      vpn.forgetApprovals();
      runs.previews.sessionEnded();
      await sessionEnd.endIdentitySession(reason);
      // Work of this account must not reach the Runner in the next one's session.
      relay.abortRelayedLongPolls(reason);
      records.emitBindings();
    },
    /** Comes before anything else that is said on a new connection. */
    firstOnConnection: sessionEnd.deliver,
    getRemoteSettings: remoteSettings.getRemoteSettings,
    onRemoteControlSwitch: remoteSettings.onRemoteControlSwitch,
    onRemoteSettingsSaved: remoteSettings.onRemoteSettingsSaved,
    runHostCommand,
    stopHostCommand: hostCommandStop.stopHostCommand,
    emitBindings: records.emitBindings,
    records,
    runFolders,
    binding,
    policies,
    approvals,
    scopes,
    files,
    boundFiles,
    changes,
    recoverability,
    runTargets,
    /** What the Runner asks and tells, beside its events. */
    requests,
    /** Services further up answer the Runner's questions about what is theirs: `serve(kind, answer)`. */
    hostRequests,
    relay,
    control,
    onRelayed: relayed.add,
    runAppScript: createAppScripts({ link, isRunning: options.isRunning }),
    putEvidence: runs.evidence.putEvidence,
    getEvidence: runs.evidence.getEvidence,
    previews: runs.previews,
    cancelAgentRun: runs.cancelAgentRun,
  };
}
