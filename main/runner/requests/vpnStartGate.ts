/** A VPN becomes a service of the system only for a connection that the person approved here within the hour. */
import { basename } from 'node:path';
import { sanitizeVpnDaemonStartRequest, type VpnDaemonStartArgs } from '../../../core-contracts/runner/hostRequest.ts';
import { BoundedMap } from '../../../shared/boundedMap.ts';
import type { Log } from '../../../shared/log.ts';
import { own } from '../../../shared/reading/read.ts';
import type { RowHandlers } from '../connection/eventIntake.ts';
import type { HostRequestAnswer } from './hostRequests.ts';

const APPROVED_FOR_MS = 60 * 60_000;
const MAX_APPROVED = 64;

export type VpnDaemonStartResult =
  | { loaded: true }
  | { loaded: false; reason: 'authentication_cancelled' | 'program_untrusted' | 'input_changed' | 'launchd_refused' };

/** Installs it, after the administrator's prompt. */
export interface VpnDaemonHost {
  available(): boolean;
  start(args: VpnDaemonStartArgs): Promise<VpnDaemonStartResult>;
}

export interface VpnStartGateOptions {
  /** Null on systems that have none. */
  vpnDaemon: VpnDaemonHost | null;
  /** Lists it beside the chat while it runs. */
  noteDaemon(daemon: { label: string; profile: string }): void;
  log: Pick<Log, 'warn'>;
  now?: () => number;
}

export function createVpnStartGate({ vpnDaemon, noteDaemon, log, now = Date.now }: VpnStartGateOptions) {
  /** When each was approved. */
  const approvedVpnConnects = new BoundedMap<string, number>(MAX_APPROVED, { repeated: 'keeps-place' });
  // In both directions: a clock that was set back must not keep an approval alive.
  const counts = (at: number | undefined) => at !== undefined && Math.abs(now() - at) <= APPROVED_FOR_MS;

  /** `at` is the row's own time: one that comes again counts from when it was given. */
  function noteVpnConnectApproved(approvalId: string, at: number): void {
    for (const [id, approvedAt] of approvedVpnConnects) if (!counts(approvedAt)) approvedVpnConnects.delete(id);
    if (counts(at)) approvedVpnConnects.set(approvalId, at);
  }

  const rows: RowHandlers = {
    'approval.decided'({ local, occurredAt }, { isHistory }) {
      const [approvalId, kind, decision] = ['approvalId', 'kind', 'decision'].map(name => own(local, name));
      const isApproved = decision === 'approved' || own(local, 'approved') === true; // assumed
      if (kind !== 'vpn_connect' || !isApproved || typeof approvalId !== 'string') return;
      const at = occurredAt ?? (isHistory ? null : now());
      if (at !== null) noteVpnConnectApproved(approvalId, at);
    },
  };

  const answerVpnDaemonStart: HostRequestAnswer = async params => {
    const read = sanitizeVpnDaemonStartRequest(params);
    const { requestId } = read;
    if (requestId === null) return null;
    if ('invalid' in read) return { requestId, ok: false, code: 'app_invalid_input' };
    if (!vpnDaemon?.available()) return { requestId, ok: false, code: 'app_source_unavailable' };
    const { args } = read;
    if (!counts(approvedVpnConnects.get(args.approvalId))) {
      log.warn(`vpn.openvpn.start refused: approval ${args.approvalId} is not an approved vpn_connect of this host.`);
      return { requestId, ok: false, code: 'app_state_conflict' };
    }
    const result = await vpnDaemon.start(args);
    if (result.loaded) {
      noteDaemon({ label: args.label, profile: basename(args.configPath).replace(/\.(?:ovpn|conf)$/i, '') });
    }
    return { requestId, ok: true, result: { ...result } };
  };

  return {
    rows,
    noteVpnConnectApproved,
    answerVpnDaemonStart,
    /** They were given by an account that is no longer signed in. */
    forgetApprovals: () => approvedVpnConnects.clear(),
  };
}
