/** Hands the OpenVPN program to launchd, after one administrator's prompt for the connection that the person approved. */
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { basename, dirname } from 'node:path';
import type { VpnDaemonStartArgs } from '../../../core-contracts/runner/hostRequest.ts';
import { BoundedMap } from '../../../shared/boundedMap.ts';
import type { Log } from '../../../shared/log.ts';
import type { VpnDaemonHost, VpnDaemonStartResult } from '../requests/vpnStartGate.ts';
import {
  expectedVpnDaemonArguments,
  VPN_DAEMON_OUTCOME,
  vpnDaemonPlist,
  vpnDaemonRootScript,
} from './vpnDaemonScript.ts';

export const VPN_DAEMON_HOST_FEATURE = 'vpn.openvpn_daemon.v1';
export const VPN_DAEMON_REASONS = [
  'authentication_cancelled',
  'program_untrusted',
  'input_changed',
  'launchd_refused',
] as const;
type Reason = (typeof VPN_DAEMON_REASONS)[number];

const MAX_OPERATIONS = 32;
const MAX_PROFILE_BYTES = 1024 * 1024;
const PROMPT = 'VeskBrell: authenticate to start the OpenVPN profile you just approved.';

export interface VpnDaemonHostOptions {
  administrator: {
    /** The code is null for a script that did not run to its end. */
    runAdministratorScript(command: string, prompt: string): Promise<{ code: number | null; stdout: string }>;
  };
  log?: Pick<Log, 'info' | 'warn'>;
  platform?: string;
  files?: FileFacts;
}
type FileFacts = Pick<typeof fs, 'realpathSync' | 'statSync' | 'readFileSync'>;

const sha256 = (bytes: Uint8Array | string) => createHash('sha256').update(bytes).digest('hex');
const refused = (reason: Reason): VpnDaemonStartResult => ({ loaded: false, reason });

/** The program's real path, when nobody but root can change it or what leads to it. */
export function rootTrustedProgram(path: string, files: FileFacts = fs): string | null {
  const isRoots = ({ uid, mode }: fs.Stats) => uid === 0 && (mode & 0o022) === 0;
  try {
    const real = files.realpathSync(path);
    const program = files.statSync(real);
    if (!program.isFile() || !isRoots(program) || (program.mode & 0o111) === 0) return null;
    for (let folder = dirname(real); ; folder = dirname(folder)) {
      if (!isRoots(files.statSync(folder))) return null;
      if (folder === dirname(folder)) return real;
    }
  } catch {
    return null;
  }
}

export function createVpnDaemonHost(options: VpnDaemonHostOptions): VpnDaemonHost {
  const { administrator, log, platform = process.platform, files = fs } = options;
  /** A replay gets the first answer, so nobody is asked twice for one connection. */
  const operations = new BoundedMap<string, { of: string; result: Promise<VpnDaemonStartResult> }>(MAX_OPERATIONS, {
    repeated: 'keeps-place',
  });
  const available = () => platform === 'darwin';

  function isUnchanged({ program, programSha256, configPath, configSha256 }: VpnDaemonStartArgs): boolean {
    try {
      const profile = files.statSync(configPath);
      return (
        sha256(files.readFileSync(program)) === programSha256 &&
        profile.isFile() &&
        profile.size <= MAX_PROFILE_BYTES &&
        sha256(files.readFileSync(configPath)) === configSha256
      );
    } catch {
      return false;
    }
  }

  async function run(asked: VpnDaemonStartArgs): Promise<VpnDaemonStartResult> {
    if (!available()) return refused('launchd_refused');
    const { label, configPath, managementPasswordFile: password, programArguments } = asked;
    const expected = expectedVpnDaemonArguments(asked);
    const isKnown =
      JSON.stringify(programArguments) === JSON.stringify(expected) &&
      basename(password) === `${label}.pw` &&
      basename(dirname(password)) === 'vpn' &&
      /\.(?:ovpn|conf)$/i.test(configPath);
    const program = isKnown ? rootTrustedProgram(asked.program, files) : null;
    if (program === null) return refused('program_untrusted');
    const args = { ...asked, program };
    if (!isUnchanged(args)) return refused('input_changed');

    const script = vpnDaemonRootScript(args, vpnDaemonPlist(args));
    const answer = await administrator.runAdministratorScript(script, PROMPT).catch(() => null);
    if (answer?.code !== 0) {
      if (answer) log?.info('OpenVPN daemon: administrator authentication cancelled or failed.');
      return refused('authentication_cancelled');
    }
    const outcome = new RegExp(`${VPN_DAEMON_OUTCOME}([a-z_]+)`).exec(answer.stdout)?.[1];
    if (outcome === 'loaded') {
      log?.info(`OpenVPN daemon ${label} bootstrapped.`);
      return { loaded: true };
    }
    const reason = VPN_DAEMON_REASONS.find(one => one === outcome) ?? 'launchd_refused';
    log?.warn(`OpenVPN daemon ${label} not started (${reason}).`);
    return refused(reason);
  }

  return {
    available,
    /** Never fails. */
    async start(args) {
      const of = sha256(JSON.stringify(args));
      const known = operations.get(args.operationId);
      if (known) return known.of === of ? known.result : refused('input_changed');
      const result = run(args);
      operations.set(args.operationId, { of, result });
      return result;
    },
  };
}
