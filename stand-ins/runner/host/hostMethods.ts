/** What the application asks of the Runner itself: how it is, whose session it works for, which keys it holds. */
import { createHash } from 'node:crypto';
import type { Subject } from '../runner.ts';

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
  let mayTryAgain = false;
  const isWaiting = () => runner.switches().upgradeRequired === true && !mayTryAgain;
  return {
    'runner.health': (_params, { connection }) => ({
      liveProcesses: 0,
      ledger: { outboxPending: 0 },
      sandbox: SANDBOX_REPORTS,
      signerAttached: connection.isSigner,
      deviceAgent: {
        ...{ state: isWaiting() ? 'upgrade_required' : 'idle', upgradeRequired: isWaiting(), lastError: null },
      },
    }),
    'sandbox.probe': () => ({ reports: SANDBOX_REPORTS }),
    'mcpSessions.reset': ({ serverId }) => ({ serverId, reset: 0 }),
    'deviceAgent.resume'() {
      mayTryAgain = true;
      return { resumed: true };
    },
    'identity.attachSigner'(_params, { connection }) {
      connection.isSigner = true;
      return {};
    },
    'identity.sessionEnded'({ reason }) {
      runner.report({ kind: 'session.ended', payload: { reason } });
      return { approvals: 0, grants: 0, runs: 0 };
    },
  };
};
