/** Opens every connection: the Runner's challenge, the proof of its key, and how this computer greets an older one. */
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import {
  type HostProofFacts,
  LOCAL_RUNNER_HOST_NAME,
  LOCAL_RUNNER_HOST_PROOF_SCHEMES,
  LOCAL_RUNNER_SUPPORTED_PROTOCOLS,
  localRunnerHostProofMaterial,
} from '../../../core-contracts/runner/protocol.ts';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { like } from '../../../shared/reading/values.ts';
import { codeOfFailure } from './hostError.ts';
import type { LocalRunnerPairing } from './hostPairing.ts';
import type { LocalRunnerRpcClient } from './rpcClient.ts';

export interface HostProofOptions {
  /** Whether this process started the Runner; else it found it running. */
  spawned: boolean;
  installMode: 'packaged' | 'dev';
  /** What the started Runner was given. */
  spawnedInstanceId: string | null;
  pairing: LocalRunnerPairing | null;
  /** Of the Runner's file for this start; null when there is none. */
  readToken(): string | null;
  appVersion: string;
  /** What this computer can answer beside what all can. */
  hostFeatures?: readonly string[];
  timeoutMs: number;
}

export interface HostProof {
  scheme: string;
  runnerNonce: string;
  clientNonce: string;
  mac: string;
}

export type HostProofOutcome =
  | { kind: 'proof'; proof: HostProof; key: string; instanceId: string; connectionId: string; pid: unknown }
  /** A Runner from before the proof, in a development install: the token serves. */
  | { kind: 'legacy' }
  /** Never talk to it as host. `restart` names why one that was kept has to be replaced. */
  | { kind: 'refuse'; detail: string; restart?: string; pid?: unknown };

const readHex = like(/^[0-9a-f]{32}$/);
const readConnectionId = like(/^[A-Za-z0-9_-]{1,64}$/);
const OLDER_ANSWERS = new Set(['runner_method_unsupported', 'runner_request_failed', 'runner_unauthorized']);
const SILENT = new Set(['runner_disconnected', 'runner_request_timeout']);

export const recordOr = (value: unknown): JsonRecord => (isRecord(value) ? value : {});

export const tokenHello = (token: string, appVersion: string) => ({
  token,
  client: { name: LOCAL_RUNNER_HOST_NAME, version: appVersion },
  protocolVersions: [LOCAL_RUNNER_SUPPORTED_PROTOCOLS.max],
});

const macOf = (key: string, facts: HostProofFacts) =>
  createHmac('sha256', Buffer.from(key, 'hex')).update(localRunnerHostProofMaterial(facts)).digest();

/** Never throws. */
export async function hostProof(rpc: LocalRunnerRpcClient, options: HostProofOptions): Promise<HostProofOutcome> {
  const { spawned, pairing, timeoutMs } = options;
  let challenge: JsonRecord;
  try {
    challenge = recordOr(await rpc.request('runner.challenge', {}, { timeoutMs }));
  } catch (error) {
    const detail = 'runner_host_proof_unsupported';
    const code = codeOfFailure(error, '');
    // One that fell silent has refused nothing, and may do better at its next start.
    if (spawned) return { kind: 'refuse', detail: SILENT.has(code) ? 'runner_hello_failed' : detail };
    if (options.installMode === 'dev' && OLDER_ANSWERS.has(code)) return { kind: 'legacy' };
    return { kind: 'refuse', detail, restart: 'host_proof_unsupported', pid: await pidByToken(rpc, options) };
  }

  const [scheme] = LOCAL_RUNNER_HOST_PROOF_SCHEMES;
  const { schemes, pid } = challenge;
  const instanceId = readHex(own(challenge, 'instanceId'));
  const runnerNonce = readHex(own(challenge, 'runnerNonce'));
  const connectionId = readConnectionId(own(challenge, 'connectionId'));
  if (!runnerNonce || !connectionId) return { kind: 'refuse', detail: 'runner_host_proof_invalid' };
  if (!instanceId || !Array.isArray(schemes) || !schemes.includes(scheme)) {
    // Nobody gave it a key, so it was not started here.
    return { kind: 'refuse', detail: 'runner_host_unkeyed', ...(!spawned && { restart: 'runner_unkeyed', pid }) };
  }
  if (spawned && instanceId !== options.spawnedInstanceId) {
    return { kind: 'refuse', detail: 'runner_host_instance_mismatch' };
  }
  if (!pairing) return { kind: 'refuse', detail: 'runner_pairing_unavailable' };
  const key = pairing.deriveHostKey(instanceId);
  const clientNonce = randomBytes(16).toString('hex');
  const mac = macOf(key, { role: 'host', instanceId, runnerNonce, clientNonce, connectionId }).toString('hex');
  return { kind: 'proof', proof: { scheme, runnerNonce, clientNonce, mac }, key, instanceId, connectionId, pid };
}

/** Whether the answer to the hello comes from the Runner that holds the key. */
export function runnerProves(
  answer: JsonRecord,
  { proof, key, instanceId, connectionId }: Extract<HostProofOutcome, { kind: 'proof' }>,
): boolean {
  const { runnerNonce, clientNonce } = proof;
  const given = own(answer, 'hostMac');
  if (typeof given !== 'string' || !/^[0-9a-f]{64}$/.test(given)) return false;
  const expected = macOf(key, { role: 'runner', instanceId, runnerNonce, clientNonce, connectionId });
  return timingSafeEqual(Buffer.from(given, 'hex'), expected);
}

async function pidByToken(rpc: LocalRunnerRpcClient, { readToken, appVersion, timeoutMs }: HostProofOptions) {
  const token = readToken();
  if (!token) return null;
  try {
    return (
      own(recordOr(await rpc.request('runner.hello', tokenHello(token, appVersion), { timeoutMs })), 'pid') ?? null
    );
  } catch {
    return null;
  }
}
