/** The Local Runner as one piece of the hub: its host, and what the window asks of it. */

import { join } from 'node:path';
import { coreActivity } from '../../core-adapter/core-access/coreActivity.ts';
import { RUNNER_BROWSER_FRAMES_PATH } from '../../core-contracts/browser/browserFramePushContracts.ts';
import type { LocalRunnerTransport } from '../../core-contracts/runner/settings.ts';
import type { Clock } from '../../shared/clock.ts';
import { createListeners } from '../../shared/listeners.ts';
import type { Log } from '../../shared/log.ts';
import { own } from '../../shared/reading/read.ts';
import { bool, object } from '../../shared/reading/values.ts';
import type { RunnerSettingsPatch } from '../../window-contract/requests/runner/runnerHost.ts';
import { isRunnerGone } from '../../window-contract/requests/runner/runnerHost.ts';
import type { SessionEndReason } from '../account/session/sessionEndSignal.ts';
import type { AutomationContext } from '../shared/native/automationContext.ts';
import type { TrayLine } from '../shared/native/tray.ts';
import type { Quit } from '../shared/window/services.ts';
import { PROCESS_RUN_FEATURES } from './approvals/hostCommands.ts';
import { RunnerEventIntake } from './connection/eventIntake.ts';
import { createLocalRunnerPairing, type PairingStorage } from './connection/hostPairing.ts';
import { call } from './connection/operation.ts';
import {
  LOCAL_RUNNER_BROWSER_PAGE_FACTS_FEATURE,
  LOCAL_RUNNER_NODE_EVIDENCE_FEATURE,
  requireConnection,
  soonConnected,
} from './connection/runnerLink.ts';
import { readRunnerTokenFile } from './connection/tokenFile.ts';
import { createJsonFileHostStore } from './folders/hostStore.ts';
import { type ApprovalKeySyncOptions, createApprovalKeySync } from './host/approvalKeySync.ts';
import { createHostSettings } from './host/hostSettings.ts';
import { createHostStatus } from './host/hostStatus.ts';
import type { LocalRunnerHostTimings } from './host/lifecycle.ts';
import { LocalRunnerHost } from './host/localRunnerHost.ts';
import { createRunnerConfig } from './host/runnerConfig.ts';
import { trayLineOf } from './host/trayLine.ts';
import { bundledBuiltinSkillsDir, bundledFfmpegDir, bundledFileConvertDir } from './install/bundledResources.ts';
import { runRunnerCodeDigest } from './install/codeDigest.ts';
import { type InstallDeps, resolveLocalRunnerInstall } from './install/install.ts';
import { LOCAL_RUNNER_DIR_NAME, prepareLocalRunnerPaths } from './install/privatePaths.ts';
import { isSwitchedOn, runnerSwitchVariables } from './install/runnerSwitches.ts';
import { openRunnerServices, type RunnerServicesHub, type RunnerServicesPlatform } from './openRunnerServices.ts';
import { createDeviceLocalRequests } from './requests/deviceLocal.ts';
import { VPN_DAEMON_HOST_FEATURE } from './vpn/vpnDaemonHost.ts';

/** What it asks of the application around the hub. */
export interface LocalRunnerPlatform
  extends Omit<InstallDeps, 'readManifest' | 'arch' | 'home'>,
    RunnerServicesPlatform {
  userData: string;
  appVersion: string;
  hostName(): string;
  /** Null where no credential may touch the disk. */
  secureStorage: PairingStorage | null;
  automation(): AutomationContext;
  /** The socket of the user's SSH agent. */
  sshAuthSock: string | null;
  setTrayLine(line: TrayLine): void;
  onSystemSleep(listener: () => void): unknown;
  log: Pick<Log, 'info' | 'warn'>;
  timings?: Partial<LocalRunnerHostTimings>;
  clock?: Clock;
}

/** What it asks of the hub's other services. */
export interface LocalRunnerHub extends RunnerServicesHub {
  coreUrl: string;
  deviceId(): string;
  remoteApprovalKey: ApprovalKeySyncOptions['source'];
  deviceStatus(): { online: boolean; deviceNodeId: string; reason: string | null };
  /** Of this device at Core: each poll may change whether it is online. */
  onPolled(listener: (outcome: { kind: string }) => void): unknown;
  /** The next account's token is stored only once the listener is done. */
  onSessionEnded(listener: (reason: SessionEndReason) => Promise<void>): unknown;
  sendToRenderer(channel: string, payload: unknown): void;
}

const FRAME_PUSH_TIMEOUT_MS = 15_000;

const isOff = (word: string | undefined) => ['0', 'off', 'false'].includes((word ?? '').trim().toLowerCase());
const isOn = (word: string | undefined) => ['1', 'on', 'true'].includes((word ?? '').trim().toLowerCase());

type Handlers = Readonly<Record<string, (...args: never[]) => unknown>>;
const wasCutOff = (answer: unknown) => own(object(answer) ?? {}, 'code') === 'runner_disconnected';

/** What was lost with its connection is told once there is a new one: whoever looks again then finds what is so. */
function onceConnected<All extends Handlers>(handlers: All, link: Parameters<typeof soonConnected>[0]): All {
  async function told(asked: Promise<unknown>) {
    const answer = await asked;
    if (wasCutOff(answer)) await soonConnected(link);
    return answer;
  }
  const entries = Object.entries(handlers).map(([channel, handler]) => [
    channel,
    (...args: never[]) => {
      const answer = handler(...args);
      return answer instanceof Promise ? told(answer) : answer;
    },
  ]);
  return Object.fromEntries(entries) as All;
}

export type OpenLocalRunner = ReturnType<typeof openLocalRunner>;

export function openLocalRunner(platform: LocalRunnerPlatform, hub: LocalRunnerHub) {
  const { userData, env, isPackaged, log, timings, clock } = platform;
  const transport: LocalRunnerTransport =
    env['VESKBRELL_LOCAL_RUNNER_TRANSPORT'] === 'runner_direct' ? 'runner_direct' : 'host_relay';
  const build = { isPackaged, hasConversionSet: bundledFileConvertDir(platform) !== null };
  const store = createJsonFileHostStore(join(userData, 'local-runner-host.json'), log);
  const settings = createHostSettings({ store, env, build });
  const lifecycles = createListeners<[lifecycle: string]>();
  /** The device counts as online for minutes after a poll, but nothing reaches it once the next one has failed. */
  let isCutOff = false;
  /** Since somebody signed in; the first answer may take as long as Core holds it. */
  let isTried = false;
  const status = createHostStatus({
    host: () => host,
    settings,
    device() {
      const { deviceNodeId, ...own } = hub.deviceStatus();
      const online = own.online && !isCutOff;
      const reason = online ? null : (own.reason ?? 'device_offline');
      const isUntried = !isTried && reason === 'device_offline';
      return {
        name: platform.hostName(),
        nodeId: deviceNodeId || null,
        online,
        reason,
        ...(isUntried && { isUntried }),
      };
    },
    transport,
    automation: platform.automation,
    emit(told) {
      lifecycles.tell(told.lifecycle);
      // Nobody is left who could hear the answers.
      if (isRunnerGone(told.lifecycle)) services.voidApprovals('runner_gone');
      hub.sendToRenderer('localRunner:status', told);
      platform.setTrayLine(trayLineOf(told, () => void host.restart()));
    },
  });
  const intake = new RunnerEventIntake({
    log,
    ...(clock && { clock }),
    refresh: kind => (kind === 'health' ? host.checkHealth() : services.refreshBindings()),
  });

  const host: LocalRunnerHost = new LocalRunnerHost({
    featureEnabled: !isOff(env['VESKBRELL_LOCAL_RUNNER']),
    resolveInstall: () => resolveLocalRunnerInstall(platform),
    preparePaths: () => prepareLocalRunnerPaths(userData),
    codeDigest: install => runRunnerCodeDigest(install, env),
    beforeSpawn: () => config.applyRunnerMediaConfig(),
    env,
    extraEnv: () => ({
      ...runnerSwitchVariables(env, build, settings.conversion()),
      ...(platform.sshAuthSock && { SSH_AUTH_SOCK: platform.sshAuthSock }),
    }),
    coreUrl: hub.coreUrl,
    pairing: createLocalRunnerPairing(platform),
    coreApprovalKey: install => approvalKey.handoffKeyFor(install),
    readToken: readRunnerTokenFile,
    appVersion: platform.appVersion,
    hostFeatures: () => [
      ...(platform.administrator && platform.platform === 'darwin' ? [VPN_DAEMON_HOST_FEATURE] : []),
      ...services.hostRequests.features(),
    ],
    deviceId: hub.deviceId,
    intake,
    answer: (...asked) => services.requests.answer(...asked),
    notified: (...told) => services.requests.notified(...told),
    firstOnConnection: connection => services.firstOnConnection(connection),
    async beforeSigner({ rpc }) {
      if (status.hasSandboxReports()) return;
      const answer = await rpc.request('sandbox.probe', {}, { timeoutMs: host.timings.healthTimeoutMs });
      const told = object(answer);
      status.setSandboxReports(told ? own(told, 'reports') : answer);
    },
    healthAnswered(answer) {
      status.noteHealth(answer);
      if (approvalKey.isDue()) void approvalKey.syncRemoteApprovalKey('recheck');
    },
    changed: () => status.emitStatus(),
    log,
    ...(timings && { timings }),
    ...(clock && { clock }),
  });
  const services = openRunnerServices({
    ...platform,
    ...hub,
    timings: host.timings,
    link: host,
    intake,
    store,
    transport,
    log,
    settings: settings.settings,
    allowsStrongIsolation: () => status.status().sandbox?.strongIsolation === true,
    unavailable() {
      const { lifecycle } = host.facts();
      if (lifecycle === 'not_installed') return 'runner_not_installed';
      return host.current() ? null : 'runner_unavailable';
    },
    isRunning: () => host.facts().lifecycle === 'running',
    isStopping: () => host.isStopping,
    syncRemoteApprovalKey: allowed => approvalKey.syncRemoteApprovalKey('device_switch', allowed),
    deviceName: () => status.status().device.name,
    emit: hub.sendToRenderer,
  });
  host.onReady(services.ready);

  const isAppScriptOn = () => isSwitchedOn('appScript', env, settings.settings().appScript);
  const config = createRunnerConfig({
    link: host,
    log,
    dataDir: join(userData, LOCAL_RUNNER_DIR_NAME),
    isUp: () => ['running', 'degraded'].includes(host.facts().lifecycle),
    converterTimeoutMs: host.timings.bindingCreateTimeoutMs,
    media() {
      const isScriptOn = isAppScriptOn();
      return {
        bundledDir: bundledFfmpegDir(platform),
        enableTools: isSwitchedOn('mediaTools', env, false),
        builtinSkillsDir: bundledBuiltinSkillsDir(platform),
        enableFfmpegSkill: isSwitchedOn('ffmpegSkill', env, false),
        enableAppScript: isScriptOn,
        disableAppScript: !isScriptOn,
        convertEngineDir: bundledFileConvertDir(platform),
      };
    },
  });
  const approvalKey = createApprovalKeySync({
    link: host,
    log,
    source: hub.remoteApprovalKey,
    remoteSettings: services.getRemoteSettings,
    timeoutMs: host.timings.healthTimeoutMs,
  });
  host.onReady(() => void approvalKey.syncRemoteApprovalKey('connected'));

  const handlers = {
    'localRunner:getStatus': () => status.status(),
    async 'localRunner:restart'() {
      await host.restart();
      return status.status();
    },
    'localRunner:getSettings': () => settings.settings(),
    'localRunner:updateSettings'(_event: unknown, patch: RunnerSettingsPatch) {
      const updated = settings.update(patch);
      status.emitStatus();
      return updated;
    },
    'localRunner:resumeAgent': () =>
      call(async () => {
        const { rpc } = requireConnection(host);
        const answer = await rpc.request('deviceAgent.resume', {}, { timeoutMs: host.timings.healthTimeoutMs });
        await host.checkHealth();
        const told = object(answer);
        return { resumed: told !== undefined && bool(own(told, 'resumed')) === true };
      }, 'resume_failed'),
    'localRunner:getDocumentSettings': (_event: unknown, options?: { refresh: boolean }) =>
      config.getDocumentSettings(options),
    'localRunner:setDocumentOcr': (_event: unknown, enabled: unknown) => config.setDocumentOcr(enabled),
    'localRunner:getNetworkSettings': () => config.getNetworkSettings(),
    'localRunner:setNetworkDefaultOutbound': (_event: unknown, on: unknown) => config.setNetworkDefaultOutbound(on),
    'localRunner:getMcpChannelSettings': () => config.getMcpChannelSettings(),
    'localRunner:setMcpLocalChannel': (_event: unknown, on: unknown) => config.setMcpLocalChannel(on),
    'localRunner:getLocalModel': () => config.getLocalModel(),
    'localRunner:setLocalModel': (_event: unknown, model: unknown) => config.setLocalModel(model),
  };

  const announces = (feature: string) => host.current()?.hello.capabilities.includes(feature) === true;

  return {
    handlers: onceConnected({ ...handlers, ...services.handlers }, host),
    services,
    /** Pictures of the browser's pages, for who watches from elsewhere. Core's answer comes back as it is. */
    pushBrowserFrames: (body: unknown) => services.relay.post(RUNNER_BROWSER_FRAMES_PATH, body, FRAME_PUSH_TIMEOUT_MS),
    /** Hears with each status how the Runner is. */
    onLocalRunnerStatus: lifecycles.add,
    /** Whether scripts for applications may run. */
    isAppScriptOn,
    /** Whether it asks for an administrator itself where a command begins with sudo. */
    asksForAdministrator: () => announces(PROCESS_RUN_FEATURES.privileged),
    /** Whether an answer from the in-app browser may say what kind of page it is. */
    supportsBrowserPageFacts: () => announces(LOCAL_RUNNER_BROWSER_PAGE_FACTS_FEATURE),
    /** Where pictures of the desktop's steps are kept, in the place of Core. */
    desktopControlEvidence: {
      available: () => announces(LOCAL_RUNNER_NODE_EVIDENCE_FEATURE),
      put: services.putEvidence,
    },
    deviceLocalRequest: createDeviceLocalRequests(host, host.timings.healthTimeoutMs),
    /** For the services that work through the Runner. */
    host,
    intake,
    store,
    start() {
      // Each session has its own word on who may control this computer, and the Runner is there before the first one.
      let isNewSession = true;
      hub.onPolled(({ kind }) => {
        if (kind !== 'skipped') {
          isCutOff = kind === 'failed';
          isTried = true;
        }
        status.noteDeviceStatus();
        if (!isNewSession || !hub.deviceStatus().online) return;
        isNewSession = false;
        void approvalKey.syncRemoteApprovalKey('recheck');
      });
      // What the old account allowed ends first. It takes two tries at most, and none may reach into the next session.
      hub.onSessionEnded(reason => {
        isNewSession = true;
        isTried = false;
        return services.sessionEnded(reason);
      });
      coreActivity.subscribe(services.relay.wake);
      platform.onSystemSleep(() => void services.relay.abortRelayedLongPolls('system_sleep'));
      void host.start();
    },
    stop: ({ signal }: Quit) =>
      host.shutdownForQuit({
        signal,
        keepAlive: settings.settings().keepAliveOnQuit,
        keepOnSignal: !isOn(env['VESKBRELL_LOCAL_RUNNER_STOP_ON_SIGNAL']),
      }),
  };
}
