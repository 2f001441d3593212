/** How the Local Runner is, and what this computer has set for it. */
import type { DeviceAgentFacts } from '../../core-contracts/runner/runs/agentFacts.ts';
import type { SandboxReport } from '../../core-contracts/runner/sandbox.ts';
import type { LocalDataPolicy, LocalRunnerTransport } from '../../core-contracts/runner/settings.ts';
import { object } from '../../shared/reading/values.ts';
import { event } from './group.ts';
import type { OperationResult } from './operation.ts';
import { request } from './request.ts';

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
  device: { name: string; nodeId: string | null; online: boolean; reason: string | null };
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
  defaultPreset: string;
  agentDispatch: boolean;
  appScript: boolean;
  fileConvert: boolean;
  engineManager: boolean;
}

export const runnerHostRequests = {
  'localRunner:getStatus': request<[], LocalRunnerStatus>()(),
  /** Ends it first when it runs. Answers once that was tried. */
  'localRunner:restart': request<[], LocalRunnerStatus>()(),
  'localRunner:getSettings': request<[], LocalRunnerHostSettings>()(),
  'localRunner:updateSettings': request<[patch: Partial<LocalRunnerHostSettings>], LocalRunnerHostSettings>()(object),
  'localRunner:resumeAgent': request<[], OperationResult<{ resumed: boolean }>>()(),
};

export const runnerHostEvents = {
  'localRunner:status': event<LocalRunnerStatus>(),
};
