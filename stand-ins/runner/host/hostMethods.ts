/** What the application asks of the Runner itself: how it is, whose session it works for, which keys it holds. */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  RUNNER_MCP_LOCAL_CHANNEL_FEATURE,
  RUNNER_NETWORK_DEFAULT_FEATURE,
} from '../../../core-contracts/runner/settings.ts';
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

interface Config {
  network?: { defaultOutbound?: unknown };
  mcp?: { localChannel?: unknown };
}

/** The application's switches. They are read here alone: a change counts from the next start. */
function startedWith(dataFolder: string): Config {
  try {
    return JSON.parse(readFileSync(join(dataFolder, 'config.json'), 'utf8'));
  } catch {
    return {};
  }
}

export const hostMethods: Subject = runner => {
  const { network, mcp } = startedWith(runner.dataFolder);
  if (network?.defaultOutbound === true) runner.announce(RUNNER_NETWORK_DEFAULT_FEATURE);
  if (mcp?.localChannel === true) runner.announce(RUNNER_MCP_LOCAL_CHANNEL_FEATURE);
  let mayTryAgain = false;
  const isWaiting = () => runner.switches().upgradeRequired === true && !mayTryAgain;
  return {
    'runner.health': (_params, { connection }) => ({
      liveProcesses: 0,
      ledger: { outboxPending: 0 },
      sandbox: SANDBOX_REPORTS,
      signerAttached: connection.isSigner,
      deviceAgent: {
        state: isWaiting() ? 'upgrade_required' : 'idle',
        upgradeRequired: isWaiting(),
        lastError: null,
      },
    }),
    'sandbox.probe': () => ({ reports: SANDBOX_REPORTS }),
    'deviceAgent.resume'() {
      mayTryAgain = true;
      return { resumed: true };
    },
    'identity.attachSigner'(_params, { connection }) {
      connection.isSigner = true;
      return {};
    },
  };
};
