/** The connection of this moment, as the services use it that work through the Runner. */
import type { RunnerConnectionCapability } from '../../../core-contracts/runner/protocol.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { hostError } from './hostError.ts';
import type { LocalRunnerRpcClient } from './rpcClient.ts';

/** What the Runner said of itself in its hello. */
export interface HelloFacts {
  pid: number | null;
  runnerVersion: string | null;
  protocolVersion: number | null;
  /** The features that it announced. Nothing else is offered to the window. */
  capabilities: readonly string[];
  hostCapability: RunnerConnectionCapability | null;
  /** Signs what the person confirmed in a system box, for this connection only. */
  nativeConfirmationKey: string | null;
  codeDigest: string | null;
  deviceDisplayName: string | null;
}

/** What is learned of one connection ends with it, so nothing holds for another Runner by mistake. */
export interface RunnerConnection {
  readonly rpc: LocalRunnerRpcClient;
  readonly hello: HelloFacts;
  /** Methods and features that the Runner turned out to lack, whatever it announced. */
  readonly unsupported: Set<string>;
  /** By the wall clock. */
  readonly connectedAt: number;
}

export interface RunnerLink {
  /** Null while no Runner is connected. After a wait, compare: an answer of an earlier connection counts no more. */
  current(): RunnerConnection | null;
  /** Called with each new connection, once the Runner knows whose session it works for. */
  onConnected(listener: (connection: RunnerConnection) => void): () => void;
  /** Called when it is gone, with a code that says why. */
  onDisconnected(listener: (reason: string) => void): () => void;
}

export function requireConnection(link: Pick<RunnerLink, 'current'>): RunnerConnection {
  const connection = link.current();
  if (!connection || connection.rpc.closed) {
    throw hostError('runner_unavailable', { message: 'The Local Runner is not running.' });
  }
  return connection;
}

/** A Runner that went away is started again within this time. */
const BACK_WITHIN_MS = 10_000;

/** The connection, also when it was lost a moment ago; null when none comes back in time. */
export function soonConnected(
  link: Pick<RunnerLink, 'current' | 'onConnected'>,
  clock: Clock = systemClock,
): Promise<RunnerConnection | null> {
  const now = link.current();
  if (now && !now.rpc.closed) return Promise.resolve(now);
  return new Promise(resolve => {
    const end = (connection: RunnerConnection | null) => {
      stopTimer();
      stop();
      resolve(connection);
    };
    const stopTimer = clock.after(BACK_WITHIN_MS, () => end(null));
    const stop = link.onConnected(end);
  });
}

/** It understands what a page is, beside what was done in it. */
export const LOCAL_RUNNER_BROWSER_PAGE_FACTS_FEATURE = 'browser.page_facts.v1'; // assumed
/** It keeps pictures of what was done here, which then never leave this computer. */
export const LOCAL_RUNNER_NODE_EVIDENCE_FEATURE = 'evidence.node_get.v1';

export const hasFeature = ({ hello, unsupported }: RunnerConnection, feature: string): boolean =>
  hello.capabilities.includes(feature) && !unsupported.has(feature);
