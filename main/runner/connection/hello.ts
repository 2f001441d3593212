/** Greets the Runner at the other end of a fresh connection, and decides whether it is one to work with. */

import {
  LOCAL_RUNNER_CAPABILITY_ERROR_CODES,
  LOCAL_RUNNER_CONNECTION_CAPABILITIES,
  LOCAL_RUNNER_HOST_NAME,
  LOCAL_RUNNER_SUPPORTED_PROTOCOLS,
} from '../../../core-contracts/runner/protocol.ts';
import { readRunnerDeviceDisplayName } from '../../../core-contracts/runner/runs/agentRunFacts.ts';
import { type JsonRecord, or, orNull, readable, record } from '../../../shared/reading/read.ts';
import { code, digest, int, like, oneOf } from '../../../shared/reading/values.ts';
import { codeOfFailure } from './hostError.ts';
import { type HostProofOptions, hostProof, recordOr, runnerProves, tokenHello } from './hostProof.ts';
import type { LocalRunnerRpcClient } from './rpcClient.ts';
import type { HelloFacts } from './runnerLink.ts';

/** What this application can answer the Runner. */
const HOST_FEATURES = ['host.request', 'core.deviceRequest'] as const; // assumed

export type Greeting =
  | { ok: true; hello: HelloFacts /** Greeted with its token, as before there was a proof. */; isLegacy: boolean }
  | {
      ok: false;
      detail: string;
      /** It speaks no version of the protocol that is spoken here. */
      incompatible?: true;
      /** Why one that was kept has to be replaced. */
      restart?: string;
      pid: number | null;
    };

const MAX_CAPABILITIES = 512;
const readPid = orNull(int(2));
const readDigest = orNull(digest);
const readHello = record({
  pid: readPid,
  runnerVersion: orNull(like(/^[A-Za-z0-9.+-]{1,64}$/)),
  protocolVersion: orNull(int(0)),
  capabilities: or(readable(code(128), { look: MAX_CAPABILITIES }), [] as string[]),
  hostCapability: orNull(oneOf(LOCAL_RUNNER_CONNECTION_CAPABILITIES)),
  nativeConfirmationKey: readDigest,
  codeDigest: readDigest,
  deviceDisplayName: readRunnerDeviceDisplayName,
});

/** Never throws. */
export async function greetRunner(rpc: LocalRunnerRpcClient, options: HostProofOptions): Promise<Greeting> {
  const { spawned, appVersion, timeoutMs } = options;
  const outcome = await hostProof(rpc, options);
  if (outcome.kind === 'refuse') {
    const { detail, restart, pid } = outcome;
    return { ok: false, detail, ...(restart && { restart }), pid: readPid(pid) };
  }
  const pid = outcome.kind === 'proof' ? readPid(outcome.pid) : null;
  const token = outcome.kind === 'legacy' ? options.readToken() : null;
  if (outcome.kind === 'legacy' && !token) return { ok: false, detail: 'runner_token_rejected', pid };

  let answer: JsonRecord;
  try {
    const params =
      outcome.kind === 'proof'
        ? {
            hostProof: outcome.proof,
            client: { name: LOCAL_RUNNER_HOST_NAME, version: appVersion },
            protocolVersions: [LOCAL_RUNNER_SUPPORTED_PROTOCOLS.max],
            hostFeatures: [...HOST_FEATURES, ...(options.hostFeatures ?? [])],
          }
        : tokenHello(token ?? '', appVersion);
    answer = recordOr(await rpc.request('runner.hello', params, { timeoutMs }));
  } catch (error) {
    const detail = codeOfFailure(error, 'runner_hello_failed');
    if (detail === 'protocol_unsupported') return { ok: false, detail, incompatible: true, pid };
    // One that was kept has its key from another secret: this application can't be its host any more.
    const isForeign = !spawned && detail === LOCAL_RUNNER_CAPABILITY_ERROR_CODES.proofInvalid;
    return { ok: false, detail, ...(isForeign && { restart: 'host_proof_invalid' }), pid };
  }
  if (outcome.kind === 'proof' && !runnerProves(answer, outcome)) {
    return { ok: false, detail: LOCAL_RUNNER_CAPABILITY_ERROR_CODES.proofInvalid, pid };
  }
  const hello = readHello(answer)!;
  const { min, max } = LOCAL_RUNNER_SUPPORTED_PROTOCOLS;
  const version = hello.protocolVersion ?? max;
  if (version < min || version > max) return { ok: false, detail: 'protocol_unsupported', incompatible: true, pid };
  return { ok: true, hello: { ...hello, pid: hello.pid ?? pid }, isLegacy: outcome.kind === 'legacy' };
}
