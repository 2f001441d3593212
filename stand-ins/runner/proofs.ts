/** The Runner's side of the host proof. */
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import {
  type HostProofFacts,
  LOCAL_RUNNER_CAPABILITY_ERROR_CODES,
  LOCAL_RUNNER_HOST_PROOF_SCHEMES,
  localRunnerHostProofMaterial,
  type RunnerKeyLine,
} from '../../core-contracts/runner/protocol.ts';
import { isRecord, own } from '../../shared/reading/read.ts';
import { Refusal } from './runner.ts';

export const hex = (bytes: number): string => randomBytes(bytes).toString('hex');

const macOf = (key: string, material: string) =>
  createHmac('sha256', Buffer.from(key, 'hex')).update(material).digest('hex');

/** Compares without telling by its time how much was right. */
export const sameDigest = (left: unknown, right: string): boolean =>
  typeof left === 'string' && left.length === right.length && timingSafeEqual(Buffer.from(left), Buffer.from(right));

/** What the challenge of one connection said. */
export interface Challenge {
  instanceId: string;
  runnerNonce: string;
  connectionId: string;
}

/** The Runner's own MAC for the answer. Refuses a proof that does not hold, and says what of it. */
export function checkHostProof(proof: unknown, { hostKey }: RunnerKeyLine, challenge: Challenge | null): string {
  const refuse = (reason: string) => new Refusal(LOCAL_RUNNER_CAPABILITY_ERROR_CODES.proofInvalid, { reason });
  if (!challenge) throw refuse('challenge_missing');
  if (!isRecord(proof)) throw refuse('proof_missing');
  if (own(proof, 'scheme') !== LOCAL_RUNNER_HOST_PROOF_SCHEMES[0]) throw refuse('scheme_unknown');
  if (own(proof, 'runnerNonce') !== challenge.runnerNonce) throw refuse('runner_nonce_differs');
  const clientNonce = own(proof, 'clientNonce');
  if (typeof clientNonce !== 'string' || !/^[0-9a-f]{32}$/.test(clientNonce)) throw refuse('client_nonce_invalid');
  const mac = (role: HostProofFacts['role']) =>
    macOf(hostKey, localRunnerHostProofMaterial({ ...challenge, role, clientNonce }));
  if (!sameDigest(own(proof, 'mac'), mac('host'))) throw refuse('mac_differs');
  return mac('runner');
}
