/** What the Runner may ask of this application, by method. */
import { LOCAL_RUNNER_HOST_NAME } from '../../../core-contracts/runner/protocol.ts';
import { hostError } from '../connection/hostError.ts';
import type { RunnerConnection } from '../connection/runnerLink.ts';
import type { CoreRelay } from '../relay/coreRelay.ts';
import type { createRunnerSigning } from '../relay/runnerSigning.ts';

type Answer = (params: unknown, connection: RunnerConnection) => unknown;

export interface RunnerRequestsOptions {
  signing: ReturnType<typeof createRunnerSigning>;
  relay: CoreRelay;
  hostInfo(): { appVersion: string; deviceName: string; deviceNodeId: string | null };
  /** Further methods, and what is told without asking. */
  answers?: Readonly<Record<string, Answer>>;
  notifications?: Readonly<Record<string, Answer>>;
}

export function createRunnerRequests({ signing, relay, hostInfo, answers, notifications }: RunnerRequestsOptions) {
  const asked: Record<string, Answer> = {
    ...signing,
    'core.deviceRequest': (params, connection) => relay.relayDeviceRequest(connection, params),
    'core.deviceRequestCancel': relay.cancelRelayedRequest,
    'host.info': () => ({ app: LOCAL_RUNNER_HOST_NAME, ...hostInfo() }),
    ...answers,
  };
  const told: Readonly<Record<string, Answer>> = {
    'core.deviceRequest': (params, connection) => relay.relayAsNotification(connection, params),
    'core.deviceRequestCancel': relay.cancelRelayedRequest,
    ...notifications,
  };

  return {
    /** Services further up answer what is theirs. */
    serve(method: string, answer: Answer): void {
      asked[method] = answer;
    },
    async answer(connection: RunnerConnection, method: string, params: unknown): Promise<unknown> {
      const answer = Object.hasOwn(asked, method) ? asked[method] : undefined;
      if (!answer) throw hostError('host_method_unsupported');
      return answer(params, connection);
    },
    /** Nobody waits for an answer, so nobody hears of a failure. */
    notified(connection: RunnerConnection, method: string, params: unknown): void {
      const take = Object.hasOwn(told, method) ? told[method] : undefined;
      void (async () => take?.(params, connection))().catch(() => {});
    },
  };
}
