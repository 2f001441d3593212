/** Decides what a connection may do. Only who proves the key from standard input is the host. */
import { hostname } from 'node:os';
import {
  LOCAL_RUNNER_HOST_PROOF_SCHEMES,
  LOCAL_RUNNER_SUPPORTED_PROTOCOLS,
  type RunnerKeyLine,
} from '../../core-contracts/runner/protocol.ts';
import type { JsonRecord } from '../../shared/reading/read.ts';
import { type Challenge, checkHostProof, hex, sameDigest } from './proofs.ts';
import { type Connection, Refusal } from './runner.ts';
import type { Switches } from './switches.ts';

export interface HandshakeOptions {
  /** Null for a Runner that was started without one. */
  key: RunnerKeyLine | null;
  token: string;
  codeDigest: string;
  version: string;
  features: readonly string[];
  switches(): Switches;
}

export function createHandshake({ key, token, codeDigest, version, features, switches }: HandshakeOptions) {
  const challenges = new WeakMap<Connection, Challenge>();

  function challenge(connection: Connection) {
    const set = switches();
    if (set.older) throw new Refusal('runner_unauthorized');
    const instanceId = set.instanceId ?? key?.instanceId ?? hex(16);
    const fresh = { instanceId, runnerNonce: hex(16), connectionId: hex(8) };
    challenges.set(connection, fresh);
    return { ...fresh, schemes: key ? LOCAL_RUNNER_HOST_PROOF_SCHEMES : [], pid: process.pid };
  }

  function prove(connection: Connection, proof: unknown, set: Switches) {
    const hostMac = checkHostProof(proof, key!, challenges.get(connection) ?? null);
    connection.capability = 'host';
    connection.nativeConfirmationKey = hex(32);
    return { hostMac: set.wrongProof ? hex(32) : hostMac, nativeConfirmationKey: connection.nativeConfirmationKey };
  }

  function hello(connection: Connection, params: JsonRecord) {
    const { min, max } = LOCAL_RUNNER_SUPPORTED_PROTOCOLS;
    const [asked, set] = [params['protocolVersions'], switches()];
    const protocolVersion = Array.isArray(asked) && asked.find(one => one >= min && one <= max);
    if (!protocolVersion) throw new Refusal('protocol_unsupported', { supported: [min, max] });
    let proven = {};
    if (params['hostProof'] !== undefined && key && !set.older) {
      proven = prove(connection, params['hostProof'], set);
    } else {
      if (!sameDigest(params['token'], token)) throw new Refusal('runner_token_rejected');
      // Before there was a proof, the token opened everything.
      connection.capability = set.older ? 'host' : 'observer';
    }
    return {
      ...proven,
      pid: process.pid,
      deviceDisplayName: hostname(),
      protocolVersion: set.protocolVersion ?? protocolVersion,
      runnerVersion: set.version === undefined ? version : set.version,
      hostCapability: connection.capability,
      codeDigest: set.codeDigest === undefined ? codeDigest : set.codeDigest,
      capabilities: features.filter(name => !set.without?.includes(name)),
    };
  }

  return { challenge, hello };
}
