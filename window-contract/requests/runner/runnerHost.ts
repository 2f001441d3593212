/** How the Local Runner is, and what this computer has set for it. */

import type { LocalPermissionPreset } from '../../../core-contracts/runner/approvals/permissionPresets.ts';
import type { ConverterStatus } from '../../../core-contracts/runner/converterStatus.ts';
import type { DeviceAgentFacts } from '../../../core-contracts/runner/runs/agentFacts.ts';
import type { LocalModelConfig } from '../../../core-contracts/runner/runs/localModel.ts';
import type { SandboxReport } from '../../../core-contracts/runner/sandbox.ts';
import {
  AVAILABLE_LOCAL_DATA_POLICIES,
  type LocalDataPolicy,
  type LocalRunnerTransport,
} from '../../../core-contracts/runner/settings.ts';
import { ifReads, optional, or, type Read, record } from '../../../shared/reading/read.ts';
import { bool, oneOf } from '../../../shared/reading/values.ts';
import { flagOrNull, idOrNull } from '../arguments.ts';
import { event } from '../group.ts';
import { guardedRequest, request, unread } from '../request.ts';
import type { OperationResult } from './operation.ts';
import { wholeText } from './runnerArguments.ts';

export type LocalRunnerLifecycleName =
  | 'stopped'
  | 'not_installed'
  | 'unsupported_platform'
  | 'starting'
  | 'restarting'
  | 'running'
  | 'degraded'
  | 'crash_loop'
  | 'incompatible';
/** Nothing works there any more, and nobody starts it by themselves. */
export const isRunnerGone = (lifecycle: LocalRunnerLifecycleName): boolean =>
  lifecycle === 'stopped' || lifecycle === 'crash_loop';

/** Sent whole each time. */
export interface LocalRunnerStatus {
  featureEnabled: boolean;
  lifecycle: LocalRunnerLifecycleName;
  /** A code that says why. */
  detail: string | null;
  runnerVersion: string | null;
  bundledVersion: string | null;
  protocolVersion: number | null;
  pid: number | null;
  /** An earlier start of the application left it running. */
  adopted: boolean;
  /** Times are milliseconds since 1970. */
  startedAt: number | null;
  restarts: number;
  nextRestartAt: number | null;
  /** What the Runner announced, and nothing else. */
  capabilities: string[];
  /** Null while it has reported nothing. */
  sandbox: { available: boolean; strongIsolation: boolean } | null;
  sandboxReports: SandboxReport[];
  device: {
    name: string;
    nodeId: string | null;
    online: boolean;
    reason: string | null;
    /** Core was asked for work, and hasn't answered for the first time: nobody knows yet whether tasks get here. */
    isUntried?: true;
  };
  keepAliveOnQuit: boolean;
  installMode: 'packaged' | 'dev' | null;
  socketSecure: boolean | null;
  transport: LocalRunnerTransport;
  dispatchEnabled: boolean;
  agent: DeviceAgentFacts | null;
  highRiskApprovals: { mode: 'native' | 'automation' | 'unavailable'; reasons: string[] };
  hostConnection: 'host' | 'observer' | 'fixture' | null;
  codeDigest: string | null;
  codeDigestCheck: 'matched' | 'spawned' | null;
}

export interface LocalRunnerHostSettings {
  keepAliveOnQuit: boolean;
  defaultDataPolicy: LocalDataPolicy;
  defaultPreset: LocalPermissionPreset;
  agentDispatch: boolean;
  appScript: boolean;
  fileConvert: boolean;
  engineManager: boolean;
}

/** What can be set here; of new folders neither full access nor a policy that there is not yet. */
const settingsPatch = record({
  keepAliveOnQuit: ifReads(bool),
  defaultDataPolicy: ifReads(oneOf(AVAILABLE_LOCAL_DATA_POLICIES)),
  defaultPreset: ifReads(oneOf(['analysis_only', 'project_work'])),
  agentDispatch: ifReads(bool),
  appScript: ifReads(bool),
  fileConvert: ifReads(bool),
  engineManager: ifReads(bool),
});
export type RunnerSettingsPatch = Read<typeof settingsPatch>;

/** What the checks of the document converter found, when the Runner says so. */
export type ConverterReport = { source: 'runner'; view: ConverterStatus } | { source: 'not_reported' };

/** A change that a running Runner has not read yet. */
interface Restartable {
  restartRequired: boolean;
}
interface OcrSetting {
  ocr: { enabled: boolean; pagesPerDocument: number };
}

type HandedOver = OperationResult<{ approvalId: string; accepted: boolean }>;

export const runnerHostRequests = {
  'localRunner:getStatus': request<[], LocalRunnerStatus>()(),
  /** Ends it first when it runs. Answers once that was tried. */
  'localRunner:restart': request<[], LocalRunnerStatus>()(),
  'localRunner:getSettings': request<[], LocalRunnerHostSettings>()(),
  'localRunner:updateSettings': request<[patch: Partial<LocalRunnerHostSettings>], LocalRunnerHostSettings>()(
    settingsPatch,
  ),
  'localRunner:resumeAgent': request<[], OperationResult<{ resumed: boolean }>>()(),

  /** What was typed for a sign-in. It is handed on once, and kept nowhere. */
  'localRunner:provideSshSecret': guardedRequest(
    request<[approvalId: string, secret: string], HandedOver>()(idOrNull, wholeText),
  ),
  'localRunner:provideVpnSecret': guardedRequest(
    request<[approvalId: string, secret: string], HandedOver>()(idOrNull, wholeText),
  ),
  /** Opens the system's box; `accepted` is false when the person closed it. */
  'localRunner:pickVpnProfile': guardedRequest(request<[approvalId: string], HandedOver>()(idOrNull)),
  'localRunner:openVpnSignIn': guardedRequest(
    request<[approvalId: string], OperationResult<{ opened: boolean }>>()(idOrNull),
  ),

  'localRunner:getDocumentSettings': request<
    [options?: { refresh?: boolean }],
    OperationResult<OcrSetting & { converter: ConverterReport }>
  >()(optional(record({ refresh: or(bool, false) }))),
  'localRunner:setDocumentOcr': request<[enabled: boolean], OperationResult<OcrSetting & Restartable>>()(flagOrNull),
  /** `active` is what the running Runner started with. */
  'localRunner:getNetworkSettings': request<[], OperationResult<{ defaultOutbound: boolean; active: boolean }>>()(),
  'localRunner:setNetworkDefaultOutbound': guardedRequest(
    request<[enabled: boolean], OperationResult<{ defaultOutbound: boolean } & Restartable>>()(flagOrNull),
  ),
  'localRunner:getMcpChannelSettings': request<[], OperationResult<{ localChannel: boolean; active: boolean }>>()(),
  'localRunner:setMcpLocalChannel': guardedRequest(
    request<[enabled: boolean], OperationResult<{ localChannel: boolean } & Restartable>>()(flagOrNull),
  ),
  'localRunner:getLocalModel': request<[], OperationResult<LocalModelConfig | null>>()(),
  /** Its own reader has a code for each fault. */
  'localRunner:setLocalModel': request<
    [model: LocalModelConfig | null],
    OperationResult<{ config: LocalModelConfig | null } & Restartable>
  >()(unread),
};

export const runnerHostEvents = {
  'localRunner:status': event<LocalRunnerStatus>(),
};
