/** What the application asks of the Runner itself: how it is, whose session it works for, which keys it holds. */
import { createHash } from 'node:crypto';
import { isRecord, type JsonRecord, own } from '../../../shared/reading/read.ts';
import { Refusal, type Subject } from '../runner.ts';

/** Commands of the stand-in run as they are, and it says so. */
const SANDBOX_REPORTS = [
  {
    provider: 'os',
    available: true,
    unavailableReason: null,
    verificationVersion: 'stand_in.v1',
    effectivePolicyHash: createHash('sha256').update('stand-in').digest('hex'),
    networkEgress: 'open',
    filesystemWriteScope: 'unrestricted',
    protectedPaths: 'none',
  },
];

export const hostMethods: Subject = runner => {
  let pinned: { keyId: string; publicKey: string } | null = null;

  return {
    'runner.health': (_params, { connection }) => ({
      liveProcesses: 0,
      ledger: { outboxPending: 0 },
      sandbox: SANDBOX_REPORTS,
      signerAttached: connection.isSigner,
      deviceAgent: { state: 'idle', upgradeRequired: false, lastError: null },
    }),
    'sandbox.probe': () => ({ reports: SANDBOX_REPORTS }),
    'deviceAgent.resume': () => ({ resumed: true }),
    'identity.attachSigner'(_params, { connection }) {
      connection.isSigner = true;
      return {};
    },
    'identity.sessionEnded'({ reason }) {
      runner.report({ kind: 'session.ended', payload: { reason } });
      return { approvals: 0, grants: 0, runs: 0 };
    },

    'remoteApproval.status': () => ({ pinned: pinned !== null, keyId: pinned?.keyId ?? null }),
    'remoteApproval.pinKey'(key) {
      pinned = readKey(key);
      return {};
    },
    'remoteApproval.rotateKey'({ rotation }) {
      if (!isRecord(rotation) || own(rotation, 'fromKeyId') !== pinned?.keyId) {
        throw new Refusal('remote_approval_rotation_invalid');
      }
      pinned = readKey({ keyId: own(rotation, 'toKeyId'), publicKey: own(rotation, 'toPublicKey') });
      return {};
    },
    'remoteApproval.unpinKey'() {
      pinned = null;
      return {};
    },
  };
};

function readKey({ keyId, publicKey }: JsonRecord) {
  if (typeof keyId !== 'string' || typeof publicKey !== 'string') throw new Refusal('remote_approval_key_invalid');
  return { keyId, publicKey };
}
