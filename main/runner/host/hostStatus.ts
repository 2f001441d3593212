/** All that the window shows of the Local Runner, in one record. */
import { type DeviceAgentFacts, sanitizeAgentFacts } from '../../../core-contracts/runner/runs/agentFacts.ts';
import {
  allowsStrongIsolation,
  type SandboxReport,
  sanitizeSandboxReport,
} from '../../../core-contracts/runner/sandbox.ts';
import type { LocalRunnerTransport } from '../../../core-contracts/runner/settings.ts';
import { sameJson } from '../../../shared/json.ts';
import { isRecord, own } from '../../../shared/reading/read.ts';
import type { LocalRunnerStatus } from '../../../window-contract/requests/runner/runnerHost.ts';
import type { AutomationContext } from '../../shared/native/automationContext.ts';
import type { HostSettings } from './hostSettings.ts';
import type { LocalRunnerHost } from './localRunnerHost.ts';

/** This computer as Core knows it. */
export interface DeviceFacts {
  name: string;
  nodeId: string | null;
  online: boolean;
  /** Null while it is online. */
  reason: string | null;
  isUntried?: true;
}

export interface HostStatusOptions {
  host(): Pick<LocalRunnerHost, 'facts'>;
  settings: Pick<HostSettings, 'settings'>;
  device(): DeviceFacts;
  transport: LocalRunnerTransport;
  /** Whether a program may be at the controls; null where nothing can be confirmed natively. */
  automation: (() => AutomationContext) | null;
  emit(status: LocalRunnerStatus): void;
}

export function createHostStatus({ host, settings, device, transport, automation, emit }: HostStatusOptions) {
  let agent: DeviceAgentFacts | null = null;
  let sandboxReports: SandboxReport[] = [];
  let toldDevice = '';
  const deviceKey = ({ online, reason, isUntried }: DeviceFacts) =>
    `${online}:${online ? '' : (reason ?? '')}:${isUntried ?? false}`;

  /** High risks are decided in a box of the system, which neither a program nor an older Runner can answer. */
  function highRiskApprovalState(): LocalRunnerStatus['highRiskApprovals'] {
    if (!automation) return { mode: 'unavailable', reasons: ['native_confirmation_not_wired'] };
    const { automated, reasons } = automation();
    if (automated) return { mode: 'automation', reasons };
    const { connection } = host().facts();
    if (connection?.hello.nativeConfirmationKey) return { mode: 'native', reasons: [] };
    return {
      mode: 'unavailable',
      reasons: [connection ? 'runner_without_native_confirmation' : 'runner_not_connected'],
    };
  }

  function status(): LocalRunnerStatus {
    const { connection, install, codeDigestCheck, paths: _paths, ...facts } = host().facts();
    const hello = connection?.hello ?? null;
    const { keepAliveOnQuit, agentDispatch } = settings.settings();
    const own = device();
    return {
      ...facts,
      runnerVersion: hello?.runnerVersion ?? null,
      bundledVersion: install?.version ?? null,
      protocolVersion: hello?.protocolVersion ?? null,
      startedAt: connection?.connectedAt ?? null,
      capabilities: [...(hello?.capabilities ?? [])],
      sandbox:
        sandboxReports.length > 0
          ? {
              available: sandboxReports.some(({ available }) => available),
              strongIsolation: allowsStrongIsolation(sandboxReports),
            }
          : null,
      sandboxReports,
      device: { ...own, name: hello?.deviceDisplayName ?? own.name },
      keepAliveOnQuit,
      installMode: install?.mode ?? null,
      transport,
      dispatchEnabled: agentDispatch,
      agent,
      highRiskApprovals: highRiskApprovalState(),
      hostConnection: hello?.hostCapability ?? null,
      codeDigest: hello?.codeDigest?.slice(0, 8) ?? null,
      codeDigestCheck,
    };
  }

  function emitStatus() {
    toldDevice = deviceKey(device());
    emit(status());
  }

  function setSandboxReports(reports: unknown) {
    const given = Array.isArray(reports) ? reports : [];
    sandboxReports = given.map(report => sanitizeSandboxReport(report)).filter(report => report !== null);
  }

  return {
    status,
    emitStatus,
    highRiskApprovalState,
    setSandboxReports,
    hasSandboxReports: () => sandboxReports.length > 0,
    /** The Runner's answer about its health. */
    noteHealth(answer: unknown) {
      if (isRecord(answer) && own(answer, 'sandbox') !== undefined) setSandboxReports(own(answer, 'sandbox'));
      const told = sanitizeAgentFacts(answer);
      if (sameJson(told, agent)) return;
      agent = told;
      emitStatus();
    },
    /** After each poll of this device: whether Core can reach it is no event of the Runner's. */
    noteDeviceStatus() {
      if (deviceKey(device()) !== toldDevice) emitStatus();
    },
  };
}

export type HostStatus = ReturnType<typeof createHostStatus>;
