/** How the application and the Local Runner meet: the Runner's start, and how each proves the key that only they share. */

/** The application's name towards the Runner. */
export const LOCAL_RUNNER_HOST_NAME = 'veskbrell-desktop';
/** The versions of the protocol that are spoken here. */
export const LOCAL_RUNNER_SUPPORTED_PROTOCOLS = { min: 1, max: 1 } as const;

/** The Runner reads one JSON line with its host key from standard input. */
export const HOST_KEY_STDIN_OPTION = '--host-key-stdin';
/** It prints the digest of the code that it would load, and ends. */
export const CODE_DIGEST_OPTION = '--code-digest';
/** Its exit code when another Runner holds the data folder. */
export const RUNNER_ALREADY_RUNNING = 3;

/** The line on standard input. The key is written nowhere else. */
export interface RunnerKeyLine {
  v: 1;
  instanceId: string;
  hostKey: string;
  /** Only for a Runner that takes it. */
  coreApprovalKey?: { algorithm: string; keyId: string; publicKey: string };
}

export const LOCAL_RUNNER_HOST_PROOF_SCHEMES = ['host_key.v1'] as const;
/** What a connection may do: decide everything, read a little, or serve a test. */
export const LOCAL_RUNNER_CONNECTION_CAPABILITIES = ['host', 'observer', 'fixture'] as const;
export type RunnerConnectionCapability = (typeof LOCAL_RUNNER_CONNECTION_CAPABILITIES)[number];
export const LOCAL_RUNNER_CAPABILITY_ERROR_CODES = {
  /** The method is for the proven host alone. */
  required: 'runner_capability_required',
  proofInvalid: 'runner_host_proof_invalid',
} as const;

/** The host key of a Runner is the HMAC-SHA256 of this text under the application's pairing secret. */
export const localRunnerHostKeyLabel = (instanceId: string): string => `vesk-runner-host-key:v1:${instanceId}`;

export interface HostProofFacts {
  /** Who proves: each side signs its own word, so that neither can send back the other's. */
  role: 'host' | 'runner';
  instanceId: string;
  runnerNonce: string;
  clientNonce: string;
  connectionId: string;
}

/** What both sides sign with the host key. */
export const localRunnerHostProofMaterial = (of: HostProofFacts): string =>
  ['vesk-runner-proof:v1', of.role, of.instanceId, of.runnerNonce, of.clientNonce, of.connectionId].join('|'); // assumed
