/** MCP servers of this computer: the Runner runs them, Core keeps what is known of them. */
import { readKernelMcpSessionsReset } from '../../core-adapter/mcp/serverLogs.ts';
import { credentialValue, keychainCredentialRef, mcpServerId } from '../../core-contracts/mcp/forms.ts';
import { LOCAL_RUNNER_CONTROL_ROUTES } from '../../core-contracts/runner/controlRoutes.ts';
import { MCP_KERNEL_STATE_PATH, MCP_SERVER_SNAPSHOT_PATH } from '../../core-contracts/runner/relay.ts';
import { LOCAL_RUNNER_EVENT_CHANNELS } from '../../core-contracts/runner/runs/eventChannels.ts';
import type { Log } from '../../shared/log.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { count, cut, object } from '../../shared/reading/values.ts';
import { codeOfFailure, hostError } from '../runner/connection/hostError.ts';
import { call } from '../runner/connection/operation.ts';
import { type RunnerLink, requireConnection } from '../runner/connection/runnerLink.ts';
import type { ControlRequest } from '../runner/relay/controlRequest.ts';
import type { RelayAnswer } from '../runner/relay/coreRelay.ts';
import { withoutEvent } from '../shared/window/requestRegistrar.ts';
import type { DeviceKeychain } from './credentials/keychain.ts';

export interface DeviceMcpOptions {
  link: Pick<RunnerLink, 'current'>;
  control: ControlRequest;
  /** Hears what Core answered to the Runner's reports. */
  onRelayed(listener: (path: string, body: unknown, answer: RelayAnswer) => void): unknown;
  deviceNodeId(): string | null;
  /** What is there of whoever is signed in; null while nobody is. */
  keychain(): Pick<DeviceKeychain, 'available' | 'write' | 'remove'> | null;
  /** Whether they have bound the folder themselves. */
  isOwnFolder(rootId: string): boolean;
  /** Names them. */
  account(): string | null;
  /** A server of this computer says that it lacks a credential, or has it again. */
  noteServerState?(state: { serverId: string; status: unknown; reason: string | null }): Promise<unknown>;
  timings: { healthTimeoutMs: number; coreRequestTimeoutMs: number };
  emit(channel: string, payload: unknown): void;
  log: Pick<Log, 'warn'>;
}

const OLDER: readonly string[] = ['runner_method_unsupported', 'rpc_method_not_found'];

export function openDeviceMcp(options: DeviceMcpOptions) {
  const { link, control, onRelayed, deviceNodeId, isOwnFolder, account, noteServerState, timings, emit, log } = options;

  /** What lies in no folder belongs to whoever uses this computer. */
  function isOwn(found: unknown): boolean {
    const rootId = own(object(found) ?? {}, 'bindingId') ?? null;
    return rootId === null || (typeof rootId === 'string' && isOwnFolder(rootId));
  }

  /** Only the id goes on: the page reads Core anew. */
  function noteMcpServerSnapshot(body: unknown, { status, body: answer }: RelayAnswer) {
    const isStored = status >= 200 && status < 300 && isRecord(answer) && own(answer, 'stored') === true;
    const serverId = mcpServerId(own(object(body) ?? {}, 'serverId'));
    if (isStored && serverId !== undefined) emit(LOCAL_RUNNER_EVENT_CHANNELS.mcpServerSnapshot, { serverId });
  }

  function noteKernelMcpState(body: unknown) {
    const report = object(body) ?? {};
    const serverId = mcpServerId(own(report, 'serverId'));
    if (own(report, 'op') !== 'state' || serverId === undefined) return;
    const reason = own(object(own(report, 'detail')) ?? {}, 'reason');
    const state = { serverId, status: own(report, 'status'), reason: typeof reason === 'string' ? reason : null };
    noteServerState?.(state).catch(() =>
      log.warn('Could not register device MCP keychain credentials after a needs_auth report.'),
    );
  }

  onRelayed((path, body, answer) => {
    if (path === MCP_SERVER_SNAPSHOT_PATH) noteMcpServerSnapshot(body, answer);
    if (path === MCP_KERNEL_STATE_PATH) noteKernelMcpState(body);
  });

  return {
    handlers: withoutEvent({
      /** Reads which servers other agent programs on this computer know. Nothing is imported by that. */
      'localRunner:mcpImportScan': () =>
        call(async () => {
          const { rpc } = requireConnection(link);
          const whose = account();
          const answer = await rpc.request('mcpImport.scan', {}, { timeoutMs: timings.coreRequestTimeoutMs });
          const scan = object(answer) ?? {};
          if (!Array.isArray(scan['sources']) || !Array.isArray(scan['drafts'])) {
            throw hostError('mcp_import_scan_invalid');
          }
          if (account() !== whose) throw hostError('account_changed');
          // The Runner looks into all folders that were ever bound here, whoever did that.
          const [sources, drafts] = [scan['sources'], scan['drafts']].map(rows => rows.filter(isOwn));
          const { scannedAt } = scan;
          const kept = await control('POST', LOCAL_RUNNER_CONTROL_ROUTES.mcpImportScan.path(), {
            ...scan,
            sources,
            drafts,
          });
          return {
            nodeId: deviceNodeId(),
            scannedAt: typeof scannedAt === 'string' ? cut(scannedAt, 40) : null,
            sources: sources!.length,
            drafts: drafts!.length,
            stored: count(own(kept, 'stored')) ?? 0,
            sourceChanges: count(own(kept, 'sourceChanges')) ?? 0,
          };
        }, 'mcp_import_scan_failed'),

      'localRunner:storeMcpKeychainValue': (ref: unknown, value: unknown) =>
        call(async () => {
          const reference = keychainCredentialRef(ref);
          const secret = credentialValue(value);
          if (reference === undefined) throw hostError('keychain_reference_invalid');
          if (secret === undefined) throw hostError('keychain_value_invalid');
          const keychain = options.keychain();
          if (!keychain?.available()) throw hostError('keychain_unavailable');
          await keychain.write(reference, secret);
          return { stored: true as const };
        }, 'keychain_write_failed'),

      /** Where there is no keychain, nothing is left in it either. */
      'localRunner:removeMcpKeychainValue': (ref: unknown) =>
        call(async () => {
          const reference = keychainCredentialRef(ref);
          if (reference === undefined) throw hostError('keychain_reference_invalid');
          const keychain = options.keychain();
          if (keychain?.available()) await keychain.remove(reference);
          return { removed: true as const };
        }, 'keychain_delete_failed'),

      /** Lets the Runner start a server again that it had given up. */
      'localRunner:mcpSessionsReset': (asked: unknown) =>
        call(async () => {
          const serverId = mcpServerId(asked);
          if (serverId === undefined) throw hostError('mcp_sessions_request_invalid');
          const { rpc } = requireConnection(link);
          const timeoutMs = timings.healthTimeoutMs;
          const answer = await rpc.request('mcpSessions.reset', { serverId }, { timeoutMs }).catch(error => {
            throw OLDER.includes(codeOfFailure(error, '')) ? hostError('runner_capability_missing') : error;
          });
          const told = readKernelMcpSessionsReset(answer, serverId);
          if (!told) throw hostError('mcp_sessions_reset_invalid');
          return told;
        }, 'mcp_sessions_reset_failed'),
    }),
  };
}
